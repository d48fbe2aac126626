#include <atomic>
#include <utility>

#include "tests/lapack/householder.hpp"
#include "tests/support/core_watch.hpp"

namespace {
// Atomic because shares of one panel may reach the kernel from several threads at once.
std::atomic<int> shares_of_first_column;
}

ZEB_LARFSER(zeb_lapack_dlarfser, double, double) noexcept {
  ZEB_CORES_OWN(zeb_lapack_dlarfser)(status, jcol, piece, n, lda, coef, holds_diagonal, count);
  // The core's own panels never hand on that many columns.
  if (*jcol == 1 && *n > 100) ++shares_of_first_column;
}

namespace zeb::test {
namespace {

using sizes = std::pair<int, int>;

/// Compares one triangle of T with LAPACK's, for the reflectors at `v` in the factors.
template <class T>
void expect_triangle(const matrix<T>& t, char direct, char storev, const factors<T>& f,
                     const T* v) {
  // Reflectors stored by columns are as long as A is high, those stored by rows as long as A is
  // wide.
  const int k = f.tau.rows(), length = storev == 'C' ? f.a.rows() : f.a.columns();
  matrix<T> expected(k, k);
  openblas::larft(direct, storev, length, k, v, f.a.ld(), f.tau.data(), expected.data(),
                  expected.ld());
  // T is upper triangular for forward products and lower for backward ones; the other half is not
  // compared.
  EXPECT_TRUE(close(triangle_of(direct == 'F' ? 'U' : 'L', t), expected, 50));
}

/// Checks T and info on the way.
template <class T>
factors<T> factored_with_t(const matrix<T>& a) {
  const int m = a.rows(), n = a.columns(), k = std::min(m, n);
  factors<T> f(a);
  // An entry of the triangle that the routine fails to write stays NaN and spoils the comparison.
  matrix<T> t(k, k, not_a_number<T>);
  auto work = workspace<T>((zeb_serv_get_max_threads() - 1) * n);
  int info = 99;
  layer::geqrf_pf(m, n, f.a.data(), f.a.ld(), f.tau.data(), t.data(), t.ld(), work.data(),
                  core::underflow_threshold<T>(), &info);
  // In these cases the routine does not write info, so the 99 must survive: 100 by 37 leaves it
  // alone, while 20 by 20, 5001 by 13 and 403 by 201 set it to 0. T is checked either way.
  const bool left_alone = (n < m && m <= 5000 && n <= 200) || k == 0;
  EXPECT_EQ(info, left_alone ? 99 : 0);
  EXPECT_TRUE(work.frame_intact());
  expect_triangle(t, 'F', 'C', f, f.a.data());
  return f;
}

template <class T>
factors<T> factored_without_t(const matrix<T>& a) {
  factors<T> f(a);
  auto work = workspace<T>(a.columns());
  layer::geqrf_pfnr(a.rows(), a.columns(), f.a.data(), f.a.ld(), f.tau.data(), work.data());
  EXPECT_TRUE(work.frame_intact());
  return f;
}

ZEB_TYPED_SUITE(panel_qr, all_types);

TYPED_TEST(panel_qr, equals_lapack_in_every_shape) {
  using T = TypeParam;
  for (const auto& [m, n] : {sizes{0, 4},
                             {4, 0},
                             {1, 1},
                             {1, 2},
                             {9, 1},
                             {20, 20},
                             {19, 300},
                             {100, 37},
                             {5001, 1},
                             {5001, 13},
                             {403, 201}}) {
    SCOPED_TRACE(describe(m, n));
    const auto a = random_matrix<T>(m, n);
    const auto expected = factored(openblas::geqrf, a);
    expect_same_factors(factored_without_t(a), expected);
    on_each_thread_count([&] { expect_same_factors(factored_with_t(a), expected); });
  }
}

TYPED_TEST(panel_qr, takes_rank_deficient_and_badly_scaled_panels) {
  using T = TypeParam;
  const thread_override threads(3);
  for (const auto factor : {factored_with_t<T>, factored_without_t<T>}) {
    const auto a = rank_deficient<T>(5001, 16);
    expect_qr_of(a, factor(a));
    expect_indifference_to_scale<T>(5001, 6, factor);
  }
}

TEST(panel_qr_shares, have_at_least_n_rows_each) {
  const thread_override threads(4);
  struct split {
    int m, n, shares;
  };
  // With four threads, 601 rows of 300 columns give two shares and 1204 give four of 301. The
  // count does not simply grow with m, since 1201 and 1203 give 0 after 1200 gave 3. The last two
  // rows straddle the limit of 5000 rows used in `factored_with_t`.
  const split splits[] = {{600, 300, 0},  {601, 300, 2},  {1200, 300, 3}, {1201, 300, 0},
                          {1203, 300, 0}, {1204, 300, 4}, {5000, 200, 0}, {5001, 200, 4}};
  for (const auto [m, n, shares] : splits) {
    SCOPED_TRACE(describe(m, n));
    const auto a = random_matrix<double>(m, n);
    // The counter is global and would otherwise carry over from the previous size.
    shares_of_first_column = 0;
    expect_same_factors(factored_with_t(a), factored(openblas::geqrf, a));
    EXPECT_EQ(shares_of_first_column, shares);
  }
}

ZEB_TYPED_SUITE(lq_and_ql_panels, all_types);

TYPED_TEST(lq_and_ql_panels, equal_lapack_and_come_with_their_triangle) {
  using T = TypeParam;
  for (const auto& [m, n] : {sizes{7, 30}, {30, 7}}) {
    const auto a = random_matrix<T>(m, n);
    factors<T> lq(a), ql(a);
    matrix<T> t(7, 7);
    // 30 is the larger dimension in both shapes, so it covers the length m passed for LQ and n
    // passed for QL.
    auto work = workspace<T>(30);
    int info = 99;
    layer::gelqf_pf(m, n, lq.a.data(), a.ld(), lq.tau.data(), t.data(), t.ld(), work.data(), m,
                    &info);
    EXPECT_EQ(info, 0);
    expect_same_factors(lq, factored(openblas::gelqf, a));
    expect_triangle(t, 'F', 'R', lq, lq.a.data());
    layer::geqlf_pf(m, n, ql.a.data(), a.ld(), ql.tau.data(), t.data(), t.ld(), work.data(), n,
                    &info);
    EXPECT_EQ(info, 0);
    expect_same_factors(ql, factored(openblas::geqlf, a));
    // QL keeps its reflectors in the last 7 columns, which start at column 23 of the wide matrix
    // and column 0 of the tall one.
    expect_triangle(t, 'B', 'C', ql, &ql.a(0, n - 7));
  }
}

TYPED_TEST(lq_and_ql_panels, check_their_sizes_silently_and_answer_queries) {
  using T = TypeParam;
  const thread_override threads(4);
  const core_watch watch;
  const T untouched = number<T>(5, 5);
  const auto query = [&](const auto& routine, int m, int n, int lda) {
    std::pair result{99, untouched};
    // A length of -1 asks for the workspace size, so the null arrays must not be touched; the
    // answer arrives in the work argument.
    routine(m, n, nullptr, lda, nullptr, nullptr, nullptr, &result.second, -1, &result.first);
    return result;
  };
  const auto expect_checks = [&](const auto& routine, int answer) {
    EXPECT_EQ(query(routine, -1, -1, 0), std::pair(-1, untouched));
    EXPECT_EQ(query(routine, 1, -1, 0), std::pair(-2, untouched));
    EXPECT_EQ(query(routine, 0, 3, 0), std::pair(-4, untouched));
    // An empty matrix is valid but gets no answer: info is 0 and the work value stays as it was.
    EXPECT_EQ(query(routine, 3, 0, 3), std::pair(0, untouched));
    EXPECT_EQ(query(routine, 100, 40, 100), std::pair(0, number<T>(answer)));
  };
  // For 100 by 40 and four threads the real answer equals 4 * 100, the complex one 40 more, and
  // that for QL 4 * 40.
  expect_checks(layer::gelqf_pf, is_complex<T> ? 440 : 400);
  expect_checks(layer::geqlf_pf, 160);
  EXPECT_TRUE(watch.bad_arguments.empty());
}

}  // namespace
}  // namespace zeb::test
