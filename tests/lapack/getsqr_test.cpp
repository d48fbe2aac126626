/*
 * Checks getsqr, a QR factorization of tall matrices that factors groups of rows, the leaves, and
 * then the stack of their R factors. The tests first ask for the sizes of T and of the workspace,
 * then factor and compare with the input or with the R of LAPACK. Tuning answers, thread counts
 * and refused memory requests select the layout. The processor detection is defined here as well,
 * so that a test can pretend to run on another processor.
 */
#include <climits>
#include <optional>
#include <utility>

#include "tests/lapack/tall_skinny.hpp"
#include "tests/support/application.hpp"
#include "tests/support/tuning.hpp"

namespace {
std::optional<int> pretended_processor;
}

int zeb_serv_cpu_detect() noexcept {
  // With nothing pretended, the core's own detection decides. It runs in either case, since the
  // argument of value_or is evaluated first.
  return pretended_processor.value_or(ZEB_CORES_OWN(zeb_serv_cpu_detect)());
}

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(getsqr, all_types);

TYPED_TEST(getsqr, leaves_q_and_r_where_the_layout_says) {
  using T = TypeParam;
  for (const tsqr_shape& shape : tsqr_shapes) {
    SCOPED_TRACE(describe(shape));
    const int m = shape.m, n = shape.n;
    for (const auto& a : {random_matrix<T>(m, n), rank_deficient<T>(m, n)}) {
      const auto f = factored_by_leaves(a, shape);
      const auto q = q_from_layout(f, n);
      EXPECT_TRUE(f.a.frame_intact());
      EXPECT_TRUE(orthonormal(q, 20));
      EXPECT_TRUE(close(product('N', q, 'N', triangle_of('U', f.a)), a, 20));
    }
  }
}

/// R with a positive diagonal, which makes it unique.
template <class T>
matrix<T> normalized_r(const matrix<T>& factored, real_t<T> scale = 1) {
  return matrix<T>(factored.columns(), factored.columns()).fill([&](int i, int j) {
    // Changes the sign of a whole row where its diagonal element is negative, and divides by the
    // scale in the same step: a row of -3, 6 becomes 3, -6 for a scale of 1.
    return i > j ? T{0} : factored(i, j) / (std::real(factored(i, i)) < 0 ? -scale : scale);
  });
}

TYPED_TEST(getsqr, finds_the_r_of_lapack_with_its_own_tuning_and_at_any_scale) {
  using T = TypeParam;
  const auto a = random_matrix<T>(20001, 40);
  const auto expected = normalized_r(factored(openblas::geqrf, a).a);
  on_each_thread_count([&] {
    for (const real_t<T> scale : {real_t<T>{1}, huge<T>, 1 / huge<T>}) {
      const auto f =
          factored_by_leaves(matrix<T>(a).fill([&](int i, int j) { return a(i, j) * scale; }));
      EXPECT_EQ(f.sizes.leaves(), zeb_serv_get_max_threads());
      EXPECT_TRUE(close(normalized_r(f.a, scale), expected, 50));
    }
  });
}

TYPED_TEST(getsqr, bounds_the_tuning_answers) {
  using T = TypeParam;
  struct layout {
    tsqr_shape advised;
    int row_block, leaves, tsize;
  };
  // With 8 threads, 99 leaves become 8, or 5 where 59 rows hold only five times 10 columns;
  // negative advice becomes 1 leaf and n + 1 rows. The sizes of T agree with 5 + n + leaves * n *
  // (rows of a leaf / (row_block - n) + 1), in whole numbers: 1000 / 3 = 333 rows, 333 / 30 + 1 =
  // 12, and 12 * 10 = 120 for each leaf.
  const layout layouts[] = {{{1000, 10, 4, 3}, 40, 3, 15 + 3 * 120},
                            {{1000, 10, 4, 99}, 40, 8, 15 + 8 * 50},
                            {{59, 10, 4, 99}, 40, 5, 15 + 5 * 10},
                            {{1000, 10, -3, -3}, 11, 1, 15 + 10010},
                            {{50000, 10, INT_MAX, 1}, 10000, 1, 15 + 60},
                            {{100000, 10000, 8, 2}, 20000, 2, 10005 + 2 * 60000},
                            {{7, 0, 8, 4}, 1, 1, 5},
                            {{0, 7, 8, 4}, 56, 1, 19}};
  const thread_override threads(8);
  for (const auto& [advised, row_block, leaves, tsize] : layouts) {
    SCOPED_TRACE(describe(advised));
    const tsqr_tuned answers(advised.height, advised.leaves);
    const tsqr_sizes<T> sizes(advised.m, advised.n);
    const int header[] = {tsize, 2, advised.n, row_block, leaves};
    EXPECT_EQ(sizes.info, 0);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(sizes.header(i, 0), number<T>(header[i]));
    EXPECT_EQ("SDCZ"[answers.precision_asked.value()], routine_name<T>("")[0]);
  }
}

