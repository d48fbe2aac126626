/// Matrix-matrix operations. Where beta is 0, C is not read.
#pragma once

#include "zeb/types.h"

/// zeb_blas_?gemm: C := alpha op(A) op(B) + beta C, with C m x n and k the inner dimension.
#define ZEB_GEMM(name, T, R)                                                                       \
  void name(const char* transa, const char* transb, const int* m, const int* n, const int* k,      \
            const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta, \
            T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_GEMM, zeb_blas_, gemm)

/// zeb_blas_?symm, ?hemm: C := alpha A B + beta C (side L) or alpha B A + beta C, with A symmetric
/// or Hermitian and given by one triangle.
#define ZEB_SYMM(name, T, R)                                                                \
  void name(const char* side, const char* uplo, const int* m, const int* n, const T* alpha, \
            const T* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c,    \
            const int* ldc)
ZEB_DECLARE_ALL(ZEB_SYMM, zeb_blas_, symm)
ZEB_DECLARE_COMPLEX(ZEB_SYMM, zeb_blas_, hemm)

/// zeb_blas_?syrk, ?herk: one triangle of C := alpha op(A) op(A)' + beta C, with op(A) n x k.
/// The prime is the transpose for syrk and the conjugate transpose for herk, whose scalars are
/// real. op(A) is A for trans N, and A' for trans T (syrk) or C (herk, real syrk). uplo is U or L;
/// the other triangle is neither read nor written.
#define ZEB_RANK_K(name, T, Scalar)                                                               \
  void name(const char* uplo, const char* trans, const int* n, const int* k, const Scalar* alpha, \
            const T* a, const int* lda, const Scalar* beta, T* c, const int* ldc)
#define ZEB_SYRK(name, T, R) ZEB_RANK_K(name, T, T)
#define ZEB_HERK(name, T, R) ZEB_RANK_K(name, T, R)
ZEB_DECLARE_ALL(ZEB_SYRK, zeb_blas_, syrk)
ZEB_DECLARE_COMPLEX(ZEB_HERK, zeb_blas_, herk)

/// zeb_blas_?syrk_direct: syrk by one kernel call on the calling thread.
ZEB_DECLARE_ALL(ZEB_SYRK, zeb_blas_, syrk_direct)

/// zeb_blas_?syr2k, ?her2k: one triangle of C := P + P' + beta C, with P = alpha op(A) op(B)'.
/// The prime and the options are those of syrk and herk; of her2k's scalars only beta is real.
#define ZEB_RANK_2K(name, T, Beta)                                                           \
  void name(const char* uplo, const char* trans, const int* n, const int* k, const T* alpha, \
            const T* a, const int* lda, const T* b, const int* ldb, const Beta* beta, T* c,  \
            const int* ldc)
#define ZEB_SYR2K(name, T, R) ZEB_RANK_2K(name, T, T)
#define ZEB_HER2K(name, T, R) ZEB_RANK_2K(name, T, R)
ZEB_DECLARE_ALL(ZEB_SYR2K, zeb_blas_, syr2k)
ZEB_DECLARE_COMPLEX(ZEB_HER2K, zeb_blas_, her2k)

/// zeb_blas_?trmm: B := alpha op(A) B (side L) or alpha B op(A), with A triangular and B m x n.
/// zeb_blas_?trsm: the same with the inverse of op(A).
#define ZEB_TRMM(name, T, R)                                                              \
  void name(const char* side, const char* uplo, const char* transa, const char* diag,     \
            const int* m, const int* n, const T* alpha, const T* a, const int* lda, T* b, \
            const int* ldb)
ZEB_DECLARE_ALL(ZEB_TRMM, zeb_blas_, trmm)
ZEB_DECLARE_ALL(ZEB_TRMM, zeb_blas_, trsm)

/// zeb_blas_?trsm_direct: ?trsm by the serial kernel.
ZEB_DECLARE_ALL(ZEB_TRMM, zeb_blas_, trsm_direct)

/// zeb_blas_?ptrmm (real): reserved. The core does not provide it, says so and ends the process.
#define ZEB_PTRMM(name, T, R) void name(void)
ZEB_DECLARE_REAL(ZEB_PTRMM, zeb_blas_, ptrmm)
