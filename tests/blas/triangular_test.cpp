/*
 * Checks the layer's triangular products and solves, its direct and batched solve entries, and the
 * blocks that reach the double kernels. The kernel definitions do the work and then log the sizes
 * of B; the solve also logs the address of its m. Results are mostly checked against integer
 * problems built so that B is the product of the triangle and a known X, which makes one problem
 * serve both directions. The split and batch tests read the logs that a single run leaves behind.
 */
#include <array>
#include <vector>

#include "tests/blas/triangular_problem.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace {

/// The sizes m, n of B in one kernel call.
using block = std::array<int, 2>;
using blocks = std::vector<block>;

zeb::test::call_log<block> solves, products;
// Holds the pointers themselves and not the sizes, so that a test can tell whether the kernel was
// given the caller's integer or a copy.
zeb::test::call_log<const int*> solve_sizes;

}  // namespace

// The solve takes the same parameters as the product, so one macro declares both.
ZEB_TRMM(zeb_blas_xdtrsm, double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xdtrsm)(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  solves.add({*m, *n});
  solve_sizes.add(m);
}

ZEB_TRMM(zeb_blas_xdtrmm, double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xdtrmm)(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  products.add({*m, *n});
}

namespace zeb::test {
namespace {

constexpr overloads<ZEB_ALL(zeb_blas_, trsm_direct)> trsm_direct;
constexpr overloads<ZEB_ALL(zeb_blas_, trsm_batch)> trsm_batch;

/// What trmm or trsm makes of B.
template <class T>
matrix<T> result_of(const auto& routine, triangular_form form, T alpha, const matrix<T>& a,
                    matrix<T> b) {
  // The routine overwrites b, which is this function's own copy, so the caller's problem stays fit
  // for the next run.
  routine(form.side, form.uplo, form.transa, form.diag, b.rows(), b.columns(), alpha, a.data(),
          a.ld(), b.data(), b.ld());
  return b;
}

ZEB_TYPED_SUITE(triangular, all_types);

TYPED_TEST(triangular, products_and_solves_are_exact_in_every_form) {
  using T = TypeParam;
  const T alpha = number<T>(-2, 1);
  const block sizes[] = {{1, 1},    {37, 13},  {20, 101}, {511, 5}, {512, 9},
                         {513, 41}, {1000, 3}, {1030, 2}, {600, 0}, {0, 9}};
  for (const auto& [order, breadth] : sizes) {
    for (const triangular_form form : triangular_forms()) {
      SCOPED_TRACE(describe(form.name(), order, breadth));
      const triangular_problem<T> problem(form, order, breadth);
      // B is the product of the triangle and X. So trmm has to turn X into alpha B, and trsm has
      // to turn B into alpha X.
      const auto product = scaled(alpha, problem.b), solution = scaled(alpha, problem.x);
      on_each_thread_count([&] {
        EXPECT_TRUE(same(result_of(layer::trmm, form, alpha, problem.a, problem.x), product));
        EXPECT_TRUE(same(result_of(layer::trsm, form, alpha, problem.a, problem.b), solution));
      });
    }
  }
}

TYPED_TEST(triangular, solves_with_pivots_whose_reciprocals_leave_the_range) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_t<T>>;
  // The reciprocal of the first pivot overflows to infinity, and that of the second falls below
  // the normal range. A solve that multiplies by reciprocals would go wrong, while dividing pivot
  // by pivot gives exactly 1.
  for (const real_t<T> pivot : {4 * limits::denorm_min(), limits::max() / 2}) {
    for (const int breadth : {1, 2, 70}) {
      for (const triangular_form form : triangular_forms()) {
        // A unit diagonal is not read, so the pivot would play no part.
        if (upper_case(form.diag) == 'U') continue;
        SCOPED_TRACE(describe(form.name(), breadth, pivot));
        const int order = 7, m = form.is_left() ? order : breadth,
                  n = form.is_left() ? breadth : order;
        const auto a =
            matrix<T>(order, order).fill([&](int i, int j) { return T(i == j ? pivot : 0); });
        EXPECT_TRUE(same(result_of(layer::trsm, form, T{1}, a, matrix<T>(m, n, T(pivot))),
                         matrix<T>(m, n, T{1})));
      }
    }
  }
}

TYPED_TEST(triangular, is_accurate_on_random_data) {
  using T = TypeParam;
  const int order = 700;
  const triangular_form form{'R', 'U', 'C', 'N'};
  auto a = random_matrix<T>(order, order, 1);
  // Random triangles tend to be badly conditioned; a heavier diagonal keeps the solve from
  // magnifying the rounding errors of the product.
  for (int i = 0; i < order; ++i) a(i, i) += number<T>(40, 20);
  const auto x = random_matrix<T>(30, order, 2);
  on_each_thread_count([&] {
    const auto b = result_of(layer::trmm, form, T{4}, a, x);
    // The factors 4 and 0.25 cancel, so the round trip has to lead back to x.
    EXPECT_TRUE(close(result_of(layer::trsm, form, T{0.25}, a, b), x, 30));
  });
}

TYPED_TEST(triangular, zero_alpha_clears_b_without_reading_a) {
  using T = TypeParam;
  for (const int order : {6, 1000}) {
    // Zeros would make a solve divide by 0, and NaN betrays that an element was used.
    for (const T element : {T{0}, not_a_number<T>}) {
      const matrix<T> a(order, order, element);
      for (const triangular_form form : triangular_forms()) {
        SCOPED_TRACE(describe(form.name(), order, element));
        const int m = form.is_left() ? order : 8, n = form.is_left() ? 8 : order;
        // B is NaN as well, so multiplying it by 0 is not enough: it has to be overwritten.
        const matrix<T> b(m, n, not_a_number<T>), zero(m, n);
        EXPECT_TRUE(same(result_of(layer::trsm, form, T{0}, a, b), zero));
        EXPECT_TRUE(same(result_of(layer::trmm, form, T{0}, a, b), zero));
      }
    }
  }
}

TEST(triangular_split, gives_the_kernels_these_blocks) {
  struct split {
    int threads;
    char side;
    int order, breadth;
    blocks of_trsm, of_trmm;
  };
  // Both routines share out the breadth of B, and trsm may also cut the order. With 2 threads,
  // order 1000 and breadth 81 the columns are split 40 + 41 and the order 496 + 504, which gives
  // four solves but just two products. With breadth 4 the columns stay together, and the order
  // 1010 is solved as 256 + 256 + 498. For side R the breadth counts rows, so the sizes change
  // places.
  const split splits[] = {
      {4, 'L', 511, 7, {{511, 7}}, {{511, 7}}},
      {4, 'L', 9, 10, {{9, 5}, {9, 5}}, {{9, 5}, {9, 5}}},
      {3, 'R', 9, 13, {{4, 9}, {4, 9}, {5, 9}}, {{4, 9}, {4, 9}, {5, 9}}},
      {1, 'L', 512, 40, {{256, 40}, {256, 40}}, {{512, 40}}},
      {1, 'L', 512, 41, {{512, 41}}, {{512, 41}}},
      {1, 'R', 513, 16, {{16, 256}, {16, 257}}, {{16, 513}}},
      {2, 'L', 1000, 81, {{496, 40}, {496, 41}, {504, 40}, {504, 41}}, {{1000, 40}, {1000, 41}}},
      {8, 'L', 1010, 4, {{256, 4}, {256, 4}, {498, 4}}, {{1010, 4}}},
      {8, 'L', 600, 0, {}, {}},
      {1 << 30, 'L', 5, 9, {{5, 4}, {5, 5}}, {{5, 4}, {5, 5}}},
  };
  for (const split& expected : splits) {
    SCOPED_TRACE(describe(expected.threads, expected.side, expected.order, expected.breadth));
    const thread_override threads(expected.threads);
    const triangular_form form{expected.side, 'L', 'N', 'N'};
    const triangular_problem<double> problem(form, expected.order, expected.breadth);
    const auto run = [&](const auto& routine) {
      return [&] { result_of(routine, form, 1.0, problem.a, problem.b); };
    };
    EXPECT_EQ(solves.sorted_during(run(layer::trsm)), expected.of_trsm);
    EXPECT_EQ(products.sorted_during(run(layer::trmm)), expected.of_trmm);
    // The direct entry passes B on whole, whatever the number of threads.
    EXPECT_EQ(solves.during(run(trsm_direct)), (blocks{{problem.m, problem.n}}));
  }
}

/// Groups that differ in form, size and alpha.
template <class T>
struct solve_batch {
  explicit solve_batch(std::vector<int> group_sizes) : sizes(std::move(group_sizes)) {
    for (int group = 0; group < std::ssize(sizes); ++group) {
      // There are 12 forms and 5 has no factor in common with 12, so the first 12 groups all
      // differ in form; groups 0 to 4 take forms 0, 5, 10, 3 and 8.
      const triangular_form form = triangular_forms()[5 * group % 12];
      // Needed only for its sizes, so that a group without problems still has an entry in each
      // array of settings.
      const triangular_problem<T> shape(form, 6 + group, 16);
      side += form.side, uplo += form.uplo, transa += form.transa, diag += form.diag;
      m.push_back(shape.m), n.push_back(shape.n);
      lda.push_back(shape.a.ld()), ldb.push_back(shape.b.ld());
      alpha.push_back(number<T>(2 + group, 1));
      for (int i = 0; i < sizes[group]; ++i) {
        problems.emplace_back(form, 6 + group, 16, 10 * group + i);
        // B stays the unscaled product, so solving with the group's alpha has to give alpha X.
        problems.back().x = scaled(alpha.back(), problems.back().x);
      }
    }
  }

