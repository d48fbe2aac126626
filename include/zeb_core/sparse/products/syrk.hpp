/// The core's kernels for the rows from `first` up to `end` of the upper triangle of the sparse
/// C := outer inner, where each factor is the other's adjoint. Nothing is conjugated.
///
/// They find `marks`, one for each column of C, negative. For every row k of `inner` that these
/// rows use, cursors[k] counts its leading entries left of column `first`; the kernels move it on.
#pragma once

#include "zeb_core/sparse/products/operands.hpp"

#define ZEB_SPARSE_SYRK_PARAMETERS(T) \
  int *marks, int *cursors, int first, int end, ZEB_SPARSE_ROWS(T, outer), ZEB_SPARSE_ROWS(T, inner)

/// Writes the length of row i to c_rows_ptr[i + 1] and its multiplications to row_cost[i + 1].
#define ZEB_SPARSE_SYRK_COUNT(name, T, R) \
  void name(ZEB_SPARSE_SYRK_PARAMETERS(T), int* c_rows_ptr, int64_t* row_cost)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRK_COUNT, zeb_sparse_, _csr__g_n_syrk_notr_struct_i4)

/// Writes the columns and the values.
#define ZEB_SPARSE_SYRK_FILL(name, T, R) \
  void name(ZEB_SPARSE_SYRK_PARAMETERS(T), ZEB_SPARSE_COUNTED(T))
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRK_FILL, zeb_sparse_, _csr__g_n_syrk_notr_row_i4)

/// The same with row-major and with column-major blocks.
#define ZEB_SPARSE_SYRK_FILL_BLOCKS(name, T, R) \
  void name(ZEB_SPARSE_SYRK_PARAMETERS(T), ZEB_SPARSE_COUNTED(T), int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRK_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_syrk_notr_rr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRK_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_syrk_notr_cc_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrk_notr_struct_i4)> syrk_struct;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrk_notr_row_i4)> syrk_row;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_syrk_notr_rr_i4)> syrk_rr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_syrk_notr_cc_i4)> syrk_cc;

}  // namespace zeb::core
