/// The rarer vector kernels: mixed precisions, sums of magnitudes, modified rotations, and the
/// symmetric update of rank 1.

#include <cmath>
#include <cstddef>
#include <numeric>

#include "core/blas/strided.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace {

/// OpenBLAS sums runs of 32 products in single precision, which defeats the purpose.
double dsdot(int n, const float* x, int incx, const float* y, int incy) {
  const strided xs(n, x, incx), ys(n, y, incy);
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += double{xs[i]} * ys[i];
  return sum;
}

float sdsdot(int n, float sb, const float* x, int incx, const float* y, int incy) {
  return static_cast<float>(sb + dsdot(n, x, incx, y, incy));
}

/// The sum of |x(i)| over adjacent numbers, in independent partial sums that fill the registers.
template <class R>
ZEB_CLONED R sum_of_magnitudes(std::ptrdiff_t count, const R* x) {
  constexpr int ways = 32;
  R partial[ways] = {};
  std::ptrdiff_t done = 0;
  for (; done + ways <= count; done += ways) {
    for (int way = 0; way < ways; ++way) partial[way] += std::abs(x[done + way]);
  }
  R sum = std::reduce(partial, partial + ways);
  for (; done < count; ++done) sum += std::abs(x[done]);
  return sum;
}

/// The scasum of OpenBLAS returns wrong sums on processors with AVX-512.
template <class T>
real_t<T> asum(int n, const T* x, int incx) {
  if (n <= 0 || incx <= 0) return 0;
  if (incx == 1) {
    return sum_of_magnitudes(std::ptrdiff_t{n} * reals_in<T>,
                             reinterpret_cast<const real_t<T>*>(x));
  }
  real_t<T> sum = 0;
  for (std::ptrdiff_t i = 0; i < n; ++i) sum += cabs1(x[i * incx]);
  return sum;
}

}  // namespace
}  // namespace zeb::core

ZEB_DEFINE(zeb_blas_xdsdot, 5, zeb::core::dsdot)
ZEB_DEFINE(zeb_blas_xsdsdot, 6, zeb::core::sdsdot)

/// Defines zeb_blas_x`name` as the OpenBLAS routine `name`.
#define ZEB_BORROW(name, count, SIGNATURE, T, R) \
  ZEB_OPENBLAS(name, SIGNATURE(, T, R))          \
  ZEB_DEFINE(zeb_blas_x##name, count, zeb::openblas::name)

#define ZEB_EXPORT_KERNELS(p, T, R)        \
  ZEB_BORROW(p##axpby, 7, ZEB_AXPBY, T, R) \
  ZEB_BORROW(i##p##amin, 3, ZEB_IAMAX, T, R)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_REAL_KERNELS(p, T, R)                 \
  ZEB_DEFINE(zeb_blas_x##p##asum, 3, zeb::core::asum<T>) \
  ZEB_BORROW(p##rotm, 6, ZEB_ROTM, T, R)                 \
  ZEB_BORROW(p##syr, 7, ZEB_SYR, T, R)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_KERNELS)

#define ZEB_EXPORT_MIXED_KERNELS(p, r, T, R)                \
  ZEB_DEFINE(zeb_blas_x##r##p##asum, 3, zeb::core::asum<T>) \
  ZEB_BORROW(p##r##scal, 4, ZEB_SCAL_BY_REAL, T, R)         \
  ZEB_BORROW(p##r##rot, 7, ZEB_ROT_BY_REAL, T, R)
ZEB_EXPORT_MIXED_KERNELS(c, s, zeb_complex_float, float)
ZEB_EXPORT_MIXED_KERNELS(z, d, zeb_complex_double, double)
