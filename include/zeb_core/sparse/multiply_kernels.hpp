/// The core's kernels of y := alpha A x + beta y and of the same with dense matrices. Scalars
/// travel by value, and a range [begin, end) counts from 0.
///
/// In all of them a beta of 0 does not read y, rows may be unsorted, and entries that share a place
/// add up. A kernel that "may go parallel" does so from `fewest_entries_for_threads` on; the others
/// stay on the calling thread.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

/// zeb_sparse_?_csr_ng_n_mv_ker_beta_i4: some rows of a CSR matrix. `y`, `rows_start`, `values` and
/// `col_indx` begin with row `begin`, and `x` is moved back by the index base. The twin without
/// `beta` in its name takes beta as 0.
#define ZEB_CSR_MV_KER(name, T, R)                                                            \
  void name(int begin, int end, int base, T beta, T alpha, T* y, const T* x, const T* values, \
            const int* rows_start, const int* col_indx)
ZEB_DECLARE_ALL(ZEB_CSR_MV_KER, zeb_sparse_, _csr_ng_n_mv_ker_i4)
ZEB_DECLARE_ALL(ZEB_CSR_MV_KER, zeb_sparse_, _csr_ng_n_mv_ker_beta_i4)

/// The same two, which also add conj(x) y over their rows to `dot`: the same bits on any number of
/// threads. They may go parallel.
#define ZEB_CSR_DOTMV_KER(name, T, R)                                                \
  void name(int begin, int end, int base, T beta, T alpha, T* y, T* dot, const T* x, \
            const T* values, const int* rows_start, const int* col_indx)
ZEB_DECLARE_ALL(ZEB_CSR_DOTMV_KER, zeb_sparse_, _csr_ng_n_dotmv_ker_i4)
ZEB_DECLARE_ALL(ZEB_CSR_DOTMV_KER, zeb_sparse_, _csr_ng_n_dotmv_ker_beta_i4)

/// y := alpha A^T x + beta y; `values` and `col_indx` begin with the first row. It may go parallel,
/// in work memory that it can do without.
#define ZEB_CSR_T_MV_KER(name, T, R)                                                          \
  void name(int rows, int cols, int base, T beta, T alpha, T* y, const T* x, const T* values, \
            const int* rows_start, const int* col_indx)
ZEB_DECLARE_ALL(ZEB_CSR_T_MV_KER, zeb_sparse_, _csr_ng_t_mv_ker_i4)

/// Some block rows of a BSR matrix; all arrays are whole. The blocks of bsr0 are row-major, those
/// of bsr1 column-major.
#define ZEB_BSR_MV_KER_OPERANDS(T)                                                 \
  int begin, int end, int block_size, int base, T beta, T alpha, T *y, const T *x, \
      const T *values, const int *rows_start, const int *col_indx
#define ZEB_BSR_MV_KER(name, T, R) void name(ZEB_BSR_MV_KER_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_BSR_MV_KER, zeb_sparse_, _bsr0ng_n_mv_ker_i4)
ZEB_DECLARE_ALL(ZEB_BSR_MV_KER, zeb_sparse_, _bsr1ng_n_mv_ker_i4)

/// The same for a triangular (nt) and a block-triangular (nblt) matrix. They may go parallel.
#define ZEB_BSR_TRIANGLE_MV_KER(name, T, R) \
  void name(ZEB_BSR_MV_KER_OPERANDS(T), int type, int fill, int diag)
ZEB_DECLARE_ALL(ZEB_BSR_TRIANGLE_MV_KER, zeb_sparse_, _bsr0nt_n_mv_ker_i4)
ZEB_DECLARE_ALL(ZEB_BSR_TRIANGLE_MV_KER, zeb_sparse_, _bsr1nt_n_mv_ker_i4)
ZEB_DECLARE_ALL(ZEB_BSR_TRIANGLE_MV_KER, zeb_sparse_, _bsr0nblt_n_mv_ker_i4)
ZEB_DECLARE_ALL(ZEB_BSR_TRIANGLE_MV_KER, zeb_sparse_, _bsr1nblt_n_mv_ker_i4)

