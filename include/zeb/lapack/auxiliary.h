/// Copying, filling and permuting matrices, on the calling thread.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?lacpy: B := A, all of it or the triangle U or L.
#define ZEB_LACPY(name, T, R)                                                               \
  void name(const char* uplo, const int* m, const int* n, const T* a, const int* lda, T* b, \
            const int* ldb)
ZEB_DECLARE_ALL(ZEB_LACPY, zeb_lapack_, lacpy)

/// zeb_lapack_?laset: beta on the diagonal and alpha off it, everywhere or in the triangle U or L.
#define ZEB_LASET(name, T, R)                                                                  \
  void name(const char* uplo, const int* m, const int* n, const T* alpha, const T* beta, T* a, \
            const int* lda)
ZEB_DECLARE_ALL(ZEB_LASET, zeb_lapack_, laset)

/// zeb_lapack_?laswp: exchanges row i with row ipiv(i) in n columns, for i = k1 to k2 (from 1). An
/// incx of -1 goes from k2 to k1, which undoes what 1 does.
#define ZEB_LASWP(name, T, R)                                                                  \
  void name(const int* n, T* a, const int* lda, const int* k1, const int* k2, const int* ipiv, \
            const int* incx)
ZEB_DECLARE_ALL(ZEB_LASWP, zeb_lapack_, laswp)
