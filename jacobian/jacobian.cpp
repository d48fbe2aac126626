#include "zeb/jacobian.h"

#include <algorithm>
#include <cmath>

#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::poisson {
namespace {

/// Evaluates on both sides of x, which it restores, and returns the distance between the two.
template <class T, class Function>
T evaluate_around(T& x, T delta, Function evaluate, T* fplus, T* fminus) {
  const T middle = x;
  const bool is_small = std::abs(middle) < delta;
  x = is_small ? middle + delta : middle * (1 + delta);
  evaluate(fplus);
  x = is_small ? middle - delta : middle * (1 - delta);
  evaluate(fminus);
  x = middle;
  return is_small ? 2 * delta : middle * (2 * delta);
}

/// Whether delta is lost beside a 1: a relative step would leave its argument as it is, and all
/// derivatives would be 0.
template <class T>
bool loses_a_step(const T* x, int n, T delta) {
  return 1 + delta == 1 && std::any_of(x, x + n, [=](T value) { return std::abs(value) >= delta; });
}

/// `data` is the caller's pointer, or nothing.
template <class T, class... Data>
int jacobi(void (*func)(const int*, const int*, const T*, T*, Data...), const int* n, const int* m,
           T* jac, T* x, const T* delta, Data... data) {
  if (!func || !n || !m || !jac || !x || !delta || (!data || ...)) return ZEB_TRS_BAD_ARGUMENT;
  if (*n <= 0 || *m <= 0 || !(*delta > 0)) return ZEB_TRS_BAD_ARGUMENT;
  if (loses_a_step(x, *n, *delta)) return ZEB_TRS_BAD_ARGUMENT;

  const scratch<T> fplus(*m);
  if (!fplus) return ZEB_TRS_NO_MEMORY;
  const scratch<T> fminus(*m);
  if (!fminus) return ZEB_TRS_NO_MEMORY;

  const auto evaluate = [&](T* f) { func(m, n, x, f, data...); };
  for (int j = 0; j < *n; ++j) {
    const T step = evaluate_around(x[j], *delta, evaluate, fplus.data(), fminus.data());
    core::axpy(*m, T{-1}, fminus.data(), 1, fplus.data(), 1);
    const T factor = static_cast<T>(1.0 / step);
    if (factor != 0) {
      layer::scal(*m, factor, fplus.data(), 1);
    } else {  // Beside an infinite argument. There ?scal would clear a NaN.
      for (int i = 0; i < *m; ++i) fplus[i] *= factor;
    }
    core::copy(*m, fplus.data(), 1, at(jac, *m, 0, j), 1);
  }
  return ZEB_TRS_SUCCESS;
}

}  // namespace
}  // namespace zeb::poisson

#define ZEB_EXPORT_JACOBI(p, T, R)                                 \
  ZEB_DEFINE_LONG(ZEB_JACOBI(zeb_trs_##p##jacobi, T, R),           \
                  zeb::poisson::jacobi(func, n, m, jac, x, delta)) \
  ZEB_DEFINE_LONG(ZEB_JACOBIX(zeb_trs_##p##jacobix, T, R),         \
                  zeb::poisson::jacobi(func, n, m, jac, x, delta, data))
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_JACOBI)
