/// The serial vector kernels.

#include "core/blas/strided.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

// The complex norms below need lines of their own: their names carry two type letters, and they
// return the real type, such as float for zeb_complex_float.
ZEB_OPENBLAS_REAL(ZEB_NRM2, nrm2)
ZEB_OPENBLAS(scnrm2, ZEB_NRM2(, zeb_complex_float, float))
ZEB_OPENBLAS(dznrm2, ZEB_NRM2(, zeb_complex_double, double))

namespace zeb::core {
namespace {

/// For any increment but 1, the kernels of OpenBLAS read one step beyond the end of the vectors.
template <class T, bool conjugates_x, auto adjacent_dot>
void complex_dot(T* result, int n, const T* x, int incx, const T* y, int incy) {
  // Both increments must be 1 to get here; a single other one sends the whole product to the loop
  // below. The routine called stores the value through its last argument.
  if (incx == 1 && incy == 1) return adjacent_dot(n, x, 1, y, 1, result);
  const strided xs(n, x, incx), ys(n, y, incy);
  // The sum starts at 0, so an n of 0 or less skips the loop and still stores 0.
  T sum = 0;
  // Only x is ever conjugated. For x = 1 + 2i and y = 3 + i the term is 5 - 5i with conjugation
  // and 1 + 7i without.
  for (int i = 0; i < n; ++i) sum += (conjugates_x ? conjugate(xs[i]) : xs[i]) * ys[i];
  *result = sum;
}

}  // namespace
}  // namespace zeb::core

// The number after each name is the count of the routine's arguments, so it has to change with the
// signature.
#define ZEB_EXPORT_KERNELS(p, T, R)                          \
  ZEB_DEFINE(zeb_blas_x##p##copy, 5, zeb::openblas::p##copy) \
  ZEB_DEFINE(zeb_blas_x##p##swap, 5, zeb::openblas::p##swap) \
  ZEB_DEFINE(zeb_blas_x##p##scal, 4, zeb::openblas::p##scal) \
  ZEB_DEFINE(zeb_blas_x##p##rot, 7, zeb::openblas::p##rot)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_REAL_KERNELS(p, T, R)                         \
  ZEB_OPENBLAS(i##p##amax, ZEB_IAMAX(, T, R))                    \
  ZEB_DEFINE(zeb_blas_xi##p##amax, 3, zeb::openblas::i##p##amax) \
  ZEB_DEFINE(zeb_blas_x##p##axpy, 6, zeb::openblas::p##axpy)     \
  ZEB_DEFINE(zeb_blas_x##p##dot, 5, zeb::openblas::p##dot)       \
  ZEB_DEFINE(zeb_blas_x##p##nrm2, 3, zeb::openblas::p##nrm2)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_KERNELS)

// Fortran compilers disagree on how a complex result is returned; the C interface is unambiguous.
#define ZEB_EXPORT_COMPLEX_DOT(name, T, conjugates_x)                                   \
  extern "C" void cblas_##name##_sub(int n, const T* x, int incx, const T* y, int incy, \
                                     T* result);                                        \
  ZEB_DEFINE(zeb_blas_x##name, 6, zeb::core::complex_dot<T, conjugates_x, cblas_##name##_sub>)
#define ZEB_EXPORT_COMPLEX_DOTS(p, T, R) \
  ZEB_EXPORT_COMPLEX_DOT(p##dotc, T, true) ZEB_EXPORT_COMPLEX_DOT(p##dotu, T, false)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_DOTS)

ZEB_DEFINE(zeb_blas_xscnrm2, 3, zeb::openblas::scnrm2)
ZEB_DEFINE(zeb_blas_xdznrm2, 3, zeb::openblas::dznrm2)
