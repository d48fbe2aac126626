/// Solves through the entry: whole, in parts and in steps, on every route in memory, with
/// refinement and CGS.

#include "tests/direct_solver/solver.hpp"
#include "tests/direct_solver/unbalanced.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dirty_memory.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

using direct_solver::is_indefinite;
using direct_solver::is_unsymmetric;

// Factors matrices through a handle and judges each solution by a backward error computed from the
// whole matrix, not by the solver's own word. The usual path is phase 12, then 33, or 331, 332 and
// 333 chained by steps_of; phase 13 does everything in one call. A handle keeps its parameters
// between calls, so a setting made in one round of a loop holds in the next until it is set again.
// Where changed supplies new values without a new factorization, the old factor is only
// approximate, and refinement or CGS must close the gap.
constexpr int serial = ZEB_KIV_SOLVE_SERIAL, levels = ZEB_KIV_SOLVE_LEVELS,
              threaded = ZEB_KIV_SOLVE_THREADED, context = ZEB_KIV_SOLVE_CONTEXT;

/// Every value is changed by this share, a complex one in its angle too.
template <class T>
csr_matrix<T> changed(int type, csr_matrix<T> a, double amount) {
  for (int i = 0; i < a.rows; ++i) {
    for (int e = a.ia[i] - 1; e < a.ia[i + 1] - 1; ++e) {
      // The smaller index serves as the row, so entries (2, 5) and (5, 2) get the same random
      // share and a symmetric matrix stays symmetric. With braces minmax returns copies; with two
      // plain arguments it would return a reference to a temporary.
      const auto [row, column] = std::minmax({i, a.ja[e] - 1});
      // For a Hermitian type the turn is 1 above the diagonal, -1 below it and 0 on it. The
      // factors of a mirrored pair are then conjugate, and the diagonal stays real.
      const double turn = direct_solver::is_hermitian(type) ? (i < column) - (i > row) : 1;
      a.a[e] *= number<T>(1 + amount * scatter_at(row, column), amount * turn);
    }
  }
  return a;
}

/// Runs these steps, each on the result of the one before, and returns all results.
template <class T>
std::vector<matrix<T>> steps_of(solver<T>& s, matrix<T> b, std::vector<int> phases) {
  std::vector<matrix<T>> results;
  for (const int phase : phases) {
    matrix<T> x = b;
    EXPECT_EQ(s.run(phase, b, x), 0);
    // The result is in x, or already in b if the solver overwrites it. Either way b holds it from
    // here on, as input of the next phase. b was passed by value, so the caller keeps its
    // right-hand sides.
    if (s.parameters[ZEB_KIV_OVERWRITE_RHS] == 0) b = x;
    results.push_back(b);
  }
  return results;
}

template <class T>
matrix<T> rows_of(const matrix<T>& x, const std::vector<int>& rows) {
  return matrix<T>(rows.size(), x.columns()).fill([&](int i, int j) { return x(rows[i], j); });
}

const grid plate{9, 8};
const std::vector<int> marked{61, 66, 67, 71};
constexpr int unmarked = 60;

ZEB_TYPED_SUITE(solve_phase, all_types);

