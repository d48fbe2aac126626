/// With T the stored triangle and its diagonal halved, the full matrix is the sparse sum T^T + T.

#include "sparse/multiply/expand.hpp"

#include <algorithm>

#include "sparse/handle/compressed.hpp"
#include "zeb/sparse.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

// Builds a symmetric matrix from one stored triangle by adding a halved copy to its own transpose.
// An entry off the diagonal comes once from each term, at mirrored places, while a diagonal entry
// meets itself, so that 4 is stored as 2 and restored as 2 + 2. The rows are counted first, since
// the last pointer sizes the arrays, and the copying pass must apply the same test to fit them.
// For BSR the test is made on block rows and columns, and again on the elements within a diagonal
// block.
constexpr bool is_in_triangle(bool lower, int row, int column) {
  return lower ? column <= row : column >= row;
}

array<int> pointers_of_triangle(const sparse_storage_record& a, bool lower) {
  const row_pattern pattern = a.pattern();
  auto pointers = record_array<int>(a.rows + std::size_t{1});
  // The pointers keep the base of the record: with base 1 and rows that keep 2, 0 and 3 entries
  // they are 1, 3, 3, 6.
  pointers[0] = a.index_base;
  for (int row = 0; row < a.rows; ++row) {
    int kept = 0;
    for (int k = pattern.begin(row); k < pattern.end(row); ++k) {
      kept += is_in_triangle(lower, row, pattern.column(k));
    }
    pointers[row + 1] = pointers[row] + kept;
  }
  return pointers;
}

/// The triangle of a diagonal block, with its own diagonal halved and zeros for the rest.
template <class T>
void halve_diagonal_block(const sparse_storage_record& a, bool lower, const T* from, T* to) {
  for (int i = 0; i < a.block_size; ++i) {
    for (int j = 0; j < a.block_size; ++j) {
      const std::ptrdiff_t place = offset_in_block(a.block_layout, a.block_size, i, j);
      // A stored diagonal block can also hold values of the other triangle, which the sum would
      // add to the mirrored ones. For the lower triangle, rows (4, 9) and (3, 6) become (2, 0) and
      // (3, 3), and the sum gives (4, 3) and (3, 6).
      const T kept = is_in_triangle(lower, i, j) ? from[place] : T{0};
      to[place] = i == j ? kept * real_t<T>{0.5} : kept;
    }
  }
}

template <class T>
compressed_arrays<T> half_of(const sparse_storage_record& a, bool lower) {
  const std::ptrdiff_t area = a.block_area();
  compressed_arrays<T> half;
  half.pointers = pointers_of_triangle(a, lower);
  half.indices = record_array<int>(half.pointers.back() - a.index_base);
  half.values = record_array<T>(half.indices.size() * area);

  const row_pattern pattern = a.pattern();
  std::ptrdiff_t next = 0;
  for (int row = 0; row < a.rows; ++row) {
    for (int k = pattern.begin(row); k < pattern.end(row); ++k) {
      if (!is_in_triangle(lower, row, pattern.column(k))) continue;
      const T* const from = a.values.as<T>() + k * area;
      T* const to = half.values.data() + next * area;
      // The index is copied with its base, to match the new pointers, whereas the tests compare
      // the zero-based column with the row.
      half.indices[next++] = pattern.indices[k];
      if (pattern.column(k) == row) {
        halve_diagonal_block(a, lower, from, to);
      } else if (area == 1) {
        *to = *from;
      } else {
        std::copy_n(from, area, to);
      }
    }
  }
  return half;
}

}  // namespace

template <class T>
int expand_to_full(owned<sparse_storage_record>& full, const sparse_matrix_handle& a,
                   bool lower) noexcept {
  return unless_refused(status::no_memory, [&] {
    const auto half = handle_create(a.value_type, shape_of(*a.own_record, a.format));
    half_of<T>(*a.own_record, lower).move_into(*half->own_record);

    sparse_matrix_handle* sum = nullptr;
    // The transposition is a plain one, so complex values are mirrored without being conjugated.
    if (const int error = layer::sparse_add(op::transposed, half.get(), T{1}, half.get(), &sum))
      return error;
    // The record is taken out before the handle around it is destroyed, and `full` is touched only
    // once the sum has succeeded.
    full = std::move(sum->own_record);
    zeb_sparse_destroy_i4(sum);
    return status::ok;
  });
}

#define ZEB_INSTANTIATE_EXPAND(p, T, R)                                                      \
  template int expand_to_full<T>(owned<sparse_storage_record>&, const sparse_matrix_handle&, \
                                 bool) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_EXPAND)

}  // namespace zeb::sparse
