/// The small elements of a solution, beside large ones, against elimination in long double.

#include "tests/direct_solver/solver.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

using wide = std::complex<long double>;

/// op(A)^-1 b for one column, by elimination with row pivots.
template <class T>
std::vector<wide> solved_in_long_double(const csr_matrix<T>& whole, int system, const T* b) {
  const int n = whole.rows;
  // The extra column holds b, so row swaps and eliminations carry it along.
  std::vector<std::vector<wide>> rows(n, std::vector<wide>(n + 1));
  for (int i = 0; i < n; ++i) {
    rows[i][n] = b[i];
    // System 1 is the adjoint and 2 the transpose; both store the entry at the mirrored place.
    whole.for_each_in_row(i, [&](int j, T value) {
      (system == 0 ? rows[i][j] : rows[j][i]) = system == 1 ? conjugate(value) : value;
    });
  }
  for (int k = 0; k < n; ++k) {
    const auto is_smaller = [k](const std::vector<wide>& x, const std::vector<wide>& y) {
      return std::abs(x[k]) < std::abs(y[k]);
    };
    // Brings the largest entry of column k, from row k down, to the diagonal. Swapping whole
    // equations leaves the order of the unknowns alone.
    std::swap(rows[k], *std::max_element(rows.begin() + k, rows.end(), is_smaller));
    // Clears column k above the diagonal as well as below, so each row ends with one unknown and
    // no back substitution is needed.
    for (int i = 0; i < n; ++i) {
      if (i == k || rows[i][k] == wide{0}) continue;
      const wide factor = rows[i][k] / rows[k][k];
      // Starts at k because the pivot row is already zero to the left of it. The factor is taken
      // beforehand since this loop clears the entry it comes from.
      for (int j = k; j <= n; ++j) rows[i][j] -= factor * rows[k][j];
    }
  }
  std::vector<wide> x(n);
  for (int i = 0; i < n; ++i) x[i] = rows[i][n] / rows[i][i];
  return x;
}

/// The largest error of an element in proportion to that element, in roundings.
template <class T>
double elementwise_error(const csr_matrix<T>& whole, int system, const matrix<T>& b,
                         const matrix<T>& x) {
  long double worst = 0;
  for (int j = 0; j < b.columns(); ++j) {
    const std::vector<wide> exact = solved_in_long_double(whole, system, &b(0, j));
    for (int i = 0; i < b.rows(); ++i) {
      // Measured against the element itself: an error of 1e-20 in an element of 1e-12 counts as
      // 1e-8, though beside elements near 1 it would pass unnoticed. An exact element of zero
      // cannot be judged this way.
      const long double error = std::abs(wide(x(i, j)) - exact[i]) / std::abs(exact[i]);
      if (!(error <= worst)) worst = error;
    }
  }
  return static_cast<double>(worst / epsilon<T>);
}

/// The place, speed and force of a point in each of some small time steps, and the multipliers of
/// their two equations of motion.
template <class T>
csr_matrix<T> optimal_control(int steps, double length) {
  constexpr int unknowns = 5;
  matrix<T> a(unknowns * steps, unknowns * steps, T{0}, 0);
  // Writes both mirrored entries, so the matrix is symmetric and serves symmetric and unsymmetric
  // types alike.
  const auto couple = [&](int i, int j, double value) { a(i, j) = a(j, i) = number<T>(value); };
  // Each step owns five consecutive rows, so step 1 has its place in row 5 and its last multiplier
  // in row 9. Speed and multipliers get no diagonal entry, so the matrix is not positive definite.
  for (int place = 0; place < a.rows(); place += unknowns) {
    const int speed = place + 1, force = place + 2, motion = place + 3, push = place + 4;
    couple(place, place, length);
    couple(force, force, length * length);
    couple(place, motion, 1);
    couple(speed, motion, -length);
    couple(speed, push, 1);
    couple(force, push, -length);
    // The first step has no predecessor to couple with.
    if (place == 0) continue;
    couple(place - unknowns, motion, -1);
    couple(speed - unknowns, push, -1);
  }
  csr_matrix<T> result{a.rows(), a.rows(), 1};
  for (int i = 0; i < a.rows(); ++i) {
    for (int j = 0; j < a.rows(); ++j) {
      if (a(i, j) != T{0}) result.append(j, a(i, j));
    }
    result.end_row();
  }
  return result;
}

ZEB_TYPED_SUITE(small_elements, all_types);

/// The bound for elementwise_error. Without a look at them, the small elements are off by 1e5 and
/// more.
constexpr double roundings = 3000;