TYPED_TEST(solve_phase, every_route_solves_every_system_whole_and_in_the_same_steps) {
  using T = TypeParam;
  const dirty_memory dirty;
  const thread_override count(4);
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = unbalanced<T>(type, plate, 3, plate.nx * plate.ny);
    for (const int pivoting : {0, 1}) {
      // Pivoting 1 goes together with indexes from 0, which covers both bases without another
      // loop. set_matrix reads the base from the parameters, so it has to be among these settings.
      solver<T> s(
          type, a,
          {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, pivoting}, {ZEB_KIV_ZERO_BASED, pivoting}});
      ASSERT_EQ(s.run(12), 0);
      for (const int system : {0, 1}) {
        s.set({{ZEB_KIV_SYSTEM, system}});
        // No solve path is set yet. A failed call gives infinity and a NaN compares false, so
        // neither passes this bound. Nor does x = 0, whose error is |b| / |b| = 1.
        ASSERT_LT(s.error_of(33, a), 1) << "no other is measured";
      }
      for (const int system : {0, 1, 2}) {
        for (const int nrhs : {1, 5}) {
          const matrix<T> b = right_hand_sides<T>(a.rows, nrhs);
          std::vector<matrix<T>> first_steps;
          for (const int route : {serial, levels, threaded, context}) {
            SCOPED_TRACE(describe(type, pivoting, "system", system, "nrhs", nrhs, "route", route));
            s.set({{ZEB_KIV_SYSTEM, system},
                   {ZEB_KIV_SOLVE_PATH, route},
                   {ZEB_KIV_OVERWRITE_RHS, (system + route) % 2}});
            EXPECT_LT(s.error_of(33, a, nrhs), 20 * epsilon<T>);
            EXPECT_EQ(s.report().solve_route, route);
            EXPECT_EQ(s.report().backward_error, -1);

            const std::vector<matrix<T>> steps = steps_of(s, b, {331, 332, 333});
            EXPECT_LT(backward_error(a, steps[2], b, system), 20 * epsilon<T>);
            if (route == serial) first_steps = steps;
            // The third step is the solution and was measured against the system above. The two
            // results before it have no such measure, so they are compared with the serial
            // route's, which therefore has to run first.
            for (const int k : {0, 1}) EXPECT_TRUE(close(steps[k], first_steps[k], 50));
          }
        }
      }
    }
  }
}

TYPED_TEST(solve_phase, the_panel_store_has_the_same_steps_and_partial_solves) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    // Without a matching, and with a weak diagonal, the factor has interchanges.
    csr_matrix<T> a = matrix_of_type<T>(type, plate);
    for (int i = 0; i < a.rows && !direct_solver::is_positive_definite(type); i += 5) {
      // The search starts at row i and stops at its diagonal, whose column is i + 1 counted from
      // 1. In a row of five entries a real diagonal has the size 1.5 * 5 = 7.5, which becomes 0.03
      // beside neighbours of up to 1.
      a.a[std::find(&a.ja[a.ia[i] - 1], &a.ja.back(), i + 1) - a.ja.data()] *= number<T>(0.004);
    }
    for (const int method : {0, 1}) {
      const solver_settings both = {{ZEB_KIV_PIVOTING, method},
                                    {ZEB_KIV_ROW_PIVOTS_ONLY, method},
                                    {ZEB_KIV_TREE_PARTS, 64},
                                    {ZEB_KIV_PARTIAL, 1}};
      solver<T> in_memory(type, a, both), stored(type, a, both);
      stored.set({{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_STORE}, {ZEB_KIV_MEMORY_KIB, 1}});
      ASSERT_EQ(in_memory.mark(marked).run(12), 0);
      ASSERT_EQ(stored.mark(marked).run(12), 0);
      for (const int system : {0, 1, 2}) {
        SCOPED_TRACE(describe(type, method, "system", system));
        const matrix<T> b = right_hand_sides<T>(a.rows, 3);
        const auto results_of = [&](solver<T>& s) {
          // The round before has left partial solves on, so they are switched off for the steps.
          // The list ends up with four results: the three steps, then the marked rows of a partial
          // solve.
          s.set({{ZEB_KIV_SYSTEM, system}, {ZEB_KIV_PARTIAL, 0}});
          std::vector<matrix<T>> results = steps_of(s, b, {331, 332, 333});
          results.push_back(rows_of(steps_of(s.set({{ZEB_KIV_PARTIAL, 1}}), b, {33})[0], marked));
          return results;
        };
        const std::vector<matrix<T>> expected = results_of(in_memory), actual = results_of(stored);
        // With row pivots only the store's factor is another one: it takes each column's largest.
        for (int k = is_unsymmetric(type) && method == 1 ? 2 : 0; k < 4; ++k) {
          // For an unsymmetric type with method 1, k starts at 2: the first two steps depend on
          // the chosen pivots, but the solution and its marked rows do not.
          EXPECT_TRUE(close(actual[k], expected[k], 1000)) << k;
        }
      }
    }
  }
}

