/// Factorizations that do only what some changed rows reach, and the refinement of the fused route.

#include "tests/direct_solver/fused.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb/serv.h"

namespace {

// The percentage at which the progress hook below asks for a stop. At -1 it matches no report. It
// is global, so a test that sets it has to put it back before the next run that should finish.
int stopping_percentage = -1;

}  // namespace

// The solver calls this hook during a run. It returns 1 for the chosen percentage alone, and the
// run then ends with ZEB_KIV_STOPPED.
int zeb_serv_progress(const int*, const int* percent, const char*, int) noexcept {
  return *percent == stopping_percentage;
}

namespace zeb::test {
namespace {

constexpr double accurate = 100 * epsilon<double>;
// The products give 72 and 1085 rows, so rows such as 700 and 900 exist in the medium matrix
// alone.
constexpr grid small = {9, 8}, medium = {35, 31};

/// Adds a quarter to the last entry of a row, if it is complex to its imaginary part alone. A
/// symmetric type gets the mirror image too.
template <class T>
csr_matrix<T> with_changed_row(int type, const csr_matrix<T>& a, int row) {
  // Both arrays count from one. If ia[row + 1] is 8, the next row starts at index 7 and this one
  // ends at index 6, which is 8 - 2. The last -1 makes the column zero-based, like the i and j
  // below.
  const int last = a.ja[a.ia[row + 1] - 2] - 1;
  return with_values(a, [&](int i, int j, T value) {
    const bool is_mirror = !direct_solver::is_unsymmetric(type) && i == last && j == row;
    if (!is_mirror && (i != row || j != last)) return value;
    // The mirror image in a Hermitian matrix is the conjugate, so 0.25i on one side needs -0.25i
    // on the other.
    const double sign = is_mirror && direct_solver::is_hermitian(type) ? -1 : 1;
    return value + (is_complex<T> ? number<T>(0, 0.25 * sign) : T{0.25});
  });
}

/// 1 for the supernodes from that of a row's last entry to the root.
template <class T>
std::vector<int> path_from(const fused_solver<T>& s, int row) {
  // A changed entry first matters where its row or its column is eliminated, whichever comes
  // earlier. The loop finds that position, and the walk over the parents starts from its
  // supernode.
  const direct_solver::solver_state<T>& state = s.state();
  const int column = s.a.ja[s.a.ia[row + 1] - 2];
  int first = 0;
  // In a scaled factorization the rows are matched to columns, so the row at a position is found
  // through match_perm. The numbers in perm count from one, hence the -1 here and the row + 1 in
  // the loop.
  const auto row_at = [&](int k) {
    return state.is_scaled() ? state.match_perm[state.perm[k] - 1] : state.perm[k];
  };
  while (state.perm[first] != column && row_at(first) != row + 1) ++first;
  std::vector<int> path(state.nsuper);
  // Supernodes count from one, and a parent of 0 ends the walk after the root. Supernode k gets
  // its mark at index k - 1.
  for (int k = state.column_super[first]; k != 0; k = state.super_parent[k - 1]) path[k - 1] = 1;
  return path;
}

template <class T>
std::vector<int> marks_of(const fused_solver<T>& s) {
  // The marks lie in the solver's work array, one for each supernode, so they are copied before
  // another run can overwrite them.
  const int* const marks = direct_solver::work_array<T>(s.state()).marks();
  return {marks, marks + s.state().nsuper};
}

using double_types = testing::Types<double, complex>;
ZEB_TYPED_SUITE(changed_rows, double_types);

TYPED_TEST(changed_rows, reach_the_path_to_the_root_and_give_the_factor_of_a_whole_factorization) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    for (const int parts : {0, 4}) {
      on_each_thread_count([&] {
        SCOPED_TRACE(describe("type", type, "parts", parts));
        csr_matrix<T> whole = unbalanced<T>(type, medium, 2, 100);
        fused_solver<T> s(
            type, whole,
            {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}, {ZEB_KIV_TREE_PARTS, parts}});
        s.set({{ZEB_KIV_CHANGED_ROWS, 1}});
        for (const int row : {40, 700}) {
          // The changes add up: the second round changes row 700 of the matrix that already has
          // the new row 40. The solver sees the same sequence, so its saved values are one step
          // behind each time.
          s.set_matrix(whole = with_changed_row(type, whole, row));
          // Row 3 is listed though its values are the same as before. The marks compared below
          // must still be those of the other row's path alone.
          s.list_rows({3, row});
          EXPECT_LE(s.error_of(23, whole, row == 40 ? 1 : 2), accurate);
          EXPECT_EQ(marks_of(s), path_from(s, row));
        }
        // These panels come from two partial factorizations in a row. The whole one that follows
        // must reproduce them to the last bit, which a mere test of accuracy would not show.
        const std::vector<T> panels = s.panels();
        // A partial run visits few supernodes but must report this count for the whole matrix, so
        // the whole factorization may not alter it.
        const int negative = s.parameters[ZEB_KIV_NEGATIVE];
        ASSERT_EQ(s.set({{ZEB_KIV_CHANGED_ROWS, 0}}).run(22), 0);
        EXPECT_TRUE(have_same_bits(s.panels(), panels));
        EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], negative);
      });
    }
  }
}

