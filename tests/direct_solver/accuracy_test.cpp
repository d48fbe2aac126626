/// What an error of 0 vouches for, and what becomes of a solution that is not good enough.

#include <numeric>

#include "tests/direct_solver/solver.hpp"
#include "tests/direct_solver/unbalanced.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

constexpr int serial = ZEB_KIV_SOLVE_SERIAL, levels = ZEB_KIV_SOLVE_LEVELS,
              threaded = ZEB_KIV_SOLVE_THREADED, context = ZEB_KIV_SOLVE_CONTEXT;

template <class T>
solver<T>& recommended(solver<T>& s) {
  zeb_kiv_vortane_recommended(s.type, std::is_same_v<real_t<T>, float>, s.parameters.data());
  return s;
}

/// A Laplacian with constraints that each join two of its points.
csr_matrix<double> saddle_point(int side) {
  const csr_matrix<double> laplacian = grid_matrix(grid{side, side});
  const int n = laplacian.rows, constraints = n / 3;
  csr_matrix<double> a{n + constraints, n + constraints, 1};
  for (int i = 0; i < a.rows; ++i) {
    if (i < n) laplacian.for_each_in_row(i, [&](int j, double value) { a.append(j, value); });
    if (i < 3 * constraints && i % 3 < 2) a.append(n + i / 3, 1 + i % 3);
    for (int k = 0; i >= n && k < 2; ++k) a.append(3 * (i - n) + k, 1 + k);
    a.end_row();
  }
  return a;
}

/// Runs a phase that solves for the product of `whole` with ones. Returns the error, or infinity
/// where x is not ones to so many roundings.
template <class T>
double error_for_ones(solver<T>& s, int phase, const csr_matrix<T>& whole, double roundings) {
  const matrix<T> ones(whole.rows, 1, T{1}, 0);
  matrix<T> b = times(whole, ones), x = b;
  const int error = s.run(phase, b, x);
  return error != 0 || close(x, ones, roundings) ? error : INFINITY;
}

/// The matrix with an entry on the diagonal that outweighs all others.
template <class T>
csr_matrix<T> pinned(const csr_matrix<T>& a, int node, double size) {
  return with_values(
      a, [&](int i, int j, T value) { return i == node && j == node ? number<T>(size) : value; });
}

TEST(accuracy, hard_matrices_are_solved_with_the_recommended_settings) {
  const csr_matrix<double> shifted = grid_matrix(grid{.nx = 31, .ny = 22, .shift = 3}, 1);
  for (const auto& [type, a] : {std::pair{11, unbalanced<double>(11, grid{20, 20}, 40, 400)},
                                {-2, saddle_point(15)},
                                {-2, shifted}}) {
    solver<double> s(type, a);
    for (const int route : {0, serial, levels, threaded, context}) {
      recommended(s).set({{ZEB_KIV_SOLVE_PATH, route}, {ZEB_KIV_OVERWRITE_RHS, route % 2}});
      EXPECT_LT(s.error_of(13, a, 1 + route % 3), 1e-14) << describe(a.rows, route);
      EXPECT_LT(s.parameters[ZEB_KIV_STEPS_DONE], 10);
    }
  }

  // The factorization does the forward step of the first solve, but not those of the corrections.
  solver<double> stored(-2, shifted);
  recommended(stored).set({{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_STORE}, {ZEB_KIV_MEMORY_KIB, 20}});
  EXPECT_LT(stored.error_of(13, shifted), 1e-14);
  EXPECT_GT(stored.parameters[ZEB_KIV_PERTURBED], 0);
  EXPECT_GT(stored.parameters[ZEB_KIV_STEPS_DONE], 0);

  solver<double> s(-2, shifted);
  recommended(s).set({{ZEB_KIV_MOST_STEPS, 0}}).error_of(13, shifted);
  EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
  EXPECT_EQ(s.last_error, ZEB_KIV_INACCURATE);
  EXPECT_GT(s.report().backward_error, 1000 * epsilon<double>);
}

TEST(accuracy, a_singular_matrix_is_told_by_its_residual) {
  csr_matrix<double> a = grid_matrix(grid{6}, 1);
  a.a.front() = a.a.back() = 1;
  solver<double> s(-2, a);
  matrix<double> b(6, 2, 0, 0), x = b;
  b(0, 1) = 1;
  EXPECT_EQ(recommended(s).run(13, b, x), ZEB_KIV_INACCURATE);
  b(5, 1) = -1;
  EXPECT_EQ(s.run(33, b, x), 0);
  b(2, 0) = NAN;
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);
  EXPECT_TRUE(std::isnan(s.report().backward_error));
}

// The last equation is 0 = 1, however large the others are.
TEST(accuracy, a_row_of_zeros_has_no_solution) {
  for (const int type : {11, -2}) {
    for (const double size : {1e-8, 1.0, 1e8}) {
      solver<double> s(type, csr_matrix<double>{3, 3, 1, {1, 2, 3, 3}, {1, 2}, {1, size}});
      matrix<double> b(3, 1, 1, 0), x = b;
      EXPECT_EQ(s.run(13, b, x), ZEB_KIV_INACCURATE) << describe(type, size);
      b(2, 0) = 0;
      EXPECT_EQ(s.run(33, b, x), 0) << describe(type, size);
    }
  }
}

ZEB_TYPED_SUITE(measured_solve, all_types);

TYPED_TEST(measured_solve, huge_entries_leave_the_other_unknowns_alone) {
  using T = TypeParam;
  const double size = std::is_same_v<real_t<T>, float> ? 1e7 : 1e15;
  const csr_matrix<T> rod = pinned(pinned(grid_matrix<T>(grid{6}, 1), 0, size), 5, size);
  for (const int type : matrix_types<T>()) {
    for (const auto& [entry, value] : {std::pair{ZEB_KIV_MATCHING, 0},
                                       {ZEB_KIV_MATCHING, 1},
                                       {ZEB_KIV_BLOCKS, 2},
                                       {ZEB_KIV_BLOCKS, -80},
                                       {ZEB_KIV_INVERSE, is_complex<T> ? 0 : 1}}) {
      solver<T> s(type, rod, {{entry, value}});
      EXPECT_EQ(error_for_ones(s, 13, rod, 100), 0) << describe(type, entry, value);
      EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
    }
  }
}

// The factor is that of a matrix 1 % off, so the first x is wrong in the third digit.
TYPED_TEST(measured_solve, a_huge_row_hides_no_error_in_the_others) {
  using T = TypeParam;
  constexpr bool is_single = std::is_same_v<real_t<T>, float>;
  const double size = is_single ? 1e7 : 1e15, roundings = is_single ? 1e3 : 1e5;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> plain = matrix_of_type<T>(type, grid{9, 8}), a = pinned(plain, 30, size);
    const auto change = [](int i, int j, T value) { return i == j ? value * T(1.01) : value; };
    const csr_matrix<T> near = pinned(with_values(plain, change), 30, size);
    solver<T> s(type, a, {{ZEB_KIV_MATCHING, 1}});
    ASSERT_EQ(s.run(12), 0);
    s.set_matrix(near);
    for (const int entry : {ZEB_KIV_MOST_STEPS, ZEB_KIV_CGS_DIGITS}) {
      s.set({{ZEB_KIV_MOST_STEPS, 0}, {entry, is_single ? 5 : 12}});
      EXPECT_EQ(error_for_ones(s, 33, near, roundings), 0) << describe(type, entry);
    }
  }
}

// The same factor, in other units for every second unknown.
TYPED_TEST(measured_solve, a_huge_unknown_hides_no_error_in_the_others) {
  using T = TypeParam;
  const double unit = std::is_same_v<real_t<T>, float> ? 1e2 : 1e6;
  const auto size_of = [=](int i) { return i % 2 == 0 ? unit : 1 / unit; };
  const int type = is_complex<T> ? 13 : 11;
  const csr_matrix<T> a =
      with_values(matrix_of_type<T>(type, grid{9, 8}),
                  [&](int, int j, T value) { return value / number<T>(size_of(j)); });
  const csr_matrix<T> near =
      with_values(a, [](int i, int j, T value) { return i == j ? value * T(1.01) : value; });
  const matrix<T> ones(a.rows, 1, T{1}, 0);
  matrix<T> solution = ones;
  solution.fill([&](int i, int) { return number<T>(size_of(i)); });
  for (const int blocks : {0, 2, -80}) {
    solver<T> s(type, near, {{ZEB_KIV_BLOCKS, blocks}});
    ASSERT_EQ(s.run(12), 0);
    s.set_matrix(a);
    matrix<T> b = times(a, solution), x = b;
    EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE) << blocks;
    EXPECT_EQ(s.set({{ZEB_KIV_MOST_STEPS, 10}}).run(33, b, x), 0) << blocks;
    x.fill([&](int i, int) { return x(i, 0) / number<T>(size_of(i)); });
    EXPECT_TRUE(close(x, ones, 1000)) << blocks;
  }
}

// Plain refinement would diverge: for each of these rows, the factor is off by a factor of 100.
TYPED_TEST(measured_solve, a_factor_that_is_far_off_in_a_few_rows_is_enough) {
  using T = TypeParam;
  constexpr bool is_single = std::is_same_v<real_t<T>, float>;
  const double roundings = is_single ? 1e3 : 1e4;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = matrix_of_type<T>(type, grid{9, 8});
    const csr_matrix<T> changed = with_values(
        a, [](int i, int j, T value) { return i == j && i % 9 == 0 ? value * T(100) : value; });
    for (const int blocks : {0, 2, -80}) {
      const int last_route = blocks == 0 && !is_single ? ZEB_KIV_SOLVE_CHUNKS : threaded;
      for (int route = 0; route <= last_route; ++route) {
        solver<T> s(type, a, {{ZEB_KIV_BLOCKS, blocks}, {ZEB_KIV_SOLVE_PATH, route}});
        ASSERT_EQ(s.run(12), 0);
        s.set({{ZEB_KIV_MOST_STEPS, 10}}).set_matrix(changed);
        for (const int system : {0, 1, 2}) {
          s.set({{ZEB_KIV_SYSTEM, system}});
          EXPECT_LT(s.error_of(33, changed, 2), roundings * epsilon<T>)
              << describe(type, blocks, route, system);
          EXPECT_EQ(s.last_error, 0);
        }
      }
    }
  }
}