/// Some slices of the ESB form, whose height is in the name or is the first argument. All arrays
/// but `x` begin with slice `begin`. Unless `last_rows` is 0, the last slice of the range has only
/// that many rows. A value of 0 is no entry: it takes nothing from x, not even a NaN.
#define ZEB_ESB_SLICES(T)                                                                     \
  int begin, int end, int last_rows, int slice_count, const T *values, const int *slice_cols, \
      const int *starts, const int *ends, const T *x, T *y
#define ZEB_ESB_MV(name, T, R) void name(ZEB_ESB_SLICES(T), int reserved, T alpha, T beta)
#define ZEB_ESB_MV_ANY(name, T, R) \
  void name(int height, ZEB_ESB_SLICES(T), int reserved, T alpha, T beta)
ZEB_DECLARE_ALL(ZEB_ESB_MV, zeb_sparse_, _xESB_SpMV_4_i4)
ZEB_DECLARE_ALL(ZEB_ESB_MV, zeb_sparse_, _xESB_SpMV_8_i4)
ZEB_DECLARE_ALL(ZEB_ESB_MV_ANY, zeb_sparse_, _xESB_SpMV_i4)

/// The same with `dot` as in CSR. They may go parallel.
#define ZEB_ESB_DOTMV(name, T, R) \
  void name(ZEB_ESB_SLICES(T), T* dot, int reserved, T alpha, T beta)
#define ZEB_ESB_DOTMV_ANY(name, T, R) \
  void name(int height, ZEB_ESB_SLICES(T), T* dot, int reserved, T alpha, T beta)
ZEB_DECLARE_ALL(ZEB_ESB_DOTMV, zeb_sparse_, _ESB_SpDOTMV_4_i4)
ZEB_DECLARE_ALL(ZEB_ESB_DOTMV, zeb_sparse_, _ESB_SpDOTMV_8_i4)
ZEB_DECLARE_ALL(ZEB_ESB_DOTMV_ANY, zeb_sparse_, _ESB_SpDOTMV_i4)

/// `count` whole blocks of the DIA form, and then one of `tail_rows` unless that is 0. All arrays
/// but `x` begin with the first block. Here too a value of 0 is no entry, and x is read only within
/// its `cols` elements, which are at least 8.
#define ZEB_DIA_MV_KER(name, T, R)                                           \
  void name(int count, int tail_rows, int cols, const int* block_diag_start, \
            const int* diag_offset, const T* diag_values, T alpha, T beta, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_DIA_MV_KER, zeb_sparse_, _dia_mv_ker_i4)

/// The default kernels, for every operation and descriptor; the range counts stored rows (CSC:
/// columns) and all arrays are whole. They may go parallel, and do without work memory if refused.
///
/// Where each element of the result comes from one stored row or block row, they are direct:
/// out := alpha op(A) x + beta out. For a symmetric or Hermitian matrix, and for a general or
/// triangular one whose stored rows are the columns of op(A), they add op(A) x to `out` and leave
/// alpha and beta to the merge.
#define ZEB_MV_DEF_OPERANDS(T)                                                                 \
  int begin, int end, int base, const int *starts, const int *ends, const int *indices,        \
      const T *values, T alpha, T beta, const T *x, T *out, int operation, int type, int fill, \
      int diag
#define ZEB_MV_DEF_KER(name, T, R) void name(ZEB_MV_DEF_OPERANDS(T))
#define ZEB_BSR_MV_DEF_KER(name, T, R) \
  void name(ZEB_MV_DEF_OPERANDS(T), int block_layout, int block_size)
ZEB_DECLARE_ALL(ZEB_MV_DEF_KER, zeb_sparse_, _csr_mv_def_ker_i4)
ZEB_DECLARE_ALL(ZEB_MV_DEF_KER, zeb_sparse_, _csc_mv_def_ker_i4)
ZEB_DECLARE_ALL(ZEB_BSR_MV_DEF_KER, zeb_sparse_, _bsr_mv_def_ker_i4)

