/// Random problems by both methods against dense LAPACK, and those whose rounding or units once led
/// an iteration astray. A status of OK promises values and residuals that are right.

#include <array>

#include "tests/sparse/eigen_problems.hpp"
#include "tests/support/application.hpp"

namespace zeb::test {
namespace {

/// Entries around `mean`, in about `density` of all places.
template <class T>
sparse<T> random_data(int rows, int columns, int seed, double mean = 0, double density = 1) {
  random_numbers numbers(seed);
  sparse<T> result{rows, columns};
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      const double value = mean + 2 * numbers();
      if (i == j || numbers() < 2 * density - 1) result.entries.push_back({i, j, T(value)});
    }
  }
  return result;
}

template <class T>
sparse<T> random_symmetric(int order, int seed) {
  sparse<T> result = random_data<T>(order, order, seed, 0, 0.3);
  std::erase_if(result.entries, [](const entry<T>& e) { return e.row > e.column; });
  for (const entry<T>& e : std::vector(result.entries)) {
    if (e.row < e.column) result.entries.push_back({e.column, e.row, e.value});
  }
  return result;
}

template <class T>
sparse<T> random_diagonal(int order, int seed, double largest) {
  random_numbers numbers(seed);
  return diagonal<T>(order, [&](int) { return std::pow(largest, (numbers() + 1) / 2); });
}

template <class T>
sparse<T> every_entry_of(const matrix<T>& full) {
  sparse<T> result{full.rows(), full.columns()};
  for (int i = 0; i < full.rows(); ++i) {
    for (int j = 0; j < full.columns(); ++j) result.entries.push_back({i, j, full(i, j)});
  }
  return result;
}

/// A path whose first link is 1e5 times as stiff as the others.
template <class T>
sparse<T> stiff_path(int order) {
  return changed<T>(grid_matrix({order}), [](int i, int j, double value) {
    return value + (i > 1 || j > 1 ? 0 : i == j ? 1e5 : -1e5);
  });
}

/// A square grid whose edge is held by two penalties in turn.
sparse<double> held_square(int side, std::array<double, 2> penalties) {
  const auto is_end = [=](int x) { return x % (side - 1) == 0; };
  return changed<double>(grid_matrix({side, side}), [&](int i, int j, double value) {
    return i == j && (is_end(i % side) || is_end(i / side)) ? penalties[i % 2] : value;
  });
}

/// Six loops of springs, each of which may float.
template <class T>
sparse<T> closed_loops() {
  sparse<T> result{105, 105};
  for (int first = 0, length = 15; length <= 20; first += length++) {
    for (int i = 0; i < length; ++i) {
      const int node = first + i, next = first + (i + 1) % length;
      result.entries.insert(result.entries.end(),
                            {{node, node, 2}, {node, next, -1}, {next, node, -1}});
    }
  }
  return result;
}

/// Values in their places at the wanted end, and residuals that tell what is wrong with each.
template <class T>
void expect_right(const eigen_run<T>& run, const dense_pencil& exact) {
  const bool is_contour = run.parameters[ZEB_SPARSE_EV_METHOD] == contour;
  ASSERT_TRUE(run.k <= run.k0 && run.k >= (is_contour ? 1 : run.k0)) << run.k;
  const double norm = std::max(-exact.spectrum.front(), exact.spectrum.back());
  const double rounding = 300 * epsilon<T> * norm;
  const double tolerance = std::pow(10.0, 1 - run.parameters[ZEB_SPARSE_EV_TOLERANCE]);
  const double* expected =
      run.which == "S" ? exact.spectrum.data() : &exact.spectrum.back() + 1 - run.k;
  const std::vector<double> residuals = run.true_residuals(exact);
  for (int i = 0; i < run.k; ++i) {
    SCOPED_TRACE(i);
    const double size = std::abs(run.e[i]), res = run.res[i];
    EXPECT_NEAR(run.e[i], expected[i], rounding + 20 * tolerance * size);
    // The contour method divides by an end of its interval, and Krylov-Schur takes one element.
    const double least =
                     is_contour ? std::max(std::abs(run.e[0]), std::abs(run.e[run.k - 1])) : size,
                 most = is_contour ? 1.2 * norm : std::sqrt(run.n) * size;
    EXPECT_LE(residuals[i], res * most + rounding);
    EXPECT_LE(res * least, residuals[i] + rounding);
  }
}

template <class Body>
void for_each_method_and_end(Body body) {
  for (const int method : {krylov_schur, contour}) {
    for (const char* which : {"L", "S"}) {
      SCOPED_TRACE(describe("method", method, "end", which));
      body(method, which);
    }
  }
}

ZEB_TYPED_SUITE(eigen_sweep, real_types);

