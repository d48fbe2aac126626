/// The serial Cholesky factorizations. They ask for no memory.
#pragma once

#include "zeb/lapack/potrf.h"
#include "zeb/overloads.hpp"

/// A whole matrix; checks its arguments as LAPACK does.
ZEB_DECLARE_ALL(ZEB_POTRF, zeb_lapack_x, potrf)

/// zeb_lapack_?potrf_local: factors a diagonal block of a larger matrix, whose column `previous`
/// (from 0) is the last one before it; every uplo but U means L. info counts from the block's first
/// column. The result is non-zero if the kernel itself failed, which this core's never does.
#define ZEB_POTRF_LOCAL(name, T, R)                                                             \
  int name(const char* uplo, const int* n, T* a, const int* lda, int* info, const int* threads, \
           const int* previous)
ZEB_DECLARE_ALL(ZEB_POTRF_LOCAL, zeb_lapack_, potrf_local)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_lapack_x, potrf)> potrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, potrf_local)> potrf_local;

}  // namespace zeb::core
