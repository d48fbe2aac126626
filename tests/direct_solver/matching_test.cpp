/// What the analysis does before it orders, and what the ordering then has to respect.

#include <map>
#include <random>

#include "tests/direct_solver/graphs.hpp"
#include "tests/direct_solver/solver.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

const solver_settings matched = {{ZEB_KIV_MATCHING, 1}};

/// The non-zero values of entry(row, column).
template <class T = double, class Entry>
csr_matrix<T> matrix_where(int n, Entry entry) {
  csr_matrix<T> a{n, n, 1};
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) {
      if (const double value = entry(i, j); value != 0) a.append(j, static_cast<T>(value));
    }
    a.end_row();
  }
  return a;
}

/// About this share of the places, with magnitudes from 10^-4 to 10^4.
csr_matrix<> wild_matrix(int n, double density, int seed, bool symmetric = false) {
  return matrix_where(n, [&](int i, int j) {
    if (symmetric && i > j) std::swap(i, j);
    random_numbers numbers((seed * 1009 + i) * 1013 + j);
    numbers();
    return numbers() < 2 * density - 1 ? std::copysign(std::pow(10, 4 * numbers()), numbers()) : 0;
  });
}

template <class T>
double entry_of(const csr_matrix<T>& a, int row, int column) {
  double found = 0;
  a.for_each_in_row(row, [&](int j, T value) { found += j == column ? value : 0; });
  return found;
}

template <class T>
double scaled_entry(const solver<T>& analysed, const csr_matrix<T>& a, int row, int column) {
  const auto& scale = analysed.state().scale;
  return std::abs(scale[a.rows + row] * entry_of(a, row, column) * scale[column]);
}

template <class T>
double largest_scaled_in_row(const solver<T>& analysed, const csr_matrix<T>& a, int row) {
  double largest = 0;
  a.for_each_in_row(
      row, [&](int j, T) { largest = std::max(largest, scaled_entry(analysed, a, row, j)); });
  return largest;
}

/// A scaling that makes the matched entries 1 and no other larger proves the matching the best.
template <class T>
void expect_unit_diagonal(const solver<T>& analysed, const csr_matrix<T>& a) {
  std::set<int> rows;
  for (int column = 0; column < a.rows; ++column) {
    const int row = analysed.state().match_perm[column] - 1;
    rows.insert(row);
    EXPECT_NEAR(scaled_entry(analysed, a, row, column), 1, 4000 * epsilon<T>);
    EXPECT_NEAR(largest_scaled_in_row(analysed, a, row), 1, 4000 * epsilon<T>);
  }
  EXPECT_EQ(std::ssize(rows), a.rows);
}

double product_of(const csr_matrix<>& a, const std::vector<int>& rows) {
  double product = 1;
  for (int column = 0; column < a.rows; ++column) product *= entry_of(a, rows[column], column);
  return std::abs(product);
}

/// An empty diagonal holds no row in place.
TEST(matching, has_the_largest_product_of_all_permutations) {
  std::map<int, int> outcomes;
  for (int seed = 0; seed < 150; ++seed) {
    SCOPED_TRACE(describe("seed", seed));
    const csr_matrix<> a = with_values(wild_matrix(1 + seed % 6, 0.7, seed),
                                       [](int i, int j, double v) { return i == j ? 0 : v; });
    if (a.entries() == 0) continue;
    std::vector<int> rows(a.rows);
    std::iota(rows.begin(), rows.end(), 0);
    double best = 0;
    do best = std::max(best, product_of(a, rows));
    while (std::ranges::next_permutation(rows).found);

    solver<double> s(11, a, matched);
    const int error = s.run(11);
    ++outcomes[error];
    ASSERT_EQ(error, best > 0 ? 0 : ZEB_KIV_SINGULAR_PATTERN);
    if (error != 0) continue;
    const array<int>& found = s.state().match_perm;
    EXPECT_NEAR(product_of(a, plus({found.begin(), found.end()}, -1)) / best, 1, 1e-12);
    expect_unit_diagonal(s, a);
  }
  EXPECT_GT(std::min(outcomes[0], outcomes[ZEB_KIV_SINGULAR_PATTERN]), 15);
}

TEST(matching, finds_long_paths_and_breaks_ties) {
  // Three dense rows have the largest entries of all columns, but come last. The first row can only
  // take the diagonal of one of them.
  constexpr int sparse = 1200;
  const csr_matrix<> bordered = matrix_where(sparse + 3, [](int i, int j) {
    const int size = 1 + (7 * i + 5 * j) % 11;
    if (i == 0) return j == sparse ? size : 0;
    return i >= sparse ? 10 * size : j >= sparse || std::abs(i - j) < 2 ? size : 0;
  });
  for (csr_matrix<> a : {wild_matrix(300, 0.04, 1), bordered}) {
    for (const bool are_equal : {false, true}) {
      SCOPED_TRACE(describe(a.rows, are_equal));
      if (are_equal) std::ranges::fill(a.a, 1);
      solver<double> s(11, a, matched);
      ASSERT_EQ(s.run(11), 0);
      expect_unit_diagonal(s, a);
    }
  }
}