TYPED_TEST(eigen_sweep, random_problems_give_the_values_of_lapack) {
  using T = TypeParam;
  int calls = 0, failures = 0;
  for (int seed = 1; seed <= 25; ++seed) {
    const int order = 3 + 7 * seed % 31, k0 = 1 + seed % 3;
    const sparse<T> a = random_symmetric<T>(order, seed),
                    b = random_diagonal<T>(order, seed, seed % 2 ? 3 : 10),
                    data = random_data<T>(order, 3 + 5 * seed % 23, seed, seed % 3);
    const std::string side = seed % 2 ? "L" : "R";
    const dense_pencil matrix_exact(a), pencil_exact(a, b), gram_exact = gram_of(data, side);
    for_each_method_and_end([&](int method, const char* which) {
      SCOPED_TRACE(describe("seed", seed));
      const auto check = [&](int status, const eigen_run<T>& run, const dense_pencil& exact) {
        ++calls;
        if (status == ZEB_SPARSE_OK) return expect_right(run, exact);
        // Few values that lie close together are too much for the contour method.
        EXPECT_TRUE(status == ZEB_SPARSE_FAILED && method == contour) << status;
        ++failures;
      };
      eigen_run<T> run(method, which, k0, order);
      check(run.ev(stored_matrix(a)), run, matrix_exact);
      check(run.gv(stored_matrix(a), stored_matrix(b)), run, pencil_exact);
      eigen_run<T> svd(method, which, k0, gram_exact.a.rows());
      check(svd.svd(stored_matrix(data), side), svd, gram_exact);
    });
  }
  EXPECT_LE(failures, calls / 20);
}

TYPED_TEST(eigen_sweep, multiple_values_come_with_all_their_copies) {
  using T = TypeParam;
  const sparse<T> stripes =
      diagonal<T>(120, [](int i) { return i % 20 < 4 ? -1 - i % 20 : i / 100.0 - 5; });
  for (const sparse<T>& a :
       {laplacian<T>(15, 15), scaled<T>(grid_matrix({6, 6, 6})), stripes, closed_loops<T>()}) {
    // Such a change of variables leaves the values of a pencil as they are.
    const sparse<T> b = diagonal<T>(a.rows, [](int i) { return 1 << i % 3 * 2; });
    sparse<T> scaled_a = a;
    for (entry<T>& e : scaled_a.entries) e.value *= (1 << e.row % 3) * (1 << e.column % 3);
    const dense_pencil matrix_exact(a), pencil_exact(scaled_a, b), gram_exact = gram_of(a, "R");
    for (const char* which : {"L", "S"}) {
      for (const int k0 : {3, 5, 11}) {
        SCOPED_TRACE(describe("order", a.rows, "end", which, "k0", k0));
        eigen_run<T> run(krylov_schur, which, k0, a.rows);
        const auto check = [&](int status, const dense_pencil& exact) {
          ASSERT_EQ(status, ZEB_SPARSE_OK);
          expect_right(run, exact);
          run.expect_pairs_of(exact);
          // Also of a zero among larger values.
          const double tolerance = std::pow(10.0, 1 - run.parameters[ZEB_SPARSE_EV_TOLERANCE]);
          const double rounding =
              30 * epsilon<T> * std::max(-exact.spectrum[0], exact.spectrum.back());
          for (int i = 0; i < k0; ++i)
            EXPECT_LE(run.res[i] * std::abs(run.e[i]), tolerance * std::abs(run.e[i]) + rounding);
        };
        check(run.ev(stored_matrix(a)), matrix_exact);
        check(run.gv(stored_matrix(scaled_a), stored_matrix(b)), pencil_exact);
        check(run.svd(stored_matrix(a), "R"), gram_exact);
      }
    }
  }
}

/// Each search leaves a residual in which the others have a share.
TYPED_TEST(eigen_sweep, copies_are_orthonormal_however_loose_the_tolerance) {
  using T = TypeParam;
  const sparse<T> a = laplacian<T>(15, 15);
  eigen_run<T> run(krylov_schur, "L", 11, a.rows);
  run.parameters[ZEB_SPARSE_EV_TOLERANCE] = 2;
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  expect_right(run, dense_pencil(a));
  const matrix<double> x = run.vectors();
  EXPECT_LE(relative_error(product('T', x, 'N', x), identity<double>(11)), 100 * epsilon<T>);
}

/// What rounding leaves of that value is large beside the others.
TEST(krylov_schur, copies_are_free_of_a_value_that_dominates) {
  sparse<double> a = closed_loops<double>();
  for (const int i : {0, 1}) {
    for (const int j : {0, 1}) a.entries.push_back({i, j, i == j ? 1e13 : -1e13});
  }
  const dense_pencil exact(a);
  eigen_run<double> run(krylov_schur, "L", 9, a.rows);
  const core_watch watch;
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  EXPECT_LT(watch.requests, 2000);
  expect_right(run, exact);
  for (const double residual : run.true_residuals(exact))
    EXPECT_LE(residual, 100 * epsilon<double> * exact.spectrum.back());
}