TEST(getsqr_layout, has_rules_of_its_own_on_processor_8) {
  const thread_override threads(6);
  const auto layout_of = [](int m, int n) {
    pretended_processor = 8;
    const tsqr_sizes<double> sizes(m, n);
    // Ends the pretence at once, so that it covers only the size query and not the later tests.
    pretended_processor.reset();
    return std::pair(sizes.row_block(), sizes.leaves());
  };
  const tsqr_sizes<double> elsewhere(100000, 50);
  EXPECT_EQ(layout_of(100000, 50), std::pair(elsewhere.row_block(), elsewhere.leaves()));

  const tuned answers([](const tuning_question& question) -> std::optional<int> {
    if (question.query != 1 || question.n3 != 6 || question.n4 < 1) return std::nullopt;
    return question.n4 == 1 ? 77 : 2;
  });
  EXPECT_EQ(layout_of(201, 10), std::pair(77, 2));
  // Up to 200 rows the answers of 77 and 2 are not used: the row block is 2 * 10 = 20 with one
  // leaf for each of the 6 threads. With 50 columns it is 100, and the rows suffice for 200 / 50 =
  // 4 leaves.
  EXPECT_EQ(layout_of(200, 10), std::pair(20, 6));
  EXPECT_EQ(layout_of(200, 50), std::pair(100, 4));
}

TYPED_TEST(getsqr, asks_for_the_workspace_of_its_kernels_the_stack_and_the_copies) {
  using T = TypeParam;
  const thread_override threads(4);
  const tsqr_tuned answers(8, 3);
  const int for_leaves = 3 * best_lwork<T>(core::geqrf, 400, 50);
  const int for_top = best_lwork<T>(layer::geqrf, 150, 50);
  // Three leaves stack 3 * 50 = 150 rows of R, and each leaf has a copy of 8 * 50 = 400 rows. The
  // leaves and the top share the kernel workspace, so only the larger need counts.
  EXPECT_EQ(tsqr_sizes<T>(9000, 50).work(0, 0),
            number<T>(std::max(for_leaves, for_top) + 150 * 50 + 3 * 400 * 50));
}

TYPED_TEST(getsqr, leaves_a_alone_in_a_query_or_an_error_and_prints_nothing) {
  using T = TypeParam;
  struct call {
    int m, n, tsize, lwork, info, ld_missing = 0;
  };
  // The row block of 400 is taller than the matrix and its leading dimension.
  const call calls[] = {{60, 50, -1, 0, 0},      {60, 50, 5, -1, 0},       {60, 50, -2, -1, 0},
                        {60, 50, -2, 9, -6},     {60, 50, 104, 9, -6},     {60, 50, 105, 9, -8},
                        {60, 50, 105, -2, -8},   {49, 50, 105, 99999, -2}, {1, 50, -1, -1, -2},
                        {0, 50, 105, 99999, 0},  {0, 50, 105, 9, -8},      {60, 0, 5, 1, 0},
                        {60, 50, 105, 9, -4, 4}, {60, 0, 5, 1, 0, 4}};
  const tsqr_tuned answers(8, 1);
  // Refuses all memory, so a short workspace has to end in -8 instead of being replaced by a block
  // of the routine's own.
  const core_watch watch(core_watch::all);
  for (const auto [m, n, tsize, lwork, info, ld_missing] : calls) {
    SCOPED_TRACE(describe(m, n, tsize, lwork));
    const auto a = random_matrix<T>(m, n);
    tsqr_factors<T> f(a);
    f.lda -= ld_missing;
    EXPECT_EQ(f.factor(tsize, lwork), info);
    EXPECT_TRUE(same(f.a, a));
    // Only NaN differs from itself, so this shows that nothing beyond the five header elements was
    // written.
    for (int i = 5; i < f.t.rows(); ++i) EXPECT_NE(f.t(i, 0), f.t(i, 0));
  }
  EXPECT_TRUE(watch.warnings.empty() && watch.bad_arguments.empty());
}