template <class T>
solver<T>& recommended(solver<T>& s) {
  // Fills the solver's own parameters, so it has to come before the first phase.
  zeb_kiv_vortane_recommended(s.type, std::is_same_v<real_t<T>, float>, s.parameters.data());
  return s;
}

// Half of the unknowns are in tiny units, and only for them the factor is off.
TYPED_TEST(small_elements, are_refined_until_they_are_right) {
  using T = TypeParam;
  constexpr int half = 36;
  constexpr bool is_single = std::is_same_v<real_t<T>, float>;
  const double unit = is_single ? 1e-4 : 1e-12;
  const auto given = [=](int columns) {
    matrix<T> b = right_hand_sides<T>(2 * half, columns);
    return b.fill([&](int i, int j) {
      // The second half of the rows is scaled by column: by 1, 1e-6 and 1e-12 in double precision,
      // and by 1, 1e-2 and 1e-4 in single.
      return b(i, j) * number<T>(i < half ? 1 : std::pow(unit, j % 3 / 2.0));
    });
  };
  for (const int type : matrix_types<T>()) {
    // Drops the couplings between the halves, so the large elements cannot feed into the small
    // ones.
    const csr_matrix<T> a = part_of(matrix_of_type<T>(type, grid{9, 8}),
                                    [](int i, int j) { return (i < half) == (j < half); });
    // Only the diagonal of the second half is off, by one percent. This matrix is factorized and
    // then replaced by `a`, so refinement has to make up the difference.
    const csr_matrix<T> near = with_values(
        a, [](int i, int j, T value) { return i == j && i >= half ? value * T(1.01) : value; });
    for (const int blocks : {0, 2, -80}) {
      const bool has_all_routes = blocks == 0 && !is_single;
      for (int route = 0; route <= (has_all_routes ? ZEB_KIV_SOLVE_CHUNKS : ZEB_KIV_SOLVE_THREADED);
           ++route) {
        solver<T> s(type, near, {{ZEB_KIV_BLOCKS, blocks}, {ZEB_KIV_SOLVE_PATH, route}});
        ASSERT_EQ(s.run(12), 0);
        s.set({{ZEB_KIV_MOST_STEPS, 10}}).set_matrix(a);
        for (const int system : {0, 1, 2}) {
          SCOPED_TRACE(describe(type, "blocks", blocks, "route", route, "system", system));
          // Six columns use each of the three scales twice.
          const matrix<T> kept = given(route == 0 ? 6 : 3);
          // The solver gets a copy of b, and the error is measured against the one that was kept.
          matrix<T> b = kept, x = b;
          EXPECT_EQ(s.set({{ZEB_KIV_SYSTEM, system}}).run(33, b, x), 0);
          EXPECT_LT(elementwise_error(a, system, kept, x), roundings);
        }
      }
    }
  }
}

TYPED_TEST(small_elements, are_right_with_the_recommended_settings) {
  using T = TypeParam;
  const csr_matrix<T> a = optimal_control<T>(12, std::is_same_v<real_t<T>, float> ? 0.1 : 0.01);
  for (const int type : matrix_types<T>()) {
    if (direct_solver::is_positive_definite(type)) continue;
    solver<T> s(type, a);
    ASSERT_EQ(recommended(s).run(12), 0);
    // Puts a unit load on one row at a time, which checks each column of the inverse.
    for (int load = 0; load < a.rows; ++load) {
      matrix<T> b(a.rows, 1, T{0}, 0), x = b;
      b(load, 0) = 1;
      EXPECT_EQ(s.run(33, b, x), 0);
      EXPECT_LT(elementwise_error(a, 0, b, x), roundings) << describe(type, load);
    }
  }
}

// The multipliers hold each other, and the point stays where it is.
TYPED_TEST(small_elements, that_are_nothing_but_rounding_cost_no_step) {
  using T = TypeParam;
  const csr_matrix<T> a = optimal_control<T>(12, 1);
  // Place, speed and force are exactly zero and only the multipliers are not. What a solve leaves
  // in the zero elements is rounding, which must not set off a refinement step.
  const auto balanced = [](int i, int) { return number<T>(i % 5 < 3 ? 0 : scatter_at(i, 0)); };
  const matrix<T> product = times(a, matrix<T>(a.rows, 1).fill(balanced));
  for (const int type : matrix_types<T>()) {
    if (direct_solver::is_positive_definite(type)) continue;
    solver<T> s(type, a);
    matrix<T> b = product, x = b;
    EXPECT_EQ(recommended(s).run(13, b, x), 0);
    EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0) << type;
  }
}

}  // namespace
}  // namespace zeb::test