/// A grid whose opposite edges are joined.
sparse<double> torus(int across, int down, double diagonal) {
  sparse<double> result{across * down, across * down};
  for (int i = 0; i < result.rows; ++i) {
    const int right = i - i % across + (i + 1) % across, below = (i + across) % result.rows;
    result.entries.insert(
        result.entries.end(),
        {{i, i, diagonal}, {i, right, -1}, {right, i, -1}, {i, below, -1}, {below, i, -1}});
  }
  return result;
}

/// The residuals of the pairs found before it show in that of a copy, however long it is refined.
TEST(krylov_schur, a_copy_is_not_refined_for_ever) {
  const sparse<double> a = torus(22, 22, 4);
  eigen_run<double> run(krylov_schur, "S", 10, a.rows);
  run.parameters[ZEB_SPARSE_EV_CHECK_ALWAYS] = 1;
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 2000;
  const core_watch watch;
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  // Each iteration makes several. With those residuals in its own there are 600.
  EXPECT_LT(watch.requests, 400);
  run.expect_end_of(dense_pencil(a));
}

/// In so large a unit no residual gets below the tolerance, and those of values that lie so close
/// together stay above what counts as rounding.
TEST(krylov_schur, rounding_is_not_refined_for_ever) {
  const auto a = diagonal<double>(100, [](int i) { return 1e9 * (1 + i % 5 + 1e-6 * i); });
  eigen_run<double> run(krylov_schur, "L", 6, a.rows);
  run.parameters[ZEB_SPARSE_EV_ABSOLUTE] = 1;
  run.parameters[ZEB_SPARSE_EV_BASIS] = 16;
  const core_watch watch;
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  EXPECT_LT(watch.requests, 2000);
  run.expect_end_of(dense_pencil(a));
}

/// Its share in the random vector that looks for it is small.
TEST(krylov_schur, a_copy_that_shows_late_is_not_missed) {
  const sparse<double> a = torus(22, 24, -1);
  eigen_run<double> run(krylov_schur, "L", 3, a.rows);
  ASSERT_EQ(run.svd(stored_matrix(a), "R"), ZEB_SPARSE_OK);
  run.expect_end_of(gram_of(a, "R"));
}

TEST(krylov_schur, copies_are_found_in_any_unit) {
  const dense_pencil exact(laplacian<double>(12, 12));
  for (const double unit : {1e-200, 1e200}) {
    SCOPED_TRACE(unit);
    eigen_run<double> run(krylov_schur, "L", 5, 144);
    const core_watch watch;
    ASSERT_EQ(run.ev(stored_matrix(laplacian<double>(12, 12, unit))), ZEB_SPARSE_OK);
    EXPECT_LT(watch.requests, 2000);
    for (double& value : run.e) value /= unit;
    run.expect_end_of(exact);
  }
}

/// Random vectors then bring the copies, one after the other.
TYPED_TEST(eigen_sweep, a_pencil_with_few_values_gives_all_copies) {
  using T = TypeParam;
  const sparse<T> a = diagonal<T>(50, [](int i) { return i % 4; }),
                  b = diagonal<T>(50, [](int) { return 1; });
  eigen_run<T> run(krylov_schur, "L", 20, 50);
  run.parameters[ZEB_SPARSE_EV_BASIS] = 25;
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 300;
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  run.expect_end_of(dense_pencil(a, b));
}

/// A search must not end because the vectors of an early iteration turn out not to be wanted, nor
/// go on for ever because the residual of a zero never gets as small as such small values ask.
TEST(krylov_schur, an_uneven_pencil_gives_all_copies_of_zero) {
  const auto a = diagonal<double>(100, [](int i) { return i % 4; });
  for (const auto& [step, always] : {std::pair(0.04, 0), {0.06, 1}}) {
    SCOPED_TRACE(step);
    const auto b =
        diagonal<double>(100, [=](int i) { return std::pow(10, step * (i * 37 % 100)); });
    eigen_run<double> run(krylov_schur, "S", 20, 100);
    run.parameters[ZEB_SPARSE_EV_CHECK_ALWAYS] = always;
    const core_watch watch;
    ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
    // Each iteration makes several, and the limit allows 10000.
    EXPECT_LT(watch.requests, 30000);
    for (const double value : run.e) EXPECT_NEAR(value, 0, 1e-14);
  }
}

/// With any others beside the best this problem takes 65 iterations, and without them 47.
TEST(krylov_schur, a_restart_of_a_pencil_keeps_the_best_vectors) {
  const sparse<double> a = laplacian<double>(300), b = mass_matrix<double>(300, 1);
  eigen_run<double> run(krylov_schur, "S", 1, 300);
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 55;
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  EXPECT_LE(run.res[0], 1e-8);

  // The shortest basis keeps none.
  run.parameters[ZEB_SPARSE_EV_BASIS] = 2;
  EXPECT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
}

