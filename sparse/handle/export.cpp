/// The matrix of any handle as CSR arrays: the handle's own where they are that, else new ones.

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <functional>

#include "sparse/handle/arrays.hpp"
#include "sparse/handle/row_sort.hpp"
#include "sparse/handle/transpose.hpp"
#include "zeb/sparse/convert.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

/// Where an entry returns three arrays.
template <class T>
struct csr_outputs {
  int** rows_start;
  int** col_indx;
  T** values;

  /// Sets those that exist to null, and tells whether all do.
  bool clear() const {
    // Runs before the other checks, so that after a failure the outputs that exist are null rather
    // than stale.
    if (rows_start != nullptr) *rows_start = nullptr;
    if (col_indx != nullptr) *col_indx = nullptr;
    if (values != nullptr) *values = nullptr;
    return rows_start != nullptr && col_indx != nullptr && values != nullptr;
  }

  // Ownership passes to the caller. The three addresses are not tested here, so clear() must have
  // returned true.
  void give(compressed_arrays<T> arrays) const {
    *rows_start = arrays.pointers.release();
    *col_indx = arrays.indices.release();
    *values = arrays.values.release();
  }

  // The record stays the owner, so the pointers last only as long as its arrays.
  void lend(const sparse_storage_record& record, int operation) const {
    *rows_start = record.rows_start;
    *col_indx = record.col_indx;
    *values = record.values_for<T>(operation);
  }
};

/// Sorts a short row, unless two of its entries share a column. The place of an entry is the number
/// of smaller columns, which is counted in vectors and without a branch to mispredict.
template <class T>
bool sort_if_distinct(int* columns, T* values, int length) {
  int places[short_row], sum = 0;
  for (int k = 0; k < length; ++k) {
    int smaller = 0;
    for (int other = 0; other < length; ++other) smaller += columns[other] < columns[k];
    sum += places[k] = smaller;
  }
  // Each pair of different columns adds 1 to the sum, and each pair of equal ones adds 0. Columns
  // 5, 2, 9 get the places 1, 0, 2 with the full sum 3; columns 3, 1, 3 get 1, 0, 1, and 2 falls
  // short of it. Nothing has moved yet when this returns false.
  if (sum != length * (length - 1) / 2) return false;

  const auto permute = [&]<class Item>(Item* items) {
    // Items are placed from a copy, because a place may still be held by one that has not moved.
    std::byte old[short_row * sizeof(Item)];
    std::memcpy(old, items, static_cast<unsigned>(length) * sizeof(Item));
    for (int k = 0; k < length; ++k)
      std::memcpy(items + places[k], old + k * sizeof(Item), sizeof(Item));
  };
  permute(columns);
  permute(values);
  return true;
}

/// Sorts a short row by passes over its neighbours. Two that share a column become one as soon as a
/// pass meets them. Returns the new length.
template <class T>
int sort_and_add_up_short(int* columns, T* values, int length) {
  // Columns that already increase strictly need no work, which includes rows of no or one entry.
  if (std::adjacent_find(columns, columns + length, std::greater_equal{}) == columns + length ||
      sort_if_distinct(columns, values, length))
    return length;

  const sortable_entries<T, 1> entries{columns, {values}};
  // For columns 3, 1, 3 the first exchange gives 1, 3, 3, the next step adds the last value to the
  // middle one and leaves 1, 3, and one more pass finds nothing to do.
  for (bool changed = true; changed;) {
    changed = false;
    for (int k = 0; k + 1 < length; ++k) {
      if (columns[k] < columns[k + 1]) continue;
      changed = true;
      if (columns[k] > columns[k + 1]) {
        entries.exchange(k, k + 1);
        continue;
      }
      values[k] += values[k + 1];
      std::copy(columns + k + 2, columns + length, columns + k + 1);
      std::copy(values + k + 2, values + length, values + k + 1);
      --length;
      break;
    }
  }
  return length;
}