  // Overwrites each b with its solution, so a batch serves for one call only. The pointers are
  // collected here because the vector of problems may move its elements while it grows; they run
  // on from group to group without gaps.
  void solve_and_check(int copy_flag) {
    std::vector<const T*> a;
    std::vector<T*> b;
    for (auto& problem : problems) a.push_back(problem.a.data()), b.push_back(problem.b.data());
    trsm_batch(side.data(), uplo.data(), transa.data(), diag.data(), m.data(), n.data(),
               alpha.data(), a.data(), lda.data(), b.data(), ldb.data(),
               static_cast<int>(sizes.size()), sizes.data(), copy_flag);
    for (const auto& problem : problems) EXPECT_TRUE(same(problem.b, problem.x));
  }

  std::string side, uplo, transa, diag;
  std::vector<int> sizes, m, n, lda, ldb;
  std::vector<T> alpha;
  std::vector<triangular_problem<T>> problems;
};

TYPED_TEST(triangular, batch_solves_every_problem_with_the_settings_of_its_group) {
  // A size of 0 or -1 adds no problem, yet the groups after it must still find their own settings.
  for (const auto& sizes : {std::vector{2, 0, 3, -1, 1}, std::vector{1}, std::vector<int>{}}) {
    for (const int copy_flag : {0, 1}) solve_batch<TypeParam>(sizes).solve_and_check(copy_flag);
  }
}

TEST(triangular_batch, is_threaded_only_for_one_group_of_one) {
  const thread_override threads(2);
  const auto calls_for = [](std::vector<int> sizes) {
    return solves.during([&] { solve_batch<double>(sizes).solve_and_check(0); });
  };
  // Group 0 has order 6 and breadth 16. A lone problem is shared by the two threads as 8 + 8
  // columns; a second problem, or even an empty second group, leaves each solve whole.
  EXPECT_EQ(calls_for({1}), (blocks{{6, 8}, {6, 8}}));
  EXPECT_EQ(calls_for({2}), (blocks{{6, 16}, {6, 16}}));
  EXPECT_EQ(calls_for({1, 0}), (blocks{{6, 16}}));
}

TEST(triangular_batch, hands_on_the_callers_integers_unless_asked_for_copies) {
  for (const int copy_flag : {0, 7}) {
    solve_batch<double> batch({0, 1});
    const auto seen = solve_sizes.during([&] { batch.solve_and_check(copy_flag); });
    ASSERT_EQ(seen.size(), 1u);
    // Group 0 is empty, so the one solve belongs to group 1 and its m is the second entry. The 7
    // shows that a flag other than 1 asks for copies too.
    EXPECT_EQ(seen[0] == &batch.m[1], copy_flag == 0);
  }
}

TEST(ptrmm, ends_the_process_with_a_message) {
  // The call runs in a child process, so its exit does not end the other tests.
  EXPECT_EXIT(zeb_blas_sptrmm(), testing::ExitedWithCode(1), "does not provide SPTRMM");
  EXPECT_EXIT(zeb_blas_dptrmm(), testing::ExitedWithCode(1), "does not provide DPTRMM");
}

}  // namespace
}  // namespace zeb::test
