/// The core's kernels for the rows from `first` up to `end` of the sparse C := A B.
///
/// Stored numbers index the arrays as they are: columns and values arrive moved back by the base of
/// their matrix, and the row pointers of B by that of A. `markers` has n + 1 elements, all
/// negative.
#pragma once

#include "zeb_core/sparse/products/operands.hpp"

/// Writes the length of row i to c_rows_ptr[i + 1]. It needs markers of -1, and reads no value.
#define ZEB_SPARSE_SPMM_COUNT(name, T, R)                                                     \
  void name(int first, int end, int* markers, const int* a_rows_start, const int* a_rows_end, \
            const T* a_values, const int* a_col_indx, const int* b_rows_start,                \
            const int* b_rows_end, const int* b_col_indx, int* c_rows_ptr)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_COUNT, zeb_sparse_, _csr__g_n_spmm_notr_row_struct_i4)

/// `heavy_rows` tells that the rows of C are very long, which this core need not know.
#define ZEB_SPARSE_SPMM_FILL_PARAMETERS(T)                                                      \
  int n, int heavy_rows, int first, int end, int *markers, const int *a_rows_start,             \
      const int *a_rows_end, const T *a_values, const int *a_col_indx, const int *b_rows_start, \
      const int *b_rows_end, const int *b_col_indx, const T *b_values, int b_base, int c_base,  \
      const int *c_rows_ptr, T *c_values, int *c_col_indx

/// Write the columns; the values, for given columns in any order; or both.
#define ZEB_SPARSE_SPMM_FILL(name, T, R) void name(ZEB_SPARSE_SPMM_FILL_PARAMETERS(T))
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL, zeb_sparse_, _csr__g_n_spmm_notr_row_pattern_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL, zeb_sparse_, _csr__g_n_spmm_notr_row_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL, zeb_sparse_, _csr__g_n_spmm_notr_row_i4)

/// The last two with blocks. The letters tell whether those of A, B and C are row- or column-major.
#define ZEB_SPARSE_SPMM_FILL_BLOCKS(name, T, R) \
  void name(ZEB_SPARSE_SPMM_FILL_PARAMETERS(T), int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_rrr_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_rcr_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_crr_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_ccc_values_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_rrr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_rcr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_crr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMM_FILL_BLOCKS, zeb_sparse_, _bsr__g_n_spmm_notr_row_ccc_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_spmm_notr_row_struct_i4)> spmm_row_struct;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_spmm_notr_row_pattern_i4)>
    spmm_row_pattern;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_spmm_notr_row_values_i4)> spmm_row_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_spmm_notr_row_i4)> spmm_row;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_rrr_values_i4)>
    spmm_rrr_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_rcr_values_i4)>
    spmm_rcr_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_crr_values_i4)>
    spmm_crr_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_ccc_values_i4)>
    spmm_ccc_values;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_rrr_i4)> spmm_rrr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_rcr_i4)> spmm_rcr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_crr_i4)> spmm_crr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_notr_row_ccc_i4)> spmm_ccc;

}  // namespace zeb::core