TEST(matching, rows_along_a_chain_search_side_by_side) {
  // The states, inputs and multipliers of a control problem. Each input has to take the multiplier
  // of its step, which leaves the state on the diagonal.
  constexpr int steps = 200;
  constexpr double in_a_step[3][3] = {{2e-2, 0, 1}, {0, 2e-7, -2e-2}, {1, -2e-2, 0}};
  csr_matrix<> a = matrix_where(3 * steps, [&](int i, int j) {
    if (i > j) std::swap(i, j);
    if (i % steps == j % steps) return in_a_step[i / steps][j / steps];
    return j == i + 2 * steps + 1 ? -0.99 : 0;
  });
  solver<double> s(11, a, matched);
  ASSERT_EQ(s.run(11), 0);
  expect_unit_diagonal(s, a);

  // The others still find theirs when the last row has no column.
  std::fill(a.a.begin() + a.ia[a.rows - 1] - a.base, a.a.end(), 0);
  EXPECT_EQ(solver<double>(11, a, matched).run(11), ZEB_KIV_SINGULAR_PATTERN);
}

TEST(matching, shuffled_rows_get_the_fill_of_the_dominant_grid) {
  const csr_matrix<> a = grid_matrix({.nx = 30, .ny = 30, .convection = 2}, 1);
  csr_matrix<> shuffled{a.rows, a.columns, 1};
  for (const int row : shuffled_indices(a.rows, 1)) {
    a.for_each_in_row(row, [&](int column, double value) { shuffled.append(column, value); });
    shuffled.end_row();
  }
  solver<double> plain(11, a), mended(11, shuffled, matched);
  ASSERT_EQ(plain.run(11), 0);
  ASSERT_EQ(mended.run(11), 0);
  EXPECT_EQ(mended.report().factor_entries, plain.report().factor_entries);
}

// Its diagonal is weak, but no row needs another to be a good pivot.
TEST(matching, a_strong_flow_gets_the_fill_of_the_dominant_grid) {
  const csr_matrix<> still = grid_matrix(grid{30, 30});
  const csr_matrix<> flow = with_values(still, [](int i, int j, double) {
    return i == j ? 4 : i < j ? 49 : -51;
  });
  solver<double> plain(11, still), in_place(11, flow, matched);
  ASSERT_EQ(plain.run(11), 0);
  ASSERT_EQ(in_place.run(11), 0);
  EXPECT_EQ(in_place.report().factor_entries, plain.report().factor_entries);
}

TEST(matching, stored_zeros_are_no_entries_and_what_is_not_finite_is_one) {
  solver<double> s(11, matrix_where(2, [](int, int) { return 1; }), matched);
  s.a.a = {0, 1, 0, 1};
  EXPECT_EQ(s.run(11), ZEB_KIV_SINGULAR_PATTERN);
  s.a.a = {INFINITY, 2, NAN, 1};
  ASSERT_EQ(s.run(11), 0);
  EXPECT_EQ(s.state().match_perm[0], 2);
  for (const double factor : s.state().scale) EXPECT_TRUE(std::isnormal(factor));
  s.a.a = {0.5, 2, 2, INFINITY};
  ASSERT_EQ(s.run(11), 0);
  EXPECT_EQ(s.state().match_perm[0], 2);
}

TEST(matching, factors_fit_single_precision) {
  const auto a = matrix_where<float>(3, [](int i, int j) {
    return j != (i + 1) % 3 ? 0 : i == 0 ? 1e-42 : 1e-30;
  });
  solver<float> s(11, a, matched);
  ASSERT_EQ(s.run(11), 0);
  expect_unit_diagonal(s, a);
}

/// Central differences of a flow along a line, each equation followed by that of its adjoint. Row
/// and column i are multiplied by 2 to the power of units[i].
template <class T>
csr_matrix<T> flow_with_adjoint(const std::vector<int>& units) {
  const int n = static_cast<int>(units.size());
  csr_matrix<T> a{n, n, 1};
  for (int i = 0; i < n; ++i) {
    const bool is_adjoint = i % 2 == 1;
    for (const auto& [step, value] : {std::pair{-3, -3}, {-1, 2}, {1, 1}}) {
      const int j = i + (is_adjoint ? step : -step);
      if (0 <= j && j < n) a.append(j, number<T>(std::ldexp(value, units[i] + units[j])));
    }
    a.end_row();
  }
  return a;
}

ZEB_TYPED_SUITE(long_chain, all_types);

// Matched entries of 1 would take factors that grow by half from each point to the next. With a
// complement, two points are marked; they are not scaled, and see factors from far apart.
TYPED_TEST(long_chain, is_solved_in_any_units) {
  using T = TypeParam;
  constexpr int n = 8000;
  const std::vector<int> marked = {10, 11, 4000, 4001};
  random_numbers numbers(1);
  std::vector<int> units(n);
  for (int& unit : units) unit = std::lround(numbers() * (sizeof(real_t<T>) == 4 ? 13 : 33));
  for (const int i : marked) units[i] = 0;
  const csr_matrix<T> a = flow_with_adjoint<T>(units);

  // All of x is 1 in the units of the flow.
  const auto in_units = [&](int i, T x) { return x * static_cast<real_t<T>>(std::exp2(units[i])); };
  matrix<T> b(n, 1, T{0}, 0), x = b;
  for (int i = 0; i < n; ++i) {
    a.for_each_in_row(i, [&](int j, T value) { b(i, 0) += value / in_units(j, T{1}); });
  }
  for (const int type : matrix_types<T>()) {
    if (direct_solver::is_positive_definite(type)) continue;
    for (const int schur : {0, 2}) {
      SCOPED_TRACE(describe(type, schur));
      solver<T> s(type, a,
                  {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}, {ZEB_KIV_MOST_STEPS, 10}});
      s.mark(marked).set({{ZEB_KIV_SCHUR, schur}});
      matrix<T> complement = b;
      ASSERT_EQ(s.run(12, x, complement), 0);
      ASSERT_EQ(s.run(33, b, x), 0);
      double worst = 0;
      for (int i = 0; i < n; ++i) {
        worst = std::max<double>(worst, std::abs(in_units(i, x(i, 0)) - T{1}));
      }
      EXPECT_LT(worst, 1000 * epsilon<T>);
    }
  }
}