/// The same for any row, where equal columns add up from left to right.
template <class T>
int sort_and_add_up_long(int* columns, T* values, int length) {
  // A stable sort keeps the entries of one column in their old order, which fixes the order of the
  // additions and so their rounding.
  stable_sort(sortable_entries<T, 1>{columns, {values}}, 0, length);
  // The entry that is being added to. An empty row would wrongly count as one entry, but
  // merge_rows sends only rows longer than short_row.
  int last = 0;
  for (int k = 1; k < length; ++k) {
    if (columns[k] == columns[last]) {
      values[last] += values[k];
    } else {
      // Columns 2, 2, 5 end as 2, 5 with length 2. A sum of zero stays as an entry.
      columns[++last] = columns[k];
      values[last] = values[k];
    }
  }
  return last + 1;
}

/// Sorts every row, makes one entry of those that share a place, and closes the gaps.
template <class T>
void merge_rows(const compressed_arrays<T>& csr, int rows) {
  const int base = csr.pointers[0];
  for (int row = 0, begin = 0; row < rows; ++row) {
    // pointers[row + 1] still has the old end here, while pointers[row] already has the new start.
    // With rows of 3 and 2 entries and one repeat in the first, pointers 0, 3, 5 become 0, 2, 4,
    // and the second row moves from 3 to 2.
    const int end = csr.pointers[row + 1] - base, target = csr.pointers[row] - base;
    int* const columns = csr.indices.data() + begin;
    T* const values = csr.values.data() + begin;
    const int length = end - begin <= short_row
                           ? sort_and_add_up_short(columns, values, end - begin)
                           : sort_and_add_up_long(columns, values, end - begin);
    if (target != begin) {
      // The target lies before the source, so a forward copy works even where they overlap.
      std::copy_n(columns, length, csr.indices.data() + target);
      std::copy_n(values, length, csr.values.data() + target);
    }
    csr.pointers[row + 1] = csr.pointers[row] + length;
    begin = end;
  }
}

// A counting sort by row: the row lengths become first positions, and each entry then advances the
// cursor of its row. Entries of a row keep their COO order until merge_rows sorts them.
template <class T>
compressed_arrays<T> coo_to_csr_merge(const sparse_coo_record& a) {
  const int base = a.index_base, nnz = a.nnz;
  auto csr = compressed_arrays<T>::with_room_for(a.rows, nnz, 1, true);
  array<int> cursors(a.rows, 0);

  for (int k = 0; k < nnz; ++k) ++cursors[a.row_indx[k] - base];
  csr.lay_out_rows(base, cursors);
  for (int k = 0; k < nnz; ++k) {
    const int position = cursors[a.row_indx[k] - base]++;
    csr.indices[position] = a.col_indx[k];
    csr.values[position] = a.values.as<T>()[k];
  }
  merge_rows(csr, a.rows);
  return csr;
}

/// Every element of every block becomes an entry, zero or not.
template <class T>
compressed_arrays<T> expand_blocks(const sparse_storage_record& a) {
  const row_pattern blocks = a.pattern();
  const int size = a.block_size;
  const std::ptrdiff_t area = a.block_area();
  auto csr = compressed_arrays<T>::with_room_for(a.rows * size, a.nnz * area, 1, bool(a.values));

  int position = 0;
  csr.pointers[0] = blocks.base;
  // Goes by element rows, because a CSR row runs through all blocks of its block row. With size 2,
  // row 5 is row 1 of the blocks in block row 2.
  for (int row = 0; row < a.rows * size; ++row) {
    for (int k = blocks.begin(row / size); k < blocks.end(row / size); ++k) {
      for (int j = 0; j < size; ++j, ++position) {
        csr.indices[position] = blocks.column(k) * size + j + blocks.base;
        if (!a.values) continue;
        csr.values[position] =
            a.values.as<T>()[k * area + offset_in_block(a.block_layout, size, row % size, j)];
      }
    }
    csr.pointers[row + 1] = position + blocks.base;
  }
  return csr;
}

/// op(A), from new arrays that hold A.
template <class T>
compressed_arrays<T> apply(int operation, compressed_arrays<T> a, int rows, int cols) {
  if (operation == op::plain) return a;
  // After merge_rows the arrays may have more room than entries, so the count comes from the
  // pointers.
  const int nnz = a.pointers.back() - a.pointers[0];
  return transpose_par<T>({rows, cols, nnz, 1, a.pattern(), a.values.data()}, operation);
}

