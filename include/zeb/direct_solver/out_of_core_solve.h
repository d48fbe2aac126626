/// The solves with a factor in the panel store, for zeb_kiv_vortane. They work in place in b, on
/// the threaded BLAS, and have the store bring each panel into its window when they need it.
///
/// `trans` is 0 for A, 1 for its transpose, 2 for its adjoint. Mode 0 runs all steps; 1, 2 and 3
/// the forward, diagonal and backward one, and between them the interchanges stay applied. `work`
/// has `nrhs` columns that hold the rows below any diagonal block. The forward step is left out if
/// the control record says that the factorization has done it. A failure goes to that record's
/// status: -11 for the store, -2 for memory.
#pragma once

#include "zeb/direct_solver.h"

#define ZEB_KIV_OOC_SOLVE_FIRST(T)                                                             \
  const int *ldb, const int *nrhs, const int *ldw, const void *unused_4, const int *nsuper,    \
      const void *unused_6, const int *super_start, const int *index_start, int *index_window, \
      const zeb_kiv_offset *value_start, T *l_window
#define ZEB_KIV_OOC_SOLVE_LAST \
  const void *unused_a, const void *unused_b, const int *mode, void *control

/// Cholesky.
#define ZEB_KIV_OOC_CHOLESKY_SOLVE(name, T)                                                     \
  void name(ZEB_KIV_OOC_SOLVE_FIRST(T), const int* trans, const void* unused_13, T* b, T* work, \
            ZEB_KIV_OOC_SOLVE_LAST)

/// L D L', by Bunch and Kaufman if `diagonal_pivoting` is 0. D is the store's diagonal record.
#define ZEB_KIV_OOC_LDL_SOLVE(name, T)                                                \
  void name(ZEB_KIV_OOC_SOLVE_FIRST(T), const int* trans, int* pivots, T* b, T* work, \
            const int* diagonal_pivoting, ZEB_KIV_OOC_SOLVE_LAST)

/// L U with row pivots, and with complete pivoting.
#define ZEB_KIV_OOC_LU_SOLVE(name, T)                                                     \
  void name(ZEB_KIV_OOC_SOLVE_FIRST(T), const zeb_kiv_offset* u_value_start, T* u_window, \
            const int* trans, int* pivots, T* b, T* work, ZEB_KIV_OOC_SOLVE_LAST)
#define ZEB_KIV_OOC_COMPLETE_LU_SOLVE(name, T)                                            \
  void name(ZEB_KIV_OOC_SOLVE_FIRST(T), const zeb_kiv_offset* u_value_start, T* u_window, \
            const int* trans, int* pivots, int* column_pivots, T* b, T* work,             \
            ZEB_KIV_OOC_SOLVE_LAST)

/// Expands MACRO(family, name, element type, whether Hermitian) for the nine solves of a precision.
#define ZEB_KIV_FOR_OOC_SOLVES(MACRO, sp, R, C)                    \
  MACRO(CHOLESKY, zeb_kiv_##sp##blkslvs_ooc_vortane, R, 0)         \
  MACRO(CHOLESKY, zeb_kiv_##sp##ch_blkslvs_ooc_vortane, C, 1)      \
  MACRO(LDL, zeb_kiv_##sp##blkldlslvs_ooc_vortane, R, 0)           \
  MACRO(LDL, zeb_kiv_##sp##c_blkslvs_ooc_vortane, C, 0)            \
  MACRO(LDL, zeb_kiv_##sp##ch_blkldlslvs_ooc_vortane, C, 1)        \
  MACRO(LU, zeb_kiv_##sp##blkslv_ooc_vortane, R, 0)                \
  MACRO(LU, zeb_kiv_##sp##c_blkslv_ooc_vortane, C, 0)              \
  MACRO(COMPLETE_LU, zeb_kiv_##sp##blkslv_unsym_ooc_vortane, R, 0) \
  MACRO(COMPLETE_LU, zeb_kiv_##sp##c_blkslv_unsym_ooc_vortane, C, 0)

#define ZEB_KIV_DECLARE_OOC_SOLVE(family, name, T, hermitian) \
  ZEB_DECLARE(ZEB_KIV_OOC_##family##_SOLVE(name, T))
ZEB_KIV_FOR_OOC_SOLVES(ZEB_KIV_DECLARE_OOC_SOLVE, , double, zeb_complex_double)
ZEB_KIV_FOR_OOC_SOLVES(ZEB_KIV_DECLARE_OOC_SOLVE, sp_, float, zeb_complex_float)