// The factors for matched entries of 1 would stay in the number range, but leave x no digits.
TEST(matching, flows_that_meet_in_one_point_keep_their_digits) {
  constexpr int points = 700;
  const csr_matrix<double> a = matrix_where(2 * points, [](int i, int j) {
    if (i == j) return 2.0;
    if (i + j == points && i * j == 0) return 1.0;
    const bool is_slow = i < points;
    if (is_slow != (j < points) || std::abs(i - j) > 1) return 0.0;
    return j < i ? (is_slow ? -1.5 : -3.5) : (is_slow ? -0.5 : 1.5);
  });
  solver<double> s(11, a);
  zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
  EXPECT_LT(s.error_of(13, a), 20 * epsilon<double>) << s.last_error;
}

// Each x is twice the next one, and each flux q twice the one before less x. So the solution grows
// along the line and back, and nothing holds it.
TEST(matching, a_growing_solution_keeps_its_units) {
  constexpr int points = 100;
  const csr_matrix<double> a = matrix_where(2 * points, [](int i, int j) {
    const bool tells_x = i < points;
    if (tells_x == (j < points)) return tells_x ? 0.0 : i == j ? 1.0 : 0.0;
    const int step = tells_x ? j - points - i : i - points - j;
    return step == 0 ? 1.0 : step == 1 ? -2.0 : 0.0;
  });
  matrix<double> expected(2 * points, 1, 0, 0), b = expected, x = b;
  b(points - 1, 0) = 1;
  for (int k = 0; k < points; ++k) {
    expected(points + k, 0) = std::ldexp(1, points - 1 - k);
    expected(k, 0) = (k > 0 ? 2 * expected(k - 1, 0) : 0) - expected(points + k, 0);
  }
  for (const int type : {11, -2}) {  // The symmetric one gets the whole diagonal stored.
    SCOPED_TRACE(describe(type));
    solver<double> s(type, a);
    zeb_kiv_vortane_recommended(type, 0, s.parameters.data());
    ASSERT_EQ(s.run(13, b, x), 0);
    EXPECT_TRUE(close(x, expected, 100));
  }
}

// Central differences in the first half; in the second each unknown is three times the one before.
TEST(matching, a_solution_that_grows_from_a_flow_keeps_its_units) {
  constexpr int half = 300;
  const csr_matrix<double> a = matrix_where(2 * half, [](int i, int j) {
    if (i >= half) return i == j ? 1.0 : j == i - 1 ? -3.0 : 0.0;
    return i == j ? 2.0 : j == i - 1 ? -4.0 : j == i + 1 && j < half ? 2.0 : 0.0;
  });
  matrix<double> expected(2 * half, 1, 0, 0), b = expected, x = b;
  for (int k = 0; k < 2 * half; ++k) expected(k, 0) = k < half ? 1 : 3 * expected(k - 1, 0);
  b(0, 0) = 4;
  b(half - 1, 0) = -2;
  solver<double> s(11, a);
  zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
  ASSERT_EQ(s.run(13, b, x), 0);
  EXPECT_TRUE(close(x, expected, 1000));
}

// Each unknown is eight times the one before. A marked one has no unit of its own, and would drift
// apart from its neighbours if they had theirs.
TEST(matching, a_growing_solution_keeps_no_units_round_marked_rows) {
  constexpr int n = 64, marked = n / 2;
  solver<double> s(11, matrix_where(n, [](int i, int j) {
                     return i == j ? 1.0 : j == i - 1 ? -8.0 : 0.0;
                   }));
  zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
  s.mark({marked}).set({{ZEB_KIV_PARTIAL, 3}});
  matrix<double> b(n, 1, 0, 0), x = b;
  b(0, 0) = 1;
  ASSERT_EQ(s.run(13, b, x), 0);
  EXPECT_NEAR(x(marked, 0) / std::ldexp(1, 3 * marked), 1, 1e-3);
}

// Each unknown follows from the three before it when the matrix is analysed, and grows. The values
// that come later couple both ways.
TEST(matching, a_growing_solution_leaves_no_units_to_values_that_couple_back) {
  constexpr int n = 50;
  const auto chain = [](double diagonal, double before, double after) {
    csr_matrix<double> a{n, n, 1, {1}, {}, {}};
    for (int i = 0; i < n; ++i) {
      for (int j = std::max(0, i - 3); j <= std::min(n - 1, i + 3); ++j) {
        a.append(j, i == j ? diagonal : j < i ? before : after);
      }
      a.end_row();
    }
    return a;
  };
  solver<double> s(11, chain(1, -1000, 0));
  zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
  ASSERT_EQ(s.run(12), 0);
  const csr_matrix<double> later = chain(4, 0.5, -1);
  s.set_matrix(later);
  EXPECT_LT(s.error_of(23, later), 20 * epsilon<double>) << s.last_error;
}