/// The lowest modes of a held square, double ones among them.
TEST(krylov_schur, a_penalty_costs_neither_digits_nor_copies) {
  const dense_pencil inside(laplacian<double>(12, 12));
  const auto mass = diagonal<double>(196, [](int) { return 1; });
  for (const double penalty : {1e14, 1e30}) {
    SCOPED_TRACE(penalty);
    eigen_run<double> run(krylov_schur, "L", 16, 196);
    ASSERT_EQ(run.gv(stored_matrix(mass), stored_matrix(held_square(14, {penalty, penalty}))),
              ZEB_SPARSE_OK);
    for (int i = 0; i < 16; ++i) EXPECT_NEAR(run.e[15 - i] * inside.spectrum[i], 1, 1e-9) << i;
  }
}

TEST(krylov_schur, an_uneven_pencil_stays_in_range) {
  const auto a = diagonal<float>(60, [](int i) { return 1e33 * (i + 1); });
  const auto b = diagonal<float>(60, [](int i) { return i % 2 == 0 ? 1e-3 : 1e3; });
  eigen_run<float> run(krylov_schur, "L", 3, 60);
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(run.e[i] / 1e36 / (55 + 2 * i), 1, 1e-4) << i;
}

/// A cantilever, whose stiffness is all but too uneven for single precision. Rounding makes it look
/// as if other modes were missing, and the search for them finds mixtures of those that are there.
TEST(krylov_schur, no_mode_is_lost_to_rounding) {
  constexpr int beams = 24, n = 2 * beams;
  constexpr int stiffness[4][4] = {
      {12, 6, -12, 6}, {6, 4, -6, 2}, {-12, -6, 12, -6}, {6, 2, -6, 4}};
  constexpr int mass[4][4] = {
      {156, 22, 54, -13}, {22, 4, 13, -3}, {54, 13, 156, -22}, {-13, -3, -22, 4}};
  matrix<float> k(n, n), m(n, n);
  // Both unknowns of the first node are held.
  for (int beam = 0; beam < beams; ++beam) {
    for (int i = beam == 0 ? 2 : 0; i < 4; ++i) {
      for (int j = beam == 0 ? 2 : 0; j < 4; ++j) {
        k(2 * beam - 2 + i, 2 * beam - 2 + j) += stiffness[i][j];
        m(2 * beam - 2 + i, 2 * beam - 2 + j) += mass[i][j];
      }
    }
  }
  const double roots[] = {1.8751041, 4.6940911, 7.8547574, 10.995541, 14.137168, 17.27876};
  for (int modes = 3; modes <= 6; ++modes) {
    eigen_run<float> run(krylov_schur, "L", modes, n);
    ASSERT_EQ(run.gv(stored_matrix(every_entry_of(m)), stored_matrix(every_entry_of(k))),
              ZEB_SPARSE_OK);
    for (int i = 0; i < modes; ++i)
      EXPECT_NEAR(run.e[modes - 1 - i] / 420 * std::pow(roots[i] / beams, 4), 1, 0.03) << i;
  }
}

/// After a restart that keeps the best vectors only, this takes more than 1500 iterations.
TEST(krylov_schur, a_wide_spectrum_is_no_trap_for_a_restart) {
  const sparse<double> a = held_square(16, {1e10, 2e10}), b = mass_matrix<double>(16, 16);
  eigen_run<double> run(krylov_schur, "S", 6, 256);
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 700;
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  const dense_pencil exact(a, b);
  for (int i = 0; i < 6; ++i) EXPECT_NEAR(run.e[i] / exact.spectrum[i], 1, 1e-4) << i;
}

/// The last of these lie below the rounding of the first, and any may seem to be missing.
TEST(krylov_schur, rounding_is_not_searched_for_copies) {
  const auto a = diagonal<float>(100, [](int i) { return std::pow(0.56, i); });
  eigen_run<float> run(krylov_schur, "L", 30, 100);
  const core_watch watch;
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  EXPECT_LT(watch.requests, 2000);
  run.expect_end_of(dense_pencil(a));
}

TYPED_TEST(eigen_sweep, one_value_that_dominates_leaves_the_others_right) {
  using T = TypeParam;
  const sparse<T> outlier = diagonal<T>(100, [](int i) { return i == 7 ? 1e3 : i / 100.0; });
  for (const sparse<T>& a : {stiff_path<T>(60), outlier}) {
    const dense_pencil exact(a);
    for (const char* which : {"L", "S"}) {
      eigen_run<T> run(krylov_schur, which, 5, a.rows);
      run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 200;
      ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
      expect_right(run, exact);
    }
  }
  const sparse<T> positive = random_data<T>(400, 100, 1, 3);
  eigen_run<T> run(krylov_schur, "L", 5, 100);
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 200;
  ASSERT_EQ(run.svd(stored_matrix(positive), "R"), ZEB_SPARSE_OK);
  expect_right(run, gram_of(positive, "R"));
}

