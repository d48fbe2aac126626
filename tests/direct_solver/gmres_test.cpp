/// The iteration that goes on where refinement stalls.

#include "tests/direct_solver/solver.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

/// A factor that is off by a factor of 100 in every ninth row. Plain refinement diverges with it.
struct distant_factor : solver<double> {
  explicit distant_factor(const csr_matrix<double>& whole = matrix_of_type<double>(11, grid{9, 8}))
      : solver(11, whole) {
    run(12);
    set({{ZEB_KIV_MOST_STEPS, 10}}).set_matrix(with_values(a, [](int i, int j, double value) {
      return i == j && i % 9 == 0 ? 100 * value : value;
    }));
  }
};

TEST(gmres, reports_refused_memory) {
  distant_factor s;
  ASSERT_LT(s.error_of(33, s.a, 2), 1e-12);
  const int requests = refusing_each_request([&](const core_watch& watch) {
    s.error_of(33, s.a, 2);
    EXPECT_EQ(s.last_error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
  });
  EXPECT_GT(requests, 40);
}

// With rows that are off by different sizes, the corrections are nearly parallel.
TEST(gmres, makes_up_for_rows_that_are_off_by_many_digits) {
  const csr_matrix<double> a = matrix_of_type<double>(11, grid{9, 8});
  for (const std::array<double, 2>& sizes : {std::array{1e10, 1e10}, {1e5, 1e15}}) {
    solver<double> s(11, with_values(a, [&](int i, int j, double value) {
                       return i == j && i % 9 == 0 ? sizes[i / 9 % 2] * value : value;
                     }));
    ASSERT_EQ(s.run(12), 0);
    s.set({{ZEB_KIV_MOST_STEPS, 10}}).set_matrix(a);
    EXPECT_LT(s.error_of(33, a), 1e-14) << sizes[1];
  }
}

// Each step of refinement gains two digits.
TEST(gmres, goes_on_where_three_steps_are_not_enough) {
  const csr_matrix<double> a = matrix_of_type<double>(11, grid{9, 8});
  solver<double> s(
      11, with_values(a, [](int i, int j, double value) { return i == j ? 1.01 * value : value; }));
  ASSERT_EQ(s.run(12), 0);
  s.set_matrix(a);
  for (const int columns : {1, 4}) {
    EXPECT_LT(s.set({{ZEB_KIV_MOST_STEPS, 3}}).error_of(33, a, columns), 1e-14);
    s.set({{ZEB_KIV_MOST_STEPS, 2}}).error_of(33, a, columns);
    EXPECT_EQ(s.last_error, ZEB_KIV_INACCURATE) << "which leaves it there";
  }
}

// The pivots of the tiny columns are replaced. Their unknowns are huge, and so are the corrections.
TEST(gmres, finds_unknowns_in_units_far_apart) {
  const auto size_of = [](int i) { return i % 9 == 0 ? 1e8 : 1e-8; };
  const csr_matrix<double> a =
      with_values(matrix_of_type<double>(11, grid{9, 8}),
                  [&](int, int j, double value) { return value / size_of(j); });
  const matrix<double> ones(a.rows, 1, 1, 0);
  matrix<double> solution = ones;
  solution.fill([&](int i, int) { return size_of(i); });
  for (const int blocks : {0, 2, -80}) {
    solver<double> s(11, a, {{ZEB_KIV_BLOCKS, blocks}, {ZEB_KIV_MOST_STEPS, 10}});
    matrix<double> b = times(a, solution), x = b;
    EXPECT_EQ(s.run(13, b, x), 0) << blocks;
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0) << blocks;
    x.fill([&](int i, int) { return x(i, 0) / size_of(i); });
    EXPECT_TRUE(close(x, ones, 1e4)) << blocks;
  }
}

// With this factor the small element of the first column gains in every step up to the limit, and
// the second column in none.
TEST(gmres, waits_for_no_other_column) {
  solver<double> s(11, csr_matrix<double>{3, 3, 1, {1, 2, 3, 4}, {1, 2, 3}, {1, 1.4, 100}});
  ASSERT_EQ(s.run(12), 0);
  s.set({{ZEB_KIV_MOST_STEPS, 10}}).a.a = {1, 1, 1};
  matrix<double> b(3, 2, 0, 0), x = b;
  b(0, 0) = b(2, 1) = 1;
  b(1, 0) = 1e-13;
  EXPECT_EQ(s.run(33, b, x), 0);
  EXPECT_TRUE(close(x, b, 1));
}