// A flow that rises and falls, and its adjoint. The analysis sees neither couple back, so that both
// grow, and of each pair of stored zeros the symmetric matrix has one.
TEST(matching, a_growing_solution_leaves_no_units_to_a_flow_and_its_adjoint) {
  constexpr int n = 300;
  const auto flow = [](bool couples_back) {
    csr_matrix<double> a{2 * n, 2 * n, 1, {1}, {}, {}};
    for (int i = 0; i < 2 * n; ++i) {
      const bool is_adjoint = i < n;
      if (is_adjoint) a.append(i, 0.1);
      for (int j = std::max(0, i % n - 1); j <= std::min(n - 1, i % n + 1); ++j) {
        const int row = is_adjoint ? j : i % n, column = is_adjoint ? i : j;
        const double speed = 9 * std::sin(3.14 * row / n);
        const double value = row == column  ? 2.5
                             : column < row ? -1 - speed
                             : couples_back ? speed - 1
                                            : 0;
        a.append(is_adjoint ? n + j : j, value);
      }
      if (!is_adjoint) a.append(i, 0);
      a.end_row();
    }
    return a;
  };
  const csr_matrix<double> later = flow(true);
  solver<double> s(-2, flow(false));
  zeb_kiv_vortane_recommended(-2, 0, s.parameters.data());
  ASSERT_EQ(s.run(12), 0);
  s.set_matrix(later);
  EXPECT_LT(s.error_of(23, later), 20 * epsilon<double>) << s.last_error;
}

// The largest product moves each row of these rings by one place. That suits a strong wind, and
// equal signs, but from a slow flow it leaves nearly a triangle with a huge inverse.
TEST(matching, suits_the_flow_round_a_ring) {
  struct ring {
    int points;
    double before, at, after;
    bool has_given_mean = false;  ///< By a last row and column of ones.
  };
  for (const auto& [points, before, at, after, has_given_mean] :
       {ring{1001, -1.5, 1, 1.5}, ring{1000, -1.6, 1.2, 1.4}, ring{1000, -1.6, 1.2, 1.4, true},
        ring{1001, -13, 7, 7}, ring{1001, -3, 1, 1}, ring{1001, -1.1, 0.5, -1}}) {
    const csr_matrix<double> a = matrix_where(points + has_given_mean, [&](int i, int j) {
      if (i == points || j == points) return i == j ? 0.0 : 1.0;
      const int step = (j - i + points) % points;
      return step == 0 ? at : step == 1 ? after : step == points - 1 ? before : 0.0;
    });
    solver<double> s(11, a);
    zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
    EXPECT_LT(s.error_of(13, a), 20 * epsilon<double>)
        << describe(points, before, at, after, has_given_mean, s.last_error);
  }
}

// In each point of these rings an algebraic unknown adds `feedback` to the diagonal, or takes it
// away. Where the last row gives the first state, it has nothing on its own diagonal.
TEST(matching, suits_what_algebraic_unknowns_leave_of_a_ring) {
  constexpr int points = 1000;
  struct ring {
    double before, at, after, feedback;
    bool gives_first_state = false;
  };
  for (const auto& [before, at, after, feedback, gives_first_state] :
       {ring{0, 2, 1, -1.5, true}, ring{-1.5, 1, 1.5, 0, true}, ring{-3, 2, 1, 3},
        ring{-3, 2.5, 1, -2.5}}) {
    const csr_matrix<> a = matrix_where(2 * points, [&](int i, int j) {
      if (i >= points) return j == i ? 1.0 : j == i - points ? -feedback : 0.0;
      if (gives_first_state && i == points - 1) return j == 0 ? 1.0 : 0.0;
      if (j >= points) return j == i + points ? 1.0 : 0.0;
      const int step = (j - i + points) % points;
      return step == 0 ? at : step == 1 ? after : step == points - 1 ? before : 0.0;
    });
    for (const solver_settings& settings :
         {solver_settings{}, {{ZEB_KIV_ROW_PIVOTS_ONLY, 1}}, {{ZEB_KIV_MOST_STEPS, 0}}}) {
      solver<double> s(11, a);
      zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
      s.set(settings);
      EXPECT_LT(s.error_of(13, a), 20 * epsilon<double>)
          << describe(before, at, after, feedback, gives_first_state, s.last_error);
      EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
    }
  }
}

// In each point two algebraic unknowns take away just what the row has of the next point.
TEST(matching, leaves_a_ring_in_place_that_would_have_nothing_if_it_moved) {
  constexpr int points = 1000;
  const csr_matrix<> a = matrix_where(3 * points, [&](int i, int j) {
    const int point = i % points, next = (point + 1) % points;
    if (i >= points) return j == i ? 1.0 : j == next ? 0.5 : 0.0;
    return j == i ? 0.97 : j == next || j % points == point ? 1.0 : 0.0;
  });
  solver<double> s(11, a);
  zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
  EXPECT_LT(s.error_of(13, a), 20 * epsilon<double>);
  EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
}

// The pressures of a flow find nothing on their diagonals before the velocities round them are
// eliminated, and no ordering promises that. So they must move, or in a strong flow pair up with a
// velocity. Cells lie at even places, and the velocities on the faces between them.
TEST(matching, leaves_no_pressure_on_its_empty_diagonal) {
  constexpr int side = 23;
  std::vector<std::pair<int, int>> places;
  for (int x = 0; x < side; ++x) {
    for (int y = 0; y < side; ++y) {
      if (x % 2 == 0 || y % 2 == 0) places.emplace_back(x, y);
    }
  }
  for (const double speed : {0, 3}) {
    const csr_matrix<> a = matrix_where(static_cast<int>(places.size()), [&](int i, int j) {
      const auto [x, y] = places[i];
      const int across = places[j].first - x, up = places[j].second - y;
      const bool is_pressure = x % 2 == 0 && y % 2 == 0;
      const double unit = std::ldexp(1, i * 3 % 7 - 3);
      if (std::abs(across) + std::abs(up) == 1) {
        return unit * (is_pressure ? -1 : 1) * (across + up);
      }
      if (is_pressure) return i == 0 && j == 0 ? -unit : 0.0;
      if (i == j) return 4 * unit;
      const bool is_next = across * up == 0 && std::abs(across + up) == 2;
      return is_next ? unit * (speed * (across + up) / 2 - 1) : 0.0;
    });
    solver<double> s(11, a);
    zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
    EXPECT_LT(s.error_of(13, a), 20 * epsilon<double>) << speed;
    EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0) << speed;
  }
}