// The stationary distribution of a walk round a ring: its states sum up to 1.
TEST(accuracy, a_full_row_may_round_more_than_others) {
  constexpr int n = 40000;
  csr_matrix<double> a{n, n, 1};
  const double forward = 0.6, backward = 0.3, either = forward + backward;
  a.append(0, -either), a.append(1, backward), a.append(n - 1, forward), a.end_row();
  for (int i = 1; i < n - 1; ++i) {
    a.append(i - 1, forward), a.append(i, -either), a.append(i + 1, backward), a.end_row();
  }
  for (int j = 0; j < n; ++j) a.append(j, 1);
  a.end_row();
  matrix<double> b(n, 1, 0, 0), x = b;
  b(n - 1, 0) = 1;
  solver<double> s(11, a);
  EXPECT_EQ(recommended(s).run(13, b, x), 0);
  EXPECT_NEAR(x(n / 2, 0), 1.0 / n, 1e-6 / n);
}

// The first equation is off by 10 roundings of its terms and of b, which need no correction.
TEST(accuracy, a_full_row_counts_all_of_its_right_hand_side) {
  constexpr int n = 3000;
  csr_matrix<double> a{n, n, 1};
  for (int j = 0; j < n; ++j) a.append(j, 1);
  a.end_row();
  for (int i = 1; i < n; ++i) a.append(i, 1), a.end_row();
  solver<double> s(11, a, {{ZEB_KIV_MOST_STEPS, 10}});
  ASSERT_EQ(s.run(12), 0);
  matrix<double> b(n, 1, 1, 0), x = b;
  b(n - 1, 0) = n;
  b(0, 0) = 2 * n - 1;
  s.a.a[0] += 60 * epsilon<double> * b(0, 0);
  EXPECT_EQ(s.run(33, b, x), 0);
  EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0);
}

// The pivots are too large to be replaced, and too small to be of use.
TEST(accuracy, the_first_plain_solve_vouches_for_a_factor) {
  const auto path = [](double diagonal) {
    return with_values(grid_matrix(grid{60}, 1),
                       [=](int i, int j, double value) { return i == j ? diagonal : value; });
  };
  for (const int type : {11, -2}) {
    solver<double> s(type, path(1e-11), {{ZEB_KIV_PANEL_WIDTH, 1}});
    ASSERT_EQ(s.run(12), 0);
    ASSERT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
    matrix<double> b = right_hand_sides<double>(60), zeros(60, 1, 0, 0), x = b;
    EXPECT_EQ(s.run(33, zeros, x), 0) << "which any factor can do";
    for (int solve = 0; solve < 2; ++solve) EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);

    s.set_matrix(path(4));
    ASSERT_EQ(s.run(22), 0);
    for (const bool is_measured : {true, false}) {
      EXPECT_EQ(s.run(33, b, x), 0);
      EXPECT_EQ(s.report().backward_error >= 0, is_measured);
    }
  }
}

// The factor is off only in the second half of the matrix, which only the second column touches.
TEST(accuracy, only_the_columns_that_need_it_are_corrected) {
  constexpr int n = 72, half = n / 2;
  const csr_matrix<double> a = part_of(matrix_of_type<double>(11, grid{9, 8}),
                                       [](int i, int j) { return (i < half) == (j < half); });
  const csr_matrix<double> near = with_values(
      a, [](int i, int j, double value) { return i == j && i >= half ? 1.01 * value : value; });
  const matrix<double> numbers = right_hand_sides<double>(n, 3);
  for (int route = 0; route <= ZEB_KIV_SOLVE_CHUNKS; ++route) {
    solver<double> s(11, near, {{ZEB_KIV_SOLVE_PATH, route}});
    ASSERT_EQ(s.run(12), 0);
    s.set_matrix(a);
    matrix<double> b = numbers, plain = b, x = b;
    b.fill([&](int i, int j) { return (i < half) == (j != 1) ? numbers(i, j) : 0; });
    EXPECT_EQ(s.run(33, b, plain), ZEB_KIV_INACCURATE);
    EXPECT_EQ(s.set({{ZEB_KIV_MOST_STEPS, 10}}).run(33, b, x), 0);
    EXPECT_LT(backward_error(a, x, b), 1e-15) << route;
    for (const int column : {0, 2})
      EXPECT_TRUE(std::equal(&x(0, column), &x(0, column) + n, &plain(0, column))) << route;

    EXPECT_GT(s.parameters[ZEB_KIV_STEPS_DONE], 3);
    EXPECT_GT(s.report().backward_error, 0);
    EXPECT_EQ(s.state().nrhs, 3);
    EXPECT_EQ(s.state().context.nrhs, 3);
  }
}

// The same pivots, but only in the second half of the path, which is apart from the first.
TEST(accuracy, an_easy_load_vouches_for_no_other) {
  constexpr int n = 60, half = n / 2;
  const csr_matrix<double> halves = with_values(
      part_of(grid_matrix(grid{n}, 1), [](int i, int j) { return (i < half) == (j < half); }),
      [](int i, int j, double value) { return i != j     ? value
                                              : i < half ? 4
                                                         : 1e-11; });
  for (const int type : {11, -2}) {
    for (const auto& [system, store] : {std::pair{0, int{ZEB_KIV_IN_MEMORY}},
                                        {2, ZEB_KIV_IN_MEMORY},
                                        {0, ZEB_KIV_PANEL_STORE},
                                        {0, ZEB_KIV_PANEL_RANGES}}) {
      solver<double> s(
          type, halves,
          {{ZEB_KIV_PANEL_WIDTH, 1}, {ZEB_KIV_SYSTEM, system}, {ZEB_KIV_OUT_OF_CORE, store}});
      ASSERT_EQ(s.run(12), 0);
      ASSERT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
      matrix<double> b = right_hand_sides<double>(n), easy = b, x = b;
      easy.fill([&](int i, int) { return i < half ? b(i, 0) : 0; });
      for (int solve = 0; solve < 3; ++solve) EXPECT_EQ(s.run(33, easy, x), 0);
      EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE) << describe(type, system, store);
    }
  }
}

// The second solve first tries the factor, whose pivots are uneven.
TEST(accuracy, the_trial_of_a_factor_leaves_no_trace) {
  const csr_matrix<double> a = pinned(matrix_of_type<double>(11, grid{9, 8}), 30, 1e6);
  for (int route = serial; route <= ZEB_KIV_SOLVE_CHUNKS; ++route) {
    const int overwrites = route % 2, system = route % 3;
    SCOPED_TRACE(describe(route, overwrites, system));
    solver<double> s(11, a,
                     {{ZEB_KIV_SOLVE_PATH, route},
                      {ZEB_KIV_OVERWRITE_RHS, overwrites},
                      {ZEB_KIV_SYSTEM, system}});
    ASSERT_EQ(s.run(12), 0);
    s.message_level = 1;
    std::vector<std::ptrdiff_t> lines;
    for (const bool is_measured : {true, false}) {
      testing::internal::CaptureStdout();
      EXPECT_LT(s.error_of(33, a, 2), 1e-15);
      lines.push_back(std::ranges::count(testing::internal::GetCapturedStdout(), '\n'));
      EXPECT_EQ(s.report().backward_error >= 0, is_measured);
    }
    EXPECT_EQ(lines[1], lines[0]);
  }
}

// The one that fails is refused a request of its own. By then the factor is proven.
TEST(accuracy, a_solve_goes_on_without_memory_for_a_trial) {
  const csr_matrix<double> a = pinned(matrix_of_type<double>(11, grid{9, 8}), 30, 1e6);
  solver<double> s(11, a);
  ASSERT_EQ(s.run(12), 0);
  ASSERT_LT(s.error_of(33, a), 1e-15);
  int failures = 0;
  const int requests = refusing_each_request(
      [&](const core_watch&) { failures += s.error_of(33, a) < 1e-15 ? 0 : 1; });
  EXPECT_GT(requests, 2);
  EXPECT_EQ(failures, 1);
}

// As a preconditioner does, whatever the sizes of its pivots.
TEST(accuracy, an_old_factor_serves_other_values) {
  const csr_matrix<double> a = pinned(matrix_of_type<double>(11, grid{9, 8}), 30, 1e6);
  solver<double> s(11, a);
  ASSERT_EQ(s.run(12), 0);
  ASSERT_LT(s.error_of(33, a), 1e-15);
  s.set_matrix(with_values(a, [](int, int, double value) { return 2 * value; }));
  for (int solve = 0; solve < 2; ++solve) EXPECT_LT(s.error_of(33, a), 1e-15);
}

// Against so large a multiple of the factor's matrix, every correction overflows.
TEST(accuracy, a_correction_that_makes_x_worse_is_taken_back) {
  const csr_matrix<double> a = matrix_of_type<double>(11, grid{.nx = 9, .ny = 8, .unknowns = 2});
  const csr_matrix<double> huge =
      with_values(a, [](int, int, double value) { return 1e200 * value; });
  const matrix<double> b = right_hand_sides<double>(a.rows, 2);
  for (const int blocks : {0, 2, -80}) {
    for (int route = 0; route <= (blocks == 0 ? ZEB_KIV_SOLVE_CHUNKS : threaded); ++route) {
      SCOPED_TRACE(describe("blocks", blocks, "route", route));
      solver<double> s(11, a, {{ZEB_KIV_BLOCKS, blocks}, {ZEB_KIV_SOLVE_PATH, route}});
      matrix<double> given = b, plain = b, x = b;
      ASSERT_EQ(s.run(12), 0);
      ASSERT_EQ(s.run(33, given, plain), 0);
      s.set({{ZEB_KIV_MOST_STEPS, 20000}}).set_matrix(huge);
      EXPECT_EQ(s.run(33, given, x), ZEB_KIV_INACCURATE);
      EXPECT_TRUE(same(x, plain));
      EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0);
    }
  }
}

// The rows of these nearly singular matrices may gain while the residual grows.
TEST(accuracy, another_correction_makes_no_error_of_a_success) {
  for (int seed = 1; seed <= 100; ++seed) {
    const csr_matrix<double> signs =
        with_values(grid_matrix(grid{5, 5}, 1), [=](int i, int j, double) {
          return i == j ? 1e-14 : std::copysign(1, scatter_at(i + 1000 * seed, j));
        });
    solver<double> s(11, signs);
    ASSERT_EQ(recommended(s).run(12), 0);
    for (int steps = 1, error = ZEB_KIV_INACCURATE; steps <= 5; ++steps) {
      matrix<double> b = right_hand_sides<double>(25, 1, seed), x = b;
      const int before = std::exchange(error, s.set({{ZEB_KIV_MOST_STEPS, steps}}).run(33, b, x));
      EXPECT_TRUE(error == 0 || before != 0) << describe(seed, steps);
    }
  }
}