TYPED_TEST(eigen_sweep, a_value_beyond_the_rank_is_zero) {
  using T = TypeParam;
  // Of rank 5, where one value is much larger than the others.
  const matrix<T> left = dense_of(random_data<T>(60, 5, 1, 3)),
                  right = dense_of(random_data<T>(5, 40, 2, 3));
  const sparse<T> a = every_entry_of(product('N', left, 'N', right));
  for (const std::string side : {"L", "R"}) {
    const dense_pencil exact = gram_of(a, side);
    eigen_run<T> run(krylov_schur, "L", 6, exact.a.rows());
    ASSERT_EQ(run.svd(stored_matrix(a), side), ZEB_SPARSE_OK);
    expect_right(run, exact);
  }
}

/// In which the matrix leaves nothing but rounding, here far above the tolerance.
TYPED_TEST(eigen_sweep, a_null_space_has_orthonormal_vectors) {
  using T = TypeParam;
  const matrix<T> factor = dense_of(random_data<T>(128, 2, 1, 1e6));
  const sparse<T> a = every_entry_of(product('N', factor, 'T', factor));
  eigen_run<T> run(krylov_schur, "S", 90, a.rows);
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  expect_right(run, dense_pencil(a));
  const matrix<double> x = run.vectors();
  EXPECT_LE(relative_error(product('T', x, 'N', x), identity<double>(90)), 20 * epsilon<T>);
}

TYPED_TEST(eigen_sweep, residuals_at_the_iteration_limit_are_the_true_ones) {
  using T = TypeParam;
  const sparse<T> a = laplacian<T>(31, 23), b = mass_matrix<T>(31, 23, 1e9);
  const auto expect_true_residuals = [](const eigen_run<T>& run, const dense_pencil& exact) {
    const std::vector<double> residuals = run.true_residuals(exact);
    double largest = 0;
    for (int i = 0; i < run.k; ++i) {
      const double claimed = run.res[i] * std::abs(run.e[i]);
      EXPECT_LE(claimed, residuals[i] * 1.001);
      EXPECT_GE(claimed, residuals[i] / std::sqrt(run.n));
      largest = std::max<double>(largest, run.res[i]);
    }
    EXPECT_GT(largest, 1e-3);
  };
  eigen_run<T> run(krylov_schur, "S", 5, a.rows);
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 2;
  ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
  expect_true_residuals(run, dense_pencil(a));
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  expect_true_residuals(run, dense_pencil(a, b));
}

TYPED_TEST(eigen_sweep, the_units_of_a_pencil_cost_no_restarts) {
  using T = TypeParam;
  for (const double unit : {1e-9, 1e9}) {
    SCOPED_TRACE(unit);
    const sparse<T> mass = mass_matrix<T>(13, 9), stiffness = laplacian<T>(13, 9, unit);
    eigen_run<T> run(krylov_schur, "L", 5, mass.rows);
    run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 30;
    ASSERT_EQ(run.gv(stored_matrix(mass), stored_matrix(stiffness)), ZEB_SPARSE_OK);
    expect_right(run, dense_pencil(mass, stiffness));
    for (const T res : run.res)
      EXPECT_LE(res, std::pow(10, 1 - run.parameters[ZEB_SPARSE_EV_TOLERANCE]));
  }
}

/// Rounding tells the copies of a value apart, or makes a complex pair of them.
TEST(krylov_schur, a_pencil_in_uneven_units_keeps_all_copies) {
  for (const int side : {4, 5}) {
    for (const int stride : {1, 3, 7}) {
      const auto unit = [=](int i) { return 1 << i * stride % 8; };
      const auto a = changed<double>(grid_matrix({side, side}), [=](int i, int j, double value) {
        return value * unit(i) * unit(j);
      });
      const auto b = diagonal<double>(a.rows, [=](int i) { return unit(i) * unit(i); });
      const dense_pencil exact(a, b);
      for (int k0 = 1; k0 <= a.rows; ++k0) {
        for (const char* which : {"L", "S"}) {
          SCOPED_TRACE(describe(side, stride, k0, which));
          eigen_run<double> run(krylov_schur, which, k0, a.rows);
          ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
          run.expect_end_of(exact);
        }
      }
    }
  }
}

/// Its values look complex on so short a basis, and their residuals pass so loose a tolerance.
TEST(krylov_schur, a_short_basis_does_not_condemn_a_sound_pencil) {
  const auto a = changed<double>(grid_matrix({40}), [](int i, int j, double value) {
    return value * (1 << i % 3 * 3) * (1 << j % 3 * 3);
  });
  const auto b = diagonal<double>(40, [](int i) { return 1 << i % 3 * 6; });
  for (const char* which : {"L", "S"}) {
    eigen_run<double> run(krylov_schur, which, 5, 40);
    run.parameters[ZEB_SPARSE_EV_TOLERANCE] = 1;
    ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
    run.expect_end_of(dense_pencil(a, b));
  }
}

