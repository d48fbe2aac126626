/// One real reflector of a small order.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

/// ?larf for a contiguous v, unrolled for side L and orders up to 10. It does nothing for a size of
/// 0 or less.
#define ZEB_LARFX(name, T)                                                                \
  void name(const char* side, const int* m, const int* n, const T* v, const T* tau, T* c, \
            const int* ldc, T* work)
ZEB_DECLARE(ZEB_LARFX(zeb_lapack_slarfx, float))
ZEB_DECLARE(ZEB_LARFX(zeb_lapack_ps_dlarfx, double))

namespace zeb::core {

inline constexpr overloads<zeb_lapack_slarfx, zeb_lapack_ps_dlarfx> larfx;

}  // namespace zeb::core
