/// The core's kernels for a dense product of sparse matrices, and for M B M^H with a dense B.
///
/// A name has `c` for a row-major C and `f` for a column-major one; a CSR kernel of spmmd without
/// `alf` takes alpha as 1. None reads C if beta is 0.
#pragma once

#include "zeb_core/sparse/products/operands.hpp"

/// The kernels of spmmd add alpha times one row of A, times B, to one row of C, and return 0.
/// Stored numbers index the arrays as they are: B's row pointers arrive moved back by the base of
/// A; its other arrays, and the row of C, by that of B.
#define ZEB_SPARSE_SPMMD_ROW(T) int entries, const int *a_col_indx, const T *a_values
#define ZEB_SPARSE_SPMMD_B(T) \
  const T *b_values, const int *b_rows_start, const int *b_rows_end, const int *b_col_indx

/// The row-major ones first multiply the row, of n elements, by beta.
#define ZEB_SPARSE_SPMMD_C_PARAMETERS(T) \
  ZEB_SPARSE_SPMMD_ROW(T), int n, int b_base, ZEB_SPARSE_SPMMD_B(T), T *c, T beta
#define ZEB_SPARSE_SPMMD_C(name, T, R) int name(ZEB_SPARSE_SPMMD_C_PARAMETERS(T))
#define ZEB_SPARSE_SPMMD_C_ALPHA(name, T, R) int name(ZEB_SPARSE_SPMMD_C_PARAMETERS(T), T alpha)
#define ZEB_SPARSE_SPMMD_C_BLOCKS(name, T, R)                                                 \
  int name(ZEB_SPARSE_SPMMD_C_PARAMETERS(T), T alpha, int a_block_layout, int b_block_layout, \
           int block_size, int ldc)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMMD_C, zeb_sparse_, _csr_ng_n_spmmd_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMMD_C_ALPHA, zeb_sparse_, _csr_ng_n_spmmd_alf_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMMD_C_BLOCKS, zeb_sparse_, _bsr_ng_n_spmmd_c_ker_i4)

#define ZEB_SPARSE_SPMMD_F_PARAMETERS(T) \
  ZEB_SPARSE_SPMMD_ROW(T), ZEB_SPARSE_SPMMD_B(T), T *c, int ldc
#define ZEB_SPARSE_SPMMD_F(name, T, R) int name(ZEB_SPARSE_SPMMD_F_PARAMETERS(T))
#define ZEB_SPARSE_SPMMD_F_ALPHA(name, T, R) int name(ZEB_SPARSE_SPMMD_F_PARAMETERS(T), T alpha)
#define ZEB_SPARSE_SPMMD_F_BLOCKS(name, T, R)                                                 \
  int name(ZEB_SPARSE_SPMMD_F_PARAMETERS(T), T alpha, int a_block_layout, int b_block_layout, \
           int block_size)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMMD_F, zeb_sparse_, _csr_ng_n_spmmd_f_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMMD_F_ALPHA, zeb_sparse_, _csr_ng_n_spmmd_alf_f_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SPMMD_F_BLOCKS, zeb_sparse_, _bsr_ng_n_spmmd_f_ker_i4)

/// The rows (column-major: the columns) from `first` up to `end` of C := alpha A B A^H + beta C,
/// with A m x k. These two may go parallel; refused the memory for that, they get by with the k
/// elements of `work`.
#define ZEB_SPARSE_SYPRD_KERNEL(name, T, R)                                                        \
  void name(int first, int end, int m, int k, ZEB_SPARSE_ROWS(T, a), const T* b, int ldb, T alpha, \
            T beta, T* c, int ldc, T* work)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPRD_KERNEL, zeb_sparse_, _csr__g_n_syprd_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPRD_KERNEL, zeb_sparse_, _csr__g_n_syprd_f_ker_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr_ng_n_spmmd_c_ker_i4)> spmmd_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr_ng_n_spmmd_f_ker_i4)> spmmd_f;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr_ng_n_spmmd_alf_c_ker_i4)> spmmd_alf_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr_ng_n_spmmd_alf_f_ker_i4)> spmmd_alf_f;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr_ng_n_spmmd_c_ker_i4)> spmmd_blocks_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr_ng_n_spmmd_f_ker_i4)> spmmd_blocks_f;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syprd_c_ker_i4)> syprd_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syprd_f_ker_i4)> syprd_f;

}  // namespace zeb::core