// The iteration measures itself against its first residual, which a perturbed pivot makes huge or
// inexact.
TEST(accuracy, cgs_on_a_perturbed_factor_must_reach_its_digits) {
  csr_matrix<double> singular = grid_matrix(grid{6}, 1);
  singular.a.front() = singular.a.back() = 1;
  const csr_matrix<double> regular = grid_matrix(grid{.nx = 6, .shift = -1}, 1),
                           shifted = grid_matrix(grid{.nx = 31, .ny = 22, .shift = 3}, 1);
  for (const auto& [factored, solved, digits] :
       {std::tuple{singular, regular, 4}, {shifted, shifted, 4}, {shifted, shifted, 13}}) {
    solver<double> s(-2, factored, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}});
    ASSERT_EQ(s.run(12), 0);
    ASSERT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
    s.set({{ZEB_KIV_CGS_DIGITS, digits}}).set_matrix(solved);
    EXPECT_LT(s.error_of(33, solved), 10 * std::pow(10.0, -digits)) << digits;
    EXPECT_EQ(s.last_error, 0) << digits;
  }
}

// The matrix ends in a pair without a diagonal, of which one pivot is replaced, and x is a thousand
// times as large as b: it has its digits long before its residual is small beside b.
TEST(accuracy, cgs_on_a_perturbed_factor_goes_on_until_the_residual_is_small) {
  constexpr int n = 100;
  const auto held = [](double diagonal) {
    return with_values(grid_matrix(grid{n}, 1), [=](int i, int j, double) {
      if (std::min(i, j) >= n - 2) return i == j ? 0.0 : 1.0;
      return i == j ? diagonal : std::max(i, j) >= n - 2 ? 0.0 : -1.0;
    });
  };
  const csr_matrix<double> near = held(2.0012);
  solver<double> s(11, held(2.001), {{ZEB_KIV_PANEL_WIDTH, 1}});
  ASSERT_EQ(s.run(12), 0);
  ASSERT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
  s.set({{ZEB_KIV_CGS_DIGITS, 3}}).set_matrix(near);
  matrix<double> b(n, 1, 1, 0), x = b;
  EXPECT_EQ(s.run(33, b, x), 0);
  EXPECT_LT(backward_error(near, x, b), 1e-5);
}

// In the first case the recurrence breaks down at (0, 24), with an increment of 0.
TEST(accuracy, cgs_solves_with_values_far_from_those_of_the_factor) {
  const auto matrix_of = [](const std::vector<double>& values) {
    return csr_matrix<double>{2, 2, 1, {1, 3, 5}, {1, 2, 1, 2}, values};
  };
  for (int digits = 1; digits <= 12; ++digits) {
    for (const auto& [values, expected] :
         {std::pair{std::vector<double>{-4, -3, 7, 5}, std::pair{-10.0, 14.0}},
          {{-3e-6, -4e-6, 6e-6, 6e-6}, {-2e6, 2e6}},
          {{-3.1e4, -4e4, 6e4, 6e4}, {-2 / 0.9e4, 2 / 0.9e4}}}) {
      solver<double> s(11, matrix_of({-3, -4, 6, 6}), {{ZEB_KIV_CGS_DIGITS, digits}});
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(matrix_of(values));
      matrix<double> b(2, 1, 0, 0), x = b;
      b(0, 0) = -2;
      EXPECT_EQ(s.run(33, b, x), 0);
      const double tolerance = 200 * std::pow(10.0, -digits) * expected.second;
      EXPECT_NEAR(x(0, 0), expected.first, tolerance) << describe(digits, values[0]);
      EXPECT_NEAR(x(1, 0), expected.second, tolerance) << describe(digits, values[0]);
    }
  }
}

// Entries from 1e-8 to 1e8 make the iteration diverge, even from a solution that is right.
TEST(accuracy, cgs_keeps_a_first_solution_that_has_its_digits) {
  for (int seed = 1; seed <= 40; ++seed) {
    random_numbers numbers(seed);
    const csr_matrix<double> a = with_values(grid_matrix(grid{10, 10}, 1), [&](int, int, double) {
      const double size = std::pow(10.0, 8 * numbers());
      return size * numbers();
    });
    solver<double> s(11, a);
    ASSERT_EQ(recommended(s).run(12), 0);
    s.set({{ZEB_KIV_CGS_DIGITS, 8}});
    const matrix<double> given = times(a, right_hand_sides<double>(a.rows));
    matrix<double> b = given, x = b;
    EXPECT_EQ(s.run(33, b, x), 0) << seed;
    EXPECT_LT(backward_error(a, x, given), 1e-7) << seed;
  }
}

// Under an even load the residual is small beside |A| |x|, even where x is off by a tenth.
TYPED_TEST(measured_solve, cgs_corrects_what_an_old_factor_has_found) {
  using T = TypeParam;
  const csr_matrix<T> a = grid_matrix<T>(grid{40, 40}, 1),
                      stiffer = with_values(a, [](int, int, T value) { return T(1.1) * value; });
  for (const int type : matrix_types<T>()) {
    solver<T> s(type, a);
    matrix<T> b(a.rows, 2, T{0}, 0), old = b, x = b;
    b.fill([](int, int j) { return T(j); });
    ASSERT_EQ(s.run(13, b, old), 0);
    EXPECT_EQ(s.set({{ZEB_KIV_CGS_DIGITS, 3}}).run(33, b, x), 0);
    EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0) << "with the factor's own values";
    s.set_matrix(stiffer);
    EXPECT_EQ(s.run(33, b, x), 0);
    x.fill([&](int i, int j) { return T(1.1) * x(i, j); });
    EXPECT_LT(relative_error(x, old), 1e-3) << type;
  }
}

// Its elements have grown, so that x is off by more than a few roundings.
TEST(accuracy, cgs_leaves_alone_what_the_factor_of_its_own_values_has_found) {
  solver<double> s(11, with_values(grid_matrix(grid{40, 40}, 1),
                                   [](int i, int j, double) { return scatter_at(i, j); }));
  ASSERT_EQ(s.run(12), 0);
  EXPECT_LT(s.set({{ZEB_KIV_CGS_DIGITS, 6}}).error_of(33, s.a), 1e-12);
  EXPECT_GT(s.report().backward_error, 8 * epsilon<double>);
  EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0);
}

constexpr int ground = -1;

struct conductor {
  int from, to;
  double conductance;
};

template <class T = double>
csr_matrix<T> nonzeros_of(const matrix<double>& sums) {
  csr_matrix<T> a{sums.rows(), sums.columns()};
  for (int i = 0; i < a.rows; ++i) {
    for (int j = 0; j < a.columns; ++j) {
      if (sums(i, j) != 0) a.append(j, T(sums(i, j)));
    }
    a.end_row();
  }
  return a;
}

/// Solved for the currents that enter at the nodes, it gives their voltages.
template <class T = double>
csr_matrix<T> circuit(int nodes, const std::vector<conductor>& conductors) {
  matrix<double> sums(nodes, nodes, 0, 0);
  for (const auto& [from, to, conductance] : conductors) {
    sums(from, from) += conductance;
    if (to == ground) continue;
    sums(to, to) += conductance;
    sums(from, to) -= conductance;
    sums(to, from) -= conductance;
  }
  return nonzeros_of<T>(sums);
}

// A current of 1 flows to the ground through 100 ohms at the first node, so all have 100 volts. The
// switch between two of them closes after the analysis, whose scale factors no longer fit.
TEST(accuracy, a_switch_may_close_after_the_analysis) {
  std::vector<conductor> conductors = {{0, ground, 0.01}, {0, 1, 1e-6}, {1, 2, 1e-6},
                                       {2, 3, 1e-3},      {2, 4, 1e-6}, {2, 4, 1e-9}};
  const csr_matrix<double> before = circuit(5, conductors);
  conductors.back().conductance = 1e6;
  for (const int type : {-2, 11}) {
    for (const int partial : {0, 2}) {
      solver<double> s(type, before);
      recommended(s).mark({0}).set({{ZEB_KIV_PARTIAL, partial}});
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(circuit(5, conductors));
      matrix<double> b(5, 1, 0, 0), x = b;
      b(0, 0) = 1;
      EXPECT_EQ(s.run(23, b, x), 0) << describe(type, partial);
      for (int i = 0; i < 5; ++i) EXPECT_NEAR(x(i, 0), 100, 0.1) << describe(type, partial);
    }
  }
}

// What the open switch leaves of the second node's row is tiny beside its scale factors, but holds
// it at half the voltage.
TEST(accuracy, a_switch_that_opens_makes_no_sound_pivot_look_small) {
  const auto network = [](double switched) {
    return circuit(3, {{0, ground, 1}, {0, 1, switched}, {1, ground, 1e-12}, {0, 2, 1}});
  };
  for (const int type : {-2, 11}) {
    solver<double> s(type, network(1e6));
    recommended(s).mark({0}).set({{ZEB_KIV_PARTIAL, 2}});
    ASSERT_EQ(s.run(12), 0);
    s.set_matrix(network(1e-12));
    matrix<double> b(3, 1, 0, 0), x = b;
    b(0, 0) = 1;
    EXPECT_EQ(s.run(23, b, x), 0);
    EXPECT_EQ(s.report().backward_error, -1) << "a whole solve with type " << type;
    EXPECT_NEAR(x(1, 0), 0.5, 1e-6);
  }
}

// A chain of conductors leads from the ground to a marked node, and on to another one at its end.
// Round a complement marked rows are not scaled, and either of them may be much larger or smaller
// than all others.
TEST(accuracy, marked_rows_of_any_size_make_no_sound_pivot_look_small) {
  constexpr int last = 4;
  const auto chain_of = [](const std::vector<double>& conductances) {
    std::vector<conductor> conductors;
    for (int i = 0; i <= last; ++i)
      conductors.push_back({i, i == 0 ? ground : i - 1, conductances[i]});
    return circuit(last + 1, conductors);
  };
  const std::vector<double> even(5, 1), insulators(5, 1e-12),
      grounded = {1e6, 1e-12, 1e-12, 1e-12, 1e-12}, loose = {1, 1, 1, 1, 1e-15};
  for (const int type : {-2, 11}) {
    for (const auto& [analysed, factored] :
         {std::pair{insulators, grounded}, {grounded, grounded}, {even, loose}, {loose, loose}}) {
      SCOPED_TRACE(describe(type, analysed[0], analysed[last], factored[0], factored[last]));
      double volts = 0;
      for (const double conductance : factored) volts += factored[last] / conductance;
      solver<double> s(type, chain_of(analysed));
      recommended(s).mark({0, last}).set({{ZEB_KIV_PARTIAL, 1}});
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(chain_of(factored));
      matrix<double> b(last + 1, 1, 0, 0), x = b;
      b(last, 0) = factored[last];
      EXPECT_EQ(s.run(23, b, x), 0);
      EXPECT_NEAR(x(last, 0), volts, 1e-9);

      solver<double> split(type, chain_of(analysed));
      recommended(split).mark({0, last}).set({{ZEB_KIV_SCHUR, 2}});
      matrix<double> complement(2, 2, NAN, 0);
      ASSERT_EQ(split.run(12, nullptr, complement.data()), 0);
      split.set_matrix(chain_of(factored));
      EXPECT_EQ(split.run(22, nullptr, complement.data()), 0);
      const double joint = factored[last] / (volts - factored[last] / factored[0]);
      EXPECT_NEAR(complement(0, 1), -joint, 1e-9 * joint);
      EXPECT_NEAR(complement(1, 1), joint, 1e-9 * joint);
    }
  }
}