/// Whether a factorization with an empty list picks up a change, as only a whole one does.
bool factorizes_everything(fused_solver<double>& s) {
  // Row 5 changes without being listed. If the list is in force, nothing is done again and the old
  // factor gives a large error, so the result is false. A whole factorization picks the change up
  // and gives true.
  const csr_matrix<> whole = with_changed_row(s.type, matrix_of_type<double>(s.type, small), 5);
  // The path goes back to 0 because one of the steps tested below sets it to 1.
  s.set({{ZEB_KIV_CHANGED_ROWS, 1}, {ZEB_KIV_FACTOR_PATH, 0}}).set_matrix(whole);
  s.list_rows({});
  EXPECT_EQ(s.run(22), 0);
  // Phase 33 solves with the factor as it stands, so the error tells which matrix that factor
  // belongs to.
  return s.error_of(33, whole) <= accurate;
}

TEST(change_list, is_in_force_only_while_the_saved_values_belong_to_the_factor) {
  const csr_matrix<> whole = matrix_of_type<double>(-2, small);
  // The constructor already factorizes, so each step runs between a first factorization and the
  // one with the empty list. A new solver for each step keeps them from influencing one another.
  const auto after = [&](auto step) {
    fused_solver<double> s(-2, whole);
    step(s);
    return factorizes_everything(s);
  };
  EXPECT_FALSE(after([](auto&) {}));
  // A run with an empty list leaves the list in force for the next one.
  EXPECT_FALSE(after([](auto& s) { factorizes_everything(s); }));
  EXPECT_TRUE(after([](auto& s) { s.run(11); }));
  EXPECT_TRUE(after([](auto& s) { s.set({{ZEB_KIV_FACTOR_PATH, 1}}).run(22); }));
  EXPECT_TRUE(after([](auto& s) { s.set({{ZEB_KIV_PIVOTING, 1}}); }));
  EXPECT_TRUE(after([](auto& s) { s.set({{ZEB_KIV_PERTURBATION, 7}}); }));
  // The second matrix number has no factor of its own yet, so there is nothing that a list could
  // refer to.
  EXPECT_TRUE(after([](auto& s) { s.matrix_number = s.most_factors = 2; }));
  EXPECT_TRUE(after([](auto& s) {
    s.a.a[0] = NAN;
    s.list_rows({0});
    s.set({{ZEB_KIV_CHANGED_ROWS, 1}});
    // The first attempt fails on the listed row. The second must fail too: the factor is no longer
    // valid, and the NaN is still in the matrix.
    for (int attempt = 0; attempt < 2; ++attempt) EXPECT_EQ(s.run(22), ZEB_KIV_BAD_PIVOT);
  }));
}

// The caller goes back to the matrix of the last call that succeeded, so no row has changed.
TEST(change_list, is_not_in_force_after_a_factorization_that_was_stopped) {
  const csr_matrix<> whole = matrix_of_type<double>(-2, small);
  // A stop at 0 comes at the start of the work and one at 100 at its end, when panels may already
  // hold values of the changed matrix. Neither may leave the list in force.
  for (const int percentage : {0, 100}) {
    fused_solver<double> s(-2, whole, {{ZEB_KIV_CHANGED_ROWS, 1}});
    s.set_matrix(with_changed_row(-2, whole, 5));
    s.list_rows({5});
    stopping_percentage = percentage;
    EXPECT_EQ(s.run(22), ZEB_KIV_STOPPED);
    // Without this the solve below would be stopped as well.
    stopping_percentage = -1;

    s.set_matrix(whole);
    s.list_rows({});
    EXPECT_LE(s.error_of(23, whole), accurate) << percentage;
  }
}