// Both velocities live on the edges of triangles, and a pressure in each. Had they changed places,
// they would take each other's pivots away, in one order of the unknowns or another. Every other
// matrix is in small units.
TEST(matching, leaves_pressures_beside_the_velocities_that_they_constrain) {
  constexpr int side = 6, edges = 3 * (side + 1) * (side + 1), halves = 2 * side * side,
                all = 2 * edges + halves - 1;
  constexpr int couplings[3][3] = {{1, 0, -1}, {0, 1, -1}, {-1, -1, 2}};
  constexpr int gradients[3][2] = {{1, 0}, {0, 1}, {-1, -1}};
  const auto edge = [&](int kind, int x, int y) {
    return (kind * (side + 1) + x) * (side + 1) + y;
  };
  std::map<std::pair<int, int>, double> entries;
  for (int half = 0; half < halves; ++half) {
    const int x = half / 2 / side, y = half / 2 % side, far = half % 2;
    const int around[] = {edge(0, x + far, y), edge(1, x, y + far), edge(2, x, y)};
    const auto is_inside = [&](int k) { return k == 2 || ((k == 0 ? x : y) + far) % side != 0; };
    for (int k = 0; k < 3; ++k) {
      for (int axis = 0; axis < 2 && is_inside(k); ++axis) {
        const int row = around[k] + axis * edges, column = 2 * edges + half;
        entries[{row, column}] = entries[{column, row}] = (1 - 2 * far) * gradients[k][axis];
        for (int l = 0; l < 3; ++l) {
          if (is_inside(l)) entries[{row, around[l] + axis * edges}] += couplings[k][l];
        }
      }
    }
  }
  for (int i = 0; i < 2 * edges; ++i) entries.try_emplace({i, i}, 1);  // On the rim.
  for (int seed = 1; seed <= 40; ++seed) {
    const std::vector<int> order = shuffled_indices(all, seed);
    const csr_matrix<> a = matrix_where(all, [&](int i, int j) {
      const auto found = entries.find({order[i], order[j]});
      return found == entries.end() ? 0 : std::ldexp(found->second, seed % 2 * -60);
    });
    solver<double> s(11, a);
    zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
    EXPECT_LT(s.error_of(13, a), 20 * epsilon<double>) << seed;
    EXPECT_LE(s.parameters[ZEB_KIV_STEPS_DONE], 2) << seed;
  }
}

// Every fourth node of a grid has a source to ground, an ammeter to the node beside it, or a source
// between the two that the next two control. Their counterparts are stored zeros.
TEST(matching, moves_the_rows_of_sources) {
  constexpr int side = 30, nodes = side * side, sources = nodes / 4;
  const csr_matrix<> plane = grid_matrix(grid{side, side});
  for (const int nodes_of_each : {1, 2, 4}) {
    const auto place_at_source = [&](int i, int j) {
      return std::min(i, j) - 4 * (std::max(i, j) - nodes);
    };
    const csr_matrix<> pattern = matrix_where(nodes + sources, [&](int i, int j) {
      if (std::max(i, j) < nodes) return entry_of(plane, i, j);
      const int place = place_at_source(i, j);
      return std::min(i, j) < nodes && place >= 0 && place < nodes_of_each ? 1.0 : 0.0;
    });
    const csr_matrix<> a = with_values(pattern, [&](int i, int j, double value) {
      if (std::max(i, j) < nodes) return value;
      const int place = place_at_source(i, j);
      return j >= nodes && place >= 2 ? 0 : place % 2 == 0 ? 1.0 : -1.0;
    });
    solver<double> s(11, a, matched);
    ASSERT_EQ(s.run(11), 0);
    int moved = 0;
    for (int i = 0; i < a.rows; ++i) moved += s.state().match_perm[i] != i + 1;
    EXPECT_GE(moved, 2 * sources) << nodes_of_each;
  }
}

// Each multiplier determines a state of its own, so that no moved pivots cancel one another. In
// place they would fill in more.
TEST(matching, moves_the_rows_of_a_control_problem) {
  constexpr int steps = 60, states = 4;
  const csr_matrix<> a = matrix_where(2 * states * steps, [&](int i, int j) {
    if (i > j) std::swap(i, j);
    const int later = j / (2 * states) - i / (2 * states), from = i % (2 * states),
              to = j % (2 * states) - states;
    if (i == j) return from < states ? 1.0 : 0.0;
    if (from >= states || to < 0 || later > 1) return 0.0;
    return later == 1 ? std::cos(3 * from + 5 * to) / 2 : from == to ? -1.0 : 0.0;
  });
  solver<double> s(11, a, matched);
  ASSERT_EQ(s.run(11), 0);
  for (int i = 0; i < a.rows; ++i) EXPECT_NE(s.state().match_perm[i], i + 1);
}