/// A wave in a duct, each of whose nodes has a unit of its own: every third pivot is 0 but for
/// rounding, and must be replaced.
template <class Unit>
csr_matrix<double> duct(int nodes, Unit unit_of) {
  return with_values(grid_matrix(grid{nodes}),
                     [&](int i, int j, double) { return unit_of(i) * unit_of(j); });
}

// Seen from its ends, a duct of 3 k + 2 nodes is one of two, whatever the units are inside.
TEST(accuracy, the_unit_of_a_marked_row_hides_no_zero_pivot) {
  constexpr int n = 302;
  for (const int type : {-2, 11}) {
    for (const double end : {1e-8, 1e-5, 1.0, 1e6}) {
      const auto duct_with = [&](double middle) {
        return duct(n, [&](int i) {
          return i == n - 1 ? end : i == n / 2 ? middle : 1 + i % 7 * 0.1;
        });
      };
      for (const int route : {ZEB_KIV_FACTOR_TASK_QUEUE, ZEB_KIV_FACTOR_CONTEXT}) {
        solver<double> split(type, duct_with(1));
        recommended(split).mark({0, n - 1}).set({{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_FACTOR_PATH, route}});
        ASSERT_EQ(split.run(11), 0);
        for (const double middle : {1.0, 0.01}) {
          SCOPED_TRACE(describe(type, end, route, middle));
          split.set_matrix(duct_with(middle));
          matrix<double> complement(2, 2, NAN, 0);
          EXPECT_EQ(split.run(22, nullptr, complement.data()), 0);
          EXPECT_NEAR(complement(0, 0), 1, 1e-3);
          EXPECT_NEAR(complement(1, 0) / end, 1, 1e-3);
          EXPECT_NEAR(complement(1, 1) / end / end, 1, 1e-3);
        }
      }
    }
  }
}

// Rows that moved would lose digits along each line of the flow, and nothing mends a partial solve.
TEST(accuracy, a_strong_flow_by_central_differences_keeps_its_rows) {
  constexpr int side = 89, n = side * side;
  const csr_matrix<double> a = with_values(grid_matrix(grid{side, side}), [](int i, int j, double) {
    const double volume = 1 + i % 3;
    return (i == j ? 4 : i < j ? 49 : -51) / volume;
  });
  std::vector<int> face(side);
  std::iota(face.begin(), face.end(), n - side);
  solver<double> s(11, a);
  recommended(s).mark(face).set({{ZEB_KIV_PARTIAL, 3}});
  matrix<double> wanted(n, 1, 0, 0), x = wanted;
  wanted.fill([](int i, int) { return 1 + i % 5; });
  matrix<double> b = times(a, wanted);
  EXPECT_EQ(s.run(13, b, x), 0);
  for (const int i : face) EXPECT_NEAR(x(i, 0), wanted(i, 0), 1e-9);
}

// Factors that make all matched entries 1 would grow along each half, and mislead the pivots.
TEST(accuracy, a_long_chain_is_scaled_evenly) {
  constexpr int n = 1000;
  const csr_matrix<double> a = with_values(grid_matrix(grid{n}), [](int i, int j, double) {
    const double flow = std::min(i, j) < n / 2 ? -0.4 : 1.5;
    return i == j ? 2 : i < j ? flow - 1 : -flow - 1;
  });
  solver<double> s(11, a);
  EXPECT_LT(recommended(s).error_of(13, a), 1e-15);
}

// Nothing mends a partial solve. The zero pivots lie among the marked rows or inside, and the last
// marked row may be smaller than all others.
TEST(accuracy, a_small_marked_row_hides_no_zero_pivot_of_another) {
  const struct {
    int n, first_inside, end_inside;
    double end;
  } cases[] = {{30, 0, 3, 1}, {30, 0, 3, 1e-2}, {30, 0, 3, 1e-4}, {300, 1, 299, 1e-8}};
  for (const int type : {-2, 11}) {
    for (const auto& c : cases) {
      const auto unit_of = [&](int i) { return i == c.n - 1 ? c.end : 1 + i % 7 * 0.1; };
      std::vector<int> marked;
      for (int i = 0; i < c.n; ++i) {
        if (i < c.first_inside || i >= c.end_inside) marked.push_back(i);
      }
      solver<double> s(type, duct(c.n, unit_of));
      recommended(s).mark(marked).set({{ZEB_KIV_PARTIAL, 3}, {ZEB_KIV_PANEL_WIDTH, 4}});
      matrix<double> wave(c.n, 1, 0, 0), x = wave;
      wave.fill([&](int i, int) { return (1 + i % 5) / unit_of(i); });
      matrix<double> b = times(duct(c.n, unit_of), wave);
      EXPECT_EQ(s.run(13, b, x), 0);
      for (const int i : marked)
        EXPECT_NEAR(x(i, 0) / wave(i, 0), 1, 1e-3) << describe(type, c.n, c.end, i);
    }
  }
}

/// The price of a budget, so many equal assets, and cash, which bears no risk.
csr_matrix<double> portfolio(int assets) {
  const int n = assets + 2;
  csr_matrix<double> a{n, n};
  for (int j = 0; j < n; ++j) a.append(j, j > 0);
  a.end_row();
  for (int i = 1; i < n; ++i) {
    a.append(0, 1);
    a.append(i, i <= assets ? 1e-10 : 0);
    a.end_row();
  }
  return a;
}

// Nothing refines a partial solve. Where the factor would spoil it, a whole one delivers the same
// elements: after replaced pivots, and after tiny ones that were kept. If a body floats, here
// beside one that is held, the factor still solves for a b that fits. In a flow against 1e12 that
// is not matched, it has the fluxes right, but not the pressures. Of twins that only the marked
// rows tell apart it has the sum, which is all that a trial with numbers in units sees. Neither a
// marked row that is held by a penalty nor cash beside many assets is lost.
TEST(accuracy, a_partial_solve_becomes_whole_where_it_must) {
  constexpr int in_memory = ZEB_KIV_IN_MEMORY, store = ZEB_KIV_PANEL_STORE,
                ranges = ZEB_KIV_PANEL_RANGES;
  constexpr int one_digit = 1, precise = 14;  // The latter keeps tiny pivots.
  const csr_matrix<double> floating = circuit(5, {{0, 1, 1}, {1, 4, 1}, {2, 3, 1}, {3, ground, 1}}),
                           held = circuit(
                               5, {{0, ground, 1e30}, {0, 1, 1}, {1, 2, 1}, {2, 3, 1}, {3, 4, 1}}),
                           flow = with_values(
                               grid_matrix(grid{6}),
                               [](int i, int j, double) {
                                 return i != j ? 1 : i % 2 == 1 ? 0 : i == 4 ? -1 : -1e12;
                               }),
                           assets = portfolio(20000),
                           twins = with_values(grid_matrix(grid{4}),
                                               [](int i, int j, double) {
                                                 const double links[] = {1e-3, 1, 1e-6};
                                                 return i != j ? links[std::min(i, j)] : i < 3;
                                               }),
                           wave = duct(300, [](int i) { return 1 + i % 4 * 0.3; });
  const struct {
    int type;
    const csr_matrix<double>& a;
    int perturbation, storage;
    bool becomes_whole;
    int matching = 1;
  } cases[] = {{-2, wave, 0, store, false},          {11, wave, 0, in_memory, false},
               {-2, wave, one_digit, store, true},   {11, wave, one_digit, in_memory, true},
               {-2, wave, precise, in_memory, true}, {11, wave, precise, in_memory, true},
               {-2, wave, precise, store, true},     {11, wave, precise, store, true},
               {-2, wave, precise, ranges, true},    {11, wave, precise, ranges, true},
               {-2, flow, 0, store, false},          {11, flow, 0, in_memory, false},
               {11, flow, 0, in_memory, true, 0},    {-2, held, 0, in_memory, false},
               {11, held, 0, store, false},          {-2, floating, 0, in_memory, false},
               {11, floating, 0, store, false},      {11, twins, 0, in_memory, true},
               {-2, assets, 0, in_memory, false}};
  for (const auto& c : cases) {
    const int n = c.a.rows, last = n - 1;
    for (const int partial : {1, 2, 3}) {
      SCOPED_TRACE(describe(c.type, n, c.perturbation, c.storage, c.matching, partial));
      solver<double> s(c.type, c.a);
      recommended(s).mark({0, last}).set({{ZEB_KIV_PARTIAL, partial},
                                          {ZEB_KIV_PERTURBATION, c.perturbation},
                                          {ZEB_KIV_MATCHING, c.matching},
                                          {ZEB_KIV_PANEL_WIDTH, 4},
                                          {ZEB_KIV_OUT_OF_CORE, c.storage}});
      matrix<double> b(n, 2, 0, 0), whole = b, x = b;
      b(0, 1) = 1;
      b(last, 1) = -1;
      ASSERT_EQ(s.run(12), 0);
      EXPECT_EQ(s.report().backward_error, -1);
      ASSERT_EQ(s.set({{ZEB_KIV_PARTIAL, 0}}).run(33, b, whole), 0);

      if (partial != 3) b(1, 1) = NAN;
      s.set({{ZEB_KIV_PARTIAL, partial}, {ZEB_KIV_OVERWRITE_RHS, 1}});
      EXPECT_EQ(s.run(23, b, x), 0);
      EXPECT_EQ(s.report().backward_error >= 0, c.becomes_whole);
      EXPECT_NEAR(b(0, 1) - b(last, 1), whole(0, 1) - whole(last, 1), 1e-3);
      EXPECT_EQ(std::isnan(b(1, 1)), partial == 1);
      s.a.a.clear();
      EXPECT_EQ(s.run(33, b, x), c.becomes_whole ? ZEB_KIV_INACCURATE : 0);
    }
  }
}

