/// The drivers with which zeb_kiv_vortane applies a factor to right-hand sides. They trust their
/// caller. Indices count from 1, and `trans` is 0 for A, 1 for its transpose, 2 for its adjoint.
///
/// Single precision has sp_ behind zeb_kiv_; a complex member has c_ there, or ends in _cmplx.
#pragma once

#include "zeb/direct_solver.h"

/// Declare the four members of a family, given its SIGNATURE(name, T, R).
#define ZEB_KIV_DECLARE_PREFIXED(SIGNATURE, stem)                      \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_##stem, double, double))               \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_sp_##stem, float, float))              \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_c_##stem, zeb_complex_double, double)) \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_sp_c_##stem, zeb_complex_float, float))
#define ZEB_KIV_DECLARE_SUFFIXED(SIGNATURE, stem)                            \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_##stem##_real, double, double))              \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_sp_##stem##_real, float, float))             \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_##stem##_cmplx, zeb_complex_double, double)) \
  ZEB_DECLARE(SIGNATURE(zeb_kiv_sp_##stem##_cmplx, zeb_complex_float, float))

#define ZEB_KIV_SOLVE_ARRAYS(T)                                                                 \
  const int *super_start, const int *index_start, const int *row_index,                         \
      const zeb_kiv_offset *value_start, T *factor_values, const zeb_kiv_offset *u_value_start, \
      T *u_values, int *pivots, int *column_pivots, T *x, const int *diagonal_pivoting
#define ZEB_KIV_SOLVE_WORDS \
  const int *factor_kind, const int *has_u, const int *conj_sign, const int *mode, const int *trans
#define ZEB_KIV_SOLVE_BLOCKS \
  const zeb_kiv_offset *vbsr_xlnz, const int *vbsr_row_offset, const int *vbsr_starts

/// zeb_kiv_blkslv_ll[_vbsr]: solves in place, on the calling thread, with the supernodes from
/// `first` to `last` of a factor in memory. Mode 0 runs all three steps; 1, 2 and 3 the forward,
/// diagonal and backward one, and 1 the diagonal one too with `with_diagonal`. Where marks[1] is 3
/// the forward step covers all supernodes, and where it is 2 the backward one. The columns go in
/// `nthr` groups through one scratch of `panel_height` blocks a column. The error is 0, or 2 when
/// memory is refused; x is then untouched.
///
/// For the conjugate of a symmetric or Hermitian system, parts of the factor are conjugated during
/// the call, and the unused upper triangles of its diagonal blocks may be overwritten for good.
#define ZEB_KIV_RANGE_SOLVE_ARGUMENTS(T)                                                          \
  const int *block_size, const int *n, const int *nthr, const int *nrhs, const int *panel_height, \
      const int *nsuper, const int *first, const int *last, ZEB_KIV_SOLVE_ARRAYS(T),              \
      const int *marks, ZEB_KIV_SOLVE_WORDS, const int *with_diagonal, int *error
#define ZEB_KIV_RANGE_SOLVE(name, T, R) void name(ZEB_KIV_RANGE_SOLVE_ARGUMENTS(T))
#define ZEB_KIV_RANGE_SOLVE_VBSR(name, T, R) \
  void name(ZEB_KIV_RANGE_SOLVE_ARGUMENTS(T), ZEB_KIV_SOLVE_BLOCKS)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_RANGE_SOLVE, blkslv_ll)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_RANGE_SOLVE_VBSR, blkslv_ll_vbsr)

/// zeb_kiv_blkslv_omp_vyn[_vbsr]: the same over all supernodes and on all threads; one column level
/// by level through the tree `ddist` of `parts` leaves, several in groups. For one column the
/// nsuper marks become -1; if the first was 777, the tree's table by leaf and level lies at `nrhs`.
#define ZEB_KIV_LEVEL_SOLVE_ARGUMENTS(T)                                                     \
  const int *block_size, const int *n, const int *unused, const int *nrhs,                   \
      const int *panel_height, const int *nsuper, ZEB_KIV_SOLVE_ARRAYS(T), const int *parts, \
      const int *ddist, int *marks, ZEB_KIV_SOLVE_WORDS, int *error
