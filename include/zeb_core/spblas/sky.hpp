/// The core's skyline kernels. Profile i of `dim` is row i of a lower triangle or column i of an
/// upper one and ends with the diagonal; op transposes if `notrans` is 0. The profiles from `first`
/// on, counted from 1, take part. Dense operands are column-major. All stay on the calling thread.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

/// The products: C += alpha op(A) B, with n columns. A unit diagonal is left for the caller to add.
#define ZEB_SKY_PRODUCT_OPERANDS(T) \
  const T *alpha, const T *val, const int *pntr, const T *b, const int *ldb, T *c, const int *ldc

/// zeb_spblas_?skymmgk: A is triangular.
#define ZEB_SKYMMGK(name, T, R)                                                                   \
  void name(const int* notrans, const int* first, const int* dim, const int* n, const int* lower, \
            const int* nonunit, ZEB_SKY_PRODUCT_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_SKYMMGK, zeb_spblas_, skymmgk)

/// zeb_spblas_?skymmsk: A is symmetric.
#define ZEB_SKYMMSK(name, T, R)                                                 \
  void name(const int* first, const int* dim, const int* n, const int* nonunit, \
            ZEB_SKY_PRODUCT_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_SKYMMSK, zeb_spblas_, skymmsk)

/// zeb_spblas_?skymmkk: A is antisymmetric.
#define ZEB_SKYMMKK(name, T, R)                                                                   \
  void name(const int* notrans, const int* first, const int* dim, const int* n, const int* lower, \
            ZEB_SKY_PRODUCT_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_SKYMMKK, zeb_spblas_, skymmkk)

/// zeb_spblas_?skysvk: y := inv(op(A)) y, with A triangular.
#define ZEB_SKYSVK(name, T, R)                                                          \
  void name(const int* notrans, const int* first, const int* lower, const int* nonunit, \
            const int* dim, const T* val, const int* pntr, T* y)
ZEB_DECLARE_ALL(ZEB_SKYSVK, zeb_spblas_, skysvk)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_spblas_, skymmgk)> skymmgk;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, skymmsk)> skymmsk;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, skymmkk)> skymmkk;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, skysvk)> skysvk;

}  // namespace zeb::core
