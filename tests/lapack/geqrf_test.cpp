/*
 * Compares layer::geqrf and layer::gelqf with plain LAPACK and checks which way each size takes.
 * Three double routines of the core are replaced by wrappers that call the original and note the
 * call in calls_seen, so the geqrf_paths tests can read the course of a factorization from it.
 * Those tests clear the list first and fix the thread count and the tuning answers, because all of
 * these decide the path. The rest covers accuracy, workspace queries, refused memory and calls
 * from inside a parallel loop.
 */
#include <algorithm>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "tests/lapack/householder.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/tuning.hpp"
#include "zeb/threader.h"

namespace {

// Guards calls_seen, as factorizations may run on several threads at once.
std::mutex calls_mutex;
std::vector<std::string> calls_seen;
// One flag per thread, so a core call on one thread doesn't hide a layer call on another.
thread_local bool inside_core = false;

/// Records a call that the layer makes, and none that the core makes on its behalf.
void record(const char* routine, int m, int n, const auto& call) {
  // The core may call a wrapped routine itself. The old value tells such an inner call from an
  // outer one, and putting it back afterwards keeps the flag set until the outermost call returns.
  const bool nested = std::exchange(inside_core, true);
  call();
  inside_core = nested;
  // Taken only after the call, so routines on different threads aren't made to wait for each
  // other. Calls are therefore listed in the order in which they end.
  const std::scoped_lock lock(calls_mutex);
  if (!nested) calls_seen.push_back(zeb::test::describe(routine, m) + std::to_string(n));
}

}  // namespace

ZEB_GEQRF(zeb_lapack_xdgeqrf, double, double) noexcept {
  record("serial", *m, *n, [&] {
    ZEB_CORES_OWN(zeb_lapack_xdgeqrf)(m, n, a, lda, tau, work, lwork, info);
  });
}

ZEB_GEQR2(zeb_lapack_dgeqr2, double, double) noexcept {
  record("unblocked", *m, *n, [&] {
    ZEB_CORES_OWN(zeb_lapack_dgeqr2)(m, n, a, lda, tau, work, info);
  });
}

ZEB_LAQRF(zeb_lapack_dlaqrf, double, double) noexcept {
  record("panel", *m, *n, [&] {
    ZEB_CORES_OWN(zeb_lapack_dlaqrf)(m, n, a, lda, tau, t, ldt, work, lwork);
  });
}

