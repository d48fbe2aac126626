/// The core's small helpers for the sparse drivers.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

/// zeb_spblas_?zeros: clears n elements.
#define ZEB_ZEROS(name, T, R) void name(T* x, const int* n)
ZEB_DECLARE_ALL(ZEB_ZEROS, zeb_spblas_, zeros)

/// zeb_spblas_?ones sets a scalar to 1; ?neones negates it.
#define ZEB_ONES(name, T, R) void name(T* scalar)
ZEB_DECLARE_ALL(ZEB_ONES, zeb_spblas_, ones)
ZEB_DECLARE_ALL(ZEB_ONES, zeb_spblas_, neones)

/// zeb_spblas_?zerocheck: `nonzero` becomes 0 if the scalar is zero, else 1.
#define ZEB_ZEROCHECK(name, T, R) void name(const T* scalar, int* nonzero)
ZEB_DECLARE_ALL(ZEB_ZEROCHECK, zeb_spblas_, zerocheck)

/// zeb_spblas_?matcopy: C := A + beta C, both column-major and m x n.
#define ZEB_MATCOPY(name, T, R)                                                           \
  void name(const int* m, const int* n, T* c, const int* ldc, const T* a, const int* lda, \
            const T* beta)
ZEB_DECLARE_ALL(ZEB_MATCOPY, zeb_spblas_, matcopy)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_spblas_, zeros)> zeros;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, ones)> ones;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, neones)> neones;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, zerocheck)> zerocheck;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, matcopy)> matcopy;

}  // namespace zeb::core
