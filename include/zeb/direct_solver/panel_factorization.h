/// The layer's drivers of the factorization on the core's panel store. zeb_kiv_vortane calls them
/// on the arrays of its analysis, which they trust; an application has no need to.
///
/// Every argument is an address, and what the arrays hold counts from 1. `factor_values`,
/// `u_values`, `row_index`, the target lists and the assembly lists are buffers, which the store
/// fills. A driver runs on the calling thread and leaves it to its kernels to go parallel. In
/// phases 13 and 23 with one right-hand side it does the forward substitution on the way, unless
/// the control record forbids it; `transpose_mode` is then 1 for the transposed system and 2 for
/// the conjugate-transposed one.
///
/// The error is 0, the caller's column at which Cholesky failed, -1 for another failure of a kernel
/// or for a stop request, or -2 for memory. After a failure of the store it is the store's status,
/// and the status in the control record is -11.
#pragma once

#include "zeb/direct_solver.h"

#define ZEB_KIV_PANEL_FRONT(T)                                                                    \
  const void *unused_1, const int *value_scale_index, const T *a_values, const int *nsuper,       \
      const int *slice_count, const int *int_work_len, const zeb_kiv_offset *factor_len,          \
      const void *unused_8, const int *index_start, int *row_index,                               \
      const zeb_kiv_offset *value_start, T *factor_values, const int *transpose_mode,             \
      int *int_work_a, int *int_work_b, const zeb_kiv_offset *dbl_work_len, T *dbl_work,          \
      const int *update_count, int *update_next, const int *column_super, const int *super_start, \
      int *pivots, const int *assembly_start, zeb_kiv_offset *assembly_target,                    \
      int *assembly_source, const int *perm, const void *unused_27, const int *node_range,        \
      const int *node_count, const int *msglvl, int *error, const void *unused_32,                \
      T *matrix_diagonal, T *factor_diagonal, const int *diagonal_flag, const int *matrix_type

#define ZEB_KIV_PANEL_BACK(T)                                                                   \
  const int *update_first, const void *unused_a, const void *unused_b, const int *target_start, \
      int *target_column, int *target_trail, int *update_source, int *update_trail,             \
      void *ooc_control, const void *unused_c, const int *nrhs, T *rhs, const int *rhs_work_factor

#define ZEB_KIV_PANEL_U(T)                                                       \
  const zeb_kiv_offset *u_value_start, T *u_values, const int *u_assembly_start, \
      zeb_kiv_offset *u_assembly_target

/// Cholesky.
#define ZEB_KIV_PANEL_LL(name, T, R) \
  void name(ZEB_KIV_PANEL_FRONT(T), const void* unused_37, ZEB_KIV_PANEL_BACK(T))

/// L D L', with Bunch and Kaufman's pivots if `diagonal_pivoting` is 0.
#define ZEB_KIV_PANEL_LDL(name, T, R)                                                          \
  void name(ZEB_KIV_PANEL_FRONT(T), int* perturbed, const R* pivot_threshold, const R* scale,  \
            const int* diagonal_pivoting, const int* scale_flag, int* negative, int* positive, \
            int* assembly_scale, ZEB_KIV_PANEL_BACK(T))

/// L U with row pivots. Neither this nor the next reports a pivot that cannot serve.
#define ZEB_KIV_PANEL_LU(name, T, R)                                           \
  void name(ZEB_KIV_PANEL_FRONT(T), const void* unused_37, ZEB_KIV_PANEL_U(T), \
            const void* unused_42, ZEB_KIV_PANEL_BACK(T))

/// L U with complete pivoting. The row factors follow the first `int_work_len` of `scale`.
#define ZEB_KIV_PANEL_LU_UNSYM(name, T, R)                                                         \
  void name(ZEB_KIV_PANEL_FRONT(T), const void* unused_37, ZEB_KIV_PANEL_U(T), int* column_pivots, \
            int* perturbed, const R* pivot_threshold, const R* scale, const int* scale_flag,       \
            int* assembly_scale, ZEB_KIV_PANEL_BACK(T))

/// Expands MACRO(family, name, element type, its real type, whether Hermitian) for all drivers.
#define ZEB_KIV_PANEL_DRIVERS_IN(MACRO, sp, R, C)                     \
  MACRO(LL, zeb_kiv_##sp##blkl_ooc_omp_vortane, R, R, 0)              \
  MACRO(LL, zeb_kiv_##sp##ch_blkl_ooc_omp_vortane, C, R, 1)           \
  MACRO(LDL, zeb_kiv_##sp##blkldl_ooc_omp_vortane, R, R, 0)           \
  MACRO(LDL, zeb_kiv_##sp##c_blkl_ooc_omp_vortane, C, R, 0)           \
  MACRO(LDL, zeb_kiv_##sp##ch_blkldl_ooc_omp_vortane, C, R, 1)        \
  MACRO(LU, zeb_kiv_##sp##blklu_ooc_omp_vortane, R, R, 0)             \
  MACRO(LU, zeb_kiv_##sp##c_blklu_ooc_omp_vortane, C, R, 0)           \
  MACRO(LU_UNSYM, zeb_kiv_##sp##blklu_unsym_ooc_omp_vortane, R, R, 0) \
  MACRO(LU_UNSYM, zeb_kiv_##sp##c_blklu_unsym_ooc_omp_vortane, C, R, 0)
#define ZEB_KIV_FOR_PANEL_DRIVERS(MACRO)                        \
  ZEB_KIV_PANEL_DRIVERS_IN(MACRO, , double, zeb_complex_double) \
  ZEB_KIV_PANEL_DRIVERS_IN(MACRO, sp_, float, zeb_complex_float)

#define ZEB_KIV_DECLARE_PANEL_DRIVER(family, name, T, R, hermitian) \
  ZEB_DECLARE(ZEB_KIV_PANEL_##family(name, T, R))
ZEB_KIV_FOR_PANEL_DRIVERS(ZEB_KIV_DECLARE_PANEL_DRIVER)
