/// The skyline drivers. They settle trivial scalars and every diagonal themselves, and never
/// conjugate.

#include "zeb/spblas/sky.h"

#include <algorithm>
#include <cmath>

#include "spblas/operands.hpp"
#include "spblas/options.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/spblas/sky.hpp"

namespace zeb::spblas {
namespace {

constexpr int first_profile = 1;

/// The last element of profile i.
template <class T>
T diagonal_element(const T* val, const int* pntr, int i) {
  return val[pntr[i + 1] - pntr[0] - 1];
}

template <class T>
T reciprocal(T x) {
  if constexpr (is_complex<T>) {
    // The squares of a huge or tiny x leave the range of numbers; a full division does not.
    const real_t<T> factor = 1 / (x.real() * x.real() + x.imag() * x.imag());
    if (std::isnormal(factor)) return conjugate(x) * factor;
  }
  return T{1} / x;
}

/// C += alpha D B for the first `order` rows.
template <class T>
void add_diagonal_product(int order, int n, T alpha, const T* val, const int* pntr, const T* b,
                          int ldb, T* c, int ldc) {
  for (int i = 0; i < order; ++i) {
    const T factor = alpha * diagonal_element(val, pntr, i);
    for (int j = 0; j < n; ++j) *at(c, ldc, i, j) += factor * *at(b, ldb, i, j);
  }
}

/// C += alpha M B for the profiles that a trapezoid has beyond its square of this order, as far as
/// they lie inside the matrix. They are rows of M, or else its columns.
template <class T>
void add_overhang(bool as_rows, int order, int profiles, int n, T alpha, const T* val,
                  const int* pntr, const T* b, int ldb, T* c, int ldc) {
  for (int profile = std::max(order, 0); profile < profiles; ++profile) {
    const T* value = val + (pntr[profile] - pntr[0]);
    for (int place = profile + 1 - (pntr[profile + 1] - pntr[profile]); place < order; ++place) {
      const T factor = alpha * *value++;
      const int row = as_rows ? profile : place, column = as_rows ? place : profile;
      for (int j = 0; j < n; ++j) *at(c, ldc, row, j) += factor * *at(b, ldb, column, j);
    }
  }
}

/// C := alpha op(A) B + beta C.
template <class T>
void mm(char transa, int m, int n, int k, T alpha, const char* matdescra, const T* val,
        const int* pntr, const T* b, int ldb, T beta, T* c, int ldc) {
  if (m == 0 || n == 0 || k == 0) return;
  const int notrans = transa == 'N';
  if (beta != T{1}) apply_beta(lines_of(notrans ? m : k, n), beta, c, ldc);
  if (alpha == T{0}) return;

  const spblas_descriptor a = decode(matdescra, sky_product_traits);
  // The kernels know one size only, and would pass B or C with more profiles than mn.
  const int lower = a.lower, nonunit = !a.unit, dim = a.lower ? m : k, mn = std::min(m, k);
  const auto add_identity = [&] { add_multiple(lines_of(mn, n), alpha, b, ldb, c, ldc); };
  if (a.type == 'T') {
    core::skymmgk(notrans, first_profile, mn, n, lower, nonunit, alpha, val, pntr, b, ldb, c, ldc);
    add_overhang(notrans == lower, mn, dim, n, alpha, val, pntr, b, ldb, c, ldc);
    if (a.unit) add_identity();
  } else if (a.type == 'S' || a.type == 'H') {
    core::skymmsk(first_profile, mn, n, nonunit, alpha, val, pntr, b, ldb, c, ldc);
    if (a.unit) add_identity();
  } else if (a.type == 'A') {
    core::skymmkk(notrans, first_profile, mn, n, lower, alpha, val, pntr, b, ldb, c, ldc);
  } else if (a.type == 'D' && !a.unit) {
    add_diagonal_product(mn, n, alpha, val, pntr, b, ldb, c, ldc);
  } else {
    add_identity();
  }
}

/// y := alpha op(A) x + beta y.
template <class T>
void mv(char transa, int m, int k, T alpha, const char* matdescra, const T* val, const int* pntr,
        const T* x, T beta, T* y) {
  mm(transa, m, 1, k, alpha, matdescra, val, pntr, x, transa == 'N' ? k : m, beta, y,
     transa == 'N' ? m : k);
}

/// C := alpha inv(op(A)) B. divide_row(i, d) divides row i of C by an element of a diagonal A.
template <class T, class DivideRow>
void solve(char transa, int m, int n, T alpha, const char* matdescra, const T* val, const int* pntr,
           const T* b, int ldb, T* c, int ldc, DivideRow divide_row) {
  if (m == 0 || n == 0) return;
  if (alpha == T{0}) return clear(lines_of(m, n), c, ldc);
  copy_and_scale(lines_of(m, n), alpha != T{1}, alpha, b, ldb, c, ldc);

  const spblas_descriptor a = decode(matdescra, sky_solve_traits);
  const int notrans = transa == 'N', lower = a.lower, nonunit = !a.unit;
  if (a.type != 'D') {
    for (int j = 0; j < n; ++j) {
      core::skysvk(notrans, first_profile, lower, nonunit, m, val, pntr, at(c, ldc, 0, j));
    }
  } else if (!a.unit) {
    for (int i = 0; i < m; ++i) divide_row(i, diagonal_element(val, pntr, i));
  }
}

template <class T>
void sv(char transa, int m, T alpha, const char* matdescra, const T* val, const int* pntr,
        const T* x, T* y) {
  solve(transa, m, 1, alpha, matdescra, val, pntr, x, m, y, m,
        [y](int i, T d) { y[i] = is_complex<T> ? y[i] * reciprocal(d) : y[i] / d; });
}

template <class T>
void sm(char transa, int m, int n, T alpha, const char* matdescra, const T* val, const int* pntr,
        const T* b, int ldb, T* c, int ldc) {
  solve(transa, m, n, alpha, matdescra, val, pntr, b, ldb, c, ldc,
        [=](int i, T d) { layer::scal(n, reciprocal(d), c + i, ldc); });
}

}  // namespace
}  // namespace zeb::spblas

#define ZEB_EXPORT_SKY(p, T, R)                                 \
  ZEB_DEFINE(zeb_spblas_zeb_##p##skymv, 10, zeb::spblas::mv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##skymm, 13, zeb::spblas::mm<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##skysv, 8, zeb::spblas::sv<T>)  \
  ZEB_DEFINE(zeb_spblas_zeb_##p##skysm, 11, zeb::spblas::sm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SKY)