namespace zeb::test {
namespace {

using sizes = std::pair<int, int>;

/// Sends small matrices through the graph too.
constexpr tuning no_crossover{.crossover = 0};

ZEB_TYPED_SUITE(geqrf, all_types);

TYPED_TEST(geqrf, loses_no_digits_on_a_tall_matrix) {
  using T = TypeParam;
  auto a = random_matrix<T>(32000, 16);
  // Adding 1 gives the columns a common offset and makes them long sums of like terms, the case in
  // which rounding errors pile up.
  a.fill([&](int i, int j) { return a(i, j) + T{1}; });
  const auto error_of = [&](const auto& routine) {
    const auto f = factored(routine, a);
    // Sixteen columns leave R in the top 16 by 16 block.
    const auto r = triangle_of('U', block_of(f.a, 16, 16));
    return relative_error(product('N', q_of(f, 16), 'N', r), a);
  };
  // Every machine rounds in its own way, so plain LAPACK sets the measure. 3 times its error is
  // usual. A long sum, in which rounding errors of one sign add up, costs 8 times as much or more.
  EXPECT_LT(error_of(layer::geqrf), 5 * error_of(openblas::geqrf));
}

// Each shape runs with the default workspace and again with the least one, n or 1, and both have
// to end in the same factors.
TYPED_TEST(geqrf, equals_lapack_in_every_shape) {
  using T = TypeParam;
  const tuned answers(no_crossover);
  for (const auto& [m, n] : {sizes{0, 5},
                             {5, 0},
                             {1, 1},
                             {1, 40},
                             {40, 1},
                             {30, 30},
                             {33, 33},
                             {49, 49},
                             {48, 100},
                             {49, 100},
                             {200, 150},
                             {73, 900},
                             {900, 70}}) {
    SCOPED_TRACE(describe(m, n));
    const auto a = random_matrix<T>(m, n);
    const auto expected = factored(openblas::geqrf, a);
    on_each_thread_count([&, n = n] {
      expect_same_factors(factored(layer::geqrf, a), expected);
      expect_same_factors(factored(layer::geqrf, a, std::max(1, n)), expected);
    });
  }
}

// 1000 rows is the height from which panels nest, as a test below shows. The block sizes run from
// single columns up to 24.
TYPED_TEST(geqrf, joins_the_triangles_of_a_panel_that_has_a_graph_of_its_own) {
  const auto a = random_matrix<TypeParam>(1000, 170);
  const auto expected = factored(openblas::geqrf, a);
  const thread_override threads(4);
  for (const int inner_block : {1, 5, 16, 24}) {
    const tuned answers({.block_size = inner_block, .crossover = 0});
    expect_same_factors(factored(layer::geqrf, a), expected);
  }
}

TYPED_TEST(geqrf, takes_rank_deficient_and_badly_scaled_matrices) {
  using T = TypeParam;
  const tuned answers(no_crossover);
  on_each_thread_count([] {
    const auto a = rank_deficient<T>(130, 100);
    expect_qr_of(a, factored(layer::geqrf, a));
    expect_indifference_to_scale<T>(130, 100, [](auto b) { return factored(layer::geqrf, b); });
  });
}

// The report may not depend on what was passed, so both n and the best length are tried. For 100
// columns it is 24 per column in the graph, 4 below the crossover, and 32 for the square matrix.
TYPED_TEST(geqrf, reports_the_best_workspace_after_a_factorization_too) {
  using T = TypeParam;
  const thread_override threads(4);
  struct path {
    int m, n, crossover, best;
  };
  // The graph; below the crossover, upright and square; unblocked.
  const path paths[] = {
      {120, 100, 0, 2400}, {120, 100, 101, 400}, {100, 100, 101, 3200}, {120, 30, 0, 120}};
  for (const auto [m, n, crossover, best] : paths) {
    const tuned answers({.crossover = crossover});
    EXPECT_EQ(best_lwork<T>(layer::geqrf, m, n), best);
    for (const int lwork : {n, best}) {
      SCOPED_TRACE(describe(m, n, "crossover", crossover, "lwork", lwork));
      factors<T> f(random_matrix<T>(m, n));
      auto work = workspace<T>(lwork);
      int info;
      layer::geqrf(m, n, f.a.data(), f.a.ld(), f.tau.data(), work.data(), lwork, &info);
      EXPECT_EQ(work(0, 0), number<T>(best));
    }
  }
}

TEST(geqrf_paths, call_these_routines_of_the_core) {
  struct path {
    int threads, m, n;
    tuning answers;
    std::vector<std::string> calls;
  };
  // One thread hands over the whole matrix. With four, 24 columns are still serial and 25 to 32
  // unblocked. A crossover of 34 keeps 33 columns serial, while 33 starts the graph: a panel of
  // 24, then the remaining 100 - 24 = 76 rows and 33 - 24 = 9 columns. The 49 by 60 matrix gives
  // two panels of 24 and leaves 1 row and 12 columns.
  const path paths[] = {
      {1, 100, 90, {}, {"serial 100 90"}},
      {4, 100, 24, {}, {"serial 100 24"}},
      {4, 100, 25, {}, {"unblocked 100 25"}},
      {4, 100, 32, {}, {"unblocked 100 32"}},
      {4, 500, 40, {.block_size = 0}, {"unblocked 500 40"}},
      {4, 100, 33, {.crossover = 34}, {"serial 100 33"}},
      {4, 100, 33, {.crossover = 33}, {"panel 100 24", "serial 76 9"}},
      {4, 49, 60, no_crossover, {"panel 49 24", "panel 25 24", "serial 1 12"}},
      {4, 100, 1000, no_crossover, {"panel 100 56", "serial 44 944"}},
  };
  for (const path& expected : paths) {
    const thread_override threads(expected.threads);
    const tuned answers(expected.answers);
    const auto a = random_matrix<double>(expected.m, expected.n);
    // Drops the calls of the paths before.
    calls_seen.clear();
    expect_same_factors(factored(layer::geqrf, a, expected.n), factored(openblas::geqrf, a));
    EXPECT_EQ(calls_seen, expected.calls);
  }
}

TEST(geqrf_paths, nest_from_a_size_of_1000_on) {
  const thread_override threads(4);
  const tuned answers({.block_size = 16, .crossover = 0});
  // Both second panels start 24 rows down. At 999 rows it is still 24 wide; at 1000 it has the 16
  // columns of the block size set above.
  for (const auto& [m, second_panel] : {std::pair{999, "panel 975 24"}, {1000, "panel 976 16"}}) {
    calls_seen.clear();
    factored(layer::geqrf, random_matrix<double>(m, 170), 170);
    EXPECT_EQ(calls_seen.at(1), second_panel);
  }
}

TEST(geqrf_paths, answer_a_query_without_taking_memory) {
  const thread_override threads(20);
  const core_watch watch;
  // The first argument only supplies the element type. The block size is 10 unless a case sets its
  // own.
  const auto query = []<class T>(T, int m, int n, tuning answers = no_crossover) {
    answers.block_size = answers.block_size.value_or(10);
    const tuned steering(answers);
    return best_lwork<T>(layer::geqrf, m, n);
  };
  EXPECT_EQ(query(0.0, 0, 7), 1);
  EXPECT_EQ(query(0.0, 100, 30), 20 * 30);
  EXPECT_EQ(query(0.0, 500, 40, {.block_size = 1}), 40);
  EXPECT_EQ(query(0.0, 100, 50, {.crossover = 51}), 16 * 50);
  // The width goes from 24 to 32 between 1999 and 2000 rows. For wide matrices it is multiplied by
  // the rows: 36 * 100 is enough for 2000 columns, but with 5000 the answer is n, the least that a
  // call needs.
  EXPECT_EQ(query(0.0, 1999, 1000), 24 * 1000);
  EXPECT_EQ(query(0.0, 2000, 1000), 32 * 1000);
  EXPECT_EQ(query(0.0, 20000, 10000), 152 * 10000);
  EXPECT_EQ(query(0.0, 100, 2000), 36 * 100);
  EXPECT_EQ(query(0.0, 100, 5000), 5000);
  EXPECT_EQ(query(0.0F, 100, 2000), 40 * 100);
  EXPECT_EQ(query(zeb_complex_double{}, 100, 700), 10 * 100);
  EXPECT_EQ(query(0.0, 1000, 100), 10 * 100);
  EXPECT_EQ(watch.requests, 0);
}

TEST(geqrf_paths, leave_wrong_sizes_to_the_core) {
  const core_watch watch;
  double work[5];
  int info;
  layer::geqrf(-1, 5, work, 1, work, work, 5, &info);
  EXPECT_EQ(info, -1);
  // work has 5 elements and a 5 by 5 matrix 25, so the lwork of 4 has to be refused before the
  // matrix is touched.
  layer::geqrf(5, 5, work, 5, work, work, 4, &info);
  EXPECT_EQ(info, -7);
  EXPECT_EQ(watch.bad_arguments, (std::vector<std::string>{"DGEQRF 1", "DGEQRF 7"}));
}

TEST(geqrf_paths, end_in_the_same_factors_whatever_memory_is_refused) {
  const thread_override threads(2);
  // Below the crossover; square; a trailing block that fits the slots; and one too wide for them.
  const tuned answers({.crossover = 60});
  for (const auto& [m, n] : {sizes{90, 50}, {100, 100}, {70, 1300}, {70, 3000}}) {
    SCOPED_TRACE(describe(m, n));
    const auto a = random_matrix<double>(m, n);
    const auto expected = factored(openblas::geqrf, a);
    // Uses the least workspace, so the routine has to ask for memory if it wants more. A refusal
    // may neither change the factors nor cause a warning.
    const auto check = [&, n = n](const core_watch& watch) {
      expect_same_factors(factored(layer::geqrf, a, n), expected);
      EXPECT_TRUE(watch.warnings.empty());
    };
    // More than 0 shows that memory was requested at all. After the single refusals, one run is
    // refused everything.
    EXPECT_GT(refusing_each_request(check), 0);
    check(core_watch(core_watch::all));
  }
}

TEST(geqrf_paths, may_be_taken_from_inside_a_parallel_loop) {
  const tuned answers({.block_size = 8, .crossover = 0});
  // Four sections factor different matrices, as the index is the seed. 1000 rows with crossover 0
  // select the nested graph, so threads are asked for inside threads.
  zeb_vsl_serv_threader_sections(4, nullptr, [](int index, int, int, void*) {
    const auto a = random_matrix<double>(1000, 170, index);
    expect_same_factors(factored(layer::geqrf, a), factored(openblas::geqrf, a));
  });
}

ZEB_TYPED_SUITE(gelqf, all_types);

// The copy needs memory, so refusing it forces the way without. Both have to give LAPACK's
// factors, the second with the least workspace, m or 1.
TYPED_TEST(gelqf, equals_lapack_with_and_without_its_copy) {
  using T = TypeParam;
  for (const auto& [m, n] : {sizes{0, 3}, {60, 90}, {61, 31}, {61, 61}, {130, 512}, {300, 100}}) {
    SCOPED_TRACE(describe(m, n));
    const auto a = random_matrix<T>(m, n);
    const auto expected = factored(openblas::gelqf, a);
    on_each_thread_count([&] { expect_same_factors(factored(layer::gelqf, a), expected); });
    refusing_each_request([&, m = m](const core_watch&) {
      expect_same_factors(factored(layer::gelqf, a, std::max(1, m)), expected);
    });
  }
}

TYPED_TEST(gelqf, transposes_above_these_sizes) {
  using T = TypeParam;
  // One thread, so that the copy is the only thing left to request memory.
  const thread_override serial(1);
  const auto copies = [](int m, int n) {
    const core_watch watch;
    factored(layer::gelqf, random_matrix<T>(m, n));
    return watch.requests.load();
  };
  // The columns have to exceed 30 in double and 60 in single precision, and the rows 60 in both.
  // Exactly at either limit nothing is copied.
  const int limit = sizeof(real_t<T>) == sizeof(double) ? 30 : 60;
  EXPECT_EQ(copies(61, limit + 1), 1);
  EXPECT_EQ(copies(61, limit), 0);
  EXPECT_EQ(copies(60, limit + 1), 0);
}

}  // namespace
}  // namespace zeb::test
