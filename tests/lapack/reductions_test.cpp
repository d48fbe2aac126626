/// The reductions to condensed forms, and the eigensolvers that the entries forward to.

#include "zeb_core/lapack/reductions.hpp"

#include <array>
#include <vector>

#include "tests/lapack/storage.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"
#include "tests/support/tuning.hpp"
#include "zeb/lapack.hpp"

// The tests of labrd and hptrd below take the openblas:: versions as their reference.
ZEB_OPENBLAS_ALL(ZEB_LABRD, labrd)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_HPTRD, sptrd, hptrd)

namespace zeb::test {
namespace {

/// Q B P', given P' itself (N) or P (C).
template <class T>
matrix<T> transformed(const matrix<T>& q, const matrix<T>& b, char trans, const matrix<T>& p) {
  return product('N', product('N', q, 'N', b), trans, p);
}

// Runs the reduction in its constructor. Afterwards b holds the bidiagonal matrix, q and pt the
// factors that vect asked for, and c the product with Q'.
template <class T>
struct band_reduction {
  matrix<T> b, q, pt, c;

  /// Gets the least workspace that is accepted, and NaN wherever nothing may be read.
  band_reduction(char vect, int kl, int ku, const matrix<T>& a, const matrix<T>& c_before)
      : b(band_of(kl, ku, a, not_a_number<T>)),
        q(a.rows(), a.rows(), not_a_number<T>),
        pt(a.columns(), a.columns(), not_a_number<T>),
        c(c_before) {
    // For a 14 by 14 matrix with kl = 2 and ku = 3 this is 2 * (14 + 5) = 38 entries. A read
    // before the first write would spread NaN into the results.
    matrix<T> work(2 * (std::max(a.rows(), a.columns()) + kl + ku), 1, not_a_number<T>);
    int info = 77;
    layer::gbbrdm(vect, nullptr, a.rows(), a.columns(), c.columns(), kl, ku, b.data(), b.ld(),
                  q.data(), q.ld(), pt.data(), pt.ld(), c.data(), c.ld(), work.data(), work.rows(),
                  &info);
    EXPECT_EQ(info, 0);
    // Shows that nothing was written around the arrays, which matters most for the workspace, as
    // it has no entry to spare.
    EXPECT_TRUE(work.frame_intact() && q.frame_intact() && pt.frame_intact());
  }
};

// Keeps the real parts of the two diagonals within the leading square. For a 9 by 10 matrix the
// entry (8, 9) is dropped, so it must have been reduced to zero.
template <class T>
matrix<T> real_bidiagonal_part(matrix<T> b) {
  return b.fill([&](int i, int j) {
    return (j == i || j == i + 1) && j < b.rows() ? T{std::real(b(i, j))} : T{0};
  });
}

ZEB_TYPED_SUITE(gbbrdm, all_types);

TYPED_TEST(gbbrdm, reduces_every_shape_of_band_to_a_real_upper_bidiagonal) {
  using T = TypeParam;
  using pair = std::array<int, 2>;
  for (const auto [m, n] : {pair{1, 1}, {1, 5}, {5, 1}, {14, 14}, {17, 9}, {9, 10}, {9, 17}}) {
    // The last pair is wider than any of the shapes, so the band then covers the full matrix.
    for (const auto [kl, ku] : {pair{0, 0}, {1, 0}, {0, 1}, {3, 0}, {0, 4}, {2, 3}, {20, 20}}) {
      SCOPED_TRACE(describe(m, n, kl, ku));
      const auto a = band_of(kl, ku, random_matrix<T>(m, n)), c = random_matrix<T>(m, 3, 2);
      const band_reduction<T> result('b', kl, ku, a, c);
      // Everything off the two diagonals must be exactly zero, also the places outside the band
      // that held NaN before the call.
      EXPECT_TRUE(same(result.b, real_bidiagonal_part(result.b)));
      EXPECT_TRUE(close(transformed(result.q, result.b, 'N', result.pt), a, 30));
      EXPECT_TRUE(orthonormal(result.q, 30));
      EXPECT_TRUE(orthonormal(result.pt, 30));
      // C is overwritten by Q' C, so the same Q must have been applied to it as was formed.
      EXPECT_TRUE(close(result.c, product('C', result.q, 'N', c), 30));
    }
  }
}

TYPED_TEST(gbbrdm, forms_only_the_factors_that_are_wanted) {
  using T = TypeParam;
  const auto a = random_matrix<T>(8, 8);
  // C has no columns here, and the NaN shows that an unwanted factor was not even initialised.
  const matrix<T> no_c(8, 0), untouched(8, 8, not_a_number<T>);
  const band_reduction<T> both('B', 2, 3, a, no_c);
  for (const char vect : {'N', 'Q', 'P'}) {
    const band_reduction<T> result(vect, 2, 3, a, no_c);
    // The choice of factors must not alter B by a single bit.
    EXPECT_TRUE(same(result.b, both.b));
    EXPECT_TRUE(same(result.q, vect == 'Q' ? both.q : untouched));
    EXPECT_TRUE(same(result.pt, vect == 'P' ? both.pt : untouched));
  }
}

TYPED_TEST(gbbrdm, answers_a_query_even_for_an_empty_matrix) {
  using T = TypeParam;
  // A length of -1 makes the call a query. The array pointers are null, so it may not touch a
  // matrix, and the answer comes back in the first entry of the workspace.
  const auto length_for = [](int m, int n) {
    T* const untouched = nullptr;
    T length = not_a_number<T>;
    int info = 77;
    layer::gbbrdm('N', nullptr, m, n, 0, 2, 3, untouched, m, untouched, 1, untouched, 1, untouched,
                  1, &length, -1, &info);
    EXPECT_EQ(info, 0);
    return length;
  };
  // 31 is 2 * (10 + 2 + 3) + 1, and complex types add another 10. For the empty matrix the 8
  // columns count instead: 2 * (8 + 5) + 1 = 27, and 8 more make 35.
  EXPECT_EQ(length_for(10, 8), number<T>(is_complex<T> ? 41 : 31));
  EXPECT_EQ(length_for(0, 8), number<T>(is_complex<T> ? 35 : 27));
  // 2^25 + 1 is no float, and must not be rounded down.
  EXPECT_GE(double{std::real(length_for((1 << 24) - 5, 1))}, (1 << 25) + 1);
}

// Takes the routine as an argument, so that the layer and the reference run on the same input.
template <class T>
struct packed_reduction {
  matrix<T> ap, tau;
  matrix<real_t<T>> d, e;

