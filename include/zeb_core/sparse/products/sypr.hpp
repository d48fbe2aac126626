/// The core's kernels for the rows from `first` up to `end` of the upper triangle of the sparse
/// C := L B R. B is stored in full, and nothing is conjugated.
///
/// They find `marks`, one for each column of C, negative, and `b_marks`, one for each column of B,
/// 0. `product_cols` and `product_values` hold one row of L B at a time.
#pragma once

#include "zeb_core/sparse/products/operands.hpp"

#define ZEB_SPARSE_SYPR_FACTORS(T) \
  ZEB_SPARSE_ROWS(T, left), ZEB_SPARSE_ROWS(T, b), ZEB_SPARSE_ROWS(T, right)

/// Writes the length of row i to c_rows_ptr[i + 1] and its multiplications to row_cost[i + 1].
#define ZEB_SPARSE_SYPR_COUNT(name, T, R)                                    \
  void name(int* marks, int* product_cols, int* b_marks, int first, int end, \
            ZEB_SPARSE_SYPR_FACTORS(T), int* c_rows_ptr, int64_t* row_cost)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_COUNT, zeb_sparse_, _csr__g_n_sypr_notr_row_struct_i4)

/// Write the columns; the values, for given columns in any order; or both. `rows` is not read.
#define ZEB_SPARSE_SYPR_FILL(name, T, R)                                                        \
  void name(int* marks, int* product_cols, T* product_values, int* b_marks, int first, int end, \
            int rows, ZEB_SPARSE_SYPR_FACTORS(T), ZEB_SPARSE_COUNTED(T))
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL, zeb_sparse_, _csr__g_n_sypr_notr_row_pattern_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL, zeb_sparse_, _csr__g_n_sypr_notr_row_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL, zeb_sparse_, _csr__g_n_sypr_notr_row_i4)

/// The last two with blocks. The letters tell whether those of L and R, and those of B, are row- or
/// column-major; those of C are column-major only for cc.
#define ZEB_SPARSE_SYPR_FILL_BLOCKS(name, T, R)                                                 \
  void name(int* marks, int* product_cols, T* product_values, int* b_marks, int first, int end, \
            ZEB_SPARSE_SYPR_FACTORS(T), ZEB_SPARSE_COUNTED(T), int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_rr_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_rc_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_cr_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_cc_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_rr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_rc_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_cr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPR_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_sypr_notr_cc_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_sypr_notr_row_struct_i4)> sypr_row_struct;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_sypr_notr_row_pattern_i4)>
    sypr_row_pattern;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_sypr_notr_row_values_i4)> sypr_row_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_sypr_notr_row_i4)> sypr_row;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_rr_values_i4)> sypr_rr_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_rc_values_i4)> sypr_rc_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_cr_values_i4)> sypr_cr_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_cc_values_i4)> sypr_cc_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_rr_i4)> sypr_rr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_rc_i4)> sypr_rc;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_cr_i4)> sypr_cr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_notr_cc_i4)> sypr_cc;

}  // namespace zeb::core