/// On a range of y, with `count` partial vectors of `length` that follow each other. merge:
/// y := alpha (their sum) + beta y. merge1: y += their sum. Both may go parallel.
#define ZEB_MV_MERGE(name, T, R) \
  void name(int begin, int end, int length, int count, T alpha, T beta, const T* partial, T* y)
#define ZEB_MV_MERGE1(name, T, R) \
  void name(int begin, int end, int length, int count, const T* partial, T* y)
ZEB_DECLARE_ALL(ZEB_MV_MERGE, zeb_sparse_, _csr_mv_merge_i4)
ZEB_DECLARE_ALL(ZEB_MV_MERGE1, zeb_sparse_, _csr_mv_merge1_i4)

/// Some rows of Y := alpha A X + beta Y for a CSR matrix; all arrays are whole. X and Y are
/// row-major (c), or column-major (f) with `x` moved back by the index base.
#define ZEB_CSR_MM_KER(name, T, R)                                                          \
  void name(int begin, int end, int columns, T alpha, const T* values, const int* col_indx, \
            const int* rows_start, const int* rows_end, const T* x, int ldx, T* y, int ldy, \
            T beta, int base)
ZEB_DECLARE_ALL(ZEB_CSR_MM_KER, zeb_sparse_, _csr_ng_n_mm_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_CSR_MM_KER, zeb_sparse_, _csr_ng_n_mm_f_ker_i4)

/// The same for block rows. Both layouts are 0 for row-major.
#define ZEB_BSR_MM_KER(name, T, R)                                                            \
  void name(int begin, int end, int cols, int columns, int block_size, int block_layout,      \
            const int* rows_start, const int* col_indx, const T* values, T alpha, int layout, \
            const T* x, int ldx, T beta, T* y, int ldy, int base)
ZEB_DECLARE_ALL(ZEB_BSR_MM_KER, zeb_sparse_, _bsr_ng_n_mm_rows_i4)

namespace zeb::core {

/// The rows of a block of the DIA form.
inline constexpr int dia_block_rows = 8;

#define ZEB_OVERLOADS(name) inline constexpr overloads<ZEB_ALL(zeb_sparse_, _##name##_i4)> name
ZEB_OVERLOADS(csr_ng_n_mv_ker);
ZEB_OVERLOADS(csr_ng_n_mv_ker_beta);
ZEB_OVERLOADS(csr_ng_n_dotmv_ker);
ZEB_OVERLOADS(csr_ng_n_dotmv_ker_beta);
ZEB_OVERLOADS(csr_ng_t_mv_ker);
ZEB_OVERLOADS(bsr0ng_n_mv_ker);
ZEB_OVERLOADS(bsr1ng_n_mv_ker);
ZEB_OVERLOADS(bsr0nt_n_mv_ker);
ZEB_OVERLOADS(bsr1nt_n_mv_ker);
ZEB_OVERLOADS(bsr0nblt_n_mv_ker);
ZEB_OVERLOADS(bsr1nblt_n_mv_ker);
ZEB_OVERLOADS(xESB_SpMV_4);
ZEB_OVERLOADS(xESB_SpMV_8);
ZEB_OVERLOADS(xESB_SpMV);
ZEB_OVERLOADS(ESB_SpDOTMV_4);
ZEB_OVERLOADS(ESB_SpDOTMV_8);
ZEB_OVERLOADS(ESB_SpDOTMV);
ZEB_OVERLOADS(dia_mv_ker);
ZEB_OVERLOADS(csr_mv_def_ker);
ZEB_OVERLOADS(csc_mv_def_ker);
ZEB_OVERLOADS(bsr_mv_def_ker);
ZEB_OVERLOADS(csr_mv_merge);
ZEB_OVERLOADS(csr_mv_merge1);
ZEB_OVERLOADS(csr_ng_n_mm_c_ker);
ZEB_OVERLOADS(csr_ng_n_mm_f_ker);
ZEB_OVERLOADS(bsr_ng_n_mm_rows);
#undef ZEB_OVERLOADS

}  // namespace zeb::core
