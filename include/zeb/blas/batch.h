/// Many problems in one call, arranged in groups.
///
/// The problems of a group share options, sizes, scalars and leading dimensions: those arrays have
/// one entry for each group. The arrays of matrices have one entry for each problem, group after
/// group; a group of size 0 or less has none. The problems run in that order and never at the same
/// time, so several may write the same matrix. `copy_flag`, by value, does not change the results:
/// unless it is 0, the kernels are given copies of the integers in place of the caller's.
#pragma once

#include "zeb/types.h"

/// zeb_blas_?gemm_batch: ?gemm for every problem. zeb_blas_?gemm3m_batch: ?gemm3m.
#define ZEB_GEMM_BATCH(name, T, R)                                                                 \
  void name(const char* transa_array, const char* transb_array, const int* m_array,                \
            const int* n_array, const int* k_array, const T* alpha_array, const T* const* a_array, \
            const int* lda_array, const T* const* b_array, const int* ldb_array,                   \
            const T* beta_array, T* const* c_array, const int* ldc_array, const int* group_count,  \
            const int* group_size, int copy_flag)
ZEB_DECLARE_ALL(ZEB_GEMM_BATCH, zeb_blas_, gemm_batch)
ZEB_DECLARE_COMPLEX(ZEB_GEMM_BATCH, zeb_blas_, gemm3m_batch)

/// zeb_blas_?trsm_batch: ?trsm for every problem; threaded only if there is one group of one.
#define ZEB_TRSM_BATCH(name, T, R)                                                                \
  void name(const char* side_array, const char* uplo_array, const char* transa_array,             \
            const char* diag_array, const int* m_array, const int* n_array, const T* alpha_array, \
            const T* const* a_array, const int* lda_array, T* const* b_array,                     \
            const int* ldb_array, const int* group_count, const int* group_size, int copy_flag)
ZEB_DECLARE_ALL(ZEB_TRSM_BATCH, zeb_blas_, trsm_batch)
