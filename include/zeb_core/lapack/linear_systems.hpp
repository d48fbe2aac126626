/// The serial routines for band, tridiagonal, packed and indefinite systems.
#pragma once

#include "zeb/lapack/linear_systems.h"
#include "zeb/overloads.hpp"

// Declares serial factorizations and solves, one function for each element type a family covers.
// The Hermitian lahef, hetrs and hptrs exist for complex types alone and share their symmetric
// counterparts' argument lists, while pttrs needs separate lists for real and complex.
ZEB_DECLARE_ALL(ZEB_GBTRF, zeb_lapack_x, gbtrf)
ZEB_DECLARE_ALL(ZEB_GBTRS, zeb_lapack_x, gbtrs)
ZEB_DECLARE_ALL(ZEB_PBTRS, zeb_lapack_x, pbtrs)
ZEB_DECLARE_ALL(ZEB_TBTRS, zeb_lapack_x, tbtrs)
ZEB_DECLARE_ALL(ZEB_GTTRS, zeb_lapack_x, gttrs)
ZEB_DECLARE_REAL(ZEB_PTTRS_REAL, zeb_lapack_x, pttrs)
ZEB_DECLARE_COMPLEX(ZEB_PTTRS_COMPLEX, zeb_lapack_x, pttrs)
ZEB_DECLARE_ALL(ZEB_PPTRF, zeb_lapack_x, pptrf)
ZEB_DECLARE_ALL(ZEB_PPTRS, zeb_lapack_x, pptrs)
ZEB_DECLARE_ALL(ZEB_TPTRS, zeb_lapack_x, tptrs)
ZEB_DECLARE_ALL(ZEB_LASYF, zeb_lapack_x, lasyf)
ZEB_DECLARE_COMPLEX(ZEB_LASYF, zeb_lapack_x, lahef)
ZEB_DECLARE_ALL(ZEB_SYTRS, zeb_lapack_x, sytrs)
ZEB_DECLARE_COMPLEX(ZEB_SYTRS, zeb_lapack_x, hetrs)
ZEB_DECLARE_ALL(ZEB_SPTRS, zeb_lapack_x, sptrs)
ZEB_DECLARE_COMPLEX(ZEB_SPTRS, zeb_lapack_x, hptrs)

/// Relies on its entry's checks.
ZEB_DECLARE_ALL(ZEB_DTTRSB, zeb_lapack_ps_x, dttrsb)

namespace zeb::core {

// Only these four families get an overload set here, which lets templated callers choose the
// member by argument types.
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, gbtrf)> gbtrf;
// The prefix must repeat the declaration's, which has ps_ for this family alone.
inline constexpr overloads<ZEB_ALL(zeb_lapack_ps_x, dttrsb)> dttrsb;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, pptrf)> pptrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, pptrs)> pptrs;

}  // namespace zeb::core