// Most runs of panels end inside a leaf, with nearly all rows still beyond them.
TEST(solve_phase, a_solve_from_disk_keeps_partial_sums_only_for_the_separators) {
  const thread_override count(8);
  const csr_matrix<double> a = matrix_of_type<double>(2, grid{90, 90});
  solver<double> s(2, a, {{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_RANGES}, {ZEB_KIV_MEMORY_KIB, 400}});
  ASSERT_EQ(s.run(12), 0);
  constexpr int nrhs = 16;
  const dirty_memory memory;
  EXPECT_LT(s.error_of(33, a, nrhs), 1e-15);
  // One copy of the right-hand sides takes 8 * 8100 * 16 = 1036800 bytes. A single work array with
  // all rows for several threads would exceed that.
  EXPECT_LE(memory.largest_request(), sizeof(double) * a.rows * nrhs);
}

TYPED_TEST(solve_phase, solves_and_refines_in_blocks) {
  using T = TypeParam;
  const thread_override count(4);
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = matrix_of_type<T>(type, grid{.nx = 6, .ny = 5, .unknowns = 3});
    // With 3, set_matrix hands the matrix over in fixed blocks. With -80 its test for more than 1
    // fails, so the solver gets plain rows along with the negative setting.
    for (const auto& [blocks, zero_based] : {std::pair{3, 0}, {3, 1}, {-80, 0}}) {
      SCOPED_TRACE(describe(type, "blocks", blocks, zero_based));
      solver<T> s(
          type, a,
          {{ZEB_KIV_BLOCKS, blocks}, {ZEB_KIV_ZERO_BASED, zero_based}, {ZEB_KIV_PIVOTING, 1}});
      ASSERT_EQ(s.run(12), 0);
      for (const int route : {serial, levels, threaded}) {
        for (const int system : {0, 1, 2}) {
          s.set({{ZEB_KIV_SYSTEM, system}, {ZEB_KIV_SOLVE_PATH, route}});
          EXPECT_LT(s.error_of(33, a, system == 1 ? 3 : 1), 20 * epsilon<T>);
        }
      }
      const csr_matrix<T> near = changed(type, a, 0.01);
      // No phase 22 follows, so the factor is still that of a and serves as an approximation for
      // values about 1% off. Route and system stay as the loops left them, threaded and 2.
      s.set({{ZEB_KIV_MOST_STEPS, 20}}).set_matrix(near);
      const double error = s.error_of(33, near, 2);
      EXPECT_LT(error, 10 * epsilon<T>);
      EXPECT_NEAR(s.report().backward_error, error, 2 * epsilon<T>);
      EXPECT_GE(s.parameters[ZEB_KIV_STEPS_DONE], 1);
    }
  }
}

TYPED_TEST(solve_phase, partial_solves_give_rows_of_the_whole_one) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = unbalanced<T>(type, plate, 3, unmarked);
    solver<T> s(type, a,
                {{ZEB_KIV_MATCHING, 1},
                 {ZEB_KIV_PIVOTING, 1},
                 {ZEB_KIV_PARTIAL, 1},
                 {ZEB_KIV_MOST_STEPS, 2}});
    ASSERT_EQ(s.mark(marked).run(12), 0);
    for (const int route : {serial, threaded, context}) {
      for (const int partial : {1, 2, 3}) {
        SCOPED_TRACE(describe(type, "route", route, "partial", partial));
        matrix<T> b = right_hand_sides<T>(a.rows, partial == 2 ? 1 : 2), whole = b, x = b;
        // Modes 1 and 2 take the unmarked rows of b as zero, so these rows are replaced by the
        // given value. Mode 3 works with the full b, which stays as it is.
        const auto set_unmarked = [&](T value) {
          b.fill([&](int i, int j) {
            return partial == 3 || s.permutation[i] == 1 ? b(i, j) : value;
          });
        };
        set_unmarked(T{0});
        // Adding the route shifts the systems, so that over the three modes each route meets 0, 1
        // and 2. The whole solve comes first, as the reference.
        s.set({{ZEB_KIV_SOLVE_PATH, route},
               {ZEB_KIV_SYSTEM, (partial + route) % 3},
               {ZEB_KIV_PARTIAL, 0}});
        ASSERT_EQ(s.run(33, b, whole), 0);
        // b still has its marked values, because the solve above put its result in whole. NaN in
        // the other rows would spread into x if the solver read them.
        set_unmarked(not_a_number<T>);
        ASSERT_EQ(s.set({{ZEB_KIV_PARTIAL, partial}}).run(33, b, x), 0);
        EXPECT_TRUE(partial == 2 ? close(x, whole, 50)
                                 : close(rows_of(x, marked), rows_of(whole, marked), 50));
        EXPECT_EQ(s.report().backward_error, -1);
      }
    }
  }
}

