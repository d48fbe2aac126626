/// The core's solves with diagonal elements and with whole blocks. All stay on the calling thread,
/// and x may be y.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb_core/sparse/records.hpp"

/// zeb_sparse_?_csr_ntd_sv_ker_i4: y[row] := alpha x[row] / values[positions[row]], without the
/// division if `unit` is not 0. zeb_sparse_?_csr_ctd_sv_ker_i4 divides by the conjugate.
#define ZEB_CSR_TD_SV_KER(name, T, R)                                         \
  void name(int unit, int row, T alpha, const T* values, const int* col_indx, \
            const int* rows_start, const int* positions, const T* x, T* y, int index_base)
ZEB_DECLARE_ALL(ZEB_CSR_TD_SV_KER, zeb_sparse_, _csr_ntd_sv_ker_i4)
ZEB_DECLARE_COMPLEX(ZEB_CSR_TD_SV_KER, zeb_sparse_, _csr_ctd_sv_ker_i4)

/// One block row of Y := alpha inv(D) X, by the factors of the diagonal blocks D in `exec`.
#define ZEB_BSR_NTD_SM_KER(name, T, R)                                                       \
  void name(int block_row, int block_rows, int block_size, int layout, int columns, T alpha, \
            const T* x, T* y, const zeb::sparse::sparse_exec_record* exec, int ldx, int ldy)
ZEB_DECLARE_ALL(ZEB_BSR_NTD_SM_KER, zeb_sparse_, _bsr_ntd_sm_ker_i4)

/// zeb_sparse_?_bsr_nt_sv_noopt_i4: y := alpha inv(M) x. By `part`, M is made of the whole blocks
/// on the diagonal ("D"), on and below it ("L") or on and above it ("U"); with a unit `diag` its
/// diagonal blocks are identities. `block_layout` is 0 for row-major blocks and 1 for column-major.
/// Returns INVALID for a missing or singular diagonal block, or NO_MEMORY; y is then undefined.
#define ZEB_BSR_SOLVE_MATRIX(T)                                                                    \
  int block_rows, int block_size, int block_layout, T alpha, const T *values, const int *col_indx, \
      const int *rows_start, const int *rows_end, const T *x, T *y, int diag, int index_base,      \
      const char *part
#define ZEB_BSR_NT_SV_NOOPT(name, T, R) int name(ZEB_BSR_SOLVE_MATRIX(T))
ZEB_DECLARE_ALL(ZEB_BSR_NT_SV_NOOPT, zeb_sparse_, _bsr_nt_sv_noopt_i4)

/// zeb_sparse_?_bsr_block_solve_i4: the same with op(M), for several columns.
#define ZEB_BSR_BLOCK_SOLVE(name, T, R) \
  int name(ZEB_BSR_SOLVE_MATRIX(T), int operation, int layout, int columns, int ldx, int ldy)
ZEB_DECLARE_ALL(ZEB_BSR_BLOCK_SOLVE, zeb_sparse_, _bsr_block_solve_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr_ntd_sv_ker_i4)> csr_ntd_sv_ker;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _csr_ntd_sv_ker_i4),
                           ZEB_COMPLEX(zeb_sparse_, _csr_ctd_sv_ker_i4)>
    csr_ctd_sv_ker;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr_ntd_sm_ker_i4)> bsr_ntd_sm_ker;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr_nt_sv_noopt_i4)> bsr_nt_sv_noopt;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr_block_solve_i4)> bsr_block_solve;

}  // namespace zeb::core
