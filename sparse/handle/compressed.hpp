/// Compressed rows outside a record: read through a view, or built in arrays of their own.
#pragma once

#include <algorithm>
#include <cstddef>

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Of work arrays, and of the results of the conversions between block sizes.
constexpr int work_alignment = 128;

/// Compressed rows that somebody else owns.
template <class T>
struct compressed_view {
  int rows, cols;  ///< The pointers run over `rows`, the indices over `cols`.
  int nnz;         ///< The sum of the row lengths.
  int block_size;
  row_pattern pattern;
  const T* values;  ///< May be null.

  std::ptrdiff_t block_area() const { return std::ptrdiff_t{block_size} * block_size; }
};

/// The matrix of a record, with a CSC matrix as the CSR matrix of its transpose.
template <class T>
compressed_view<T> view_of(const sparse_storage_record& a,
                           sparse_format format = sparse_format::csr) {
  const int rows = compressed_rows(a, format);
  const int cols = format == sparse_format::csc ? a.rows : a.cols;
  const int nnz = a.three_array ? a.rows_start[rows] - a.index_base : a.nnz;
  return {rows, cols, nnz, a.block_size, a.pattern(), a.values.as<T>()};
}

/// Compressed rows in three-array form that are not yet anybody's.
template <class T>
struct compressed_arrays {
  array<int> pointers, indices;
  array<T> values;  ///< Holds no block in a pattern.

  /// Room for that many rows and entries. Throws when it is refused.
  static compressed_arrays with_room_for(int rows, int nnz, int block_size, bool has_values,
                                         int alignment = record_alignment) {
    const std::size_t area = std::size_t(block_size) * block_size;
    if (has_values && nnz > 0 && area > PTRDIFF_MAX / std::size_t(nnz)) throw std::bad_alloc();
    return {array<int>::aligned(rows + std::size_t{1}, alignment),
            array<int>::aligned(nnz, alignment),
            has_values ? array<T>::aligned(nnz * area, alignment) : array<T>()};
  }

  /// Sets the pointers from the lengths of the rows, and replaces each by its row's first position.
  void lay_out_rows(int base, const array<int>& lengths) {
    pointers[0] = base;
    for (std::size_t row = 0; row < lengths.size(); ++row) {
      pointers[row + 1] = pointers[row] + lengths[row];
      lengths[row] = pointers[row] - base;
    }
  }

  row_pattern pattern() const {
    return {pointers[0], pointers.data(), pointers.data() + 1, indices.data()};
  }

  void move_into(sparse_storage_record& record) noexcept {
    record.adopt(std::move(pointers), std::move(indices), std::move(values));
  }
};

/// The rows one after the other, without gaps. Throws when memory is refused.
template <class T>
compressed_arrays<T> packed_copy(const compressed_view<T>& a, int alignment = record_alignment) {
  auto copy = compressed_arrays<T>::with_room_for(a.rows, a.nnz, a.block_size, a.values != nullptr,
                                                  alignment);
  const row_pattern rows = a.pattern;
  const std::ptrdiff_t area = a.block_area();
  copy.pointers[0] = rows.base;
  for (int row = 0; row < a.rows; ++row) {
    const int from = rows.begin(row), to = copy.pointers[row] - rows.base;
    const int length = rows.length(row);
    copy.pointers[row + 1] = copy.pointers[row] + length;
    if (length == 0) continue;
    std::copy_n(rows.indices + from, length, &copy.indices[to]);
    if (copy.values) std::copy_n(a.values + from * area, length * area, &copy.values[to * area]);
  }
  return copy;
}

/// Writes the transpose of a block, in the same layout.
template <bool conjugates, class T>
void transpose_block(std::ptrdiff_t size, const T* from, T* to) {
  for (std::ptrdiff_t i = 0; i < size; ++i) {
    for (std::ptrdiff_t j = 0; j < size; ++j) {
      to[i * size + j] = conjugates ? conjugate(from[j * size + i]) : from[j * size + i];
    }
  }
}

}  // namespace zeb::sparse
