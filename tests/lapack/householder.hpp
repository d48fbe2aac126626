/// Householder factorizations by plain LAPACK, to compare with and to start from.
#pragma once

#include <algorithm>

#include "core/openblas.hpp"
#include "tests/support/dense.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/lapack/qr.hpp"

ZEB_OPENBLAS_ALL(ZEB_GEQRF, geqrf)
ZEB_OPENBLAS_ALL(ZEB_GEQRF, gelqf)
ZEB_OPENBLAS_ALL(ZEB_GEQRF, geqlf)
ZEB_OPENBLAS_ALL(ZEB_GEQRF, gerqf)
ZEB_OPENBLAS_ALL(ZEB_LARFT, larft)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNGQR, orgqr, ungqr)

namespace zeb::test {

/// A framed workspace that holds nothing of use.
template <class T>
matrix<T> workspace(int length) {
  return matrix<T>(std::max(1, length), 1, not_a_number<T>);
}

template <class T>
int reported_length(const matrix<T>& work) {
  return static_cast<int>(std::real(work(0, 0)));
}

/// A matrix, and then its factors as a routine leaves them.
template <class T>
struct factors {
  explicit factors(const matrix<T>& original)
      : a(original), tau(std::min(a.rows(), a.columns()), 1, not_a_number<T>) {}

  matrix<T> a, tau;
};

/// The workspace that `routine`, which has the arguments of ?geqrf, asks for.
template <class T>
int best_lwork(const auto& routine, int m, int n) {
  auto work = workspace<T>(1);
  int info = 99;
  routine(m, n, static_cast<T*>(nullptr), std::max(1, m), nullptr, work.data(), -1, &info);
  EXPECT_EQ(info, 0);
  return reported_length(work);
}

template <class T>
factors<T> factored(const auto& routine, const matrix<T>& a, int lwork) {
  factors<T> f(a);
  auto work = workspace<T>(lwork);
  int info = 99;
  routine(a.rows(), a.columns(), f.a.data(), f.a.ld(), f.tau.data(), work.data(), lwork, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(work.frame_intact());
  return f;
}

template <class T>
factors<T> factored(const auto& routine, const matrix<T>& a) {
  return factored(routine, a, std::max(1, best_lwork<T>(routine, a.rows(), a.columns())));
}

/// Element by element, which holds for a matrix of full rank: the signs are LAPACK's.
template <class T>
void expect_same_factors(const factors<T>& actual, const factors<T>& expected) {
  EXPECT_TRUE(close(actual.a, expected.a, 200));
  EXPECT_TRUE(close(actual.tau, expected.tau, 200));
}

/// The first columns of the Q of a QR factorization.
template <class T>
matrix<T> q_of(const factors<T>& f, int columns) {
  const int m = f.a.rows(), k = f.tau.rows();
  matrix<T> q(m, columns);
  q.fill([&](int i, int j) { return j < k ? f.a(i, j) : T{0}; });
  auto work = workspace<T>(32 * columns);
  int info;
  openblas::ungqr(m, columns, k, q.data(), q.ld(), f.tau.data(), work.data(), work.rows(), &info);
  return q;
}

/// A = Q R with an orthonormal Q, which holds for every matrix.
template <class T>
void expect_qr_of(const matrix<T>& a, const factors<T>& f) {
  const int k = f.tau.rows();
  const auto q = q_of(f, k), r = triangle_of('U', block_of(f.a, k, a.columns()));
  EXPECT_TRUE(orthonormal(q, 20));
  EXPECT_TRUE(close(product('N', q, 'N', r), a, 20));
}

/// Has a zero column, a repeated one and one that is zero below its diagonal.
template <class T>
matrix<T> rank_deficient(int m, int n) {
  auto a = random_matrix<T>(m, n);
  return a.fill([&](int i, int j) {
    return j == n / 2 || (j == 0 && i > 0) ? T{0} : j % 7 == 6 ? a(i, j - 5) : a(i, j);
  });
}

/// Its squares overflow, and those of its reciprocal underflow.
template <class T>
inline constexpr real_t<T> huge = static_cast<real_t<T>>(sizeof(real_t<T>) == 4 ? 1e25 : 1e200);

/// Checks that factor(A) only scales the columns of R when those of A are scaled to the edges of
/// the range.
template <class T>
void expect_indifference_to_scale(int m, int n, const auto& factor) {
  using R = real_t<T>;
  const auto a = random_matrix<T>(m, n);
  const auto expected = factored(openblas::geqrf, a);
  const R tiny = 1 / huge<T>;
  const R scales[][2] = {{huge<T>, huge<T>},
                         {tiny, tiny},
                         {huge<T>, tiny},
                         {std::sqrt(tiny), tiny * std::pow(tiny, R{0.25})}};
  for (const auto& scale : scales) {
    SCOPED_TRACE(describe("columns scaled by", scale[0], scale[1]));
    factors<T> f = factor(matrix<T>(a).fill([&](int i, int j) { return a(i, j) * scale[j % 2]; }));
    f.a.fill([&](int i, int j) { return i <= j ? f.a(i, j) / scale[j % 2] : f.a(i, j); });
    expect_same_factors(f, expected);
  }
}

}  // namespace zeb::test