TEST(accuracy, a_partial_solve_that_fails_leaves_b) {
  constexpr int n = 300, one_digit = 1;
  solver<double> s(11, duct(n, [](int i) { return 1 + i % 4 * 0.3; }));
  recommended(s)
      .mark({0, n - 1})
      .set({{ZEB_KIV_PARTIAL, 2},
            {ZEB_KIV_PERTURBATION, one_digit},
            {ZEB_KIV_PANEL_WIDTH, 4},
            {ZEB_KIV_OVERWRITE_RHS, 1}});
  ASSERT_EQ(s.run(12), 0);
  const int requests = refusing_each_request([&](const core_watch& watch) {
    matrix<double> b(n, 1, NAN, 0), x = b;
    b(0, 0) = b(n - 1, 0) = 1;
    const int error = s.run(33, b, x);
    EXPECT_EQ(error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
    EXPECT_EQ(std::isnan(b(1, 0)), error != 0);
  });
  EXPECT_GT(requests, 5);
}

// Replaced pivots have spoilt both the complement and the partial solves.
TEST(accuracy, a_factor_that_could_not_be_tried_does_not_pass) {
  constexpr int n = 300;
  const csr_matrix<double> a = duct(n, [](int i) { return 1 + i % 4 * 0.3; });
  matrix<double> wave(n, 1, 0, 0);
  wave.fill([](int i, int) { return 1 + i % 5; });
  refusing_each_request([&](const core_watch&) {
    constexpr int one_digit = 1;
    const solver_settings spoiling = {{ZEB_KIV_PERTURBATION, one_digit}, {ZEB_KIV_PANEL_WIDTH, 4}};
    solver<double> split(11, a), s(11, a);
    recommended(split).mark({0, n - 1}).set(spoiling).set({{ZEB_KIV_SCHUR, 1}});
    matrix<double> complement(2, 2, NAN, 0), b = times(a, wave), x = b;
    EXPECT_NE(split.run(12, nullptr, complement.data()), 0);

    recommended(s).mark({0, n - 1}).set(spoiling).set({{ZEB_KIV_PARTIAL, 3}});
    if (s.run(12) != 0 || s.run(33, b, x) != 0) return;
    EXPECT_NEAR(x(n - 1, 0), wave(n - 1, 0), 1e-3);
  });
}

// New values come in units that the analysis has not seen.
TEST(accuracy, a_factor_for_partial_solves_keeps_pivots_in_new_units) {
  const auto chain_in = [](double unit) {
    return with_values(grid_matrix(grid{3}), [=](int i, int j, double) {
      return (i == j ? 2 : 1) * (i > 0 ? unit : 1) * (j > 0 ? unit : 1);
    });
  };
  for (const int type : {-2, 11}) {
    solver<double> s(type, chain_in(1));
    recommended(s).mark({2}).set({{ZEB_KIV_PARTIAL, 1}});
    ASSERT_EQ(s.run(12), 0);
    s.set_matrix(chain_in(1e12));
    ASSERT_EQ(s.run(22), 0);
    EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0) << describe(type);
  }
}

// The row that shows the error is tiny beside the others.
TEST(accuracy, the_unit_of_a_row_hides_no_spoilt_complement) {
  const double values[4][4] = {
      {0, 0, 1e-12, 0}, {0, -1, 1e6, 0}, {-1, 1, 1e-6, 1}, {-1, 0, 1e-6, 1}};
  csr_matrix<double> a{4, 4};
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      if (values[i][j] != 0 || i == j) a.append(j, values[i][j]);
    }
    a.end_row();
  }
  solver<double> s(11, a);
  double complement = NAN;
  recommended(s).mark({3}).set(
      {{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_MATCHING, 0}, {ZEB_KIV_PANEL_WIDTH, 1}});
  EXPECT_EQ(s.run(12, nullptr, &complement), ZEB_KIV_INACCURATE);
  EXPECT_GT(complement, 0.9);  // And not 0.
}

// Squares of what single precision holds may leave its range.
TEST(accuracy, a_large_replaced_pivot_hides_no_spoilt_complement_in_single_precision) {
  for (const float tiny : {1e-12f, 1e-18f}) {
    const float values[3][3] = {{1, tiny, 0}, {1 / tiny, 3, -1}, {0, -1, 2}};
    const csr_matrix<float> a =
        with_values(grid_matrix<float>(grid{3}), [&](int i, int j, float) { return values[i][j]; });
    solver<float> s(11, a);
    float complement = NAN;
    recommended(s).mark({2}).set({{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_MATCHING, 0}});
    EXPECT_EQ(s.run(12, nullptr, &complement), ZEB_KIV_INACCURATE) << describe(tiny);
  }
}

// It is delivered all the same, and whole solves are refined.
TEST(accuracy, a_complement_that_replaced_pivots_spoil_is_reported) {
  constexpr int n = 30, one_digit = 1;
  for (const int type : {-2, 11}) {
    for (const int perturbation : {0, one_digit}) {
      SCOPED_TRACE(describe(type, perturbation));
      const int error = perturbation == one_digit ? ZEB_KIV_INACCURATE : 0;
      solver<double> s(type, duct(n, [](int i) { return 1 + i % 4 * 0.3; }));
      recommended(s).mark({0, n - 1}).set({{ZEB_KIV_SCHUR, 2}, {ZEB_KIV_PANEL_WIDTH, 4}});
      s.set({{ZEB_KIV_PERTURBATION, perturbation}});
      matrix<double> complement(2, 2, NAN, 0), b(n, 1, 1, 0), x = b;
      EXPECT_EQ(s.run(12, nullptr, complement.data()), error);
      EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
      EXPECT_LT(std::abs(complement(0, 0)), 10);
      EXPECT_EQ(std::abs(complement(0, 0)) > 0.01, error != 0);
      EXPECT_EQ(s.run(33, b, x), 0);
    }
  }
}

// Each pair of unknowns beside the middle has a sound pivot that is tiny, and a far larger one
// stands in its place. Errors seem small beside that. They do no harm if the middle does not act on
// a pair, or does not feel it.
TEST(accuracy, a_large_replaced_pivot_hides_no_spoilt_complement) {
  using number = zeb_complex_double;
  const struct {
    number acts_on_first, feels_first, acts_on_second;
    bool is_spoilt;
  } cases[] = {{-1, -1, 0, true}, {-1, -1, {0, 1e-12}, true}, {0, -1, 0, false}, {0, -1, 1, false}};
  for (const auto& c : cases) {
    const number values[5][5] = {{1, 1e-12, 0, 0, 0},
                                 {1e12, 3, c.acts_on_first, 0, 0},
                                 {0, c.feels_first, 2, 0, 0},
                                 {0, 0, c.acts_on_second, 1, 1e-12},
                                 {0, 0, 0, 1e12, 3}};
    const csr_matrix<number> a = with_values(grid_matrix<number>(grid{5}),
                                             [&](int i, int j, number) { return values[i][j]; });
    for (const int matching : {0, 1}) {
      SCOPED_TRACE(describe(&c - cases, matching));
      const bool is_spoilt = c.is_spoilt && matching == 0;
      solver<number> s(13, a);
      number complement = NAN;
      recommended(s).mark({2}).set({{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_MATCHING, matching}});
      EXPECT_EQ(s.run(12, nullptr, &complement), is_spoilt ? ZEB_KIV_INACCURATE : 0);
      EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], matching == 0 ? 2 : 0);
      EXPECT_EQ(std::abs(complement - (c.is_spoilt ? 1.5 : 2)) > 1e-9, is_spoilt);
    }
  }
}

// The same first pair. Beside the second marked unknown, what the first row lacks is next to
// nothing.
TEST(accuracy, the_unit_of_a_marked_row_hides_no_spoilt_complement) {
  for (const double unit : {1.0, 1e6}) {
    const double values[4][4] = {
        {1, 1e-12, 0, 0}, {1e12, 3, -1, 0}, {0, -1, 2, unit}, {0, 0, unit, 3 * unit * unit}};
    const csr_matrix<double> a =
        with_values(grid_matrix(grid{4}), [&](int i, int j, double) { return values[i][j]; });
    solver<double> s(11, a);
    matrix<double> complement(2, 2, NAN, 0);
    recommended(s).mark({2, 3}).set({{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_MATCHING, 0}});
    EXPECT_EQ(s.run(12, nullptr, complement.data()), ZEB_KIV_INACCURATE) << describe(unit);
    EXPECT_GT(complement(0, 0), 1.9);  // And not 1.5.
  }
}

// The first pair spoils the complement. The last one, which the middle does not feel, is nearly
// singular with its replaced pivot, so the factor corrects it by far too much.
TEST(accuracy, a_correction_that_overshoots_hides_no_spoilt_complement) {
  constexpr int one_digit = 1;
  const double values[5][5] = {
      {0, 1, 0, 0, 0}, {1, 0, 1, 0, 0}, {0, 1, 2, 0, 0}, {0, 0, 1, 0, 0.31}, {0, 0, 0, 0.31, 1}};
  const csr_matrix<double> a =
      with_values(grid_matrix(grid{5}), [&](int i, int j, double) { return values[i][j]; });
  solver<double> s(11, a);
  double complement = NAN;
  recommended(s).mark({2}).set({{ZEB_KIV_SCHUR, 1},
                                {ZEB_KIV_MATCHING, 0},
                                {ZEB_KIV_PERTURBATION, one_digit},
                                {ZEB_KIV_PANEL_WIDTH, 1}});
  EXPECT_EQ(s.run(12, nullptr, &complement), ZEB_KIV_INACCURATE);
  EXPECT_GT(complement, 2.05);  // And not 2.
}

// Nothing is grounded behind a switch that closes after the analysis, so the marked end feels
// nothing of it. A replaced pivot grounds it.
TEST(accuracy, a_switch_that_closes_hides_no_spoilt_complement) {
  const auto network = [](double switched) { return circuit(3, {{0, 1, 1}, {1, 2, switched}}); };
  for (const auto& [before, after] : {std::pair{1e-9, 1e6}, {1e-6, 1e9}}) {
    solver<double> s(-2, network(before));
    double complement = NAN;
    ASSERT_EQ(recommended(s).mark({0}).set({{ZEB_KIV_SCHUR, 1}}).run(11), 0);
    s.set_matrix(network(after));
    const int error = s.run(22, nullptr, &complement);
    EXPECT_EQ(error, std::abs(complement) < 0.01 ? 0 : ZEB_KIV_INACCURATE) << complement;
  }
}