// Their pivots come from what is eliminated before them, so they need no partners, which would fill
// in as much as they do.
TEST(matching, leaves_dense_constraints_alone) {
  constexpr int unknowns = 1000, constraints = 40;
  std::minstd_rand random;
  std::uniform_real_distribution<double> weight(-1, 1);
  const csr_matrix<> a = matrix_where(unknowns + constraints, [&](int i, int j) {
    if (std::max(i, j) < unknowns) return i == j ? 2 : i == j + 1 ? -1.2 : i == j - 1 ? -0.8 : 0;
    return std::min(i, j) >= unknowns ? 0 : weight(random) * (i < j ? 1 : 10);
  });
  solver<double> plain(11, a), s(11, a, matched);
  ASSERT_EQ(plain.run(11), 0);
  ASSERT_EQ(s.run(11), 0);
  EXPECT_LT(s.report().factor_entries, 1.4 * plain.report().factor_entries);
}

/// The two cells beside each side within a square grid.
std::vector<std::array<int, 2>> cells_beside_sides(int length) {
  std::vector<std::array<int, 2>> cells;
  for (int cell = 0; cell < length * length; ++cell) {
    if (cell % length > 0) cells.push_back({cell - 1, cell});
    if (cell >= length) cells.push_back({cell - length, cell});
  }
  return cells;
}

// Three liquids flow through each side of a cell under one pressure. Their rows are shorter, but
// since they are coupled, some come after it: its pivot does not come from them.
TEST(matching, pairs_pressures_with_coupled_fluxes) {
  constexpr int side = 12, liquids = 3;
  const auto cells_beside = cells_beside_sides(side);
  const int fluxes = liquids * static_cast<int>(cells_beside.size());
  for (int seed = 1; seed <= 5; ++seed) {
    // The pressure in cell 0 is known.
    const std::vector<int> order = shuffled_indices(fluxes + side * side - 1, seed);
    const csr_matrix<> a = matrix_where(std::ssize(order), [&](int i, int j) {
      const auto [flux, other] = std::minmax({order[i], order[j]});
      if (flux >= fluxes) return 0.0;
      const auto [from, to] = cells_beside[flux / liquids];
      if (other >= fluxes) {
        const int cell = other - fluxes + 1;
        return static_cast<double>((cell == to) - (cell == from));
      }
      const auto [start, end] = cells_beside[other / liquids];
      const bool is_near = from == start || from == end || to == start || to == end;
      return flux == other ? 1.5 : is_near && (other - flux) % liquids == 0 ? 0.25 : 0;
    });
    solver<double> s(11, a);
    zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
    ASSERT_EQ(s.run(12), 0);
    EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0) << seed;
  }
}

// One equation says x' = v, the other holds the forces. In place their unknowns would fill in each
// other's neighbours.
TEST(matching, moves_the_rows_of_a_vibration) {
  constexpr int side = 30, points = side * side;
  constexpr double step = 3;
  const csr_matrix<> stiffness = grid_matrix(grid{side, side});
  csr_matrix<> a{2 * points, 2 * points, 1};
  for (int i = 0; i < points; ++i) {
    a.append(i, 1);
    a.append(points + i, -step);
    a.end_row();
  }
  for (int i = 0; i < points; ++i) {
    stiffness.for_each_in_row(i, [&](int j, double x) { a.append(j, step * x); });
    a.append(points + i, 1);
    a.end_row();
  }
  solver<double> plain(11, a), moved(11, a, matched);
  EXPECT_EQ(plain.run(11), 0);
  EXPECT_EQ(moved.run(11), 0);
  EXPECT_LT(2 * moved.report().factor_entries, plain.report().factor_entries);
}

// A grid of gyrators pulls both ways as a flow does, but its weak diagonal has both signs.
TEST(matching, moves_the_rows_of_gyrators) {
  constexpr int side = 30;
  const csr_matrix<> a = with_values(grid_matrix(grid{side, side}), [](int i, int j, double) {
    if (i == j) return i % 3 == 1 ? -0.003 : 0.003;
    const double strength = std::abs(i - j) == 1 && std::min(i, j) % 2 == 0 ? 1 : 0.9;
    return i < j ? strength : -strength;
  });
  solver<double> s(11, a, matched);
  EXPECT_LT(s.error_of(13, a), 1e-13);
}

TEST(matching, marked_rows_stay_in_place_unscaled_and_come_last) {
  const std::vector<int> marked = {3, 17, 30};
  for (const int type : {11, -2}) {
    const csr_matrix<> a = wild_matrix(40, 0.3, 2, type == -2);
    solver<double> s(type, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_SCHUR, 1}});
    ASSERT_EQ(s.mark(marked).run(11), 0);
    for (int k = 0; k < 3; ++k) {
      EXPECT_EQ(s.state().match_perm[marked[k]], marked[k] + 1);
      EXPECT_EQ(s.state().scale[marked[k]], 1);
      EXPECT_EQ(s.state().scale[40 + marked[k]], 1);
      EXPECT_EQ(s.state().perm[37 + k], marked[k] + 1);
    }
  }
}

