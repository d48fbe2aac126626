/// The factorizations of compact matrices: the layer's arguments, with the integers by address.
#pragma once

#include "zeb/lapack/compact.h"

#define ZEB_GETRFNP_COMPACT_PS(name, T, R) ZEB_GETRFNP_COMPACT_WITH(name, const int*, R)
#define ZEB_GETRINP_COMPACT_PS(name, T, R) ZEB_GETRINP_COMPACT_WITH(name, const int*, R)
#define ZEB_POTRF_COMPACT_PS(name, T, R) ZEB_POTRF_COMPACT_WITH(name, const int*, R)
ZEB_DECLARE_ALL(ZEB_GETRFNP_COMPACT_PS, zeb_lapack_ps_, getrfnp_compact_ps)
ZEB_DECLARE_ALL(ZEB_GETRINP_COMPACT_PS, zeb_lapack_ps_, getrinp_compact_ps)
ZEB_DECLARE_ALL(ZEB_POTRF_COMPACT_PS, zeb_lapack_ps_, potrf_compact_ps)
