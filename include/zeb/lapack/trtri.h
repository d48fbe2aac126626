/// The inverse of a triangular matrix.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?trtri: overwrites the triangle U or L of A with its inverse, in parallel. With diag
/// U the diagonal counts as ones and is not touched. A positive info is the first diagonal element
/// that is zero, a negative one the position of a wrong argument; A is then unchanged.
#define ZEB_TRTRI(name, T, R) \
  void name(const char* uplo, const char* diag, const int* n, T* a, const int* lda, int* info)
ZEB_DECLARE_ALL(ZEB_TRTRI, zeb_lapack_, trtri)
