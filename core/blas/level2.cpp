#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

#define ZEB_EXPORT_KERNELS(p, T, R)                           \
  ZEB_DEFINE(zeb_blas_x##p##gemv, 11, zeb::openblas::p##gemv) \
  ZEB_DEFINE(zeb_blas_x##p##trmv, 8, zeb::openblas::p##trmv)  \
  ZEB_DEFINE(zeb_blas_x##p##trsv, 8, zeb::openblas::p##trsv)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_REAL_KERNELS(p, T, R)                      \
  ZEB_DEFINE(zeb_blas_x##p##ger, 9, zeb::openblas::p##ger)    \
  ZEB_DEFINE(zeb_blas_x##p##symv, 10, zeb::openblas::p##symv) \
  ZEB_DEFINE(zeb_blas_x##p##syr2, 9, zeb::openblas::p##syr2)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_KERNELS)

#define ZEB_EXPORT_COMPLEX_KERNELS(p, T, R)                  \
  ZEB_DEFINE(zeb_blas_x##p##geru, 9, zeb::openblas::p##geru) \
  ZEB_DEFINE(zeb_blas_x##p##gerc, 9, zeb::openblas::p##gerc) \
  ZEB_DEFINE(zeb_blas_##p##hemv, 10, zeb::openblas::p##hemv) \
  ZEB_DEFINE(zeb_blas_##p##her2, 9, zeb::openblas::p##her2)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_KERNELS)