// Refinement stalls in some of these where the error is no longer one that would be reported. One
// in two hundred is refused.
TEST(gmres, gets_the_digits_that_replaced_pivots_keep_back) {
  int refused = 0;
  for (int seed = 1; seed <= 20; ++seed) {
    random_numbers numbers(seed);
    const csr_matrix<float> signs = with_values(
        grid_matrix<float>({24, 24}),
        [&](int i, int j, float) { return i == j ? 0 : std::copysign(1.0f, float(numbers())); });
    solver<float> s(11, signs);
    zeb_kiv_vortane_recommended(11, 1, s.parameters.data());
    const double error = s.set({{ZEB_KIV_PERTURBATION, 2}}).error_of(13, signs);
    EXPECT_TRUE(std::isinf(error) || error < 8 * epsilon<float>) << seed << ": " << error;
    refused += std::isinf(error);
  }
  EXPECT_LE(refused, 1);
}

// Of the second column, the residual wanders up a chain: it stalls for three steps, and later gains
// a little in each, while the small element of the first column does so up to the limit.
TEST(gmres, goes_on_where_a_column_has_stalled_once) {
  constexpr int chain = 2, n = 16, stalling_rows = 4;
  csr_matrix<double> a{n, n, 1};
  for (int i = 0; i < n; ++i) {
    a.append(i, 1);
    if (chain <= i && i < n - 1) a.append(i + 1, i >= n - 1 - stalling_rows ? 1 : 0.25);
    a.end_row();
  }
  solver<double> s(11, with_values(a, [](int i, int j, double value) {
                     return i != j ? 0 : i == 1 ? 1.4 : value;
                   }));
  ASSERT_EQ(s.run(12), 0);
  s.set({{ZEB_KIV_MOST_STEPS, 10}}).set_matrix(a);
  matrix<double> b(n, 2, 0, 0), x = b;
  b(0, 0) = b(n - 1, 1) = 1;
  b(1, 0) = 1e-13;
  EXPECT_EQ(s.run(33, b, x), 0);
  EXPECT_LT(backward_error(a, x, b), 1e-15);
}

// Two equations differ only by 1e-8 of the second unknown, and a pivot is replaced. The first
// correction leaves the residual as it was, and its image brings nothing new. Another correction of
// the residual mends x.
TEST(gmres, returns_to_the_residual_where_the_last_image_brings_nothing_new) {
  const csr_matrix<double> upper{7,
                                 7,
                                 0,
                                 {0, 3, 5, 6, 7, 9, 9, 9},
                                 {1, 3, 4, 1, 2, 6, 5, 4, 5},
                                 {1e-8, 1, 2, 1, 1e-4, 1, 1, 1, 2}};
  solver<double> s(-2, upper);
  zeb_kiv_vortane_recommended(-2, 0, s.parameters.data());
  matrix<double> b(7, 1, 0, 0), x = b;
  b(6, 0) = 1;
  for (const int digits : {3, 4}) {
    EXPECT_EQ(s.set({{ZEB_KIV_PERTURBATION, digits}}).run(13, b, x), 0);
    EXPECT_NEAR(x(0, 0), -1e4, 10) << digits;
  }
}

// The first unknown stands in no equation, and the first column wants 0 = 1 of it.
TEST(gmres, a_column_without_a_solution_costs_no_other_its_digits) {
  distant_factor s(
      part_of(matrix_of_type<double>(11, grid{9, 8}), [](int i, int j) { return i > 0 && j > 0; }));
  matrix<double> b(s.a.rows, 2, 0, 0), x = b;
  b.fill([](int i, int j) { return (i == 0) == (j == 0) ? 1 : 0; });
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);
  b(0, 0) = x(0, 0) = 0;
  EXPECT_LT(backward_error(s.a, x, b), 1e-14);
}

// A chain with free ends has a solution only for a b that sums up to 0.
TEST(gmres, adds_no_huge_multiple_of_a_null_vector) {
  csr_matrix<double> chain = grid_matrix(grid{50}, 1);
  chain.a.front() = chain.a.back() = 1;
  for (const int type : {11, -2}) {
    solver<double> s(type, chain);
    zeb_kiv_vortane_recommended(type, 0, s.parameters.data());
    matrix<double> b = right_hand_sides<double>(50), x = b;
    EXPECT_EQ(s.run(13, b, x), ZEB_KIV_INACCURATE);
    EXPECT_LT(std::abs(x(20, 0)), 1e10) << type;
  }
}

}  // namespace
}  // namespace zeb::test
