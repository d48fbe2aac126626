#include "zeb_core/lapack/auxiliary.hpp"

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"

ZEB_OPENBLAS_ALL(ZEB_LACPY, lacpy)
ZEB_OPENBLAS_ALL(ZEB_LASET, laset)
ZEB_OPENBLAS_ALL(ZEB_LARFG, larfg)
ZEB_OPENBLAS_REAL_MEMBERS(ZEB_LAMCH, lamch)

#define ZEB_EXPORT_AUXILIARIES(p, T, R)                          \
  ZEB_DEFINE(zeb_lapack_x##p##lacpy, 7, zeb::openblas::p##lacpy) \
  ZEB_DEFINE(zeb_lapack_x##p##laset, 7, zeb::openblas::p##laset) \
  ZEB_DEFINE(zeb_lapack_##p##larfg, 5, zeb::openblas::p##larfg)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_AUXILIARIES)

ZEB_DEFINE(zeb_lapack_slamch, 1, zeb::openblas::slamch)
ZEB_DEFINE(zeb_lapack_dlamch, 1, zeb::openblas::dlamch)