// The caller counts from the last call that succeeded, so row 5 has not changed.
TEST(change_list, is_not_in_force_after_a_solve_that_failed) {
  const csr_matrix<> whole = matrix_of_type<double>(-2, small);
  fused_solver<double> s(-2, whole, {{ZEB_KIV_CHANGED_ROWS, 1}});
  s.set_matrix(with_changed_row(-2, whole, 5));
  s.list_rows({5});
  // The NaN spoils only the solve. Phase 23 factorizes first, so by the time the call fails the
  // factor is already that of the changed matrix, while the caller still counts from the one
  // before.
  matrix<double> b(whole.rows, 1, NAN, 0), x = b;
  EXPECT_EQ(s.run(23, b, x), ZEB_KIV_INACCURATE);

  s.set_matrix(whole);
  s.list_rows({});
  EXPECT_LE(s.error_of(23, whole), accurate);
}

TEST(change_list, that_is_bad_is_refused_while_in_force_and_changes_nothing) {
  const csr_matrix<> whole = matrix_of_type<double>(11, small);
  // A list is a count followed by two numbers for each change, the first of them a zero-based row.
  // These have no count, a negative count, row -1, and a second row that is one past the last.
  const std::vector<int> bad_lists[] = {{}, {-1}, {1, -1, 0}, {2, 0, 0, whole.rows, 0}};
  for (const std::vector<int>& list : bad_lists) {
    solver<double> s(11, whole, {{ZEB_KIV_CHANGED_ROWS, 1}});
    s.permutation = list;
    ASSERT_EQ(s.run(12), 0) << "the first factorization does not read it";
    EXPECT_EQ(s.run(22), ZEB_KIV_BAD_INPUT);
    // The refused call must leave the old factor usable, so a solve alone is still accurate.
    EXPECT_LE(s.error_of(33, whole), accurate);
  }
}

// The routines get the clean copy, whose entries lie elsewhere than the caller's.
TEST(change_list, names_the_rows_of_a_pattern_that_is_not_clean) {
  csr_matrix<> whole = matrix_of_type<double>(11, small);
  solver<double> s(11, whole, {{ZEB_KIV_CHANGED_ROWS, 1}});
  // Every row is given twice over with halved values, so its columns repeat and are out of order.
  // Halving and adding two equal halves is exact in binary, so the sums are the entries of whole
  // again. It reads whole by reference and thus follows the change made further down.
  const auto give_each_entry_in_halves = [&] {
    s.a = {whole.rows, whole.columns, 1};
    for (int i = 0; i < whole.rows; ++i) {
      for (int half = 0; half < 2; ++half) {
        whole.for_each_in_row(i, [&](int j, double value) { s.a.append(j, value / 2); });
      }
      s.a.end_row();
    }
  };
  give_each_entry_in_halves();
  ASSERT_EQ(s.run(12), 0);
  whole = with_changed_row(11, whole, 40);
  give_each_entry_in_halves();
  // One change in row 40. The column given is 0, though the changed entry is the last of its row,
  // so the row alone has to be enough.
  s.permutation = {1, 40, 0};
  EXPECT_LE(s.error_of(23, whole), accurate);
}

