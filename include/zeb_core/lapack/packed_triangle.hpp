/// The kernels that copy between a packed triangle of order n and a full array. They copy what lies
/// in the triangle of the m x k block that begins at element (i, j), counted from 1, and leave
/// every other element of both arrays alone.
#pragma once

#include <algorithm>

#include "zeb/lapack/packed_triangle.h"
#include "zeb/overloads.hpp"
#include "zeb_core/split.hpp"

/// zeb_lapack_?pppack: from A to AP.
#define ZEB_PPPACK(name, T, R)                                                               \
  void name(const char* uplo, T* ap, const int* n, const int* i, const int* j, const int* m, \
            const int* k, const T* a, const int* lda)
ZEB_DECLARE_ALL(ZEB_PPPACK, zeb_lapack_, pppack)

/// zeb_lapack_?ppunpack: from AP to A.
#define ZEB_PPUNPACK(name, T, R)                                                                   \
  void name(const char* uplo, const T* ap, const int* n, const int* i, const int* j, const int* m, \
            const int* k, T* a, const int* lda)
ZEB_DECLARE_ALL(ZEB_PPUNPACK, zeb_lapack_, ppunpack)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_lapack_, pppack)> pppack;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, ppunpack)> ppunpack;

/// Those of `rows` that lie in the triangle in this column; all counted from 0.
constexpr share rows_in_triangle(char uplo, share rows, int column) {
  const int first = uplo == 'U' ? rows.first : std::max(rows.first, column);
  const int end = uplo == 'U' ? std::min(rows.end(), column + 1) : rows.end();
  return {first, end - first};
}

}  // namespace zeb::core