TYPED_TEST(solve_phase, steps_go_round_a_complement) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = unbalanced<T>(type, plate, 3, unmarked);
    solver<T> s(type, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}, {ZEB_KIV_SCHUR, 2}});
    std::vector<T> complement(marked.size() * marked.size());
    ASSERT_EQ(s.mark(marked).run(12, nullptr, complement.data()), 0);
    for (const int route : {serial, threaded, context}) {
      for (const int system : {0, 1, 2}) {
        SCOPED_TRACE(describe(type, "route", route, "system", system));
        s.set({{ZEB_KIV_SOLVE_PATH, route},
               {ZEB_KIV_SYSTEM, system},
               {ZEB_KIV_OVERWRITE_RHS, system == 1}});
        const matrix<T> b = right_hand_sides<T>(a.rows, 1 + system);
        EXPECT_LT(backward_error(a, steps_of(s, b, {331, 332, 333})[2], b, system),
                  20 * epsilon<T>);
        // With 2 for ZEB_KIV_SCHUR the solver does the middle step itself, so phase 33 works too.
        // With 1 it refuses that phase, as leaves_the_middle_step_to_the_caller checks.
        EXPECT_LT(s.error_of(33, a), 20 * epsilon<T>);
      }
    }
  }
}

// Round a complement the marked rows keep their size. Beside them the scaled rows must not look
// negligible, nor they beside those.
TYPED_TEST(solve_phase, marked_rows_of_any_size_leave_the_pivots_alone) {
  using T = TypeParam;
  std::vector<T> complement(marked.size() * marked.size());
  const auto check = [&](int type, int use, double size, int matching, bool is_constraint) {
    SCOPED_TRACE(describe(type, use, "size", size, "matching", matching, is_constraint));
    csr_matrix<T> a = matrix_of_type<T>(type, plate);
    for (T& value : a.a) value *= number<T>(size);
    // The last entry is the diagonal of the last row, which alone is marked then.
    if (is_constraint) a.a.back() = 0;
    solver<T> s(type, a, {{ZEB_KIV_MATCHING, matching}, {use, 2}});
    s.mark(is_constraint ? std::vector{a.rows - 1} : marked);
    ASSERT_EQ(s.run(12, nullptr, complement.data()), 0);
    EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
    // Partial solves are switched off so that x is a whole solution. The backward error is
    // relative, so the same bound fits matrices scaled by 1e18 and by 1e-18.
    EXPECT_LT(s.set({{ZEB_KIV_PARTIAL, 0}}).error_of(33, a), 20 * epsilon<T>);
  };
  for (const int type : matrix_types<T>()) {
    for (const int use : {ZEB_KIV_PARTIAL, ZEB_KIV_SCHUR}) {
      for (const auto& [size, matching] : {std::pair{1e18, 0}, {1e18, 1}, {1e-18, 0}, {1e-18, 1}}) {
        check(type, use, size, matching, false);
        if (!direct_solver::is_positive_definite(type)) check(type, use, size, matching, true);
      }
    }
  }
}

