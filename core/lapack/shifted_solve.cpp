/// The careful arithmetic of the scaled triangular solves.

#include <cmath>
#include <complex>
#include <type_traits>

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/magnitude.hpp"

// Fortran compilers disagree on how a complex result is returned; the real routine takes parts.
#define ZEB_LADIV_BY_PARTS(name, T, R) \
  void name(const R* x_re, const R* x_im, const R* y_re, const R* y_im, R* re, R* im)
ZEB_OPENBLAS_REAL(ZEB_LADIV_BY_PARTS, ladiv)
ZEB_OPENBLAS_REAL_MEMBERS(ZEB_LABAD, labad)

namespace zeb::core {
namespace {

/// Whether a number is so far from both ends of the range that a quotient needs no scaling.
template <class R>
bool is_moderate(std::complex<R> z) {
  constexpr R limit = std::is_same_v<R, float> ? 0x1p40 : 0x1p400;
  const R size = cabs1(z);
  return size > 1 / limit && size < limit;
}

/// LAPACK's routine looks up the machine constants anew for every quotient.
template <class T>
void divide(T& result, T x, T y) {
  if (is_moderate(x) && is_moderate(y)) {
    result = x / y;
  } else {
    real_t<T> re, im;
    openblas::ladiv(x.real(), x.imag(), y.real(), y.imag(), &re, &im);
    result = {re, im};
  }
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_LADIV(p, T, R) ZEB_DEFINE(zeb_lapack_##p##ladiv, 3, zeb::core::divide<T>)
#define ZEB_EXPORT_LABAD(p, T, R) ZEB_DEFINE(zeb_lapack_##p##labad, 2, zeb::openblas::p##labad)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_LADIV)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_LABAD)