// Nothing but the marked row holds the other unknown.
TEST(accuracy, a_complement_round_a_singular_matrix_is_reported) {
  const csr_matrix<double> a =
      with_values(grid_matrix(grid{2}), [](int i, int j, double) { return i != j; });
  for (const int type : {-2, 11}) {
    solver<double> s(type, a);
    double complement = NAN;
    recommended(s).mark({1}).set({{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_MATCHING, 0}});
    EXPECT_EQ(s.run(12, nullptr, &complement), ZEB_KIV_INACCURATE) << describe(type);
  }
}

// At resonance the end of a duct feels nothing of the rest. Of such a complement nothing is left
// but what the replaced pivots add to it, and that is little.
TEST(accuracy, a_complement_of_zero_is_no_spoilt_one) {
  const csr_matrix<double> a = with_values(grid_matrix(grid{31}), [](int i, int j, double) {
    return i + j == 0 ? 0 : (1 + i % 4 * 0.3) * (1 + j % 4 * 0.3);
  });
  for (const int type : {-2, 11}) {
    SCOPED_TRACE(describe(type));
    solver<double> s(type, a);
    double complement = NAN;
    EXPECT_EQ(recommended(s).mark({0}).set({{ZEB_KIV_SCHUR, 1}}).run(12, nullptr, &complement), 0);
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
    EXPECT_NEAR(complement, 0, 1e-5);
  }
}

// The same in a chain whose unknowns act only on their neighbours. All that the end feels should be
// zero, and so should all else in its neighbour's rows.
TEST(accuracy, a_complement_of_zero_among_zeros_is_no_spoilt_one) {
  const csr_matrix<double> chain =
      with_values(grid_matrix(grid{3}), [](int i, int j, double) { return i != j; });
  for (const int type : {-2, 11}) {
    SCOPED_TRACE(describe(type));
    solver<double> s(type, chain);
    double complement = NAN;
    recommended(s).mark({2}).set(
        {{ZEB_KIV_SCHUR, 1}, {ZEB_KIV_MATCHING, 0}, {ZEB_KIV_PANEL_WIDTH, 1}});
    EXPECT_EQ(s.run(12, nullptr, &complement), 0);
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
    EXPECT_NEAR(complement, 0, 1e-5);
  }
}

// How often a whole solve may be refined must not decide how well the others fare.
TEST(accuracy, what_nothing_refines_needs_no_refinement_steps) {
  constexpr int n = 30;
  const auto unit_of = [](int i) { return 1 + i % 4 * 0.3; };
  const csr_matrix<double> a = duct(n, unit_of);
  const auto with = [](solver<double>& s, int entry, int value) -> solver<double>& {
    return recommended(s).set({{ZEB_KIV_MOST_STEPS, 0}, {entry, value}});
  };

  solver<double> split(11, duct(n + 2, unit_of)), partial(11, a), inverse(11, a);
  matrix<double> complement(2, 2, NAN, 0);
  with(split, ZEB_KIV_SCHUR, 1).mark({0, n + 1});
  EXPECT_EQ(split.run(12, nullptr, complement.data()), 0);
  EXPECT_NEAR(complement(1, 1), std::pow(unit_of(n + 1), 2), 1e-3);

  matrix<double> wave(n, 1, 0, 0), x = wave;
  wave.fill([](int i, int) { return 1 + i % 5; });
  matrix<double> b = times(a, wave);
  EXPECT_EQ(with(partial, ZEB_KIV_PARTIAL, 3).mark({0, n - 1}).run(13, b, x), 0);
  EXPECT_NEAR(x(0, 0), wave(0, 0), 1e-3);
  EXPECT_NEAR(x(n - 1, 0), wave(n - 1, 0), 1e-3);

  EXPECT_EQ(with(inverse, ZEB_KIV_INVERSE, 1).run(12), 0);
  EXPECT_EQ(zeb_kiv_vortane_diagonals(inverse.handle.data(), nullptr, nullptr, x.data()), 0);
  for (int i = 0; i < n; ++i) {
    EXPECT_NEAR(x(i, 0) * std::pow(unit_of(i), 2), i % 3 == 1 ? -1 : 0, 1e-3) << i;
  }
}

// Closed switches leave so little of the weak conductors that their pivot looks like rounding
// beside those of the switches. It is sound all the same. If the caller has it replaced, the first
// corrections bring the error near rounding, but only later ones mend x.
TEST(accuracy, closed_switches_hide_no_weak_conductor) {
  std::vector<conductor> conductors = {{0, ground, 0.01}, {0, 1, 1e-6}, {1, 2, 1e-6},
                                       {2, 3, 1e6},       {3, 4, 1e-6}, {3, 5, 1e-3}};
  const csr_matrix<double> before = circuit(6, conductors);
  conductors.back().conductance = 1e6;
  for (const int type : {-2, 11}) {
    for (const auto& [perturbation, replaced] : {std::pair{0, 0}, {3, 1}}) {
      solver<double> s(type, before);
      recommended(s).set({{ZEB_KIV_PERTURBATION, perturbation}});
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(circuit(6, conductors));
      matrix<double> b(6, 1, 0, 0), x = b;
      b(0, 0) = 1;
      EXPECT_EQ(s.run(23, b, x), 0);
      EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], replaced) << describe(type, perturbation);
      for (int i = 0; i < 6; ++i) EXPECT_NEAR(x(i, 0), 100, 1) << describe(type, perturbation, i);
    }
  }
}

// Without a ground there is nowhere for a current to go. The pivot that should tell so is nothing
// but rounding, but as large as one of a weak conductor could be.
TYPED_TEST(measured_solve, closed_switches_hide_no_missing_ground) {
  using T = TypeParam;
  constexpr int nodes = 30;
  std::vector<conductor> chain;
  for (int i = 1; i < nodes; ++i) chain.push_back({i, i - 1, 1.0 + i % 4});
  const csr_matrix<T> before = circuit<T>(nodes, chain);
  for (int i = 2; i < nodes - 1; i += 7) {
    chain[i].conductance = std::is_same_v<real_t<T>, float> ? 300 : 1e6;
  }
  const csr_matrix<T> after = circuit<T>(nodes, chain);
  for (const int type : matrix_types<T>()) {
    if (direct_solver::is_positive_definite(type)) continue;
    for (const solver_settings& settings :
         {solver_settings{},
          {{ZEB_KIV_MOST_STEPS, 0}},
          {{ZEB_KIV_SOLVE_PATH, context}},
          {{ZEB_KIV_PARTIAL, 1}},
          {{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_STORE}, {ZEB_KIV_MEMORY_KIB, 20}}}) {
      solver<T> s(type, before);
      recommended(s).mark({0, nodes - 1}).set(settings);
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(after);
      ASSERT_EQ(s.run(22), 0);
      s.set({{ZEB_KIV_PARTIAL, 0}});
      for (const int system : {0, 1, 2}) {
        SCOPED_TRACE(describe(type, settings.empty() ? 0 : settings[0].first, system));
        s.set({{ZEB_KIV_SYSTEM, system}});
        matrix<T> b(nodes, 2, T{0}, 0), x = b;
        b(0, 0) = b(0, 1) = 1;
        b(nodes - 1, 0) = b(nodes - 1, 1) = -1;
        EXPECT_EQ(s.run(33, b, x), 0);
        b(nodes - 1, 1) = 0;
        EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);
      }
    }
  }
}

// Marked rows come last, and with them the pivot that tells so. At first the new values are larger,
// but the scale factors still do; then those of the last row are much smaller.
TEST(accuracy, marked_rows_hide_no_missing_ground) {
  constexpr int nodes = 10;
  const auto chain_of = [](double conductance, double last) {
    std::vector<conductor> conductors;
    for (int i = 1; i < nodes; ++i) {
      conductors.push_back({i - 1, i, i == nodes - 1 ? last : conductance});
    }
    return circuit(nodes, conductors);
  };
  for (const int type : {-2, 11}) {
    for (const auto& [conductance, last] : {std::pair{100.0, 100.0}, {1.0, 1e-7}}) {
      solver<double> s(type, chain_of(1, 1));
      recommended(s).mark({0, nodes - 1}).set({{ZEB_KIV_PARTIAL, 1}});
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(chain_of(conductance, last));
      matrix<double> b(nodes, 1, 0, 0), x = b;
      b(0, 0) = 1;
      EXPECT_EQ(s.set({{ZEB_KIV_PARTIAL, 0}}).run(23, b, x), ZEB_KIV_INACCURATE)
          << describe(type, last);
    }
  }
}

// Two ideal transformers lie side by side, one with three times the turns, and nothing tells how
// they share their current. So it may be anything, but not so large that the voltages drown in it.
TEST(accuracy, a_current_that_nothing_determines_drowns_no_voltage) {
  const csr_matrix<double> a{6,
                             6,
                             1,
                             {1, 5, 9, 13, 15, 17, 19},
                             {1, 2, 5, 6, 1, 2, 3, 4, 2, 3, 5, 6, 2, 4, 1, 3, 1, 3},
                             {1, -0.4, 0.6, 3 * 0.6, -0.4, 4, -1, -2.6, -1, 1.9, 0.1, 3 * 0.1, -2.6,
                              3.2, 0.6, 0.1, 3 * 0.6, 3 * 0.1}};
  solver<double> s(11, a);
  matrix<double> b(6, 1, 0, 0), x = b;
  b(3, 0) = 1;
  const int error = recommended(s).run(13, b, x);
  EXPECT_TRUE(error == ZEB_KIV_INACCURATE || std::abs(x(3, 0) - 0.7723) < 0.001) << x(3, 0);
}

// A current goes into one end of a chain without a ground, and nowhere out. Replaced pivots make
// the voltages so large that what is missing may pass for their rounding. Whether it does is a
// matter of chance, so many chains are counted.
TEST(accuracy, replaced_pivots_hide_no_missing_ground) {
  constexpr int exponents = 9;
  int replaced = 0, untold = 0;
  for (int i = 0; i < exponents * exponents * exponents; ++i) {
    const double c1 = std::ldexp(7.75, -3 * (i % exponents)),
                 c2 = std::ldexp(5.25, -3 * (i / exponents % exponents)),
                 c3 = std::ldexp(3.5, -3 * (i / exponents / exponents));
    const csr_matrix<double> a{4,
                               4,
                               1,
                               {1, 3, 6, 9, 11},
                               {1, 2, 1, 2, 3, 2, 3, 4, 3, 4},
                               {c1, -c1, -c1, c1 + c2, -c2, -c2, c2 + c3, -c3, -c3, c3}};
    for (const int end : {0, 3}) {
      solver<double> s(-2, a);
      matrix<double> b(4, 1, 0, 0), x = b;
      b(end, 0) = 1;
      const int error = recommended(s).run(13, b, x);
      if (s.parameters[ZEB_KIV_PERTURBED] == 0) continue;  // Rounding has made it regular.
      ++replaced;
      untold += error == ZEB_KIV_SUCCESS;
    }
  }
  EXPECT_GT(replaced, 1000);
  EXPECT_LT(untold, 20);
}

