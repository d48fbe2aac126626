/// The LAPACK entries that only hand their call to the core.

#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"

#define ZEB_FORWARD(name, count) ZEB_DEFINE(zeb_lapack_##name, count, zeb_lapack_x##name)

#define ZEB_EXPORT_FORWARDERS(p, T, R) \
  ZEB_FORWARD(p##lacpy, 7)             \
  ZEB_FORWARD(p##laset, 7)             \
  ZEB_FORWARD(p##laswp, 7)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_FORWARDERS)

ZEB_FORWARD(ssytrd, 10)
ZEB_FORWARD(dsytrd, 10)
ZEB_FORWARD(chetrd, 10)
ZEB_FORWARD(zhetrd, 10)
