/// The serial routines under the tridiagonal eigensolvers, all with LAPACK's arguments.
#pragma once

#include "zeb/lapack/tridiagonal_eigen.h"
#include "zeb/overloads.hpp"

ZEB_DECLARE_REAL(ZEB_LAED0_REAL, zeb_lapack_x, laed0)
ZEB_DECLARE_COMPLEX(ZEB_LAED0_COMPLEX, zeb_lapack_x, laed0)
ZEB_DECLARE_REAL(ZEB_LAED2, zeb_lapack_x, laed2)
ZEB_DECLARE_REAL(ZEB_LAED3, zeb_lapack_x, laed3)

/// zeb_lapack_?larnv: n random numbers, uniform on (0, 1) or (-1, 1) or normal for the
/// distributions 1, 2 and 3. Advances the seed of four integers.
#define ZEB_LARNV(name, T, R) void name(const int* distribution, int* seed, const int* n, T* x)
ZEB_DECLARE_REAL(ZEB_LARNV, zeb_lapack_, larnv)

/// zeb_lapack_?lagtf: factors a tridiagonal matrix less `shift` times the identity, in place and
/// with partial pivoting.
#define ZEB_LAGTF(name, T, R)                                                                  \
  void name(const int* n, T* diagonal, const T* shift, T* above, T* below, const T* tolerance, \
            T* second_above, int* pivots, int* info)
ZEB_DECLARE_REAL(ZEB_LAGTF, zeb_lapack_, lagtf)

/// zeb_lapack_?lagts: solves with those factors. Job -1 perturbs small pivots by the tolerance,
/// which it chooses and writes back if it is not positive.
#define ZEB_LAGTS(name, T, R)                                                                \
  void name(const int* job, const int* n, const T* diagonal, const T* above, const T* below, \
            const T* second_above, const int* pivots, T* x, T* tolerance, int* info)
ZEB_DECLARE_REAL(ZEB_LAGTS, zeb_lapack_, lagts)

namespace zeb::core {

inline constexpr overloads<ZEB_REAL(zeb_lapack_x, laed0)> laed0;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, larnv)> larnv;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, lagtf)> lagtf;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, lagts)> lagts;

}  // namespace zeb::core