/// Nodes are often held the quick way: their rows are cleared, and their columns stay. Their own
/// values then have vectors on which A is not symmetric, but those of the others do not move them.
TEST(krylov_schur, nodes_held_by_their_rows_alone_leave_the_values) {
  const auto is_end = [](int i) { return i % 60 % 59 == 0; };
  const auto is_edge = [](int i) { return i % 12 % 11 == 0 || i / 12 % 11 == 0; };
  const auto check = [](const csr_matrix<>& grid, auto is_held, double own_value, int k0) {
    const auto held = [&](bool in_columns_too) {
      return changed<double>(grid, [&](int i, int j, double value) {
        if (!is_held(i)) return in_columns_too && is_held(j) ? 0 : value;
        return i == j ? own_value * (1 + i) : 0;
      });
    };
    const auto b = diagonal<double>(grid.rows, [](int) { return 1; });
    const dense_pencil exact(held(true), b);
    for (const char* which : {"L", "S"}) {
      eigen_run<double> run(krylov_schur, which, k0, grid.rows);
      ASSERT_EQ(run.gv(stored_matrix(held(false)), stored_matrix(b)), ZEB_SPARSE_OK);
      const double* expected =
          *which == 'S' ? exact.spectrum.data() : &exact.spectrum.back() + 1 - k0;
      for (int i = 0; i < k0; ++i)
        EXPECT_NEAR(run.e[i], expected[i], 1e-6 * expected[i]) << describe(which, i);
    }
  };
  // The smallest values are those of held nodes too, and then none of theirs, but copies.
  check(grid_matrix({60}), is_end, 0.001, 4);
  check(grid_matrix({12, 12}), is_edge, 100, 6);
}

/// However large the others are, wanted ones among them.
TEST(krylov_schur, a_small_complex_value_is_not_taken_for_a_real_one) {
  sparse<double> a = diagonal<double>(60, [](int i) { return i < 2 ? 1 : 1000 * i; });
  a.entries.insert(a.entries.end(), {{0, 1, 0.5}, {1, 0, -0.5}});
  const auto b = diagonal<double>(60, [](int) { return 1; });
  for (const int k0 : {2, 3}) {
    eigen_run<double> run(krylov_schur, "S", k0, 60);
    EXPECT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_FAILED) << k0;
  }
}

/// They converge first, while they still stand among the best.
TEST(krylov_schur, complex_values_further_out_do_not_matter) {
  sparse<double> a = diagonal<double>(60, [](int i) {
    return i < 10 ? i + 1 : i < 12 ? 50 : 51 + (i - 12) * 449 / 47.0;
  });
  a.entries.insert(a.entries.end(), {{10, 11, 50}, {11, 10, -50}});
  eigen_run<double> run(krylov_schur, "S", 10, 60);
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(diagonal<double>(60, [](int) { return 1; }))),
            ZEB_SPARSE_OK);
  for (int i = 0; i < 10; ++i) EXPECT_NEAR(run.e[i], i + 1, 1e-6);
}

/// S D S^T and S S^T, where S has two diagonals, so that the values are those of D. The entries on
/// one side are stored in halves.
TEST(krylov_schur, rounding_beside_an_ill_conditioned_b_is_no_lack_of_symmetry) {
  constexpr double link = -1.4;
  const auto chain = [](auto d, double rounding) {
    sparse<double> result =
        diagonal<double>(40, [=](int i) { return d(i) + (i > 0 ? link * link * d(i - 1) : 0); });
    for (int i = 1; i < 40; ++i) {
      const double value = link * d(i - 1);
      result.entries.insert(
          result.entries.end(),
          {{i, i - 1, value / 2}, {i, i - 1, value / 2}, {i - 1, i, value * (1 + rounding)}});
    }
    return result;
  };
  const stored_matrix a(
      chain([](int i) { return i % 4 ? 1 + i / 39.0 : 1e-9; }, 2 * epsilon<double>)),
      b(chain([](int) { return 1; }, 0));
  for (const int k0 : {2, 6, 10}) {
    eigen_run<double> run(krylov_schur, "S", k0, 40);
    ASSERT_EQ(run.gv(a, b), ZEB_SPARSE_OK) << k0;
    for (const double value : run.e) EXPECT_NEAR(value, 0, 1e-4);
  }
}

/// Two equal chains, whose values were computed in single precision: each value comes twice.
TEST(krylov_schur, single_precision_in_double_values_is_no_lack_of_symmetry) {
  constexpr double link = 1 + epsilon<float>;
  sparse<double> a = diagonal<double>(40, [](int) { return 2; }),
                 b = diagonal<double>(40, [](int) { return 4; });
  for (int i = 2; i < 40; ++i)
    a.entries.insert(a.entries.end(), {{i, i - 2, -link}, {i - 2, i, -1}});
  eigen_run<double> run(krylov_schur, "S", 2, 40);
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  run.expect_end_of(dense_pencil(a, b));
}