// The factors must differ as much as the units do, which is no growth along a chain.
TEST(matching, marked_rows_do_not_keep_units_from_being_scaled) {
  constexpr int n = 200;
  const csr_matrix<> wild = wild_matrix(n, 0.05, 1);
  const std::vector<int> marked = {3, 17, 130};
  const auto is_marked = [&](int i) { return std::ranges::count(marked, i) > 0; };
  const auto unit = [&](int i, int side) {
    return is_marked(i) ? 1 : std::exp2(std::round(30 * scatter_at(i, side)));
  };
  const csr_matrix<> a = matrix_where(n, [&](int i, int j) {
    return unit(i, 0) * (i == j ? 1 : entry_of(wild, i, j)) * unit(j, 1);
  });
  solver<double> s(11, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_SCHUR, 1}});
  ASSERT_EQ(s.mark(marked).run(11), 0);
  const auto matched_entry = [&](int column) {
    return scaled_entry(s, a, s.state().match_perm[column] - 1, column);
  };
  for (int column = 0; column < n; ++column) {
    if (is_marked(column)) continue;
    EXPECT_NEAR(matched_entry(column) / matched_entry(0), 1, 1e-12) << column;
  }
}

// A penalty lowers the rows of all others by its root, and raises their columns. Nothing else would
// tell the marked ones so.
TEST(matching, marked_rows_follow_the_others_beside_a_penalty) {
  constexpr int n = 40, held = 20, other = 10;
  const csr_matrix<> a = with_values(grid_matrix(grid{n}), [](int i, int j, double) {
    return i != j ? 0 : i == held ? 0x1p100 : 1;
  });
  solver<double> s(11, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PARTIAL, 1}});
  ASSERT_EQ(s.mark({0, n - 1}).run(11), 0);
  const auto& scale = s.state().scale;
  EXPECT_EQ(scale[other], 0x1p50);
  for (const int marked : {0, n - 1}) {
    EXPECT_NEAR(std::log2(scale[marked]), 50, 5);
    EXPECT_NEAR(std::log2(scale[n + marked]), -50, 5);
  }
}

// Whichever of its entries is the largest, also one that couples two of them.
TEST(matching, brings_marked_rows_and_columns_near_one) {
  std::vector<int> marked = {3, 17};
  for (int k = 30; k < 50; ++k) marked.push_back(k);
  for (const int type : {11, -2}) {
    const csr_matrix<> a = wild_matrix(60, 0.3, 1, type == -2);
    solver<double> s(type, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PARTIAL, 1}});
    ASSERT_EQ(s.mark(marked).run(11), 0);
    for (const int k : marked) {
      SCOPED_TRACE(describe(type, k));
      double in_row = 0, in_column = 0;
      for (int i = 0; i < a.rows; ++i) {
        in_row = std::max(in_row, scaled_entry(s, a, k, i));
        in_column = std::max(in_column, scaled_entry(s, a, i, k));
      }
      EXPECT_NEAR(std::log2(in_row), 0, 3);
      EXPECT_NEAR(std::log2(in_column), 0, 3);
    }
  }
}

// Only the marked row in the middle joins the other two, whose units differ.
TEST(matching, a_marked_row_between_parts_keeps_its_pivot) {
  for (const double back : {0x1p-40, 0.0}) {
    solver<double> s(11, matrix_where(3, [&](int i, int j) {
                       return i == j ? 3 : j == i + 1 ? 0x1p40 : i == j + 1 ? back : 0;
                     }));
    zeb_kiv_vortane_recommended(11, 0, s.parameters.data());
    ASSERT_EQ(s.mark({1}).set({{ZEB_KIV_PARTIAL, 3}}).run(12), 0);
    EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0) << back;
  }
}

bool share_a_supernode(const solver<double>& analysed, int i, int j) {
  const auto& state = analysed.state();
  return state.column_super[state.iperm[i] - 1] == state.column_super[state.iperm[j] - 1];
}

// Small integers are exact, and in a smooth ill-conditioned matrix their rounding costs digits.
TEST(matching, scaling_rounds_no_entry_where_no_row_moves) {
  const csr_matrix<> bending = matrix_where(40, [](int i, int j) {
    constexpr double stencil[] = {6, -4, 1};
    const int distance = std::abs(i - j);
    return distance < 3 ? stencil[distance] : 0;
  });
  for (const int type : {-2, 11}) {
    solver<double> s(type, bending, matched);
    ASSERT_EQ(s.run(11), 0);
    for (const double factor : s.state().scale) {
      int exponent;
      EXPECT_EQ(std::frexp(factor, &exponent), 0.5) << describe(type);
    }
    EXPECT_NEAR(scaled_entry(s, bending, 9, 9), 1, 0.5) << describe(type);
  }
}

TEST(symmetric_matching, scales_both_sides_alike_and_moves_no_row) {
  const csr_matrix<> a = wild_matrix(200, 0.05, 3, true);
  solver<double> s(-2, a, matched);
  ASSERT_EQ(s.run(11), 0);
  for (int row = 0; row < a.rows; ++row) {
    EXPECT_EQ(s.state().match_perm[row], row + 1);
    EXPECT_EQ(s.state().scale[row], s.state().scale[a.rows + row]);
    EXPECT_NEAR(largest_scaled_in_row(s, a, row), 1, 1e-12);
  }
}

TEST(symmetric_matching, a_constraint_shares_the_supernode_of_its_unknown) {
  // Row 400 + k has nothing but an entry in column 3 k of a grid.
  const csr_matrix<> plane = grid_matrix({20, 20});
  const csr_matrix<> a = matrix_where(500, [&](int i, int j) {
    return std::max(i, j) < 400 ? entry_of(plane, i, j)
                                : std::min(i, j) == 3 * (std::max(i, j) - 400);
  });
  solver<double> s(-2, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PANEL_WIDTH, 1}});
  ASSERT_EQ(s.run(11), 0);
  for (int k = 0; k < 100; ++k) EXPECT_TRUE(share_a_supernode(s, 3 * k, 400 + k)) << k;
}