TEST(solve_phase, leaves_the_middle_step_to_the_caller) {
  const csr_matrix<double> a = unbalanced<double>(-2, plate, 12, 0);
  const std::vector<int> rows{13, 50};
  solver<double> s(-2, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}, {ZEB_KIV_SCHUR, 1}});
  double c[4];
  ASSERT_EQ(s.mark(rows).run(12, nullptr, c), 0);
  const matrix<double> expected = right_hand_sides<double>(a.rows);
  matrix<double> b = expected;
  b.fill([product = times(a, expected)](int i, int j) { return product(i, j); });
  for (const int route : {serial, threaded, context}) {
    matrix<double> y = steps_of(s.set({{ZEB_KIV_SOLVE_PATH, route}}), b, {331})[0], x = y;
    const double determinant = c[0] * c[3] - c[1] * c[2], u = y(rows[0], 0), v = y(rows[1], 0);
    // Cramer's rule for the 2 by 2 system of the complement, stored by rows, with u and v on its
    // right side. Both were copied first, since y changes in place. The other rows of y go from
    // step 331 to step 333 as they are.
    y(rows[0], 0) = (c[3] * u - c[1] * v) / determinant;
    y(rows[1], 0) = (c[0] * v - c[2] * u) / determinant;
    EXPECT_TRUE(close(steps_of(s, y, {333})[0], expected, 1e5));
    EXPECT_EQ(s.run(33, b, x), ZEB_KIV_WRONG_PHASE);
  }
}

TYPED_TEST(solve_phase, a_diagonal_matrix_has_its_own_route) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    SCOPED_TRACE(describe(type));
    csr_matrix<T> a = part_of(matrix_of_type<T>(type, grid{7}), std::equal_to());
    solver<T> s(type, a);
    for (const int system : {0, 1, 2}) {
      s.set({{ZEB_KIV_SYSTEM, system}, {ZEB_KIV_OVERWRITE_RHS, system % 2}});
      EXPECT_LT(s.error_of(13, a, 2), 2 * epsilon<T>);
      EXPECT_EQ(s.report().factor_route, 0);
      const matrix<T> b = right_hand_sides<T>(7);
      const std::vector<matrix<T>> steps = steps_of(s, b, {331, 332, 333});
      EXPECT_TRUE(same(steps[0], b));
      EXPECT_LT(backward_error(a, steps[2], b, system), 2 * epsilon<T>);
    }
    // For an indefinite type matrix_of_type makes the diagonal negative in rows with i % 3 == 1.
    // Of the rows 0 to 6 these are 1 and 4, hence 2.
    EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], type == -2 || type == -4 ? 2 : 0);

    s.a.a[3] = direct_solver::is_positive_definite(type) ? T{-1} : T{0};
    // Entry 3 counted from 0 is row 4 counted from 1, which is what the call returns when positive
    // definiteness fails there. For the other types the zero pivot is no error, but it too makes
    // the factorization leave route 0.
    EXPECT_EQ(s.run(22), direct_solver::is_positive_definite(type) ? 4 : 0);
    EXPECT_NE(s.report().factor_route, 0);
  }
}

TEST(solve_phase, an_unchecked_solve_reads_no_values_and_each_matrix_has_its_factor) {
  const csr_matrix<double> first = matrix_of_type<double>(11, plate),
                           second = changed(11, first, 0.5);
  solver<double> s(11, first);
  s.most_factors = 2;
  ASSERT_EQ(s.run(12), 0);
  ASSERT_LT(s.error_of(33, first), 1e-14);
  s.matrix_number = 2;
  s.set_matrix(second);
  ASSERT_EQ(s.run(22), 0);
  ASSERT_LT(s.error_of(33, second), 1e-14);
  // If a solve read a value, the NaN would reach x, backward_error would return NaN and the
  // comparison would fail. This holds for both factors, since the values stay NaN below.
  s.a.a.assign(s.a.a.size(), NAN);
  EXPECT_LT(s.error_of(33, second, 3), 1e-14);
  s.matrix_number = 1;
  EXPECT_LT(s.error_of(33, first), 1e-14);
}

