/// Matrix-vector operations. All but gemv run on the calling thread. Where beta is 0, y is not
/// read.
#pragma once

#include "zeb/types.h"

/// zeb_blas_?gemv: y := alpha op(A) x + beta y, with A m x n. A result of 200 elements or more
/// is shared among the physical cores, whatever the calling thread's override says. If m or n is 0,
/// y stays as it is, even where beta is 0.
#define ZEB_GEMV(name, T, R)                                                           \
  void name(const char* trans, const int* m, const int* n, const T* alpha, const T* a, \
            const int* lda, const T* x, const int* incx, const T* beta, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_GEMV, zeb_blas_, gemv)

/// zeb_blas_?symv (real): y := alpha A x + beta y, with A symmetric and given by one triangle.
#define ZEB_SYMV(name, T, R)                                                            \
  void name(const char* uplo, const int* n, const T* alpha, const T* a, const int* lda, \
            const T* x, const int* incx, const T* beta, T* y, const int* incy)
ZEB_DECLARE_REAL(ZEB_SYMV, zeb_blas_, symv)

/// zeb_blas_?trmv: x := op(A) x, with A triangular. zeb_blas_?trsv: the same with the inverse.
#define ZEB_TRMV(name, T, R)                                                                 \
  void name(const char* uplo, const char* trans, const char* diag, const int* n, const T* a, \
            const int* lda, T* x, const int* incx)
ZEB_DECLARE_ALL(ZEB_TRMV, zeb_blas_, trmv)
ZEB_DECLARE_ALL(ZEB_TRMV, zeb_blas_, trsv)

/// zeb_blas_?ger (real), ?geru, ?gerc (complex): A := alpha x y' + A; ?gerc conjugates y.
#define ZEB_GER(name, T, R)                                                                      \
  void name(const int* m, const int* n, const T* alpha, const T* x, const int* incx, const T* y, \
            const int* incy, T* a, const int* lda)
ZEB_DECLARE_REAL(ZEB_GER, zeb_blas_, ger)
ZEB_DECLARE_COMPLEX(ZEB_GER, zeb_blas_, geru)
ZEB_DECLARE_COMPLEX(ZEB_GER, zeb_blas_, gerc)

/// zeb_blas_?syr (real): one triangle of A := alpha x x' + A.
#define ZEB_SYR(name, T, R)                                                                    \
  void name(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, T* a, \
            const int* lda)
ZEB_DECLARE_REAL(ZEB_SYR, zeb_blas_, syr)

/// zeb_blas_?syr2 (real): one triangle of A := alpha (x y' + y x') + A.
#define ZEB_SYR2(name, T, R)                                                             \
  void name(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, \
            const T* y, const int* incy, T* a, const int* lda)
ZEB_DECLARE_REAL(ZEB_SYR2, zeb_blas_, syr2)
