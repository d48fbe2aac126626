/*
 * Checks the recursive LU factorization and the packed updates it uses, both the factors and the
 * path taken to them. Three single-precision kernels are defined here in front of the core's own,
 * to count packing calls or to skip work on zeros. Tests steer the path with tuning answers, a
 * thread count and refused memory requests, held by local objects that have to exist before the
 * call. The call counters are shared, so they are reset before each count. The last test drives
 * the packing interface directly.
 */
#include "lapack/getrf_recursive.hpp"

#include <oneapi/tbb/task_arena.h>

#include <algorithm>
#include <array>

#include "tests/lapack/lu_checks.hpp"
#include "tests/support/instruction_sets.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/lapack/gemm_internal.hpp"

namespace {

// Indexed by the packing operation, and atomic because worker threads may make these calls at the
// same time.
std::array<std::atomic<int>, 5> pack_calls;

/// The single-precision stand-ins skip the work on a block of zeros, so that a large matrix with
/// few other elements takes little time.
bool is_zero(int rows, int columns, const float* b, int ldb) {
  for (int j = 0; j < columns; ++j) {
    const float* const column = zeb::at(b, ldb, 0, j);
    if (std::count(column, column + rows, 0.0f) < rows) return false;
  }
  return true;
}

}  // namespace

ZEB_GEMM_INTERNAL(zeb_blas_xsgemm_internal, float, float) noexcept {
  ++pack_calls[*operation];
  // Only a multiply may be skipped, since the other operations act on the handle. With B zero the
  // product adds nothing, so C is right as it stands, provided that beta is one.
  if (*operation == zeb::core::pack_multiply && is_zero(*k, *n, b, *ldb)) return 0;
  return ZEB_CORES_OWN(zeb_blas_xsgemm_internal)(transa, transb, m, n, k, alpha, a, lda, b, ldb,
                                                 beta, c, ldc, operation, handle);
}