// The values of unsorted rows are copied into order by every call that needs them.
TEST(solve_phase, an_unchecked_solve_copies_no_values) {
  const csr_matrix<double> a = matrix_of_type<double>(11, plate);
  solver<double> s(11, a);
  std::swap(s.a.ja[0], s.a.ja[1]);
  std::swap(s.a.a[0], s.a.a[1]);
  ASSERT_EQ(s.run(12), 0);
  ASSERT_LT(s.error_of(33, a), 1e-14);
  s.a.a.assign(s.a.a.size(), NAN);
  for (int route = serial; route <= ZEB_KIV_SOLVE_CHUNKS; ++route) {
    EXPECT_LT(s.set({{ZEB_KIV_SOLVE_PATH, route}}).error_of(33, a, 1 + route % 2), 1e-14);
    // The sorted copy must still hold the first value from phase 12. Had a solve copied the values
    // again, NaN would be here, which equals nothing.
    EXPECT_EQ(s.state().clean_values[0], a.a[0]) << route;
  }
}

// From some size on, each group of columns has a thread and a work vector of its own.
TEST(solve_phase, many_columns_are_gathered_and_scattered_in_groups) {
  const dirty_memory dirty;
  const thread_override count(3);
  const csr_matrix<double> a = unbalanced<double>(11, grid{30, 30}, 3, 900),
                           near = changed(11, a, 0.001);
  solver<double> s(11, a, {{ZEB_KIV_MATCHING, 1}});
  ASSERT_EQ(s.run(12), 0);
  for (const auto& [overwrites, steps] : {std::pair{0, 0}, {1, 0}, {0, 10}}) {
    const csr_matrix<double>& values = steps > 0 ? near : a;
    s.set({{ZEB_KIV_OVERWRITE_RHS, overwrites}, {ZEB_KIV_MOST_STEPS, steps}}).set_matrix(values);
    EXPECT_LT(s.error_of(33, values, 58), 1e-14) << describe(overwrites, steps);
    EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE] > 0, steps > 0);
  }
}

TYPED_TEST(solve_phase, refinement_counts_its_corrections) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    SCOPED_TRACE(describe(type));
    const csr_matrix<T> a = unbalanced<T>(type, plate, 2, unmarked), near = changed(type, a, 0.05);
    solver<T> s(type, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_MOST_STEPS, 30}, {ZEB_KIV_SYSTEM, 1}});
    EXPECT_LT(s.error_of(13, a), 9 * epsilon<T>);
    EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0);

    s.set({{ZEB_KIV_SOLVE_PATH, is_indefinite(type) ? context : 0}}).set_matrix(near);
    EXPECT_LT(s.error_of(33, near, 2), 9 * epsilon<T>);
    const int needed = s.parameters[ZEB_KIV_STEPS_DONE];
    EXPECT_TRUE(needed >= 2 && needed < 30) << needed;
    // With the limit set to the count just needed, the same accuracy and the same count must come
    // out, so a limit that stops one step early would show here.
    EXPECT_LT(s.set({{ZEB_KIV_MOST_STEPS, needed}}).error_of(33, near, 2), 9 * epsilon<T>);
    EXPECT_LE(s.report().backward_error, 8 * epsilon<T>);
    EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], needed);
  }
}

TYPED_TEST(solve_phase, cgs_solves_changed_values_with_the_old_factor) {
  using T = TypeParam;
  const int digits = std::is_same_v<real_t<T>, float> ? 4 : 11;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = matrix_of_type<T>(type, plate), near = changed(type, a, 0.01);
    solver<T> s(type, a, {{ZEB_KIV_MATCHING, 1}});
    ASSERT_EQ(s.run(12), 0);
    s.set({{ZEB_KIV_CGS_DIGITS, digits}}).set_matrix(near);
    for (const int system : {0, 1, 2}) {
      SCOPED_TRACE(describe(type, "system", system));
      s.set({{ZEB_KIV_SYSTEM, system}, {ZEB_KIV_OVERWRITE_RHS, system == 2}});
      EXPECT_LT(s.error_of(33, near, 1 + system), std::pow(10.0, -digits));
      EXPECT_GE(s.parameters[ZEB_KIV_STEPS_DONE], 2);
    }

    // The squares of the first column vanish.
    matrix<T> b = right_hand_sides<T>(a.rows, 2), x = b;
    b.fill([&](int i, int j) {
      // The smallest normal double is about 2e-308, so the first column is near 2e-298 and its
      // squares round to 0. A norm taken as a plain sum of squares would be 0 and look like
      // convergence.
      return b(i, j) * (j == 0 ? std::numeric_limits<real_t<T>>::min() * 1e10f : 1);
    });
    EXPECT_EQ(s.set({{ZEB_KIV_OVERWRITE_RHS, 0}}).run(33, b, x), 0);
    EXPECT_LT(backward_error(near, x, b, 2), std::pow(10.0, -digits));
    s.a.a[0] = not_a_number<T>;
    EXPECT_EQ(s.run(33, b, x), ZEB_KIV_INACCURATE);
  }
}