#define ZEB_KIV_LEVEL_SOLVE(name, T, R) void name(ZEB_KIV_LEVEL_SOLVE_ARGUMENTS(T))
#define ZEB_KIV_LEVEL_SOLVE_VBSR(name, T, R) \
  void name(ZEB_KIV_LEVEL_SOLVE_ARGUMENTS(T), ZEB_KIV_SOLVE_BLOCKS)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_LEVEL_SOLVE, blkslv_omp_vyn)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_LEVEL_SOLVE_VBSR, blkslv_omp_vyn_vbsr)

/// zeb_kiv_psol_fwgath_vortane[_vyn]: x(i) := b(perm(i)) from position `first` on. With `scaling`,
/// times the row's factor among the first n of `scale`, or divided by it for a symmetric type with
/// `divide`; an unsymmetric system that is not transposed takes the rows through `match_perm` and
/// their factors from the second n.
#define ZEB_KIV_GATHER(name, T, R)                                                      \
  void name(const int* nthreads, const int* n, const int* mtype, const int* nrhs, T* x, \
            const T* b, const int* perm, const int* match_perm, const R* scale,         \
            const int* scaling, const int* divide, const int* first, const int* trans)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_GATHER, psol_fwgath_vortane)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_GATHER, psol_fwgath_vortane_vyn)

/// zeb_kiv_psol_bwscat_vortane[_vyn]: the way back, into b (destination 1) or through the n values
/// of `work` into x (0). Here the transposed system takes `match_perm` and the second factors. The
/// name without _vyn also lowers `nthreads` to `nrhs` and `nrhs_cap`.
#define ZEB_KIV_SCATTER(name, T, R)                                                            \
  void name(const int* destination, int* nthreads, const int* n, const int* mtype,             \
            const int* nrhs, T* x, T* b, T* work, const int* perm, const R* scale,             \
            const int* match_perm, const int* nrhs_cap, const int* scaling, const int* divide, \
            const int* first, const int* trans)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_SCATTER, psol_bwscat_vortane)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_SCATTER, psol_bwscat_vortane_vyn)

/// zeb_kiv_diag_vortane: tests a diagonal matrix; the error is 0, or -i for a zero in row i. With
/// `solve` 1 it divides b into x, in `parts` blocks of rows, and with `copy_back` 1 copies x to b.
/// The real members count the signs; the complex ones take the conjugate if `conjugated` is 1.
#define ZEB_KIV_DIAGONAL_ARGUMENTS(T)                                                         \
  const int *n, const int *nrhs, const void *unused3, const void *unused4, const T *diagonal, \
      T *b, T *x, int *error, const int *copy_back, const int *solve, const int *parts
#define ZEB_KIV_DIAGONAL_REAL(name, T, R) \
  void name(ZEB_KIV_DIAGONAL_ARGUMENTS(T), int* positive, int* negative)
#define ZEB_KIV_DIAGONAL_COMPLEX(name, T, R) \
  void name(ZEB_KIV_DIAGONAL_ARGUMENTS(T), const int* conjugated, const void* unused13)
ZEB_DECLARE(ZEB_KIV_DIAGONAL_REAL(zeb_kiv_diag_vortane, double, double))
ZEB_DECLARE(ZEB_KIV_DIAGONAL_REAL(zeb_kiv_sp_diag_vortane, float, float))
ZEB_DECLARE(ZEB_KIV_DIAGONAL_COMPLEX(zeb_kiv_c_diag_vortane, zeb_complex_double, double))
ZEB_DECLARE(ZEB_KIV_DIAGONAL_COMPLEX(zeb_kiv_sp_c_diag_vortane, zeb_complex_float, float))

#define ZEB_KIV_CONTEXT_STEP(name, T, R) int name(zeb_kiv_context* context)

/// zeb_kiv_kiv_{fwd,bwd}_perm_sol: bring the context's right-hand sides into its work vectors, and
/// the solution out of them. They return 0.
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_STEP, kiv_fwd_perm_sol)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_STEP, kiv_bwd_perm_sol)

/// zeb_kiv_kiv_slv_omp_driver[_nrhs]: solve in the work vectors, with a factor in memory or on
/// disk. They return 0, or -2 when memory is refused or a kernel fails.
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_STEP, kiv_slv_omp_driver)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_STEP, kiv_slv_omp_driver_nrhs)

/// In modes 0 and 1 stores the counter in `panel` and then lowers it, not atomically. Any other
/// mode does nothing.
ZEB_DECLARE(void zeb_kiv_get_inv_panel(int* panel, int* counter, int mode))
ZEB_DECLARE(void zeb_kiv_sp_get_inv_panel(int* panel, int* counter, int mode))
