/// Copies between a packed triangle and a full array, on the calling thread.
///
/// AP holds the triangle U or L of a matrix of order n, column after column. The rows x cols block
/// that begins at element (i, j) of that matrix, counted from 1, must begin inside the triangle;
/// what of it lies outside is neither read nor written. A holds the block as it is (trans N),
/// transposed (T) or conjugate-transposed (C). A wrong argument is reported by info alone.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?tppack: from A to AP.
#define ZEB_TPPACK(name, T, R)                                                                    \
  void name(const char* uplo, const char* trans, const int* n, T* ap, const int* i, const int* j, \
            const int* rows, const int* cols, const T* a, const int* lda, int* info)
ZEB_DECLARE_ALL(ZEB_TPPACK, zeb_lapack_, tppack)

/// zeb_lapack_?tpunpack: from AP to A.
#define ZEB_TPUNPACK(name, T, R)                                                          \
  void name(const char* uplo, const char* trans, const int* n, const T* ap, const int* i, \
            const int* j, const int* rows, const int* cols, T* a, const int* lda, int* info)
ZEB_DECLARE_ALL(ZEB_TPUNPACK, zeb_lapack_, tpunpack)