TEST(change_list, leaves_other_supernodes_and_other_matrices_alone) {
  const csr_matrix<> first = matrix_of_type<double>(11, medium);
  fused_solver<double> s(11, first);
  const std::vector<double> of_first = s.panels();
  s.matrix_number = s.most_factors = 2;
  ASSERT_EQ(s.set({{ZEB_KIV_CHANGED_ROWS, 1}}).run(22), 0) << "the first one needs no list";

  // Row 900 is not listed, so its supernode must not be factorized again.
  s.set_matrix(with_changed_row(11, with_changed_row(11, first, 900), 0));
  s.list_rows({0});
  ASSERT_EQ(s.run(22), 0);
  const std::vector<int> path = path_from(s, 0);
  // If both rows had the same path, the loop below could not tell whether row 900 was left alone.
  ASSERT_NE(path, path_from(s, 900));
  const std::vector<double> of_second = s.panels();
  for (int k = 0; k < s.state().nsuper; ++k) {
    // The layout counts supernodes from one and the path from zero. A supernode off the path must
    // hold exactly the values of the first matrix, while one on it may differ or not.
    const direct_solver::supernode_shape shape = s.state().layout().shape_of(k + 1);
    const bool is_kept =
        std::equal(&of_first[shape.l_start], &of_first[shape.l_start] + shape.l_size(),
                   &of_second[shape.l_start]);
    EXPECT_TRUE(is_kept || path[k] == 1) << k;
  }
  // Something must have changed, or the loop would also pass for a run that did nothing.
  EXPECT_NE(of_second, of_first);

  // The first matrix must have kept its own panels and still solve without a new factorization.
  s.matrix_number = 1;
  EXPECT_EQ(s.panels(), of_first);
  s.set_matrix(first);
  EXPECT_LE(s.error_of(33, first), accurate);
}

TEST(change_list, serves_a_diagonal_matrix_and_adds_to_the_perturbed_pivots) {
  // Only the diagonal is kept, so index 20 of the values is the entry of row 20. No supernode has
  // a parent, and the path is a single supernode.
  csr_matrix<> whole = part_of(matrix_of_type<double>(-2, small), std::equal_to());
  whole.a[7] = 0;
  fused_solver<double> s(-2, whole, {{ZEB_KIV_CHANGED_ROWS, 1}});
  EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 1);
  s.a.a[20] = 0;
  s.list_rows({20});
  ASSERT_EQ(s.run(22), 0);
  // The perturbed pivot of row 7 is not computed again, yet it must stay in the count: 1 from
  // before and 1 new make 2.
  EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 2);
  EXPECT_EQ(std::ranges::count(marks_of(s), 1), 1);
}

TEST(change_list, other_modes_and_phases_factorize_but_save_nothing) {
  const csr_matrix<> before = matrix_of_type<double>(2, small),
                     after = with_changed_row(2, before, 5);
  const matrix<double> b = right_hand_sides<double>(before.rows);
  const auto routine = zeb_kiv_kiv_sym_pos_fct_slv_real;
  for (const auto& mode_and_phase : {std::pair(2, 22), std::pair(0, 11), std::pair(0, 22)}) {
    const auto [mode, phase] = mode_and_phase;
    fused_solver<double> s(2, before);
    s.set_matrix(after);
    s.param(ZEB_KIV_CHANGED_ROWS) = mode;
    s.solution(routine, phase, b);
    EXPECT_LE(backward_error(after, s.solution(routine, 33, b), b), accurate);
    // The saved matrix values lie in the same array, directly behind the l_size() values of the
    // panels.
    const double* const saved = s.factor().factor_values.data() + s.state().l_size();
    // All three runs give a factor of the new matrix, but only mode 0 with phase 22 also saves its
    // values. After the others the saved values are still those of the matrix before.
    EXPECT_EQ(std::equal(s.a.a.begin(), s.a.a.end(), saved), mode == 0 && phase == 22);

    s.param(ZEB_KIV_CHANGED_ROWS) = 1;
    s.list_rows({});
    matrix<double> x = b;
    // The routine is called directly and leaves the status as it found it. An empty list is right
    // here, since the factor already belongs to the new matrix.
    EXPECT_EQ(s.call(routine, 22, b, x), s.untouched);
    EXPECT_LE(backward_error(after, s.solution(routine, 23, b), b), accurate);
  }
}

/// The factor is that of a matrix 1 % off, so that each correction gains two digits.
template <class T>
struct nearby_problem : fused_solver<T> {
  // The base class factorizes the plain matrix M, and set_matrix then puts 1.01 M in its place
  // without a new factorization. One correction from x = 0 gives M^-1 b, whose residual is b -
  // 1.01 b = -0.01 b.
  explicit nearby_problem(int matrix_type, const solver_settings& settings = {})
      : fused_solver<T>(matrix_type, unbalanced<T>(matrix_type, small, 2, 72), settings),
        whole(with_values(unbalanced<T>(matrix_type, small, 2, 72),
                          [](int, int, T value) { return value * 1.01; })) {
    this->set_matrix(whole);
  }