// A step of an interior-point method: barrier terms far apart, and a constraint that is the sum of
// two others but for its right-hand side. Elimination makes the rounding grow.
TEST(accuracy, barriers_hide_no_contradiction) {
  constexpr int n = 24, constraints = 8;
  for (int seed = 0; seed < 12; ++seed) {
    const auto constraint = [&](int row, int column) {
      return std::round(2 * scatter_at(row + 50 * seed, column));
    };
    const auto program = [&](double decades) {
      csr_matrix<double> a{n + constraints, n + constraints};
      for (int i = 0; i < a.rows; ++i) {
        if (i < n) a.append(i, std::pow(10, decades * scatter_at(seed, i)));
        for (int j = i < n ? n : 0; j < (i < n ? a.rows : n); ++j) {
          const int row = std::max(i, j) - n, column = std::min(i, j);
          a.append(
              j, row > 0 ? constraint(row, column) : constraint(1, column) + constraint(2, column));
        }
        a.end_row();
      }
      return a;
    };
    solver<double> s(seed % 2 == 0 ? -2 : 11, program(0));
    ASSERT_EQ(recommended(s).run(12), 0);
    s.set_matrix(program(8));
    matrix<double> b(n + constraints, 1, 1, 0), x = b;
    EXPECT_EQ(s.run(23, b, x), ZEB_KIV_INACCURATE) << seed;
  }
}

// A weak ground is enough. The product with x loses 46 of 53 bits, but x has most of its digits.
TEST(accuracy, a_weak_ground_holds_closed_switches) {
  constexpr int nodes = 8;
  const double strong = 0x1p22, weak = 0x1p-22;
  std::vector<conductor> chain = {{0, ground, weak}};
  for (int i = 1; i < nodes; ++i) chain.push_back({i, i - 1, weak});
  const csr_matrix<double> before = circuit(nodes, chain);
  for (int i = 2; i < nodes; ++i) chain[i].conductance = strong;
  for (const int type : {-2, 11}) {
    solver<double> s(type, before);
    ASSERT_EQ(recommended(s).run(12), 0);
    const csr_matrix<double> after = circuit(nodes, chain);
    s.set_matrix(after);
    ASSERT_EQ(s.run(22), 0);
    // Huge voltages leave room for the closer look, and twice the values need a correction.
    for (const auto& [current, times] : {std::pair{0x1p600, 1}, {1.0, 2}}) {
      const double growth = times;  // No lambda captures a structured binding.
      s.set_matrix(with_values(after, [&](int, int, double value) { return growth * value; }));
      matrix<double> b(nodes, 1, 0, 0), x = b;
      b(0, 0) = growth * current;
      EXPECT_EQ(s.run(33, b, x), 0) << describe(type, growth);
      EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE] > 0, growth > 1);
      for (int i = 0; i < nodes; ++i) {
        EXPECT_NEAR(x(i, 0) / (strong * current), 1, 0.05) << describe(type, growth, i);
      }
    }
  }
}

// Nor does it matter that other units cost a pivot, or that CGS has the factor of far larger or
// smaller values.
TEST(accuracy, a_weak_ground_is_no_rounding) {
  const struct {
    double strong, weak;
    std::vector<double> units;
    double growth;
  } cases[] = {{1, 0x1p-28, {1e-2, 1e-6, 1e-6}, 1e-5}, {1e6, 1e-6, {1, 1, 1, 1, 1, 1}, 1e5}};
  for (const auto& c : cases) {
    const int nodes = static_cast<int>(c.units.size());
    std::vector<conductor> chain = {{0, ground, c.weak}};
    for (int i = 1; i < nodes; ++i) chain.push_back({i, i - 1, 1.0 + i % 3});
    const csr_matrix<double> before = circuit(nodes, chain);
    for (int i = 1; i < nodes; ++i) chain[i].conductance *= c.strong;
    const csr_matrix<double> after =
        with_values(circuit(nodes, chain),
                    [&](int i, int j, double value) { return c.units[i] * value * c.units[j]; });
    for (const int type : {-2, 11}) {
      SCOPED_TRACE(describe(type, nodes));
      solver<double> s(type, before);
      ASSERT_EQ(recommended(s).run(12), 0);
      s.set_matrix(after);
      ASSERT_EQ(s.run(22), 0);
      matrix<double> b(nodes, 1, 0, 0), x = b;
      b(1, 0) = 1;
      EXPECT_EQ(s.run(33, b, x), 0);
      for (int i = 0; i < nodes; ++i) {
        EXPECT_NEAR(x(i, 0) * c.units[i] * c.units[1] * c.weak, 1, 0.05) << i;
      }
      s.set_matrix(with_values(after, [&](int, int, double value) { return c.growth * value; }));
      s.set({{ZEB_KIV_CGS_DIGITS, 3}});
      EXPECT_EQ(s.run(33, b, x), 0);
    }
  }
}

// Every other voltage counts in units of i. With the wrong signs of imaginary parts, the currents
// would seem to cancel.
TEST(accuracy, a_weak_ground_holds_with_every_transpose) {
  using T = std::complex<double>;
  constexpr int nodes = 8;
  std::vector<conductor> chain = {{0, ground, 0x1p-22}};
  for (int i = 1; i < nodes; ++i) chain.push_back({i, i - 1, 0x1p-22});
  const csr_matrix<T> before = circuit<T>(nodes, chain);
  for (int i = 2; i < nodes; ++i) chain[i].conductance = 0x1p22;
  const csr_matrix<T> after = circuit<T>(nodes, chain);
  const auto unit_of = [](int i, bool conjugated) {
    return i % 2 == 0 ? T(1) : T(0, conjugated ? -1 : 1);
  };
  for (const int type : {-4, 6, 13}) {
    const bool is_hermitian = type == -4;
    const auto in_units = [&](const csr_matrix<T>& a) {
      return with_values(
          a, [&](int i, int j, T x) { return unit_of(i, false) * x * unit_of(j, is_hermitian); });
    };
    for (const int system : {0, 1, 2}) {
      solver<T> s(type, in_units(before));
      ASSERT_EQ(recommended(s).set({{ZEB_KIV_SYSTEM, system}}).run(12), 0);
      s.set_matrix(in_units(after));
      matrix<T> b(nodes, 1, 0, 0), x = b;
      b.fill([&](int i, int) { return unit_of(i, system == (is_hermitian ? 2 : 1)); });
      EXPECT_EQ(s.run(23, b, x), 0) << describe(type, system);
    }
  }
}

// Two networks in one matrix, and only the first has a ground. It says nothing of the other.
TEST(accuracy, a_weak_ground_hides_no_missing_one) {
  constexpr int nodes = 60, second = nodes / 2;
  std::vector<conductor> chains = {{0, ground, 1}};
  for (int i = 1; i < nodes; ++i) {
    if (i != second) chains.push_back({i, i - 1, 1.0 + i % 4});
  }
  const csr_matrix<double> before = circuit(nodes, chains);
  chains[0].conductance = 1e-4;
  for (std::size_t i = 2; i < chains.size(); i += 7) chains[i].conductance = 1e6;
  for (const int type : {-2, 11}) {
    solver<double> s(type, before);
    ASSERT_EQ(recommended(s).run(12), 0);
    s.set_matrix(circuit(nodes, chains));
    ASSERT_EQ(s.run(22), 0);
    matrix<double> b(nodes, 2, 0, 0), x = b;
    b(0, 0) = b(0, 1) = 1;
    EXPECT_EQ(s.run(33, b, x), 0) << type;
    b(second, 1) = 1;
    EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE) << type;
  }
}

// Without a ground the currents must add up to nothing. Those with 13 digits do not quite, and no
// correction makes up for it.
TEST(accuracy, corrections_end_where_the_rest_of_b_is_out_of_reach) {
  constexpr int nodes = 200, columns = 10;
  std::vector<conductor> chain;
  for (int i = 1; i < nodes; ++i) chain.push_back({i, i - 1, 1});
  const csr_matrix<double> a = circuit(nodes, chain);
  const matrix<double> currents = times(a, random_matrix<double>(nodes, columns));
  matrix<double> b(nodes, columns, 0, 0), x = b;
  b.fill([&](int i, int j) { return std::round(currents(i, j) * 1e13) / 1e13; });
  for (const int type : {-2, 11}) {
    solver<double> s(type, a);
    ASSERT_EQ(recommended(s).run(12), 0);
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0) << type;
    EXPECT_EQ(s.run(33, b, x), 0) << type;
    EXPECT_LE(s.parameters[ZEB_KIV_STEPS_DONE], 5 * columns) << type;
  }
}

// A weak conductor's pivot is replaced, and x is all wrong though its error is near rounding. Until
// the last correction only the row of that pivot gains.
TEST(accuracy, corrections_go_on_while_a_row_gains) {
  constexpr int nodes = 150;
  std::vector<conductor> conductors = {{0, ground, 0.01}, {0, 1, 1e-6}, {1, 2, 1e-6},
                                       {2, 3, 1e6},       {3, 4, 1e-6}, {0, 6, 1e-3}};
  for (int i = 7; i < nodes; ++i) conductors.push_back({i, i - 1, 1e-3});
  conductors.push_back({3, 5, 1e-3});
  const csr_matrix<double> before = circuit(nodes, conductors);
  conductors.back().conductance = 1e6;
  const csr_matrix<double> after = circuit(nodes, conductors);
  for (const int type : {-2, 11}) {
    for (const int perturbation : {1, 3}) {
      solver<double> s(type, before);
      ASSERT_EQ(recommended(s).set({{ZEB_KIV_PERTURBATION, perturbation}}).run(12), 0);
      s.set_matrix(after);
      matrix<double> b(nodes, 1, 0, 0), x = b;
      b(0, 0) = 1;
      EXPECT_EQ(s.run(23, b, x), 0);
      EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
      EXPECT_NEAR(x(5, 0), 100, 1) << describe(type, perturbation);
    }
  }
}