TEST(symmetric_matching, an_odd_cycle_leaves_its_largest_diagonal_alone) {
  for (int alone = 0; alone < 5; ++alone) {
    const csr_matrix<> ring = matrix_where(5, [&](int i, int j) {
      return i == j ? (i == alone ? 0.05 : 0.01) : (i + 1) % 5 == j || (j + 1) % 5 == i;
    });
    solver<double> s(-2, ring, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PANEL_WIDTH, 1}});
    ASSERT_EQ(s.run(11), 0);
    EXPECT_EQ(s.state().nsuper, 3);
    for (const int k : {1, 3})
      EXPECT_TRUE(share_a_supernode(s, (alone + k) % 5, (alone + k + 1) % 5));
  }
}

TEST(symmetric_matching, rows_with_a_fair_diagonal_are_not_paired) {
  for (const double diagonal : {0.09, 0.11}) {
    solver<double> s(-2, matrix_where(2, [&](int i, int j) { return i == j ? diagonal : 1; }),
                     {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PANEL_WIDTH, 1}});
    ASSERT_EQ(s.run(11), 0);
    EXPECT_EQ(s.state().nsuper, diagonal < 0.1 ? 1 : 2);
  }
}

// Cells in a line, in scattered orders, with two fluxes from each to the next. Where neighbours
// take both fluxes between them, the second pair has nothing left. A closed line always has one
// such pair.
TEST(symmetric_matching, pairs_cells_with_fluxes_in_trees) {
  constexpr int cells = 30, pressure = 2;
  for (const int step : {7, 11, 19}) {
    for (const bool is_closed : {false, true}) {
      SCOPED_TRACE(describe(step, is_closed));
      const csr_matrix<> a = matrix_where(3 * cells, [&](int i, int j) {
        if (i % 3 < j % 3) std::swap(i, j);
        const int cell = i / 3 * step % cells, other = j / 3 * step % cells;
        if (i % 3 != pressure) return cell != other ? 0 : i == j ? 2 : 1;
        if (j % 3 == pressure || (is_closed && other == 0)) return 0;
        return (cell == other) - (cell == other - 1);
      });
      solver<double> s(-2, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PANEL_WIDTH, 1}});
      ASSERT_EQ(s.run(12), 0);
      EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], is_closed);
    }
  }
}

// Hardly anything resists the flow along the rows of a grid. A flux there that stayed alone would
// have no pivot.
TEST(symmetric_matching, pairs_cells_with_fluxes_that_nothing_resists) {
  constexpr int side = 12;
  const auto cells_beside = cells_beside_sides(side);
  const int fluxes = static_cast<int>(cells_beside.size());
  // The pressure in cell 0 is known.
  const std::vector<int> order = shuffled_indices(fluxes + side * side - 1, 1);
  const csr_matrix<> a = matrix_where(std::ssize(order), [&](int i, int j) {
    const auto [flux, other] = std::minmax({order[i], order[j]});
    if (flux >= fluxes) return 0.0;
    const auto [from, to] = cells_beside[flux];
    if (other < fluxes) return flux != other ? 0.0 : to == from + 1 ? 1e-16 : 1.0;
    const int cell = other - fluxes + 1;
    return static_cast<double>((cell == to) - (cell == from));
  });
  solver<double> s(-2, a);
  zeb_kiv_vortane_recommended(-2, 0, s.parameters.data());
  ASSERT_EQ(s.run(12), 0);
  EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
}

// Marked rows too, for partial solves.
TEST(equilibration, brings_every_row_near_one_by_powers_of_two) {
  csr_matrix<> a = wild_matrix(120, 0.02, 4, true);
  for (double& value : a.a) value = std::pow(value, 25);
  for (const int partial : {0, 1}) {
    solver<double> s(-2, a, {{ZEB_KIV_PARTIAL, partial}});
    ASSERT_EQ(s.mark({3, 17, 30}).run(11), 0);
    for (int row = 0; row < a.rows; ++row) {
      const double factor = s.state().scale[row], largest = largest_scaled_in_row(s, a, row);
      EXPECT_EQ(factor, std::ldexp(1, std::ilogb(factor)));
      EXPECT_EQ(factor, s.state().scale[a.rows + row]);
      const bool is_empty = a.ia[row] == a.ia[row + 1];
      EXPECT_TRUE(is_empty ? factor == 1 : largest >= 0.5 && largest < 4) << describe(row, largest);
    }
  }
}

TEST(analysis_ordering, a_dense_row_comes_last_and_adds_only_itself) {
  const csr_matrix<> plane = grid_matrix({30, 30}, 1);
  const csr_matrix<> bordered = matrix_where(
      901, [&](int i, int j) { return i == 0 || j == 0 ? 1 : entry_of(plane, i - 1, j - 1); });
  solver<double> without(2, plane), with(2, bordered);
  ASSERT_EQ(without.run(11), 0);
  ASSERT_EQ(with.run(11), 0);
  EXPECT_EQ(with.state().perm.back(), 1);
  EXPECT_LT(with.report().factor_entries, 1.15 * without.report().factor_entries + 901);
}

TEST(matching, refused_memory_is_reported) {
  for (const int type : {11, -2}) {
    const csr_matrix<> a = wild_matrix(20, 0.4, 5, type == -2);
    const thread_override one_thread(1);
    refusing_each_request([&](const core_watch& watch) {
      const int error = solver<double>(type, a, matched).run(11);
      EXPECT_EQ(error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
    });
  }
}

}  // namespace
}  // namespace zeb::test