  csr_matrix<T> whole;
};

const solver_settings matched = {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}};

ZEB_TYPED_SUITE(fused_refinement, double_types);

TYPED_TEST(fused_refinement, every_driver_gains_step_by_step_until_its_tolerance) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    for (int variant = 0; variant < 3 * 4 * 2; ++variant) {
      // The variant is taken apart as system + 3 * form + 12 * mode. For 17 that is system 2, the
      // first flag of the form set, the second clear, and mode 1.
      const int system = variant % 3, mode = variant / 12;
      const direct_solver::fused_form form{variant / 3 % 2 == 1, variant / 6 % 2 == 1};
      SCOPED_TRACE(describe("type", type, "variant", variant));
      nearby_problem<T> s(type, matched);
      const matrix<T> b = right_hand_sides<T>(72, form.has_nrhs ? 3 : 1);
      s.error_of(33, s.whole, 3);
      ASSERT_EQ(s.last_error,
                direct_solver::is_positive_definite(type) ? 0 : int{ZEB_KIV_INACCURATE})
          << "it makes room for the columns";
      s.state().fused_mode = mode;
      s.param(ZEB_KIV_SYSTEM) = system;

      // From x = 0 the residual after k corrections is 0.01^k times b.
      for (const int most_steps : {0, 1, 2, 3, 9}) {
        // The bound below holds only from a zero start, so x is made anew for every number of
        // steps.
        matrix<T> x(72, b.columns(), T{0}, 0);
        s.param(ZEB_KIV_MOST_STEPS) = most_steps;
        EXPECT_EQ(s.call(direct_solver::refinement_driver_for<T>(form), 0, b, x), 0);
        const int steps = s.param(ZEB_KIV_STEPS_DONE);
        // With 9 steps allowed the driver stops after 5, where the residual is down to 0.01^5 =
        // 1e-10. The smaller limits are used up in full.
        EXPECT_EQ(steps, std::min(most_steps, 5));
        EXPECT_LE(backward_error(s.whole, x, b, system), 1.1 * std::pow(0.01, steps));
      }
      EXPECT_EQ(s.state().fused_flag, form.has_nrhs ? mode : 1) << "0 after the chunks";
    }
  }
}

TYPED_TEST(fused_refinement, the_entry_calls_the_driver_until_the_solution_is_good) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    for (const int route : {ZEB_KIV_SOLVE_FUSED, ZEB_KIV_SOLVE_CHUNKS}) {
      for (const int nrhs : {1, 4}) {
        SCOPED_TRACE(describe("type", type, "route", route, "nrhs", nrhs));
        nearby_problem<T> s(type, matched);
        s.set({{ZEB_KIV_SOLVE_PATH, route}, {ZEB_KIV_MOST_STEPS, 20}});
        EXPECT_LE(s.error_of(33, s.whole, nrhs), 8 * epsilon<T>);
        // At two digits a step, the sixteen digits of a double take about eight corrections. The
        // range leaves room for rounding and for the gain of the first solve.
        EXPECT_GE(s.parameters[ZEB_KIV_STEPS_DONE], 6);
        EXPECT_LE(s.parameters[ZEB_KIV_STEPS_DONE], 8);

        s.set({{ZEB_KIV_MOST_STEPS, 2}}).error_of(33, s.whole, nrhs);
        EXPECT_EQ(s.last_error, ZEB_KIV_INACCURATE);
        EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 2);

        // Phase 23 factorizes the matrix itself, so the factor is no longer 1 % off and no
        // correction is needed.
        EXPECT_LE(s.error_of(23, s.whole, nrhs), 8 * epsilon<T>);
        EXPECT_EQ(s.parameters[ZEB_KIV_STEPS_DONE], 0);
      }
    }
  }
}