template <class T>
int export_coo(const sparse_coo_record& a, int operation, csr_outputs<T> out) {
  if (!a.values) return status::unsupported;
  out.give(apply(operation, coo_to_csr_merge<T>(a), a.rows, a.cols));
  return status::ok;
}

template <class T>
int export_bsr(const sparse_storage_record& a, int operation, csr_outputs<T> out) {
  // expand_blocks counts its entries in an int: 40000 blocks of 300 by 300 would need 3600000000.
  // Without blocks there is nothing to bound.
  if (a.nnz > 0 && !(fits_int(a.block_area()) && fits_int(a.nnz * a.block_area(), a.index_base)))
    return status::no_memory;
  out.give(apply(operation, expand_blocks<T>(a), a.rows * a.block_size, a.cols * a.block_size));
  return status::ok;
}

/// The arrays of a CSC matrix are the CSR arrays of its transpose, and the other way round.
template <class T>
int export_csr_or_csc(sparse_matrix_handle& a, int operation, csr_outputs<T> out) {
  // True for CSR as it is and for CSC under a transposition, where the handle's own arrays already
  // are the answer.
  if ((a.format == sparse_format::csr) == (operation == op::plain)) {
    // The conjugates must be complete before lend asks the record for the values of this
    // operation.
    if (conjugates_values<T>(operation)) complete_conjugates<T>(*a.own_record);
    out.lend(*a.own_record, operation);
    return status::ok;
  }
  // Only CSC gets here with the plain operation, and needs the transpose of the rows that it
  // stores.
  const int transposition = operation == op::plain ? op::transposed : operation;
  if (const int error = transpose_matrix(a, transposition)) return error;
  out.lend(*a.transposed_record, transposition);
  return status::ok;
}

template <class T>
int export_csr_data(sparse_matrix_handle* a, int operation, int* rows, int* cols, int** rows_start,
                    int** col_indx, T** values, int* handle_arrays) {
  const csr_outputs<T> out{rows_start, col_indx, values};
  if (handle_arrays != nullptr) *handle_arrays = 0;
  // clear() stands first, so that it runs whatever else is null.
  if (!out.clear() || a == nullptr || rows == nullptr || cols == nullptr ||
      handle_arrays == nullptr)
    return status::null_argument;
  if (!is_operation(operation)) return status::invalid;
  if (a->value_type != value_type_of<T>) return status::unsupported;
  if (a->format != sparse_format::coo && !is_compressed(a->format)) return status::ok;
  if (!has_record(*a)) return status::failed;

  const int block_size = a->own_record ? a->own_record->block_size : 1;
  *rows = a->rows * block_size;
  *cols = a->cols * block_size;
  return unless_refused(status::no_memory, [&] {
    if (a->format == sparse_format::coo) return export_coo(*a->coo_record, operation, out);
    // lend passes on no row ends, so the four-array form has to be converted first.
    if (const int error = convert_4arrays_format(*a)) return error;
    if (a->format == sparse_format::bsr) return export_bsr(*a->own_record, operation, out);
    // Only these arrays stay with the handle. The flag remains 0 for the new ones from COO and
    // BSR, which the caller owns.
    const int result = export_csr_or_csc(*a, operation, out);
    *handle_arrays = result == status::ok;
    return result;
  });
}

template <class T>
int convert_coo_to_csr(sparse_matrix_handle* a, int** rows_start, int** col_indx, T** values) {
  const csr_outputs<T> out{rows_start, col_indx, values};
  if (!out.clear() || a == nullptr) return status::null_argument;
  if (a->value_type != value_type_of<T> || a->format != sparse_format::coo)
    return status::unsupported;
  if (!a->coo_record) return status::failed;
  // The arrays are always new and the caller's own, with repeated entries added up.
  return unless_refused(status::no_memory,
                        [&] { return export_coo(*a->coo_record, op::plain, out); });
}

}  // namespace
}  // namespace zeb::sparse

#define ZEB_EXPORT_CSR_ARRAYS(p, T, R)                                                \
  ZEB_DEFINE(zeb_sparse_##p##_export_csr_data_i4, 8, zeb::sparse::export_csr_data<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_convert_coo_to_csr_i4, 4, zeb::sparse::convert_coo_to_csr<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_CSR_ARRAYS)
