/// The serial LU factorizations. They ask for no memory, and those that pivot check no argument.
#pragma once

#include "zeb/lapack/getrf.h"
#include "zeb/overloads.hpp"

/// A whole matrix; ?getf2 is what a driver calls where its block size leaves nothing to share out.
ZEB_DECLARE_ALL(ZEB_GETRF, zeb_lapack_x, getrf)
ZEB_DECLARE_ALL(ZEB_GETRF, zeb_lapack_, getf2)

ZEB_DECLARE_ALL(ZEB_GETRFNPI, zeb_lapack_x, getrfnpi)

/// zeb_lapack_x?getrf_local, ?getrf_local: factor a block that begins `offset` rows and columns
/// into a larger matrix, for worker `thread`. Pivots and info count from the block's first row. The
/// result is 0, or non-zero if the block could not be factored; this core's kernels never fail.
#define ZEB_GETRF_LOCAL(name, T, R)                                                \
  int name(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info, \
           const int* thread, const int* offset)
ZEB_DECLARE_ALL(ZEB_GETRF_LOCAL, zeb_lapack_x, getrf_local)
ZEB_DECLARE_ALL(ZEB_GETRF_LOCAL, zeb_lapack_, getrf_local)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_lapack_x, getrf)> getrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, getf2)> getf2;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, getrfnpi)> getrfnpi;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, getrf_local)> xgetrf_local;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, getrf_local)> getrf_local;

}  // namespace zeb::core