  packed_reduction(char uplo, int n, auto hptrd)
      : ap(packed(uplo, positive_definite_matrix<T>(n))), tau(n - 1, 1), d(n, 1), e(n - 1, 1) {
    int info = 77;
    hptrd(uplo, n, ap.data(), d.data(), e.data(), tau.data(), &info);
    EXPECT_EQ(info, 0);
  }
};

// Compares the reflectors in tau and ap as well as the tridiagonal matrix, because callers apply Q
// from them later.
template <class T>
void expect_reduction_of_lapack(char uplo, int n) {
  SCOPED_TRACE(describe(uplo, n));
  const packed_reduction<T> actual(uplo, n, layer::hptrd), expected(uplo, n, openblas::hptrd);
  // Rounding grows from column to column, on some machines to 6000. A fault gives millions.
  constexpr double units = 1e5;
  EXPECT_TRUE(close(actual.d, expected.d, units));
  EXPECT_TRUE(close(actual.e, expected.e, units));
  EXPECT_TRUE(close(actual.tau, expected.tau, units));
  EXPECT_TRUE(close(actual.ap, expected.ap, units));
}

ZEB_TYPED_SUITE(hptrd, all_types);

TYPED_TEST(hptrd, goes_by_blocks_only_if_the_block_size_lies_between_one_and_the_order) {
  constexpr int n = 30;
  for (const int nb : {1, 2, 8, n - 1, n}) {
    SCOPED_TRACE(describe("block size", nb));
    const tuned blocks(tuning{.block_size = nb, .crossover = 0});
    const core_watch watch;
    for (const char uplo : {'u', 'L'}) expect_reduction_of_lapack<TypeParam>(uplo, n);
    // The requests for memory tell the paths apart: block sizes 2, 8 and 29 must make some, while
    // 1 and 30 must take the unblocked way, which makes none.
    EXPECT_EQ(watch.requests > 0, nb > 1 && nb < n);
  }
}

TYPED_TEST(hptrd, does_without_its_full_copy) {
  using T = TypeParam;
  const tuned blocks(tuning{.block_size = 8});
  const core_watch watch(core_watch::all);
  expect_reduction_of_lapack<T>('L', 30);
  // Refused memory must cost exactly one warning, under the name that fits the type, and leave the
  // result as good as before.
  EXPECT_EQ(watch.warnings, std::vector{std::string(routine_name<T>("SPTRD", "HPTRD"))});
}

ZEB_TYPED_SUITE(labrd, all_types);

TYPED_TEST(labrd, leaves_what_lapack_leaves) {
  using T = TypeParam;
  constexpr int m = 9, n = 7, nb = 3;
  const auto panel_by = [&](auto reduce) {
    // The two columns of tau receive the scalars of the left and the right reflectors.
    std::array arrays{random_matrix<T>(m, n), matrix<T>(nb, 2), matrix<T>(m, nb), matrix<T>(n, nb)};
    auto& [a, tau, x, y] = arrays;
    real_t<T> d[nb], e[nb];
    reduce(m, n, nb, a.data(), a.ld(), d, e, &tau(0, 0), &tau(0, 1), x.data(), x.ld(), y.data(),
           y.ld());
    return arrays;
  };
  const auto actual = panel_by(layer::labrd), expected = panel_by(openblas::labrd);
  // Whole arrays are compared, so entries that the reference leaves alone must be left alone here
  // too.
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(close(actual[i], expected[i], 20)) << "array " << i;
}

ZEB_TYPED_SUITE(pencil, complex_types);

TYPED_TEST(pencil, is_brought_to_its_generalized_schur_form) {
  using T = TypeParam;
  constexpr int n = 7;
  // The reduction expects B to be upper triangular already.
  const auto a = random_matrix<T>(n, n, 1), b = triangle_of('U', random_matrix<T>(n, n, 2));
  matrix<T> s = a, t = b, q(n, n), z(n, n);
  int info = 77;
  layer::gghrd('I', 'I', n, 1, n, s.data(), s.ld(), t.data(), t.ld(), q.data(), q.ld(), z.data(),
               z.ld(), &info);
  EXPECT_EQ(info, 0);
  std::vector<T> alpha(n), beta(n), work(n);
  std::vector<real_t<T>> rwork(n);
  // Must follow gghrd: 'V' goes on from the Q and Z that 'I' started from the identity above, so
  // that both end up relating the original pair to the Schur form.
  layer::hgeqz('S', 'V', 'V', n, 1, n, s.data(), s.ld(), t.data(), t.ld(), alpha.data(),
               beta.data(), q.data(), q.ld(), z.data(), z.ld(), work.data(), n, rwork.data(),
               &info);
  EXPECT_EQ(info, 0);
  // Entries below the diagonal are cut off first. Had the iteration left something of weight
  // there, the product would miss A.
  EXPECT_TRUE(close(transformed(q, triangle_of('U', s), 'C', z), a, 50));
  EXPECT_TRUE(close(transformed(q, triangle_of('U', t), 'C', z), b, 50));
  EXPECT_EQ(alpha, diagonal_of(s));
  EXPECT_EQ(beta, diagonal_of(t));
}

template <class T>
matrix<T> diagonal_matrix(const std::vector<real_t<T>>& d) {
  const int n = static_cast<int>(d.size());
  return matrix<T>(n, n).fill([&](int i, int j) { return i == j ? d[i] : 0; });
}

ZEB_TYPED_SUITE(divide_and_conquer, all_types);

/// Only the order 1 needs the last integer of the workspace.
TYPED_TEST(divide_and_conquer, diagonalises_a_tridiagonal_matrix_in_the_least_workspace) {
  using T = TypeParam;
  // More rows than the order, so that the eigenvectors are multiplied onto a Q that is taller than
  // wide. A is zero beyond its leading n by n part to match.
  constexpr int qsiz = 70;
  for (const int n : {1, 60}) {
    // Hardly anything is deflated, which would spare workspace.
    const auto diagonal = [](int i) { return real_t<T>(i + 1) / 16; };
    const auto a = matrix<T>(qsiz, qsiz).fill([&](int i, int j) -> T {
      if (i >= n || j >= n) return 0;
      return i == j ? diagonal(i) : std::abs(i - j) == 1;
    });
    // The pack is empty for complex types, whose laed0 has no icompq.
    const auto solve = [&](int reals, int integers, auto... icompq) {
      std::vector<real_t<T>> d(n), e(n - 1, 1);
      for (int i = 0; i < n; ++i) d[i] = diagonal(i);
      auto q = matrix<T>(qsiz, n).fill([](int i, int j) { return i == j; });
      matrix<T> qstore(qsiz, n);
      matrix<real_t<T>> work(reals, 1);
      matrix<int> iwork(integers, 1);
      int info = 77;
      layer::laed0(icompq..., qsiz, n, d.data(), e.data(), q.data(), q.ld(), qstore.data(),
                   qstore.ld(), work.data(), iwork.data(), &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(work.frame_intact() && iwork.frame_intact()) << n;
      EXPECT_TRUE(close(transformed(q, diagonal_matrix<T>(d), 'C', q), a, 50));
    };
    // The least lg with 2^lg >= n: 64 is the first power of two to reach 60.
    const int lg = n == 1 ? 0 : 6;
    const int reals = 1 + 3 * n + 2 * n * lg + n * n + 2 * qsiz * n;
    const int integers = 7 + 6 * n + 5 * n * lg;
    if constexpr (is_complex<T>) {
      solve(reals, integers);
    } else {
      solve(reals, integers, 1);
      // Without a dense Q to update far less is enough: 3840 reals and 303 integers for n = 60.
      solve(4 * n + n * n, 3 + 5 * n, 2);
    }
  }
}

ZEB_TYPED_SUITE(rank_one_update, real_types);

TYPED_TEST(rank_one_update, merges_two_halves) {
  using R = TypeParam;
  constexpr int n = 4, half = 2;
  // Two diagonal halves, coupled by rho z z'; each half of z has norm 1.
  std::vector<R> d{1, 3, 2, 5}, z{R(0.6), R(0.8), R(0.8), R(-0.6)};
  R rho = 2;
  auto a = diagonal_matrix<R>(d), q = identity<R>(n);
  // Built before the calls below overwrite d and z. Entry (0, 0) becomes 1 + 2 * 0.6 * 0.6 = 1.72.
  a.fill([&](int i, int j) { return a(i, j) + rho * z[i] * z[j]; });

  std::vector<R> dlamda(n), w(n), q2(n * n), s(n * n);
  // indxq sorts each half by itself and counts from 1 within it; 1, 3 and 2, 5 are ascending
  // already.
  std::vector<int> indxq{1, 2, 1, 2}, indx(n), indxc(n), indxp(n), coltyp(n);
  int k = 0, info = 77;
  layer::laed2(&k, n, half, d.data(), q.data(), q.ld(), indxq.data(), &rho, z.data(), dlamda.data(),
               w.data(), q2.data(), indx.data(), indxc.data(), indxp.data(), coltyp.data(), &info);
  // Nothing may be deflated, or laed3 would not get to solve for all four eigenvalues.
  EXPECT_EQ(k, n);
  // Takes rho as laed2 left it, not the 2 from above.
  layer::laed3(k, n, half, d.data(), q.data(), q.ld(), rho, dlamda.data(), q2.data(), indxc.data(),
               coltyp.data(), w.data(), s.data(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(close(transformed(q, diagonal_matrix<R>(d), 'C', q), a, 20));
}

}  // namespace
}  // namespace zeb::test
