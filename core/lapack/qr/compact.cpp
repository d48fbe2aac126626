/// The QR factorization of compact matrices, column by column.

#include "core/compact.hpp"

#include <algorithm>
#include <limits>

#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"

namespace zeb::core {
namespace {

/// The largest of `size` and the magnitudes of the parts of x.
template <class Real>
Real at_least(Real size, const auto& x) {
  for (const Real& part : {abs(real_part(x)), abs(imaginary_part(x))}) {
    size = select(part > size, part, size);
  }
  return size;
}

/// ?larfg on column j; returns tau. The column is scaled to a size near 1 first, so that its
/// squares neither overflow nor vanish.
template <class T, int width>
lanes<T, width> make_reflector(int m, int j, const view<lanes<T, width>>& a) {
  using element = lanes<T, width>;
  using real = lanes<real_t<T>, width>;
  const real zero(0), one(1), least(std::numeric_limits<real_t<T>>::min());

  real below = zero;
  for (int i = j + 1; i < m; ++i) below = at_least(below, a(i, j));
  const real scale = one / at_least(at_least(least, below), a(j, j));
  const element alpha = a(j, j) * scale;
  real squares = zero;
  for (int i = j + 1; i < m; ++i) squares += squared_magnitude(a(i, j) * scale);

  const real norm = sqrt(squares + squared_magnitude(alpha));
  const real beta = select(real_part(alpha) < zero, norm, -norm);
  const auto is_identity = equal(below + squares + abs(imaginary_part(a(j, j))), zero);
  const element s = select(is_identity, element(zero), element(one) / (alpha - element(beta)));
  for (int i = j + 1; i < m; ++i) a(i, j) = a(i, j) * scale * s;
  a(j, j) = select(is_identity, a(j, j), element(beta / scale));
  return select(is_identity, element(zero), (element(beta) - alpha) / beta);
}

/// Applies the adjoint of reflector j to the columns on its right.
template <class Element>
void reflect_later_columns(int m, int n, int j, const Element& tau, const view<Element>& a) {
  for (int c = j + 1; c < n; ++c) {
    Element product = a(j, c);
    for (int i = j + 1; i < m; ++i) product += conjugate(a(i, j)) * a(i, c);
    product *= conjugate(tau);
    a(j, c) -= product;
    for (int i = j + 1; i < m; ++i) a(i, c) -= a(i, j) * product;
  }
}

template <class T>
void factor_compact(int layout, int m, int n, real_t<T>* ap, int lda, real_t<T>* taup,
                    real_t<T>* work, int lwork, int& info, int format, int nm) {
  info = 0;
  if (lwork == -1) return report_lwork(work, 1);
  const int k = std::min(m, n);
  for_each_pack<T>(layout, format, nm, [=](const auto& pack) {
    const auto a = pack.matrix(ap, lda, m, n);
    auto* const tau = pack.vector(taup, k);
    for (int j = 0; j < k; ++j) {
      tau[j] = make_reflector(m, j, a);
      reflect_later_columns(m, n, j, tau[j], a);
    }
  });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_COMPACT(p, T, R) \
  ZEB_DEFINE(zeb_lapack_ps_##p##geqrf_compact_ps, 11, zeb::core::factor_compact<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COMPACT)
