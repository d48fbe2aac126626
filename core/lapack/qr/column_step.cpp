/// The kernels that make and apply a reflector from one pass of products over a panel. With x the
/// column below the diagonal, the vector is (1, s x): its products follow from those of x.

#include <cmath>

#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace {

template <class T>
void check_products(int len, const T* vec, real_t<T> thresh, int& status) {
  const real_t<T> squared_norm = std::real(vec[0]);
  bool usable = squared_norm > 0 && squared_norm >= thresh;
  for (int c = 0; c < len && usable; ++c) {
    const real_t<T> size = cabs1(vec[c]);
    // The vector is no longer than 1, so only a shorter x loses more to underflow than it would.
    usable = std::isfinite(size) && (size >= thresh || squared_norm >= 1);
  }
  status = usable ? 0 : 1;
}

template <class T>
void generate_from_norm(int len, T& alpha, T* x, int incx, T& xnorm, T& tau, int status) {
  if (status > 0) {
    larfg(len, &alpha, x, incx, &tau);
    xnorm = T{1};
    return;
  }
  const real_t<T> norm = std::hypot(std::abs(alpha), std::sqrt(std::real(xnorm)));
  const real_t<T> beta = -std::copysign(norm, std::real(alpha));
  tau = (beta - alpha) / beta;
  xnorm = T{1} / (alpha - beta);
  alpha = beta;
}

template <class T>
void make_coefficients(int len, T* vec, const T* row, int ldrow, T s, T tau) {
  for (int c = 0; c < len; ++c) vec[c] = -tau * (conjugate(*at(row, ldrow, 0, c)) + s * vec[c]);
}

/// x := s x, then column c += conj(coef[c]) x for the columns 1 to `later` to the right of x.
template <class T>
ZEB_CLONED void scale_and_add(int rows, int later, T s, const T* coef, T* x, int lda) {
  // A stretch of x stays in the first cache while the columns pass by.
  constexpr int stretch = 8192 / sizeof(T);
  for (; rows > 0; rows -= stretch, x += stretch) {
    const int count = std::min(rows, stretch);
    for (int i = 0; i < count; ++i) x[i] *= s;
    for (int c = 1; c <= later; ++c) {
      const T factor = conjugate(coef[c]);
      T* const column = at(x, lda, 0, c);
      for (int i = 0; i < count; ++i) column[i] += factor * x[i];
    }
  }
}

template <class T>
void reflect_rows(int status, int jcol, T* piece, int n, int lda, const T* coef, int holds_diagonal,
                  int count) {
  const int later = n - jcol;
  if (holds_diagonal != 0) {
    for (int c = 1; c <= later; ++c) *at(piece, lda, 0, c) += conjugate(coef[c]);
    ++piece;
    --count;
  }
  scale_and_add(count, later, status > 0 ? T{1} : coef[0], coef, piece, lda);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_COLUMN_STEP(p, T, R)                                     \
  ZEB_DEFINE(zeb_lapack_##p##checkvec, 4, zeb::core::check_products<T>)     \
  ZEB_DEFINE(zeb_lapack_##p##larfgn, 7, zeb::core::generate_from_norm<T>)   \
  ZEB_DEFINE(zeb_lapack_##p##dfirstval, 6, zeb::core::make_coefficients<T>) \
  ZEB_DEFINE(zeb_lapack_##p##larfser, 8, zeb::core::reflect_rows<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COLUMN_STEP)