ZEB_GEMM(zeb_blas_xsgemm, float, float) noexcept {
  if (is_zero(*k, *n, b, *ldb)) return;
  ZEB_CORES_OWN(zeb_blas_xsgemm)(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

ZEB_TRMM(zeb_blas_xstrsm, float, float) noexcept {
  if (is_zero(*m, *n, b, *ldb)) return;
  ZEB_CORES_OWN(zeb_blas_xstrsm)(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

namespace zeb::test {
namespace {

constexpr auto recursive = [](int m, int n, auto* a, int lda, int* ipiv, int* info) {
  lapack::getrf_recursive(m, n, a, lda, ipiv, info, lapack::top_level);
};

/// Blocks of nb columns, whose panels stay on the thread of their task.
tuned serial_panels_of(int nb) {
  // The answer to query 3 is a truth value turned into an int: with nb = 32, an n2 of 32 gives 1
  // and 33 gives 0.
  return tuned([=](const tuning_question& question) -> std::optional<int> {
    if (question.query == 1) return nb;
    if (question.query == 3) return question.n2 <= nb;
    return std::nullopt;
  });
}

ZEB_TYPED_SUITE(getrf_recursive, all_types);

TYPED_TEST(getrf_recursive, factors_every_shape_with_nested_graphs) {
  const tuned answers = parallel_with_blocks_of(28);
  on_each_thread_count([&] {
    for (const auto& [m, n] : {std::pair{28, 28},
                               {29, 29},
                               {56, 56},
                               {57, 57},
                               {196, 196},
                               {250, 90},
                               {90, 250},
                               {56, 200}}) {
      expect_factorization(random_matrix<TypeParam>(m, n, m + n), recursive);
    }
    // Columns count from 1. With blocks of 28, columns 3 and 60 lie in the first and third block,
    // 40 and 41 share the second, 56 ends the second, and 95 and 99 share the short last one.
    for (const auto& [first, second] : {std::pair{3, 60}, {40, 41}, {56, 90}, {95, 99}}) {
      expect_factorization(with_zero_columns<TypeParam>(100, 100, {first, second}), recursive);
    }
  });
}

TEST(getrf_recursive_paths, call_these_kernels) {
  const auto calls_for = [](int m, int n) {
    const thread_override threads(4);
    kernel_calls = {};
    expect_factorization(random_matrix<double>(m, n), recursive);
    return kernel_calls;
  };
  const auto nested_graphs = parallel_with_blocks_of(32);
  EXPECT_EQ(calls_for(32, 40), (lu_kernel_calls{.getf2 = 1}));
  EXPECT_EQ(calls_for(12000, 40), (lu_kernel_calls{.xgetrf_local = 3, .getrf_local = 2}));
  EXPECT_EQ(calls_for(12001, 40), (lu_kernel_calls{.xgetrf_local = 1, .getrf_local = 2}));

  const auto serial_panels = serial_panels_of(32);
  EXPECT_EQ(calls_for(100, 32), (lu_kernel_calls{.xgetrf_local = 1}));
  // 100 columns in blocks of 32 are four panels, the last of 4 columns, and the kernel calls add
  // up to four.
  EXPECT_EQ(calls_for(100, 100), (lu_kernel_calls{.getrf_local = 1, .getf2 = 3}));
}

TEST(getrf_recursive_paths, keep_to_the_thread_count) {
  const thread_override threads(2);
  std::atomic<int> arena_of_later_panels = 0;
  const tuned watching([&](const tuning_question& question) -> std::optional<int> {
    // The first panel has all 300 rows, so a question about fewer comes from a later one. The
    // variable keeps the last arena width seen; as it starts at 0, the check for more than 0
    // proves that such a question was asked.
    const bool is_later_panel = question.n1 < 300;
    if (is_later_panel) arena_of_later_panels = tbb::this_task_arena::max_concurrency();
    return question.query == 3 ? question.n2 <= 16 : 16;
  });
  expect_factorization(random_matrix<double>(300, 300), recursive);
  EXPECT_LE(arena_of_later_panels, 2);
  EXPECT_GT(arena_of_later_panels, 0);
}

TEST(getrf_recursive_memory, may_be_refused_at_either_level) {
  const tuned answers = parallel_with_blocks_of(24);
  const thread_override threads(4);
  const auto a = random_matrix<double>(80, 80);
  EXPECT_GE(refusing_each_request([&](const core_watch&) { expect_factorization(a, recursive); }),
            6);
}

TEST(getrf_recursive_failure, of_any_panel_kernel_is_reported_over_a_zero_pivot) {
  if (zeb_serv_get_max_threads() == 1) GTEST_SKIP() << "nested calls would be serial";
  const tuned answers = parallel_with_blocks_of(24);
  const auto a = with_zero_columns<double>(96, 96, {3});
  // The first, a middle and the last block of the nested calls of three panels; the last block.
  for (const int offset : {0, 8, 16, 24, 32, 40, 64, 72}) {
    EXPECT_EQ(info_after_failure_at(offset, a, recursive), -1002) << offset;
  }
  const thread_override threads(1);
  EXPECT_EQ(info_after_failure_at(0, a, recursive), -1002);
}

TEST(getrf_recursive_callers, may_be_parallel_tasks_or_have_one_thread) {
  const tuned answers = parallel_with_blocks_of(24);
  expect_factorization_for_any_caller(random_matrix<double>(200, 210), recursive);
}

/// Factors the identity through the exported entry and returns the calls of each pack operation.
std::array<int, 5> pack_calls_for(matrix<float>& identity, int order) {
  // The identity is its own LU factorization without exchanges, so the matrix comes back unchanged
  // and the callers can pass it again.
  for (auto& calls : pack_calls) calls = 0;
  std::vector<int> ipiv(order);
  int info = 77;
  layer::getrf(order, order, identity.data(), identity.ld(), ipiv.data(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(ipiv.back(), order);
  return {pack_calls[0], pack_calls[1], pack_calls[2], pack_calls[3], pack_calls[4]};
}

TEST(getrf_recursive_paths, begin_at_order_5000) {
  auto a = identity<float>(5000);
  for (const auto& [order, expected] : {std::pair{4999, -2}, {5000, -1}}) {
    // The two paths tell themselves apart in their question for the block size.
    int asked_with = 0;
    const tuned answers([&](const tuning_question& question) -> std::optional<int> {
      // Records the question but leaves it unanswered, so that the block size is not forced. An
      // asked_with of 0 would mean that the question never came.
      if (question.query == 1) asked_with = question.n4;
      return std::nullopt;
    });
    const thread_override threads(2);
    pack_calls_for(a, order);
    EXPECT_EQ(asked_with, expected);
  }
}

TEST(getrf_prepacking, begins_at_order_8000_and_is_given_up_without_its_memory) {
  const tuned answers = serial_panels_of(100);
  const thread_override threads(8);
  auto a = identity<float>(8000);
  EXPECT_EQ(pack_calls_for(a, 7999), (std::array{0, 0, 0, 0, 0}));
  // 79 panels, one update for each block right of them, and three more for each look-ahead.
  EXPECT_EQ(pack_calls_for(a, 8000), (std::array{2, 79, 79 * 80 / 2 + 3 * 78, 79, 2}));

  // The requests are the scheduler's state, the counts, and then three for each handle.
  const std::pair<int, std::array<int, 5>> refusals[] = {
      {2, {0, 0, 0, 0, 0}}, {4, {1, 0, 0, 0, 0}}, {8, {2, 0, 0, 0, 1}}, {9, {2, 0, 0, 0, 2}}};
  // Request 4 is the second of the first handle, so its create fails and nothing is left to
  // destroy. Request 8 is the third of the second handle, so the first one has to be destroyed.
  // Request 9 comes after both handles, so both are. The info must be 0 each time.
  for (const auto& [request, calls] : refusals) {
    const core_watch watch(request);
    EXPECT_EQ(pack_calls_for(a, 8000), calls) << "request " << request;
  }
}

TEST(getrf_prepacking, gives_the_factors) {
  const int n = 8000;
  const tuned answers = serial_panels_of(100);
  // The identity, but for the first and last 350 rows and columns.
  const auto corners = random_matrix<float>(700, 700);
  // Maps 0..349 to itself and 350..699 to 7650..7999. The middle stays an identity, which leaves
  // many zero blocks for the kernels above to skip.
  const auto spread = [](int i) { return i < 350 ? i : n - 700 + i; };
  auto a = identity<float>(n);
  for (int j = 0; j < 700; ++j) {
    for (int i = 0; i < 700; ++i) a(spread(i), spread(j)) = corners(i, j);
  }
  auto x = random_matrix<float>(n, 1, 2);
  auto expected = product('N', a, 'N', x);
  std::vector<int> ipiv(n);
  int info = 77;
  pack_calls[core::pack_multiply] = 0;
  const thread_override threads(8);
  layer::getrf(n, n, a.data(), a.ld(), ipiv.data(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_GT(pack_calls[core::pack_multiply], 0);

  // Turns x into L(Ux), so U has to come first. The exchanges then turn the product Ax, taken
  // before A was overwritten, into PAx; they build on each other and have to run in ascending
  // order.
  openblas::trmv('U', 'N', 'N', n, a.data(), a.ld(), x.data(), 1);
  openblas::trmv('L', 'N', 'U', n, a.data(), a.ld(), x.data(), 1);
  for (int i = 0; i < n; ++i) std::swap(expected(i, 0), expected(ipiv[i] - 1, 0));
  EXPECT_TRUE(close(x, expected, 100));
}

ZEB_TYPED_SUITE(packed_panels, all_types);

TYPED_TEST(packed_panels, stay_intact_while_later_ones_are_packed) {
  using T = TypeParam;
  const int m = 150, n = 21, k = 17;
  const auto b = integer_matrix<T>(k, n, 9);
  const std::array originals{integer_matrix<T>(m, k, 1), integer_matrix<T>(m - 9, k, 2),
                             integer_matrix<T>(m - 18, k, 3)};
  const auto pack_three_panels = [&](const core_watch& watch) {
    auto panels = originals;
    void* handle = nullptr;
    const auto run = [&](core::pack_op operation, const matrix<T>& a, int top, matrix<T>& c) {
      return core::gemm_internal('N', 'N', a.rows() - top, n, k, T{-1}, &a(top, 0), a.ld(),
                                 b.data(), b.ld(), T{1}, &c(top, 0), c.ld(), operation, &handle);
    };
    const auto expect_product = [&](int panel, int top) {
      const int rows = panels[panel].rows();
      auto c = integer_matrix<T>(rows, n, 5), expected = c;
      run(core::pack_multiply, panels[panel], top, c);
      openblas::gemm('N', 'N', rows - top, n, k, T{-1}, &originals[panel](top, 0),
                     originals[panel].ld(), b.data(), b.ld(), T{1}, &expected(top, 0),
                     expected.ld());
      EXPECT_TRUE(same(c, expected)) << describe("panel", panel, "from row", top);
    };
    matrix<T> unused(m, n);
    const auto pack = [&](int panel) {
      run(core::pack_panel, panels[panel], 0, unused);
      // A multiply that still read the source instead of the packed copy would now give NaN. After
      // a refusal the source keeps its values, since the multiply may then have to read it.
      if (!watch.has_refused()) panels[panel].fill([](int, int) { return not_a_number<T>; });
    };

    const bool created = run(core::pack_create, panels[0], 0, unused) == 0;
    ASSERT_EQ(created, !watch.has_refused());
    if (!created) return;
    pack(0);
    pack(1);
    for (const int top : {0, 36, 101}) expect_product(0, top);
    // Gives up the buffer of panel 0, which the 132 rows of panel 2 then have to reuse without a
    // new request. Panel 1 is still in use and must survive that.
    run(core::pack_retire, panels[0], 0, unused);
    const int requests = watch.requests;
    pack(2);
    EXPECT_EQ(watch.requests, requests) << "the retired buffer was not used again";
    expect_product(1, 0);
    expect_product(2, 12);
    run(core::pack_destroy, panels[0], 0, unused);
  };
  on_each_instruction_set([&] { refusing_each_request(pack_three_panels); });
}

}  // namespace
}  // namespace zeb::test