// The first iteration leaves a residual of a few roundings, which in so small a system can be
// orthogonal to the shadow.
TYPED_TEST(solve_phase, cgs_succeeds_when_the_values_have_not_changed) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> a = matrix_of_type<T>(type, grid{2});
    solver<T> s(type, a, {{ZEB_KIV_CGS_DIGITS, 5}});
    matrix<T> b(2, 1024, T{0}, 0), x = b;
    // The 1024 columns run through all pairs of the numbers 0 to 31: column 70 is (6, 2), since 70
    // = 2 * 32 + 6. Column 0 is zero and has to succeed as well.
    b.fill([](int i, int j) { return number<T>(i == 0 ? j % 32 : j / 32); });
    EXPECT_EQ(s.run(13, b, x), 0) << type;
    EXPECT_LT(backward_error(a, x, b), 20 * epsilon<T>);
  }
}

TEST(solve_phase, cgs_prints_its_iterations_only_when_asked) {
  const csr_matrix<double> a = part_of(matrix_of_type<double>(11, grid{3}), std::equal_to());
  solver<double> s(11, a, {{ZEB_KIV_CGS_DIGITS, 5}});
  ASSERT_EQ(s.run(12), 0);
  // Doubling is exact in binary arithmetic, so the printed text of a solve with the old factor can
  // be compared to the last digit.
  const csr_matrix<double> twofold =
      with_values(a, [](int, int, double value) { return 2 * value; });
  s.set_matrix(twofold);
  for (const int level : {0, 1}) {
    s.message_level = level;
    testing::internal::CaptureStdout();
    s.error_of(33, twofold);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              level == 0 ? "" : " cgs-iteration: 1.   5.000E-01\n cgs-iteration: 2.   0.000E+00\n");
  }
}

TEST(solve_phase, refused_memory_leaves_b_and_the_factor) {
  using T = zeb_complex_double;
  const thread_override count(4);
  const csr_matrix<T> a = unbalanced<T>(13, plate, 2, unmarked), near = changed(13, a, 0.001);
  solver<T> s(13, a, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_SYSTEM, 1}, {ZEB_KIV_OVERWRITE_RHS, 1}});
  ASSERT_EQ(s.run(12), 0);
  for (const int route : {serial, levels, threaded, context}) {
    for (const auto& [steps, digits] : {std::pair{0, 0}, {10, 0}, {0, 12}}) {
      SCOPED_TRACE(describe("route", route, steps, digits));
      const csr_matrix<T>& values = steps + digits > 0 ? near : a;
      s.set(
          {{ZEB_KIV_SOLVE_PATH, route}, {ZEB_KIV_MOST_STEPS, steps}, {ZEB_KIV_CGS_DIGITS, digits}});
      s.set_matrix(values);
      const matrix<T> given = right_hand_sides<T>(a.rows, route == levels ? 1 : 2);
      refusing_each_request([&](const core_watch& watch) {
        matrix<T> b = given, x = b;
        const int error = s.run(33, b, x);
        EXPECT_TRUE(error == 0 || (error == ZEB_KIV_NO_MEMORY && watch.has_refused())) << error;
        // After a refusal b must be as given; otherwise it holds the solution, as overwriting is
        // on. Phase 12 is not run again, so a factor harmed by a refused call would show in a
        // later solve.
        EXPECT_TRUE(error != 0 ? same(b, given) : backward_error(values, b, given, 1) < 1e-12);
      });
    }
  }
}

}  // namespace
}  // namespace zeb::test