// Steps of an interior-point method. The barrier holds the first unknown at its bound and lets the
// second go, two constraints give their sum and their difference, and the multipliers of these come
// last. A replaced pivot leaves the last one at 0. That shows only in the last row, whose terms are
// next to nothing beside the largest, and in the first case it is off by just 2 in 100,000. In the
// others the corrections do not mend it, so x must not pass for a solution.
TEST(accuracy, replaced_pivots_hide_no_wrong_multiplier) {
  const auto step = [](double barrier) {
    const std::vector<double> values = {barrier, 1, 1, 1 / barrier, 1, -1, 1, 1, 1, -1};
    return csr_matrix<double>{4, 4, 1, {1, 4, 7, 9, 11}, {1, 3, 4, 2, 3, 4, 1, 2, 1, 2}, values};
  };
  const struct {
    int steps;
    double barrier, force, bound;
    int error;
  } cases[] = {{10, 1e15, 1e5, 9.99999e-11, 0},
               {10, 1e18, 0, 3e-14, ZEB_KIV_INACCURATE},
               {2, 1e15, 1e3, 9.8e-13, ZEB_KIV_INACCURATE}};
  for (const int type : {-2, 11}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(describe(type, c.steps, c.barrier));
      solver<double> s(type, step(1));
      recommended(s).set({{ZEB_KIV_MOST_STEPS, c.steps}, {ZEB_KIV_PERTURBATION, 6}});
      ASSERT_EQ(s.run(12), 0);
      s.set_matrix(step(c.barrier));
      matrix<double> b(4, 1, c.bound, 0), x = b;
      b(0, 0) = c.force;
      b(1, 0) = 1;
      EXPECT_EQ(s.run(23, b, x), c.error);
      EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
      if (c.error == 0) {
        EXPECT_NEAR(x(2, 0) + x(3, 0), 0.1, 0.001);
      }
    }
  }
}

// One end of a spring is held, and a force pulls at the other. After a replaced pivot the held end
// is off by some roundings of the other's way, which are all that its row has.
TEST(accuracy, a_held_end_needs_few_corrections) {
  const csr_matrix<double> spring{
      3, 3, 1, {1, 4, 6, 7}, {1, 2, 3, 1, 2, 1}, {9e5, -9e5, 1, -9e5, 9e5, 1}};
  for (const int steps : {1, 2}) {
    solver<double> s(11, spring);
    s.set({{ZEB_KIV_MOST_STEPS, steps}, {ZEB_KIV_PANEL_WIDTH, 1}});
    matrix<double> b(3, 1, 0, 0), x = b;
    b(1, 0) = 1;
    EXPECT_EQ(s.run(13, b, x), 0) << steps;
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0) << steps;
    EXPECT_NEAR(x(1, 0), 1 / 9e5, 1e-15) << steps;
  }
}

// Mixed finite elements for a channel: the unknowns are the flow through each edge of the
// triangles, and the pressure in each. Half of the squares let hardly anything through, so that the
// flow is tiny beside the pressures, and what a replaced pivot spoils of it hardly shows in the
// backward error.
TEST(accuracy, no_flow_is_lost_between_two_media) {
  constexpr double friction[3][3] = {{23, 3, 15}, {3, 7, -1}, {15, -1, 25}};
  constexpr int width = 6;
  for (const int length : {10, 17}) {
    const int squares = length * width, level = squares + width, slanted = level + squares + length,
              pressures = slanted + squares, n = pressures + 2 * squares;
    matrix<double> sums(n, n, 0, 0), b(n, 1, 0, 0), x = b;
    for (int triangle = 0; triangle < 2 * squares; ++triangle) {
      const int upper = triangle % 2, i = triangle / 2 / width, j = triangle / 2 % width;
      const int edges[] = {(i + 1 - upper) * width + j, slanted + i * width + j,
                           level + (j + upper) * length + i};
      const double resistance = (i / 2 + j / 2) % 2 == 0 ? 1 : 1e12;
      for (int k = 0; k < 3; ++k) {
        for (int l = 0; l < 3; ++l) sums(edges[k], edges[l]) += resistance * friction[k][l];
        const int pressure = pressures + triangle, sign = (k < 2) == (upper == 0) ? -1 : 1;
        sums(edges[k], pressure) = sums(pressure, edges[k]) = sign;
      }
    }
    for (int i = 0; i < length; ++i) {
      for (const int wall : {level + i, level + squares + i}) sums(wall, wall) = 1e30;
    }
    for (int j = 0; j < width; ++j) b(j, 0) = 1;
    for (const int type : {-2, 11}) {
      solver<double> s(type, nonzeros_of(sums));
      EXPECT_EQ(recommended(s).run(13, b, x), 0);
      double in = 0, out = 0;
      for (int j = 0; j < width; ++j) {
        in += x(j, 0);
        out += x(squares + j, 0);
      }
      EXPECT_NEAR(out / in, 1, 1e-6) << describe(type, length);
    }
  }
}

// Most of a grid has become 50 times as stiff, so that the old factor's x is several times too
// large. Its residual is small all the same, and so are the first increments of the iteration. Or
// it has become much softer, and the first run fails. Or its values are in other units as well, and
// the increments are huge.
TEST(accuracy, cgs_is_not_content_with_a_small_residual_or_a_failed_run) {
  constexpr int width = 15;
  for (const auto& [digits, left, right] :
       {std::tuple{3, 1.0, 50.0}, {7, 1.0, 0.0002}, {6, 1e-8, 4e-8}}) {
    SCOPED_TRACE(describe(left, right));
    const auto stiffness = [left = left, right = right](int i) {
      return i % width < 4 ? left : right;
    };
    const auto link = [=](int i, int j) {
      return 2 * stiffness(i) * stiffness(j) / (stiffness(i) + stiffness(j));
    };
    solver<double> s(2, grid_matrix(grid{width, width}, 1));
    ASSERT_EQ(s.run(12), 0);
    s.set_matrix(with_values(s.a, [=](int i, int j, double) {
      if (i != j) return -link(i, j);
      const int column = i % width;
      return link(i, i - (column > 0)) + link(i, i + (column + 1 < width)) + 2 * stiffness(i);
    }));
    matrix<double> b(s.a.rows, 1, 1, 0), x = b, exact = b;
    EXPECT_EQ(s.set({{ZEB_KIV_CGS_DIGITS, digits}}).run(33, b, x), 0);
    ASSERT_EQ(s.set({{ZEB_KIV_CGS_DIGITS, 0}}).run(23, b, exact), 0);
    EXPECT_LT(relative_error(x, exact), std::pow(10.0, -digits));
  }
}

// Two tanks leak a little, and the valve between them was open when the matrix was factorized. What
// should flow through it hardly moves the pressures of that factor. Nor is it much beside the wide
// pipes that end there.
TYPED_TEST(measured_solve, cgs_notices_that_a_valve_has_shut) {
  using T = TypeParam;
  constexpr bool is_single = std::is_same_v<real_t<T>, float>;
  constexpr int digits = is_single ? 2 : 3;
  constexpr double leak = is_single ? 0.1 : 0.001, full = 1 / leak, open = is_single ? 100 : 1000;
  const auto tanks = [](double valve, double pipe) {
    return circuit<T>(6, {{0, ground, leak},
                          {3, ground, leak},
                          {0, 1, 1.0},
                          {1, 2, valve},
                          {2, 3, 1.0},
                          {1, 4, pipe},
                          {2, 5, pipe}});
  };
  for (const int type : matrix_types<T>()) {
    for (const double pipe : {1.0, is_single ? 10 : 1e4}) {
      SCOPED_TRACE(describe(type, pipe));
      solver<T> s(type, tanks(open, pipe));
      ASSERT_EQ(recommended(s).run(12), 0);
      s.set({{ZEB_KIV_CGS_DIGITS, digits}}).set_matrix(tanks(1e-9, pipe));
      // What flows into the first tank, into none, and into the second. The last is so much that
      // its power leaves the range, but not that of the residual.
      const real_t<T> much = is_single ? 1 : 7e152;
      matrix<T> b(6, 4, T{0}, 0), x = b;
      b(0, 0) = b(3, 2) = 1;
      b(0, 3) = much;
      EXPECT_EQ(s.run(33, b, x), 0);
      for (int i = 0; i < 6; ++i) {
        const bool is_in_first = i < 2 || i == 4;
        EXPECT_LT(std::abs(x(i, 0) - T(is_in_first ? full : 0)), full / 10);
        EXPECT_EQ(x(i, 1), T{0});
        EXPECT_LT(std::abs(x(i, 2) - T(is_in_first ? 0 : full)), full / 10);
        EXPECT_LT(std::abs(x(i, 3) / much - T(is_in_first ? full : 0)), full / 10);
      }
    }
  }
}

// The new values make the matrix singular, and the iteration ends in NaN.
TEST(accuracy, cgs_takes_back_what_makes_x_worse) {
  solver<double> s(11, csr_matrix<double>{2, 2, 1, {1, 3, 5}, {1, 2, 1, 2}, {1, 1, 1, 1.001}});
  ASSERT_EQ(s.run(12), 0);
  s.set({{ZEB_KIV_CGS_DIGITS, 3}}).a.a[3] = 1;
  matrix<double> b(2, 1, 1, 0), x = b;
  b(1, 0) = 1.001;
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);
  EXPECT_NEAR(x(0, 0), 0, 1e-12);
  EXPECT_NEAR(x(1, 0), 1, 1e-12);
}

TEST(accuracy, cgs_finds_a_small_unknown_beside_a_huge_one) {
  solver<double> s(11, csr_matrix<double>{2, 2, 1, {1, 2, 3}, {1, 2}, {1e-14, 1}});
  ASSERT_EQ(s.run(12), 0);
  s.set({{ZEB_KIV_CGS_DIGITS, 3}}).a.a[1] = 1.1;
  matrix<double> b(2, 1, 1, 0), x = b;
  EXPECT_EQ(s.run(33, b, x), 0);
  EXPECT_NEAR(x(1, 0), 1 / 1.1, 1e-3);
}

TEST(accuracy, cgs_that_finds_no_solution_leaves_b) {
  const csr_matrix<double> a = matrix_of_type<double>(11, grid{6});
  solver<double> s(11, a, {{ZEB_KIV_CGS_DIGITS, 6}, {ZEB_KIV_OVERWRITE_RHS, 1}});
  ASSERT_EQ(s.run(12), 0);
  s.a.a[0] = NAN;
  const matrix<double> given = right_hand_sides<double>(6);
  matrix<double> b = given, x = b;
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);
  EXPECT_TRUE(same(b, given));
}

}  // namespace
}  // namespace zeb::test
