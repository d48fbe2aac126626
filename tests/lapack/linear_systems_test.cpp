/*
 * Checks the solvers for band, triangular, positive definite, tridiagonal and indefinite systems
 * on small matrices of order 11. A test builds A densely, copies it or its factors into the
 * storage a routine expects, and passes a lambda to `solves`, which supplies the right-hand sides
 * and multiplies the computed X by A again. No reference solution is needed, as the residual
 * against B decides. The last test solves nothing and looks at how a panel factorization ends on
 * zeros and NaN.
 */
#include <vector>

#include "tests/lapack/storage.hpp"
#include "tests/support/dense.hpp"
#include "zeb/lapack.hpp"

#define ZEB_GTTRF(name, T, R) \
  void name(const int* n, T* dl, T* d, T* du, T* du2, int* ipiv, int* info)
ZEB_OPENBLAS_ALL(ZEB_GTTRF, gttrf)

namespace zeb::test {
namespace {

constexpr int n = 11, nrhs = 3;

/// Whether solve(b, ldb, info) finds the X of op(A) X = B.
template <class T>
testing::AssertionResult solves(char trans, const matrix<T>& a, auto solve) {
  // The solver overwrites x with the solution, so b stays const for the comparison at the end.
  const auto b = random_matrix<T>(n, nrhs, 9);
  auto x = b;
  // A solver that never sets info leaves 77 here and fails the next check.
  int info = 77;
  solve(x.data(), x.ld(), &info);
  if (info != 0) return testing::AssertionFailure() << "info is " << info;
  if (!x.frame_intact()) return testing::AssertionFailure() << "the frame was written to";
  return close(product(upper_case(trans), a, 'N', x), b, 500);
}

ZEB_TYPED_SUITE(linear_systems, all_types);

TYPED_TEST(linear_systems, band) {
  using T = TypeParam;
  constexpr int kl = 2, ku = 3;
  const auto a = band_of(kl, ku, random_matrix<T>(n, n));
  // Row interchanges let U grow to kl + ku = 5 superdiagonals, so the storage has kl more rows on
  // top than A itself fills.
  auto ab = band_storage(kl, kl + ku, a);
  std::vector<int> ipiv(n);
  int info = 77;
  layer::gbtrf(n, n, kl, ku, ab.data(), ab.ld(), ipiv.data(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(solves('c', a, [&](auto... b) {
    layer::gbtrs('c', n, kl, ku, nrhs, ab.data(), ab.ld(), ipiv.data(), b...);
  }));

  // The array still holds the factors, which serve here as just another band matrix. Elimination
  // keeps a zero column zero, so the fifth pivot vanishes and info is 5, counted from 1.
  std::fill_n(&ab(0, 4), ab.rows(), T{0});
  layer::gbtrf(n, n, kl, ku, ab.data(), ab.ld(), ipiv.data(), &info);
  EXPECT_EQ(info, 5);
}

TYPED_TEST(linear_systems, triangular_and_positive_definite) {
  using T = TypeParam;
  constexpr int kd = 2;
  // Because A is formed as the product of U's conjugate transpose and U, `band` already holds a
  // Cholesky factor and pbtrs needs no factorization first.
  const auto u = band_of(0, kd, positive_definite_matrix<T>(n)), a = product('C', u, 'N', u);
  const auto band = band_storage(0, kd, u);
  EXPECT_TRUE(solves('T', u, [&](auto... b) {
    layer::tbtrs('U', 'T', 'N', n, kd, nrhs, band.data(), band.ld(), b...);
  }));
  EXPECT_TRUE(solves(
      'N', a, [&](auto... b) { layer::pbtrs('U', n, kd, nrhs, band.data(), band.ld(), b...); }));
  EXPECT_TRUE(solves('C', u, [&](auto... b) {
    layer::tptrs('U', 'C', 'N', n, nrhs, packed('U', u).data(), b...);
  }));

  auto ap = packed('L', a);
  int info = 77;
  layer::pptrf('l', n, ap.data(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(solves('N', a, [&](auto... b) { layer::pptrs('l', n, nrhs, ap.data(), b...); }));

  auto indefinite = a;
  // The leading 6 by 6 part is unchanged and still factors. Step 7 subtracts squares from -1, so
  // its pivot is negative and info is 7.
  indefinite(6, 6) = -1;
  layer::pptrf('U', n, packed('U', indefinite).data(), &info);
  EXPECT_EQ(info, 7);
}

TYPED_TEST(linear_systems, tridiagonal_with_interchanges) {
  using T = TypeParam;
  const auto a = band_of(1, 1, random_matrix<T>(n, n));
  // du2 is output of gttrf and needs n - 2 entries; copying d merely gives it enough room.
  auto dl = diagonal_of(a, -1), d = diagonal_of(a), du = diagonal_of(a, 1), du2 = d;
  std::vector<int> ipiv(n);
  int info = 0;
  openblas::gttrf(n, dl.data(), d.data(), du.data(), du2.data(), ipiv.data(), &info);
  EXPECT_TRUE(solves('T', a, [&](auto... b) {
    layer::gttrs('T', n, nrhs, dl.data(), d.data(), du.data(), du2.data(), ipiv.data(), b...);
  }));
}

TYPED_TEST(linear_systems, tridiagonal_without_interchanges) {
  using T = TypeParam;
  // One matrix holds both factors, L with an implied unit diagonal, and A is multiplied out from
  // them, so the solver gets factors known by construction.
  auto lu = band_of(1, 1, random_matrix<T>(n, n));
  for (int i = 0; i < n; ++i) lu(i, i) += T{3};
  const auto dl = diagonal_of(lu, -1), d = diagonal_of(lu), du = diagonal_of(lu, 1);
  for (const char trans : {'N', 'n', 't', 'c'}) {
    EXPECT_TRUE(solves(trans, product_of_lu(lu, n), [&](auto... b) {
      layer::dttrsb(trans, n, nrhs, dl.data(), d.data(), du.data(), b...);
    })) << trans;
  }
}

TYPED_TEST(linear_systems, tridiagonal_positive_definite) {
  using T = TypeParam;
  auto l = band_of(1, 0, random_matrix<T>(n, n));
  for (int i = 0; i < n; ++i) l(i, i) = 1;
  // With D = I, A is L times its conjugate transpose. The entries of D are real even when T is
  // complex.
  const std::vector<real_t<T>> d(n, 1);
  const auto e = diagonal_of(l, -1);
  EXPECT_TRUE(solves('N', product('N', l, 'C', l), [&](auto... b) {
    // Only the complex routine takes uplo, which says whether e belongs to L or to U.
    if constexpr (is_complex<T>) {
      layer::pttrs('L', n, nrhs, d.data(), e.data(), b...);
    } else {
      layer::pttrs(n, nrhs, d.data(), e.data(), b...);
    }
  }));
}

/// Factors A in one panel, and solves with the factors in a full and in a packed array.
template <class T>
void expect_indefinite_solves(const matrix<T>& a, auto factor, auto solve, auto solve_packed) {
  for (const char uplo : {'U', 'l'}) {
    // A panel width of 12 exceeds the order 11, so a single call factors the whole matrix and kb
    // must come back as n.
    matrix<T> factors = a, w(n, n + 1);
    std::vector<int> ipiv(n);
    int kb = 0, info = 77;
    factor(uplo, n, w.columns(), &kb, factors.data(), factors.ld(), ipiv.data(), w.data(), w.ld(),
           &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(kb, n);
    EXPECT_TRUE(solves('N', a, [&](auto... b) {
      solve(uplo, n, nrhs, factors.data(), factors.ld(), ipiv.data(), b...);
    }));
    EXPECT_TRUE(solves('N', a, [&](auto... b) {
      solve_packed(uplo, n, nrhs, packed(uplo, factors).data(), ipiv.data(), b...);
    }));
  }
}

TYPED_TEST(linear_systems, symmetric_and_hermitian_indefinite) {
  using T = TypeParam;
  const auto r = random_matrix<T>(n, n);
  matrix<T> a(n, n);
  // Without conjugation this is symmetric but, for complex T, not Hermitian; the second fill makes
  // the Hermitian one.
  a.fill([&](int i, int j) { return r(i, j) + r(j, i); });
  expect_indefinite_solves(a, layer::lasyf, layer::sytrs, layer::sptrs);
  a.fill([&](int i, int j) { return r(i, j) + conjugate(r(j, i)); });
  expect_indefinite_solves(a, layer::lahef, layer::hetrs, layer::hptrs);
}

/// Beyond a zero pivot a panel holds NaN.
TYPED_TEST(linear_systems, a_panel_of_zeros_or_nan_stays_inside_the_matrix) {
  using T = TypeParam;
  for (const T value : {T{0}, not_a_number<T>}) {
    for (const int order : {1, 2, 3, n}) {
      for (const char uplo : {'U', 'L'}) {
        SCOPED_TRACE(describe(value, order, uplo));
        matrix<T> a(order, order, value), w(order, order + 1);
        // A matrix rather than a vector, so that the pivots have a frame to check too.
        matrix<int> ipiv(order, 1);
        int kb = 0, info = 0;
        layer::lahef(uplo, order, w.columns(), &kb, a.data(), a.ld(), ipiv.data(), w.data(), w.ld(),
                     &info);
        EXPECT_GT(info, 0);
        // A zero or NaN pivot is reported in info but must not end the panel early.
        EXPECT_EQ(kb, order);
        EXPECT_TRUE(a.frame_intact() && w.frame_intact() && ipiv.frame_intact());
      }
    }
  }
}

}  // namespace
}  // namespace zeb::test
