/// Relatives of ?gemm. They run on the calling thread unless they say otherwise.
#pragma once

#include "zeb/blas/level3.h"

/// zeb_blas_?gemm_direct: ?gemm by the serial kernel.
ZEB_DECLARE_ALL(ZEB_GEMM, zeb_blas_, gemm_direct)

/// zeb_blas_?gemm3m, ?gemm3m_direct (complex; two names for one routine): ?gemm from three real
/// products in place of four. Its error is small in norm, but not in each imaginary part.
ZEB_DECLARE_COMPLEX(ZEB_GEMM, zeb_blas_, gemm3m)
ZEB_DECLARE_COMPLEX(ZEB_GEMM, zeb_blas_, gemm3m_direct)

/// zeb_blas_?gemmt: one triangle of C := alpha op(A) op(B) + beta C, with C n x n.
#define ZEB_GEMMT(name, T, R)                                                                      \
  void name(const char* uplo, const char* transa, const char* transb, const int* n, const int* k,  \
            const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta, \
            T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_GEMMT, zeb_blas_, gemmt)

/// ?gemm with a real A and everything else complex. dzgemm takes about 100 KB of stack.
#define ZEB_MIXED_GEMM(name, T, R)                                                                 \
  void name(const char* transa, const char* transb, const int* m, const int* n, const int* k,      \
            const T* alpha, const R* a, const int* lda, const T* b, const int* ldb, const T* beta, \
            T* c, const int* ldc)
ZEB_DECLARE(ZEB_MIXED_GEMM(zeb_blas_scgemm, zeb_complex_float, float))
ZEB_DECLARE(ZEB_MIXED_GEMM(zeb_blas_dzgemm, zeb_complex_double, double))

/// zeb_blas_zeb_?gemm_direct_jit (real): ?gemm by the route that suits its size. A large product is
/// threaded unless the flag is 1.
#define ZEB_GEMM_JIT(name, T, R)                                                                   \
  void name(const char* transa, const char* transb, const int* m, const int* n, const int* k,      \
            const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta, \
            T* c, const int* ldc, const int* flag)
ZEB_DECLARE_REAL(ZEB_GEMM_JIT, zeb_blas_zeb_, gemm_direct_jit)
