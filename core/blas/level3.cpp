#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

#define ZEB_EXPORT_KERNELS(p, T, R)                             \
  ZEB_DEFINE(zeb_blas_x##p##gemm, 13, zeb::openblas::p##gemm)   \
  ZEB_DEFINE(zeb_blas_x##p##symm, 12, zeb::openblas::p##symm)   \
  ZEB_DEFINE(zeb_blas_x##p##syrk, 10, zeb::openblas::p##syrk)   \
  ZEB_DEFINE(zeb_blas_x##p##syr2k, 12, zeb::openblas::p##syr2k) \
  ZEB_DEFINE(zeb_blas_x##p##trmm, 11, zeb::openblas::p##trmm)   \
  ZEB_DEFINE(zeb_blas_x##p##trsm, 11, zeb::openblas::p##trsm)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_HERMITIAN_KERNELS(p, T, R)                 \
  ZEB_DEFINE(zeb_blas_x##p##hemm, 12, zeb::openblas::p##hemm) \
  ZEB_DEFINE(zeb_blas_x##p##herk, 10, zeb::openblas::p##herk) \
  ZEB_DEFINE(zeb_blas_x##p##her2k, 12, zeb::openblas::p##her2k)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN_KERNELS)
