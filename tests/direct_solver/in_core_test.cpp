/// The block solves with a factor in memory.

#include "tests/direct_solver/hand_factor.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"

namespace zeb::test {
namespace {

using namespace direct_solver;

// Checks the two block drivers, one over a range of supernodes and one over the levels of a tree,
// against factors built by hand. A block_call gathers the arguments, picks the routine for the
// storage and solves in place; expect_solved multiplies a known solution by the matrix, runs one
// or more modes on it and demands the exact solution and an unchanged factor. Mode 0 solves at
// once, and modes 1, 2 and 3 do the same in steps, in that order. The first two supernode marks
// carry arguments into a driver, which may overwrite them, so they are set anew for each call.
enum schedule { serial, parallel };

/// One call of a driver; a test changes what it is about.
template <class T>
struct block_call {
  // Comes first because the defaults of the range, the parts and the factor kind read it.
  // Designated initialisers in the tests also depend on the order of these members.
  hand_factor<T>& f;
  schedule by;
  int trans = 0, mode = 0, nthr = 1;
  supernode_range range = {1, f.nsuper};
  int partial = 0, with_diagonal = 0;
  int parts = f.parts, factor_kind = factor_kind_of(f.type);
  const int* table = nullptr;  ///< Passed in place of the column count, with the marker.

  // Variable blocks need three more arrays, which run passes on behind the error.
  int operator()(matrix<T>& x) const {
    return f.has_variable_blocks() ? run(x, blkslv_ll_vbsr, blkslv_omp_vyn_vbsr, f.vbsr_xlnz.data(),
                                         f.vbsr_row_offset.data(), f.vbsr_starts.data())
                                   : run(x, blkslv_ll, blkslv_omp_vyn);
  }

