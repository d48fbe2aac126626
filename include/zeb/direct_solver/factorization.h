/// The layer's drivers of the factorization in memory. zeb_kiv_vortane calls them on the arrays of
/// its analysis, which they trust; an application has no need to.
///
/// Every argument is an address, and what the arrays hold counts from 1. Although they are named
/// after Cholesky they factorize all types: `has_u` is 1 for L U, `factor_kind` is 0 for Cholesky
/// and for L U with row pivots only, `conj_sign` is -1 for a Hermitian matrix, and
/// `diagonal_pivoting` is 0 for Bunch-Kaufman. The load is scaled if `factor_kind` is 2 and
/// `scale_flag` above 0. On entry ready[0] is not 0 if the blocks of the matrix are row-major.
///
/// The error is 0, the caller's (block) column at which Cholesky failed, -1 for any other failure
/// of a kernel or for a stop request, or -2 for memory.
#pragma once

#include "zeb/direct_solver.h"

/// The task queue, on all cores whatever the override. With `schur_mode` not 0 the last `ns`
/// columns are left unfactored and copied to `schur_dense`, row-major; with 2 they are factored
/// afterwards. With `diagonal_flag` 1 the diagonals of matrix and factor are kept.
#define ZEB_KIV_BLKL_LL_PARAMETERS(T, R)                                                          \
  const void *unused_1, const int *value_scale_index, const T *a_values, const void *unused_4,    \
      const int *n, const int *nsuper, const void *unused_7, const int *index_start,              \
      const int *row_index, const zeb_kiv_offset *value_start, T *factor_values,                  \
      const void *unused_12, const void *unused_13, const zeb_kiv_offset *update_buffer_blocks,   \
      const void *unused_15, const int *update_count, const int *update_start,                    \
      const int *column_super, const int *super_start, int *pivots, const int *assembly_start,    \
      const zeb_kiv_offset *assembly_target, const int *assembly_source, const int *perm,         \
      const void *unused_25, const void *unused_26, int *error, const void *unused_28,            \
      const zeb_kiv_offset *u_value_start, T *u_values, const int *u_assembly_start,              \
      const zeb_kiv_offset *u_assembly_target, int *column_pivots, int *perturbed,                \
      const R *pivot_threshold, const R *scale, const int *diagonal_pivoting,                     \
      const int *scale_flag, int *negative, int *positive, const int *assembly_scale, int *ready, \
      const int *update_super, const int *update_rows, const int *has_u, const int *factor_kind,  \
      const int *conj_sign, const int *schur_mode, const int *ns, T *schur_dense,                 \
      T *matrix_diagonal, T *factor_diagonal, const int *diagonal_flag, const int *block_size,    \
      const int *order
#define ZEB_KIV_BLKL_LL(name, T, R) void name(ZEB_KIV_BLKL_LL_PARAMETERS(T, R))

/// The many-core drivers walk the supernodes on the calling thread, report their progress, and
/// leave it to the kernels to go parallel. `node_range` holds the ranges of `part_count` leaves of
/// the tree, then that of all inner nodes. `order` is written.
#define ZEB_KIV_BLKL_OMP_VYN_PARAMETERS(T, R)                                                      \
  const void *unused_1, const int *value_scale_index, const T *a_values, const int *worker_count,  \
      const int *n, const int *nsuper, const zeb_kiv_offset *work_total, const void *unused_8,     \
      const int *index_start, const int *row_index, const zeb_kiv_offset *value_start,             \
      T *factor_values, int *row_map, int *int_work, const zeb_kiv_offset *update_buffer_blocks,   \
      T *update_buffer, const int *update_count, const int *update_start, const int *column_super, \
      const int *super_start, int *pivots, const int *assembly_start,                              \
      const zeb_kiv_offset *assembly_target, const int *assembly_source, const int *perm,          \
      const void *unused_26, const int *node_range, const int *part_count, const int *msglvl,      \
      int *error, const void *unused_31, const zeb_kiv_offset *u_value_start, T *u_values,         \
      const int *u_assembly_start, const zeb_kiv_offset *u_assembly_target, int *column_pivots,    \
      int *perturbed, const R *pivot_threshold, const R *scale, const int *diagonal_pivoting,      \
      const int *scale_flag, int *negative, int *positive, const int *assembly_scale, int *ready,  \
      const int *pdist_input_a, const int *pdist_input_b, const int *update_super,                 \
      const int *update_rows, const int *has_u, const int *factor_kind, const int *conj_sign,      \
      int *order, const int *super_parent, const int *block_size
#define ZEB_KIV_BLKL_OMP_VYN(name, T, R) void name(ZEB_KIV_BLKL_OMP_VYN_PARAMETERS(T, R))

/// Both with variable blocks, of which `block_size` is the largest. They have neither U nor a Schur
/// complement.
#define ZEB_KIV_VARIABLE_BLOCK_PARAMETERS                                                          \
  const zeb_kiv_offset *vbsr_xlnz, const int *vbsr_row_offset, const zeb_kiv_offset *vbsr_a_start, \
      const int *vbsr_starts
#define ZEB_KIV_BLKL_LL_VBSR(name, T, R)                             \
  void name(ZEB_KIV_BLKL_LL_PARAMETERS(T, R), const void* unused_56, \
            ZEB_KIV_VARIABLE_BLOCK_PARAMETERS)
#define ZEB_KIV_BLKL_OMP_VYN_VBSR(name, T, R) \
  void name(ZEB_KIV_BLKL_OMP_VYN_PARAMETERS(T, R), ZEB_KIV_VARIABLE_BLOCK_PARAMETERS)

struct zeb_kiv_context;

/// The context drivers hand the supernodes to the core's kernels, all at once or, on disk, in
/// ranges that fit a buffer. They gather a Schur complement, and the real ones have the diagonal
/// blocks of the inverse found. The result is 0 or -2; a kernel's failure is left in the context.
#define ZEB_KIV_FCT_OMP_DRIVER(name) int name(struct zeb_kiv_context* context)

#define ZEB_DECLARE_FACTOR_DRIVERS(sp, field, T, R)                                    \
  ZEB_DECLARE(ZEB_KIV_BLKL_LL(zeb_kiv_##sp##blkl_ll##field, T, R))                     \
  ZEB_DECLARE(ZEB_KIV_BLKL_LL_VBSR(zeb_kiv_##sp##blkl_ll_vbsr##field, T, R))           \
  ZEB_DECLARE(ZEB_KIV_BLKL_OMP_VYN(zeb_kiv_##sp##blkl_omp_vyn##field, T, R))           \
  ZEB_DECLARE(ZEB_KIV_BLKL_OMP_VYN_VBSR(zeb_kiv_##sp##blkl_omp_vyn_vbsr##field, T, R)) \
  ZEB_DECLARE(ZEB_KIV_FCT_OMP_DRIVER(zeb_kiv_##sp##kiv_fct_omp_driver##field))
ZEB_DECLARE_FACTOR_DRIVERS(, _real, double, double)
ZEB_DECLARE_FACTOR_DRIVERS(, _cmplx, zeb_complex_double, double)
ZEB_DECLARE_FACTOR_DRIVERS(sp_, _real, float, float)
ZEB_DECLARE_FACTOR_DRIVERS(sp_, _cmplx, zeb_complex_float, float)
