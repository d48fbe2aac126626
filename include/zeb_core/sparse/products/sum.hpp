/// The core's kernels for one row of C := alpha A + B.
///
/// They write every entry of A, and every entry of B whose column A does not have; the other
/// entries of B add into an entry of A in their column. A layout is 1 for column-major
/// blocks.
#pragma once

#include <algorithm>

#include "zeb_core/sparse/products/operands.hpp"

/// Every address is that of the row's own first element.
#define ZEB_SPARSE_ADD_ROW_PARAMETERS(T)                                                      \
  int block_size, int cols, int base_a, int base_b, int base_c, int layout_a, int layout_b,   \
      int layout_c, const int *a_start, const int *a_end, const int *a_cols, const T *a_vals, \
      const int *b_start, const int *b_end, const int *b_cols, const T *b_vals, int *c_cols,  \
      T *c_vals, T alpha

/// zeb_sparse_?_add_sorted_ker_i4: two sorted rows give a sorted one.
#define ZEB_SPARSE_ADD_SORTED(name, T, R) void name(ZEB_SPARSE_ADD_ROW_PARAMETERS(T))
ZEB_DECLARE_ALL(ZEB_SPARSE_ADD_SORTED, zeb_sparse_, _add_sorted_ker_i4)

/// zeb_sparse_?_add_unsorted_ker_i4: finds and leaves the `cols` markers 0.
#define ZEB_SPARSE_ADD_UNSORTED(name, T, R) void name(ZEB_SPARSE_ADD_ROW_PARAMETERS(T), int* marker)
ZEB_DECLARE_ALL(ZEB_SPARSE_ADD_UNSORTED, zeb_sparse_, _add_unsorted_ker_i4)

namespace zeb::sparse::products {

/// Whether two rows of so many entries have the same columns in the same order, as all rows of two
/// matrices on one grid have. Other rows mostly differ at once, which spares the call of equal.
inline bool have_same_columns(int count, const int* a, const int* b) {
  return count == 0 || (*a == *b && std::equal(a, a + count, b));
}

}  // namespace zeb::sparse::products

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _add_sorted_ker_i4)> add_sorted;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _add_unsorted_ker_i4)> add_unsorted;

}  // namespace zeb::core