 private:
  // The range, the thread count and with_diagonal reach the serial driver alone; the tree and the
  // parts go to the parallel one.
  int run(matrix<T>& x, auto on_range, auto by_levels, auto... blocks) const {
    const factor_view<T> v = f.view();
    const factor_layout& l = v.layout;
    // In block rows: a panel of 120 rows in blocks of 3 has a height of 40. Variable blocks have a
    // block size of 1 here, so theirs stays in single rows.
    const int height = f.tallest_panel / f.block_size, nrhs = x.columns();
    int* const marks = f.supernode_marks.data();
    // 777 tells the driver that the pointer to the column count leads to a table instead.
    marks[0] = table != nullptr ? 777 : 0;
    marks[1] = partial;
    // A value that no test expects, so a driver that never reports its result fails.
    int error = -99;
    if (by == serial) {
      on_range(f.block_size, f.n, nthr, nrhs, height, f.nsuper, range.first, range.last,
               l.super_start, l.index_start, l.row_index, l.value_start, v.factor_values,
               l.u_value_start, v.u_values, v.pivots, v.column_pivots, x.data(),
               f.diagonal_pivoting(), marks, factor_kind, has_u_of(f.type), conj_sign_of(f.type),
               mode, trans, with_diagonal, &error, blocks...);
    } else {
      by_levels(f.block_size, f.n, nullptr, table != nullptr ? table : &nrhs, height, f.nsuper,
                l.super_start, l.index_start, l.row_index, l.value_start, v.factor_values,
                l.u_value_start, v.u_values, v.pivots, v.column_pivots, x.data(),
                f.diagonal_pivoting(), parts, f.ddist.data(), marks, factor_kind, has_u_of(f.type),
                conj_sign_of(f.type), mode, trans, &error, blocks...);
    }
    return error;
  }
};

// Runs the modes one after another on the same x, so {1, 2, 3} has to end where {0} does. The call
// is a copy, but its factor is shared, and damage from an earlier call shows here too.
template <class T>
void expect_solved(block_call<T> call, int columns, std::vector<int> modes = {0}) {
  const matrix<T> expected = call.f.solution(columns);
  matrix<T> x = call.f.times(call.trans, expected);
  for (const int mode : modes) {
    call.mode = mode;
    EXPECT_EQ(call(x), 0);
  }
  EXPECT_TRUE(same(x, expected));
  EXPECT_TRUE(call.f.is_intact());
}

ZEB_TYPED_SUITE(in_core, all_types);

// Among these: five columns in two groups, single steps with several columns, transpositions that
// leave a matrix as it is, and the adjoint of L U in variable blocks.
TYPED_TEST(in_core, solves_every_system_whole_and_in_steps) {
  using T = TypeParam;
  for (const factor_plan& plan : factor_plans<T>()) {
    for (const int trans : {0, 1, 2}) {
      hand_factor<T> f(plan);
      for (const auto& [columns, threads] :
           {std::pair{1, 1}, {1, 8}, {3, 1}, {3, 8}, {5, 2}, {9, 2}}) {
        for (const schedule by : {serial, parallel}) {
          SCOPED_TRACE(describe(plan, "trans", trans, "columns", columns, "threads", threads,
                                "schedule", by));
          const thread_override count(threads);
          const block_call<T> call{.f = f, .by = by, .trans = trans, .nthr = threads};
          expect_solved(call, columns);
          expect_solved(call, columns, {1, 2, 3});
        }
      }
    }
  }
}

TYPED_TEST(in_core, follows_any_tree_and_ignores_one_that_is_none) {
  using T = TypeParam;
  for (factor_plan plan : factor_plans<T>()) {
    for (const int parts : {1, 2, 8}) {
      SCOPED_TRACE(describe(plan, parts));
      // The seed follows the parts, so each tree also gets other widths: the first is 21 with seed
      // 1 and 10 with seed 8, before rounding to blocks.
      plan.parts = plan.seed = parts;
      hand_factor<T> f(plan);
      // 1, 2 and 8 parts give trans 1, 2 and 2.
      expect_solved<T>({.f = f, .by = parallel, .trans = parts % 3}, 1);
      // The parallel driver leaves -1 in all marks, over the arguments that were passed in the
      // first two.
      EXPECT_EQ(std::ranges::count(f.supernode_marks, -1), f.nsuper);
      if (parts < 8) continue;
      // Neither 0 nor 6 is a number of leaves that halves down to one, and the solve must still
      // come out right.
      for (const int wrong : {0, 6}) expect_solved<T>({.f = f, .by = parallel, .parts = wrong}, 1);
    }
  }
}

TYPED_TEST(in_core, solves_for_the_marked_rows) {
  using T = TypeParam;
  for (const factor_plan& plan : factor_plans<T>()) {
    hand_factor<T> f(plan);
    // The last four supernodes: 7 to 10 of the 10 that the default plan has.
    const int marked = f.nsuper - 3, first = f.first_row_of(marked);
    for (const int partial : {1, 2, 3}) {
      SCOPED_TRACE(describe(plan, "partial", partial));
      const int trans = partial - 1;
      matrix<T> whole = f.times(trans, f.solution(2));
      // With partial 1 and 2 the forward step may skip the supernodes before the marked ones,
      // which is right only for a b that is zero there. Column 0 has its 4 in the last row, column
      // 1 in the row before.
      if (partial != 3) {
        // Only the last rows of b are not zero.
        whole = f.solution(2).fill(
            [&](int i, int j) { return number<T>(i == f.nrows - 1 - j ? 4 : 0); });
      }
      matrix<T> x = whole;
      block_call<T>{.f = f, .by = serial, .trans = trans}(whole);
      block_call<T>{
          .f = f, .by = serial, .trans = trans, .range = {marked, f.nsuper}, .partial = partial}(x);
      // With partial 2 all of x must agree with the whole solve, otherwise only the rows from the
      // marked supernode on.
      EXPECT_TRUE(
          same(rows_from(partial == 2 ? 0 : first, x), rows_from(partial == 2 ? 0 : first, whole)));
      EXPECT_TRUE(f.is_intact());
    }
  }
}

TYPED_TEST(in_core, goes_round_a_trailing_block) {
  using T = TypeParam;
  for (const factor_plan& plan : factor_plans<T>()) {
    SCOPED_TRACE(describe(plan));
    hand_factor<T> f(plan);
    const supernode_range leading{1, f.nsuper - 2}, trailing{f.nsuper - 1, f.nsuper};
    matrix<T> x = f.times(2, f.solution(2));
    // With with_diagonal the forward step on the leading part also divides by its pivots, so no
    // mode 2 follows. The trailing part is then solved whole before the way back, which needs its
    // x.
    block_call<T>{
        .f = f, .by = serial, .trans = 2, .mode = 1, .range = leading, .with_diagonal = 1}(x);
    block_call<T>{.f = f, .by = serial, .trans = 2, .mode = 0, .range = trailing}(x);
    block_call<T>{.f = f, .by = serial, .trans = 2, .mode = 3, .range = leading}(x);
    EXPECT_TRUE(same(x, f.solution(2)));
  }
}

TYPED_TEST(in_core, touches_nothing_without_memory_columns_or_a_mode) {
  using T = TypeParam;
  hand_factor<T> f({is_complex<T> ? 6 : -2, true});
  for (const schedule by : {serial, parallel}) {
    for (const int columns : {1, 3}) {
      const matrix<T> b = f.times(2, f.solution(columns));
      const int requests = refusing_each_request([&](const core_watch& watch) {
        matrix<T> x = b;
        const int error = block_call<T>{.f = f, .by = by, .trans = 2}(x);
        // A refusal is an error only if x was not solved: a driver may do without some of its
        // memory, and then has to return 0 and the right x.
        EXPECT_EQ(error, watch.has_refused() && !same(x, f.solution(columns)) ? 2 : 0);
        EXPECT_TRUE(same(x, error != 0 ? b : f.solution(columns)));
        EXPECT_TRUE(f.is_intact());
      });
      // One column in parallel must make at least three requests, so that refusals at several
      // points are tried.
      EXPECT_GE(requests, by == parallel && columns == 1 ? 3 : 1);

      matrix<T> x = b;
      EXPECT_EQ((block_call<T>{.f = f, .by = by, .mode = 4}(x)), 0);
      EXPECT_TRUE(same(x, b));
    }
    // The marked column beside an empty matrix is numbered, so that an interchange would show.
    matrix<T> none(f.nrows, 0, T{}, 0);
    for (int i = 0; i < f.nrows; ++i) none(i, 0) = number<T>(i);
    EXPECT_EQ((block_call<T>{.f = f, .by = by, .mode = 1}(none)), 0);
    for (int i = 0; i < f.nrows; ++i) ASSERT_EQ(none(i, 0), number<T>(i));
  }
}

TEST(in_core, keeps_u_when_the_factor_kind_is_that_of_row_pivots) {
  using T = zeb_complex_double;
  for (const block_storage storage : {block_storage::point, block_storage::variable}) {
    hand_factor<T> f({13, false, storage});
    for (const schedule by : {serial, parallel}) {
      // Replaces the kind derived from the type by 0; the adjoint solve must still use U and both
      // sets of pivots.
      expect_solved<T>({.f = f, .by = by, .trans = 2, .factor_kind = 0}, 2);
    }
  }
}

TEST(in_core, a_factor_of_another_kind_has_a_unit_diagonal_on_the_way_back) {
  hand_factor<double> f({2});
  matrix<double> x = f.solution(2), expected = x;
  // Runs before the diagonals are overwritten below, so the kind alone has to make the driver
  // ignore them.
  block_call<double>{.f = f, .by = serial, .mode = 3, .range = {1, 3}, .factor_kind = 1}(x);
  for (const int number : {1, 2, 3}) {
    const supernode_view<double> s = f.view().supernode(number);
    for (int j = 0; j < s.width; ++j) s.diagonal(j) = 1;
  }
  // The reference uses the ordinary kind on diagonals that are now 1.
  block_call<double>{.f = f, .by = serial, .mode = 3, .range = {1, 3}}(expected);
  EXPECT_TRUE(same(x, expected));
}

TEST(in_core, takes_the_leaves_from_behind_the_column_count_after_the_marker) {
  hand_factor<double> f({.type = 2, .parts = 2});
  const std::vector<int> table(&f.ddist[level_table], f.ddist.end());
  // Wipes the leaves in the usual place after copying them, so a driver that looked there instead
  // of in the table would fail.
  std::fill(&f.ddist[level_table], f.ddist.end(), 0);
  expect_solved<double>({.f = f, .by = parallel, .table = table.data()}, 1);
}

TEST(in_core, divides_by_a_pivot_whose_square_overflows) {
  using T = zeb_complex_float;
  hand_factor<T> f({6});
  for (int number = 1; number <= f.nsuper; ++number) {
    const supernode_view<T> s = f.view().supernode(number);
    // The squared magnitude would be 2e40, beyond the float limit of about 3.4e38, although the
    // quotient of x and the pivot is exactly 1.
    for (int j = 0; j < s.width; ++j) s.diagonal(j) = {1e20f, 1e20f};
  }
  matrix<T> x(f.nrows, 1, {1e20f, 1e20f}, 0);
  block_call<T>{.f = f, .by = serial, .mode = 2}(x);
  EXPECT_TRUE(same(x, matrix<T>(f.nrows, 1, T{1})));
}

}  // namespace
}  // namespace zeb::test
