#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

ZEB_OPENBLAS_REAL(ZEB_NRM2, nrm2)
ZEB_OPENBLAS(scnrm2, ZEB_NRM2(, zeb_complex_float, float))
ZEB_OPENBLAS(dznrm2, ZEB_NRM2(, zeb_complex_double, double))

#define ZEB_EXPORT_KERNELS(p, T, R)                          \
  ZEB_DEFINE(zeb_blas_x##p##axpy, 6, zeb::openblas::p##axpy) \
  ZEB_DEFINE(zeb_blas_x##p##copy, 5, zeb::openblas::p##copy) \
  ZEB_DEFINE(zeb_blas_x##p##swap, 5, zeb::openblas::p##swap) \
  ZEB_DEFINE(zeb_blas_x##p##scal, 4, zeb::openblas::p##scal) \
  ZEB_DEFINE(zeb_blas_x##p##rot, 7, zeb::openblas::p##rot)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_REAL_KERNELS(p, T, R)                         \
  ZEB_OPENBLAS(i##p##amax, ZEB_IAMAX(, T, R))                    \
  ZEB_DEFINE(zeb_blas_xi##p##amax, 3, zeb::openblas::i##p##amax) \
  ZEB_DEFINE(zeb_blas_x##p##dot, 5, zeb::openblas::p##dot)       \
  ZEB_DEFINE(zeb_blas_x##p##nrm2, 3, zeb::openblas::p##nrm2)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_KERNELS)

// Fortran compilers disagree on how a complex result is returned; the C interface is unambiguous.
#define ZEB_EXPORT_COMPLEX_DOT(name, T)                                                   \
  extern "C" void cblas_##name##_sub(int n, const T* x, int incx, const T* y, int incy,   \
                                     T* result);                                          \
  void zeb_blas_x##name(T* result, const int* n, const T* x, const int* incx, const T* y, \
                        const int* incy) noexcept {                                       \
    cblas_##name##_sub(*n, x, *incx, y, *incy, result);                                   \
  }
#define ZEB_EXPORT_COMPLEX_DOTS(p, T, R) \
  ZEB_EXPORT_COMPLEX_DOT(p##dotc, T) ZEB_EXPORT_COMPLEX_DOT(p##dotu, T)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_DOTS)

ZEB_DEFINE(zeb_blas_xscnrm2, 3, zeb::openblas::scnrm2)
ZEB_DEFINE(zeb_blas_xdznrm2, 3, zeb::openblas::dznrm2)
