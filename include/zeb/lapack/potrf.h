/// Cholesky factorizations of symmetric or Hermitian positive definite matrices.
#pragma once

#include "zeb/lapack/getrf.h"
#include "zeb/types.h"

/// zeb_lapack_?potrf: A = U' U (uplo U) or A = L L', in parallel. The factor overwrites that
/// triangle; the other one is not touched. A positive info is the order of the first leading minor
/// that is not positive definite; info may also be ZEB_INFO_KERNEL_FAILED. The arguments are
/// checked only where the call stays on its thread.
#define ZEB_POTRF(name, T, R) \
  void name(const char* uplo, const int* n, T* a, const int* lda, int* info)
ZEB_DECLARE_ALL(ZEB_POTRF, zeb_lapack_, potrf)