/// It gives them imaginary parts that no restart removes.
TEST(krylov_schur, copies_with_a_slight_lack_of_symmetry_end_the_search) {
  sparse<double> a = diagonal<double>(40, [](int i) { return 1 + i / 2; });
  for (int i = 0; i < 40; i += 2)
    a.entries.insert(a.entries.end(), {{i, i + 1, 3e-7}, {i + 1, i, -3e-7}});
  const auto b = diagonal<double>(40, [](int) { return 1; });
  for (const int vectors : {0, 1}) {
    SCOPED_TRACE(describe("vectors", vectors));
    eigen_run<double> run(krylov_schur, "S", 4, 40);
    run.parameters[ZEB_SPARSE_EV_VECTORS] = vectors;
    const core_watch watch;
    ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
    // Each iteration makes several, and the limit allows 10000.
    EXPECT_LT(watch.requests, 1000);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(run.e[i], 1 + i / 2, 1e-12);
  }
}

/// Two stiff pairs with soft links between them, which are all that the wanted values depend on.
TEST(krylov_schur, a_large_diagonal_hides_no_lack_of_symmetry) {
  constexpr double stiff = 1e6;
  sparse<double> a = diagonal<double>(4, [](int i) { return i % 2 ? stiff : stiff + 2; });
  for (const int i : {0, 2})
    a.entries.insert(a.entries.end(), {{i, i + 1, -stiff}, {i + 1, i, -stiff}});
  a.entries.insert(a.entries.end(), {{0, 2, -1.5}, {2, 0, -0.5}});
  eigen_run<double> run(krylov_schur, "S", 2, 4);
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(diagonal<double>(4, [](int) { return 1; }))),
            ZEB_SPARSE_OK);
  EXPECT_NEAR(run.e[0], 1 - std::sqrt(0.1875), 1e-4);
  EXPECT_NEAR(run.e[1], 1 + std::sqrt(0.1875), 1e-4);
}

/// As slight as that of single precision, but it moves the small value in its seventh digit.
TEST(krylov_schur, a_slight_lack_of_symmetry_counts_beside_a_small_value) {
  constexpr double small = 1e-6, skew = 5e-7;
  sparse<double> a = diagonal<double>(40, [](int i) { return i == 0 ? small : i; });
  a.entries.insert(a.entries.end(), {{0, 1, skew}, {1, 0, -skew}});
  eigen_run<double> run(krylov_schur, "S", 2, 40);
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(diagonal<double>(40, [](int) { return 1; }))),
            ZEB_SPARSE_OK);
  EXPECT_NEAR(run.e[0], small + skew * skew, 1e-7 * small);
  EXPECT_LE(run.res[0], 1e-6);
}

/// Restarts do not get to the smallest values of a nearly singular matrix in any reasonable time; a
/// basis of the whole space does.
TEST(krylov_schur, costly_restarts_give_way_to_a_whole_basis) {
  const thread_override serial(1);
  const auto value = [](int i) { return i < 2 ? 0 : std::pow(10, (i - 2) * 7 / 57.0 - 7); };
  const stored_matrix a(diagonal<double>(60, value)),
      root(diagonal<double>(60, [=](int i) { return std::sqrt(value(i)); })),
      unit(diagonal<double>(60, [](int) { return 1; }));
  for (const std::string problem : {"ev", "gv", "svd"}) {
    SCOPED_TRACE(problem);
    eigen_run<double> run(krylov_schur, "S", 3, 60);
    const auto solve = [&] {
      return problem == "ev" ? run.ev(a) : problem == "gv" ? run.gv(a, unit) : run.svd(root, "R");
    };
    // The caller's own limit and basis are kept to.
    for (const auto& [iterations, basis] : {std::pair(5, 0), std::pair(100, 28)}) {
      run.parameters[ZEB_SPARSE_EV_ITERATIONS] = iterations;
      run.parameters[ZEB_SPARSE_EV_BASIS] = basis;
      ASSERT_EQ(solve(), ZEB_SPARSE_OK);
      EXPECT_GT(run.res[2], 1e-3);
    }

    run.parameters[ZEB_SPARSE_EV_BASIS] = 0;
    ASSERT_EQ(solve(), ZEB_SPARSE_OK);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(run.e[i], value(i), 1e-14);
    EXPECT_LE(run.res[2], 1e-6);
  }
}

/// Restarts would have taken longer than the default limit allows.
TEST(krylov_schur, the_default_limit_leaves_room_for_a_whole_basis) {
  const thread_override serial(1);
  const auto value = [](int i) { return std::pow(10, i * 8 / 1599.0 - 8); };
  eigen_run<double> run(krylov_schur, "S", 1, 1600);
  ASSERT_EQ(run.ev(stored_matrix(diagonal<double>(1600, value))), ZEB_SPARSE_OK);
  EXPECT_NEAR(run.e[0], value(0), 1e-14);
}

