/// The drivers under the products of `products.h`, for a caller that holds arrays and no handles.
/// They check none of their arguments.
///
/// With blocks all sizes and indices count blocks, and a block layout is 0 for row-major and 1 for
/// column-major.
#pragma once

#include "zeb/sparse/products.h"

/// A matrix by rows: its index base, values and columns, and where each row starts and ends.
#define ZEB_SPARSE_ROWS(T, x)                                                            \
  int x##_base, const T *x##_values, const int *x##_col_indx, const int *x##_rows_start, \
      const int *x##_rows_end

/// The base of a sparse result and the slots of its three arrays, which the caller frees with
/// zeb_serv_free. All three are written. On entry
///
///   c_rows_ptr  holds the pointers of an earlier call for FINISH and FINISH_PATTERN
///   c_col_indx  may hold its columns for FINISH, which then forms only the values
///   c_values    may hold an array to fill for FULL and FINISH
///
/// After NO_MEMORY the arrays that were read are freed, and all slots are null.
#define ZEB_SPARSE_RESULT(T) int c_base, T **c_values, int **c_col_indx, int **c_rows_ptr

/// zeb_sparse_?_csr__g_n_spmm_i4, zeb_sparse_?_bsr__g_n_spmm_i4: C := A B, which is m x n.
#define ZEB_SPARSE_SPMM_PARAMETERS(T) \
  int m, int n, ZEB_SPARSE_ROWS(T, a), ZEB_SPARSE_ROWS(T, b), ZEB_SPARSE_RESULT(T), int request
#define ZEB_SPARSE_CSR_SPMM(name, T, R) int name(ZEB_SPARSE_SPMM_PARAMETERS(T))
#define ZEB_SPARSE_BSR_SPMM(name, T, R) \
  int name(ZEB_SPARSE_SPMM_PARAMETERS(T), int a_block_layout, int b_block_layout, int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_CSR_SPMM, zeb_sparse_, _csr__g_n_spmm_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_BSR_SPMM, zeb_sparse_, _bsr__g_n_spmm_i4)

/// What sypr and syrk begin with: A of `rows` x `cols`, and A^H in the same base and block layout.
#define ZEB_SPARSE_FACTORS(T) \
  int request, int operation, int rows, int cols, ZEB_SPARSE_ROWS(T, a), ZEB_SPARSE_ROWS(T, at)

/// zeb_sparse_?_csr__g_n_sypr_i4, zeb_sparse_?_bsr__g_n_sypr_i4. If the full form of B cannot be
/// had, the slots are not touched: UNSUPPORTED for a GENERAL B, INVALID for a missing diagonal
/// entry, NO_MEMORY, or FAILED for the fill FULL and for a refusal during the expansion itself.
#define ZEB_SPARSE_SYPR_PARAMETERS(T) \
  ZEB_SPARSE_FACTORS(T), sparse_matrix_descr b_descr, sparse_matrix_handle *b, ZEB_SPARSE_RESULT(T)
#define ZEB_SPARSE_CSR_SYPR(name, T, R) int name(ZEB_SPARSE_SYPR_PARAMETERS(T))
#define ZEB_SPARSE_BSR_SYPR(name, T, R) \
  int name(ZEB_SPARSE_SYPR_PARAMETERS(T), int a_block_layout, int b_block_layout, int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_CSR_SYPR, zeb_sparse_, _csr__g_n_sypr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_BSR_SYPR, zeb_sparse_, _bsr__g_n_sypr_i4)

/// zeb_sparse_?_csr__g_n_syrk_i4, zeb_sparse_?_bsr__g_n_syrk_i4. They take every request but COUNT
/// and FINISH as FULL, and read no slot but the pointers for FINISH. A failure leaves the slots as
/// they were, except that it may free those pointers and leave null in their place. INVALID for
/// another block layout than 0 or 1.
#define ZEB_SPARSE_CSR_SYRK(name, T, R) int name(ZEB_SPARSE_FACTORS(T), ZEB_SPARSE_RESULT(T))
#define ZEB_SPARSE_BSR_SYRK(name, T, R) \
  int name(ZEB_SPARSE_FACTORS(T), ZEB_SPARSE_RESULT(T), int block_layout, int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_CSR_SYRK, zeb_sparse_, _csr__g_n_syrk_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_BSR_SYRK, zeb_sparse_, _bsr__g_n_syrk_i4)

/// zeb_sparse_?_csr_ng_n_spmmd_i4, zeb_sparse_?_bsr_ng_n_spmmd_i4: the dense m x n matrix
/// C := alpha A B + beta C, on the calling thread. Any layout but ROW_MAJOR means column-major.
#define ZEB_SPARSE_SPMMD_PARAMETERS(T)                                                            \
  int m, int n, ZEB_SPARSE_ROWS(T, a), ZEB_SPARSE_ROWS(T, b), T *c, int layout, int ldc, T alpha, \
      T beta
#define ZEB_SPARSE_CSR_SPMMD(name, T, R) int name(ZEB_SPARSE_SPMMD_PARAMETERS(T))
#define ZEB_SPARSE_BSR_SPMMD(name, T, R) \
  int name(ZEB_SPARSE_SPMMD_PARAMETERS(T), int a_block_layout, int b_block_layout, int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_CSR_SPMMD, zeb_sparse_, _csr_ng_n_spmmd_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_BSR_SPMMD, zeb_sparse_, _bsr_ng_n_spmmd_i4)
