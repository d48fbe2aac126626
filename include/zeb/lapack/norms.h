/// Matrix norms, on the calling thread: the largest magnitude (norm M), the largest column sum (1
/// or O) or row sum (I), or the Frobenius norm (F or E). work holds a number for each row.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?lange: of an m x n matrix.
#define ZEB_LANGE(name, T, R) \
  R name(const char* norm, const int* m, const int* n, const T* a, const int* lda, R* work)
ZEB_DECLARE_ALL(ZEB_LANGE, zeb_lapack_, lange)

/// zeb_lapack_?lansy, ?lanhe: of a symmetric or Hermitian matrix, given by its triangle U or L.
#define ZEB_LANSY(name, T, R) \
  R name(const char* norm, const char* uplo, const int* n, const T* a, const int* lda, R* work)
ZEB_DECLARE_ALL(ZEB_LANSY, zeb_lapack_, lansy)
ZEB_DECLARE_COMPLEX(ZEB_LANSY, zeb_lapack_, lanhe)