/// What an estimate leaves out.
TEST(krylov_schur, a_value_without_digits_has_a_residual_that_says_so) {
  const stored_matrix graded(
      diagonal<double>(40, [](int i) { return std::pow(10, i * 0.5 - 19); })),
      outlier(diagonal<double>(40, [](int i) { return i == 0 ? 1e20 : i; }));
  sparse<double> one_sided = diagonal<double>(40, [](int i) { return i; });
  for (int i = 1; i < 40; ++i) one_sided.entries.push_back({i, i - 1, 5});
  const stored_matrix unsymmetric(one_sided);
  for (const int vectors : {0, 1}) {
    for (const auto& [a, basis] : {std::pair(&graded, 40), {&outlier, 16}, {&unsymmetric, 40}}) {
      SCOPED_TRACE(describe("vectors", vectors, "basis", basis));
      eigen_run<double> run(krylov_schur, "S", 1, 40);
      run.parameters[ZEB_SPARSE_EV_VECTORS] = vectors;
      run.parameters[ZEB_SPARSE_EV_BASIS] = basis;
      ASSERT_EQ(run.ev(*a), ZEB_SPARSE_OK);
      EXPECT_GT(run.res[0], 0.01);
    }
  }
}

/// They would have converged, only later.
TEST(krylov_schur, restarts_go_on_if_a_whole_basis_is_refused) {
  const thread_override serial(1);
  const auto graded = diagonal<double>(60, [](int i) { return std::pow(100, i / 59.0); });
  const dense_pencil exact(graded);
  const stored_matrix a(graded);
  eigen_run<double> run(krylov_schur, "S", 3, 60), restarts = run;
  restarts.parameters[ZEB_SPARSE_EV_BASIS] = 28;
  ASSERT_EQ(restarts.ev(a), ZEB_SPARSE_OK);
  bool went_on = false;
  refusing_each_request([&](const core_watch& watch) {
    const int status = run.ev(a);
    if (watch.has_refused() && status == ZEB_SPARSE_NO_MEMORY) return;
    ASSERT_EQ(status, ZEB_SPARSE_OK);
    run.expect_end_of(exact);
    went_on |= run.res == restarts.res;
  });
  EXPECT_TRUE(went_on);
  EXPECT_NE(run.res, restarts.res);
}

TEST(krylov_schur, singular_values_are_right_unless_a_refusal_is_reported) {
  const stored_matrix a(diagonal<double>(40, [](int i) { return std::pow(0.5, i); }));
  eigen_run<double> run(krylov_schur, "S", 40, 40);
  // The handle keeps what the first call prepares.
  ASSERT_EQ(run.svd(a, "R"), ZEB_SPARSE_OK);
  refusing_each_request([&](const core_watch& watch) {
    const int status = run.svd(a, "R");
    if (watch.has_refused() && status == ZEB_SPARSE_NO_MEMORY) return;
    ASSERT_EQ(status, ZEB_SPARSE_OK);
    for (int i = 0; i < 40; ++i) EXPECT_NEAR(std::sqrt(run.e[i]), std::pow(0.5, 39 - i), 1e-14);
  });
}

TEST(krylov_schur, a_pencil_without_real_values_ends_with_a_status) {
  // Each block of two has the values i and -i.
  sparse<double> a{40, 40}, b = diagonal<double>(40, [](int i) { return i % 2 ? -1 : 1; });
  for (int i = 0; i < 40; ++i) a.entries.push_back({i, i ^ 1, 1 + i / 2 * 0.1});
  for (const int vectors : {0, 1}) {
    eigen_run<double> run(krylov_schur, "L", 4, 40);
    run.parameters[ZEB_SPARSE_EV_VECTORS] = vectors;
    EXPECT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_FAILED);
  }
}

/// Rows with gaps, so that the first call also gives the handle new arrays.
TEST(overlapping_calls, share_a_handle) {
  const sparse<double> a = laplacian<double>(13, 9), b = mass_matrix<double>(13, 9);
  const dense_pencil matrix_exact(a), pencil_exact(a, b), gram_exact = gram_of(a, "R");
  for (int repetition = 0; repetition < 20; ++repetition) {
    const storage_form form{sparse_format::csr, 0, row_placement::with_gaps};
    const stored_matrix<double> left(a, form), right(b, form);
    on_threads(8, [&](int index) {
      const thread_override count(1 + index % 2);
      eigen_run<double> run(index == 7 ? contour : krylov_schur, "L", 6, a.rows);
      const int problem = index % 4;
      EXPECT_EQ(problem == 0   ? run.svd(left, "R")
                : problem == 1 ? run.gv(left, right)
                : problem == 2 ? run.gv(right, left)
                               : run.ev(left),
                ZEB_SPARSE_OK);
      if (problem != 2)
        expect_right(run, problem == 0 ? gram_exact : problem == 1 ? pencil_exact : matrix_exact);
    });
  }
}

}  // namespace
}  // namespace zeb::test
