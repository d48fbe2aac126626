/*
 * Turns stored reflectors into an explicit Q through layer::ungqr and compares it with the Q that
 * the test support builds from the same factors. The reflectors come from plain LAPACK, so an
 * error in the layer's own factorization can't hide one here. expect_q does this for one shape and
 * workspace and returns the reported length, which the tests with tuning answers or refused memory
 * then check. The last two tests turn to the LQ, QL and RQ relatives and to matrices spread beyond
 * 32-bit offsets.
 */
#include <array>
#include <utility>
#include <vector>

#include "tests/lapack/householder.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/tuning.hpp"
#include "tests/support/wide_spaced.hpp"

namespace zeb::test {
namespace {

using sizes = std::array<int, 3>;

// Both arrays are null, as a query may not use them. The answer starts with an imaginary part of
// 5, which has to survive for complex types.
template <class T>
T answer_to_query(int m, int n, int k) {
  T answer = number<T>(5, 5);
  int info = 99;
  layer::ungqr(m, n, k, nullptr, m, nullptr, &answer, -1, &info);
  EXPECT_EQ(info, 0);
  return answer;
}

/// Returns the length that the routine reports. The workspace has a wide frame.
template <class T>
int expect_q(sizes size, int lwork) {
  const auto [m, n, k] = size;
  SCOPED_TRACE(describe(m, n, k, "lwork", lwork));
  const auto f = factored(openblas::geqrf, random_matrix<T>(m, k));
  // Filled with NaN, so that using workspace before writing it shows in Q. The frame of 5000
  // elements catches writes well past the end.
  matrix<T> q(m, n), work(lwork, 1, not_a_number<T>, 5000);
  // Only the reflectors below the diagonal of the first k columns are handed over. The places of R
  // and the columns from k on are NaN and must be written without being read.
  q.fill([&, k = k](int i, int j) { return j < k && i > j ? f.a(i, j) : not_a_number<T>; });
  int info = 99;
  layer::ungqr(m, n, k, q.data(), q.ld(), f.tau.data(), work.data(), lwork, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(close(q, q_of(f, n), 20));
  EXPECT_TRUE(work.frame_intact());
  // 0 stands for a first element that was left NaN, thus no report.
  return std::isnan(std::real(work(0, 0))) ? 0 : reported_length(work);
}

ZEB_TYPED_SUITE(generate_q, all_types);

TYPED_TEST(generate_q, equals_lapack_in_every_shape) {
  using T = TypeParam;
  const sizes shapes[] = {{9, 0, 0},      {50, 50, 40},   {60, 55, 0},     {60, 55, 1},
                          {70, 32, 32},   {70, 33, 33},   {100, 100, 100}, {100, 96, 96},
                          {120, 100, 70}, {400, 300, 290}};
  on_each_thread_count([&] {
    // Each shape runs with the least workspace, 1 for an empty Q, and with the length that the
    // query asks for.
    for (const auto [m, n, k] : shapes) {
      expect_q<T>({m, n, k}, std::max(1, n));
      expect_q<T>({m, n, k}, static_cast<int>(std::real(answer_to_query<T>(m, n, k))));
    }
  });
}

TYPED_TEST(generate_q, follows_every_tuning_answer) {
  const thread_override threads(4);
  for (const int nb : {1, 2, 7, 60}) {
    for (const int nx : {-1, 20, 59, 60}) {
      const tuned answers({.block_size = nb, .crossover = nx});
      // The length is (m + n + k) * nb, here (80 + 60 + 60) * nb. The next call offers only the n
      // elements it must have, and still has to report the full (80 + 70 + 60) * nb.
      EXPECT_EQ(expect_q<TypeParam>({80, 60, 60}, 200 * nb), 200 * nb);
      EXPECT_EQ(expect_q<TypeParam>({80, 70, 60}, 70), 210 * nb);
    }
  }
}

TYPED_TEST(generate_q, stays_inside_a_short_workspace_when_memory_is_refused) {
  const thread_override threads(4);
  const core_watch watch(core_watch::all);
  for (const int nb : {8, 32}) {
    for (const int nbmin : {2, 4}) {
      const tuned answers({.block_size = nb, .least_block_size = nbmin});
      // One column of workspace takes 100 + 100 + 20 = 220 elements, so 219 is just short of it.
      // 220 holds one, 440 two and 1000 four, which lies around the least block sizes 2 and 4.
      expect_q<TypeParam>({100, 100, 20}, 219);
      for (const int lwork : {220, 440, 1000}) {
        EXPECT_EQ(expect_q<TypeParam>({100, 100, 20}, lwork), 220 * nb);
      }
    }
  }
  // Without the first half the test would pass even if memory had never been requested.
  EXPECT_TRUE(watch.has_refused() && watch.warnings.empty());
}

// (1000 + 600 + 600) * 32 is 70400. The small shape asks for its n alone, and an empty Q for 1.
TYPED_TEST(generate_q, answers_a_query_in_the_real_part) {
  using T = TypeParam;
  const thread_override threads(2);
  const tuned answers({.block_size = 32});
  EXPECT_EQ(answer_to_query<T>(1000, 600, 600), number<T>(70400, 5));
  EXPECT_EQ(answer_to_query<T>(50, 40, 40), number<T>(40, 5));
  EXPECT_EQ(answer_to_query<T>(50, 0, 0), T{1});
}

TYPED_TEST(generate_q, of_the_other_factorizations_gives_back_the_matrix) {
  using T = TypeParam;
  const int n = 40;
  const auto a = random_matrix<T>(n, n);
  const auto q_and_triangle = [&](const auto& factor, const auto& generate, char uplo) {
    const auto f = factored(factor, a);
    // A copy, because the generator writes over the reflectors and the triangle is still needed
    // from f.
    auto q = f.a, work = workspace<T>(n);
    int info = 99;
    generate(n, n, n, q.data(), q.ld(), f.tau.data(), work.data(), n, &info);
    EXPECT_EQ(info, 0);
    return std::pair{q, triangle_of(uplo, f.a)};
  };
  const auto lq = q_and_triangle(openblas::gelqf, layer::unglq, 'L');
  const auto ql = q_and_triangle(openblas::geqlf, layer::ungql, 'L');
  const auto rq = q_and_triangle(openblas::gerqf, layer::ungrq, 'U');
  // The side on which Q stands follows the factorization: behind the triangle for LQ and RQ, in
  // front of it for QL.
  EXPECT_TRUE(close(product('N', lq.second, 'N', lq.first), a, 20));
  EXPECT_TRUE(close(product('N', ql.first, 'N', ql.second), a, 20));
  EXPECT_TRUE(close(product('N', rq.second, 'N', rq.first), a, 20));
}

TEST(householder_routines, reach_elements_beyond_32_bits) {
  const int n = 180;
  const auto original = random_matrix<float>(n, n);
  on_each_thread_count([&] {
    wide_spaced a(original), c(original);
    std::vector<float> tau(n), work(n);
    int info;
    layer::geqrf(n, n, a.data(), a.ld(), tau.data(), work.data(), n, &info);
    // R has to be taken here, since ungqr below writes over it. Applying the transposed Q to the
    // original must then give the same R.
    const auto r = triangle_of('U', a.gathered());
    layer::unmqr('L', 'T', n, n, n, a.data(), a.ld(), tau.data(), c.data(), c.ld(), work.data(), n,
                 &info);
    EXPECT_TRUE(close(c.gathered(), r, 20));
    layer::ungqr(n, n, n, a.data(), a.ld(), tau.data(), work.data(), n, &info);
    EXPECT_TRUE(close(product('N', a.gathered(), 'N', r), original, 20));
  });
}

}  // namespace
}  // namespace zeb::test