TYPED_TEST(getsqr, takes_one_block_of_its_own_for_a_short_workspace) {
  using T = TypeParam;
  const thread_override threads(3);
  const tsqr_tuned answers(2, 3);
  const auto a = random_matrix<T>(200, 6);
  const core_watch watch;
  const auto expected = factored_by_leaves(a);
  EXPECT_EQ(watch.requests, 0);
  for (const int lwork : {0, expected.sizes.lwork() - 1}) {
    tsqr_factors<T> f(a);
    EXPECT_EQ(f.factor(f.sizes.tsize(), lwork), 0);
    EXPECT_TRUE(same(f.a, expected.a) && same(f.t, expected.t));
  }
  EXPECT_EQ(watch.requests, 2);
}

TEST(getsqr_memory, refused_to_the_top_qr_only_slows_it) {
  const thread_override threads(8);
  const tsqr_tuned answers(2, 8);
  const auto a = random_matrix<double>(2000, 100);
  const auto expected = normalized_r(factored(openblas::geqrf, a).a);
  const int requests = refusing_each_request([&](const core_watch& watch) {
    tsqr_factors<double> f(a);
    const int info = f.factor(f.sizes.tsize(), 1);
    // The first request replaces the short workspace, and without it the call must fail and leave
    // A alone. A refusal of any later request must still give the right R.
    EXPECT_EQ(info, watch.has_refused() && watch.requests == 1 ? -8 : 0);
    EXPECT_TRUE(info == 0 ? close(normalized_r(f.a), expected, 50) : same(f.a, a));
  });
  EXPECT_GT(requests, 1);
}

TEST(getsqr_sizes, beyond_an_int_make_every_workspace_too_short) {
  const thread_override threads(8);
  const tsqr_tuned answers(8, 8);
  const int n = 12000, m = 32 * n;
  tsqr_sizes<double> sizes(m, n);
  // The stack alone has 96000 * 12000 = 1152000000 elements, and the copies of eight blocks taller
  // than 12000 rows have more than that again, which passes INT_MAX. The length reported instead
  // is 2^31 - 128, the largest float below 2^31.
  EXPECT_EQ(sizes.lwork(), 0x7fffff80);
  const core_watch watch(core_watch::all);
  layer::getsqr(m, n, nullptr, m, sizes.header.data(), INT_MAX, sizes.work.data(), INT_MAX,
                &sizes.info);
  EXPECT_EQ(sizes.info, -8);
}

TEST(getsqr_sizes, are_rounded_up_to_a_float) {
  const tsqr_tuned answers(2, 1);
  // T needs 5 + 1 + (2^24 - 6) + 1 = 2^24 + 1 elements. A double holds that number, but a float
  // would round it down to 2^24, one too few, so the next float above is expected.
  EXPECT_EQ(tsqr_sizes<double>((1 << 24) - 6, 1).tsize(), (1 << 24) + 1);
  EXPECT_EQ(tsqr_sizes<float>((1 << 24) - 6, 1).tsize(), (1 << 24) + 2);
}

TEST(getsqr_calls, from_the_tasks_of_an_application_do_not_disturb_each_other) {
  const auto a = random_matrix<double>(20000, 24);
  const auto expected = factored_by_leaves(a);
  in_application_loop(12, [&](int) { EXPECT_TRUE(same(factored_by_leaves(a).a, expected.a)); });
}

}  // namespace
}  // namespace zeb::test