TEST(fused_drivers, correct_twice_before_they_test_and_use_all_steps_for_a_zero_b) {
  const csr_matrix<> whole = matrix_of_type<double>(2, small);
  fused_solver<double> s(2, whole);
  s.param(ZEB_KIV_MOST_STEPS) = 4;
  for (const matrix<double>& b : {right_hand_sides<double>(72), matrix<double>(72, 1, 0, 0)}) {
    // This x is already accurate, yet the driver has to make its two corrections before it may
    // stop.
    matrix<double> x = s.solution(zeb_kiv_kiv_sym_pos_fct_slv_real, 33, b);
    EXPECT_EQ(s.call(zeb_kiv_iter_ref_par_real, 33, b, x), 0);
    EXPECT_EQ(s.param(ZEB_KIV_STEPS_DONE), b(0, 0) == 0 ? 4 : 2);
  }
}

TEST(fused_drivers, take_zero_based_arrays_with_and_without_the_parameter) {
  for (const int parameter : {0, 1}) {
    nearby_problem<double> s(11, {{ZEB_KIV_ZERO_BASED, 1}, {ZEB_KIV_MATCHING, 1}});
    s.error_of(33, s.whole, 3);
    ASSERT_EQ(s.last_error, ZEB_KIV_INACCURATE);
    // The arrays stay zero-based, whatever the parameter now says, so the driver may not rely on
    // the parameter alone.
    s.param(ZEB_KIV_ZERO_BASED) = parameter;
    s.param(ZEB_KIV_MOST_STEPS) = 5;
    const matrix<double> b = right_hand_sides<double>(72, 3);
    matrix<double> x(72, 3, 0, 0);
    EXPECT_EQ(s.call(zeb_kiv_iter_ref_par_nrhs_real, 33, b, x), 0);
    EXPECT_LE(backward_error(s.whole, x, b), 1e-10);
  }
}

TEST(fused_drivers, keep_the_last_good_x_after_a_failure) {
  const thread_override one(1);
  nearby_problem<complex> s(13, matched);
  s.error_of(33, s.whole, 2);
  ASSERT_EQ(s.last_error, ZEB_KIV_INACCURATE);
  const matrix<complex> b = right_hand_sides<complex>(72, 2), zero(72, 2, 0, 0);
  // A single step gives the x that the interrupted call below must leave behind, bit for bit.
  matrix<complex> after_one = zero, x = zero;
  s.param(ZEB_KIV_MOST_STEPS) = 1;
  ASSERT_EQ(s.call(zeb_kiv_iter_ref_seq_nrhs_cmplx, 33, b, after_one), 0);

  s.param(ZEB_KIV_MOST_STEPS) = 5;
  {
    // The refusal ends with this block, so the last call fails for its bad setting and not for
    // lack of memory.
    const core_watch second_scratch_refused(2);
    EXPECT_EQ(s.call(zeb_kiv_iter_ref_seq_nrhs_cmplx, 33, b, x), ZEB_KIV_NO_MEMORY);
  }
  EXPECT_EQ(s.param(ZEB_KIV_STEPS_DONE), 1);
  EXPECT_TRUE(same(x, after_one));

  // The systems are 0, 1 and 2, so 3 must be refused before x is touched.
  s.param(ZEB_KIV_SYSTEM) = 3;
  EXPECT_EQ(s.call(zeb_kiv_iter_ref_seq_nrhs_cmplx, 33, b, x), ZEB_KIV_BAD_SETTINGS);
  EXPECT_TRUE(same(x, after_one));
}

TEST(fused_route, survives_every_refusal_of_memory) {
  const csr_matrix<> whole = matrix_of_type<double>(11, small);
  const thread_override one(1);
  // The solver is built anew for each refused request. An analysis that fails is repeated until it
  // succeeds, and a solve that fails must say that memory was short and succeed when repeated.
  refusing_each_request([&](const core_watch& watch) {
    solver<double> s(11, whole, {{ZEB_KIV_CHANGED_ROWS, 1}, {ZEB_KIV_MOST_STEPS, 2}});
    s.permutation = {0};
    while (s.run(11) != 0) ASSERT_TRUE(watch.has_refused());
    if (s.error_of(23, whole, 2) <= accurate) return;
    EXPECT_EQ(s.last_error, ZEB_KIV_NO_MEMORY);
    EXPECT_LE(s.error_of(23, whole, 2), accurate);
  });
}

}  // namespace
}  // namespace zeb::test
