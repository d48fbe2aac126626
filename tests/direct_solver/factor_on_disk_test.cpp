/// The factorization on disk, on the panel store and in panel ranges, through the solver's entry.

#include <numeric>

#include "tests/direct_solver/factor_on_disk.hpp"

namespace zeb::test {
namespace {

using direct_solver::is_positive_definite;
using direct_solver::is_unsymmetric;

// Scales with the precision of the type, so that single and double precision are each held to
// their own rounding.
template <class T>
constexpr double solve_tolerance = 2000 * epsilon<T>;

/// Calls body(solver, whole matrix) for every type, method and way, with and without matching.
template <class T, class Body>
void for_each_case(std::span<const disk_way> ways, Body body) {
  // Counts across all the loops, so the thread counts move on from case to case and do not stay
  // tied to one way or method. The first case gets 1 thread, the fourth and fifth 8, the sixth 1
  // again.
  int cases = 0;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> whole = matrix_of_type<T>(type, disk_grid);
    for (const solver_settings& method : methods_of(type)) {
      for (const disk_way way : ways) {
        // The comparison turns a truth value into the last number: 0 alone for positive definite
        // types, 0 and 1 for the others.
        for (int matching = 0; matching <= !is_positive_definite(type); ++matching) {
          const int threads = std::array{1, 2, 3, 8, 8}[cases++ % 5];
          SCOPED_TRACE(describe("type", type, "way", static_cast<int>(way), "matching", matching,
                                "threads", threads, testing::PrintToString(method)));
          // Has to live until the end of the round, because the body runs the solver under this
          // count.
          const thread_override count(threads);
          solver<T> s(type, whole, settings_for<T>(way, type));
          s.set(method).set({{ZEB_KIV_MATCHING, matching}});
          // The way taken can be asked for only after the body, which makes the factorization. A
          // body therefore has to factor at least once, and the last factorization counts.
          body(s, whole);
          // A matching changes the tree, whose largest node may then be too large for a branch.
          EXPECT_TRUE(way_taken(s) == way || (matching == 1 && way == disk_way::branches));
        }
      }
    }
  }
}

ZEB_TYPED_SUITE(factor_on_disk, all_types);

TYPED_TEST(factor_on_disk, multiplies_out_in_every_way) {
  using T = TypeParam;
  for_each_case<T>(disk_ways, [](solver<T>& s, const csr_matrix<T>&) {
    // Takes the place of the matrix that the solver was built with, so that the pivoting has real
    // work. Nothing is analysed yet at this point, so run 12 starts from these values.
    const csr_matrix<T> whole = matrix_needing_pivots<T>(s.type, grid_matrix(disk_grid));
    s.set_matrix(whole);
    ASSERT_EQ(s.run(12), 0);
    // A perturbed pivot would make the factor that of another matrix, and the product below could
    // not equal this one.
    ASSERT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
    const multiplied_factor<T> factor = multiplied_from_disk(s);
    EXPECT_TRUE(factor.equals(whole));
    if (way_taken(s) == disk_way::branches) {
      // With one stage the whole tree would be held at once, and the case would not test the
      // change from stage to stage.
      EXPECT_GT(store_of(s).control.stage_count, 1);
    }
    expect_pivots_of_its_kind(s, factor);
  });
}

/// With one column the panel store's drivers do the forward substitution themselves.
TYPED_TEST(factor_on_disk, solves_all_three_systems_in_the_same_call) {
  using T = TypeParam;
  for_each_case<T>(disk_ways, [](solver<T>& s, const csr_matrix<T>&) {
    const csr_matrix<T> whole = matrix_needing_pivots<T>(s.type, grid_matrix(disk_grid));
    s.set_matrix(whole);
    // The first system starts with phase 13, as there is no analysis yet. The other two build on
    // it.
    for (const int system : {0, 1, 2}) {
      s.set({{ZEB_KIV_SYSTEM, system}});
      // The solve with one column shares its call with the factorization for all three systems.
      EXPECT_LE(s.error_of(system == 0 ? 13 : 23, whole), solve_tolerance<T>) << system;
      // Three columns take the other path. For systems 1 and 2 this is a solve alone, which has to
      // find the factor that the call before left behind.
      EXPECT_LE(s.error_of(system == 0 ? 23 : 33, whole, 3), solve_tolerance<T>) << system;
    }
  });
}

TYPED_TEST(factor_on_disk, keeps_the_diagonals_and_the_inertia_of_the_task_queue) {
  using T = TypeParam;
  for_each_case<T>(panel_store_ways, [](solver<T>& s, const csr_matrix<T>& whole) {
    // Both columns start as NaN, so a diagonal that is not written cannot pass as a zero.
    const auto diagonals_of = [&](solver<T>& either) {
      matrix<T> both(whole.rows, 2, not_a_number<T>, 0);
      EXPECT_EQ(either.run(12), 0);
      zeb_kiv_vortane_diagonals(either.handle.data(), &both(0, 0), &both(0, 1), nullptr);
      return both;
    };
    // Has to come before the solver in memory is set up, which copies the parameters and the
    // number of tree parts that this run settled on.
    const matrix<T> on_disk = diagonals_of(s.set({{ZEB_KIV_KEEP_DIAGONALS, 1}}));
    solver<T> in_memory(s.type, whole);
    in_memory.parameters = s.parameters;
    // The same number of parts gives both solvers the same division of the tree. Otherwise the
    // order of elimination, and with it the diagonals, could differ.
    in_memory.set({{ZEB_KIV_OUT_OF_CORE, 0}, {ZEB_KIV_TREE_PARTS, s.state().parts}});
    EXPECT_TRUE(close(on_disk, diagonals_of(in_memory), 50));
    for (const int count : {ZEB_KIV_POSITIVE, ZEB_KIV_NEGATIVE}) {
      EXPECT_EQ(s.parameters[count], in_memory.parameters[count]);
    }
  });
}

/// The marked rows fill several panels. Rows of b that are said to be zero hold NaN.
TYPED_TEST(factor_on_disk, partial_solves_give_rows_of_the_whole_one) {
  using T = TypeParam;
  // Rows 150 to 162: at most 5 columns go in a panel, so 13 rows need at least three.
  std::vector<int> marked(13);
  std::iota(marked.begin(), marked.end(), 150);
  for_each_case<T>(disk_ways, [&](solver<T>& s, const csr_matrix<T>& whole) {
    // The marks have to be there for the analysis. The factorization follows in the first round
    // below.
    ASSERT_EQ(s.set({{ZEB_KIV_PARTIAL, 1}}).mark(marked).run(11), 0);
    // Setting 1 takes b in the marked rows and gives x there, 2 takes b there and gives all of x,
    // and 3 takes all of b and gives x in the marked rows.
    for (const int partial : {1, 2, 3}) {
      // Works on its own copy of x, so the original stays whole. Rows that are not marked get the
      // other value if only the marked ones count.
      const auto keep_marked = [&](matrix<T> x, bool only_marked, T other) {
        return x.fill(
            [&](int i, int j) { return !only_marked || s.permutation[i] == 1 ? x(i, j) : other; });
      };
      const matrix<T> given = right_hand_sides<T>(whole.rows, partial == 2 ? 3 : 1);
      // NaN in the rows of b said to be zero would spread into x if a solve read them.
      matrix<T> b = keep_marked(given, partial != 3, not_a_number<T>), x = b, expected = b;
      s.set({{ZEB_KIV_SYSTEM, partial - 1}, {ZEB_KIV_PARTIAL, partial}});
      // The first round factors and solves in one call, the later ones solve with that factor.
      // Each round also takes another system, partial - 1.
      ASSERT_EQ(s.run(partial == 1 ? 23 : 33, b, x), 0);

      // The reference solve reads all of b, so the NaN rows have to become real zeros first.
      b = keep_marked(given, partial != 3, T{0});
      ASSERT_EQ(s.set({{ZEB_KIV_PARTIAL, 0}}).run(33, b, expected), 0);
      EXPECT_LE(backward_error(whole, expected, b, partial - 1), solve_tolerance<T>);
      // Only rows that the setting promises are compared: the marked ones for 1 and 3, all of them
      // for 2.
      EXPECT_TRUE(
          close(keep_marked(x, partial != 2, T{0}), keep_marked(expected, partial != 2, T{0}), 50))
          << partial;
    }
  });
}

/// Wide enough for updates, solves and reads to go parallel.
TEST(factor_on_disk, solves_a_box_within_a_quarter_of_its_factor) {
  const csr_matrix<> pattern = grid_matrix({22, 22, 22});
  for (const int type : {2, -2, 11}) {
    const csr_matrix<> whole = matrix_of_type<double>(type, pattern);
    for (const int store : {ZEB_KIV_PANEL_STORE, ZEB_KIV_PANEL_RANGES}) {
      SCOPED_TRACE(describe("type", type, "store", store));
      // An unsymmetric factor keeps U beside L, so it gets twice the budget.
      const int budget = is_unsymmetric(type) ? 4800 : 2400;
      solver<double> s(
          type, whole,
          {{ZEB_KIV_OUT_OF_CORE, store}, {ZEB_KIV_MEMORY_KIB, budget}, {ZEB_KIV_PIVOTING, 1}});
      EXPECT_LE(s.error_of(13, whole), 1e-14);
      const auto& state = s.state();
      // Without this the factor might nearly fit, and the limit checked next would prove little.
      ASSERT_GT((state.l_size() + state.u_size()) * sizeof(double), 3 * budget * 1024);
      // Adds the factor's own arrays and the buffers of the context, so that one check serves both
      // stores.
      EXPECT_LE(state.fact_cur->factor_values.bytes() + state.fact_cur->u_values.bytes() +
                    state.context.ooc.l_buffer.bytes() + state.context.ooc.u_buffer.bytes(),
                budget * 1024);
    }
  }
}

/// Dense blocks that meet only in a border: no inner node but the root holds anything.
TEST(factor_on_disk, finishes_the_root_above_empty_nodes) {
  constexpr int size = 20, border = 4 * size, order = border + size;
  csr_matrix<> arrow{order, order};
  // Keeps an entry within one of the five blocks of 20, or in the last 20 rows or columns, which
  // are the border. Columns are appended in rising order.
  for (int i = 0; i < order; ++i) {
    for (int j = 0; j < order; ++j) {
      if (i / size == j / size || std::max(i, j) >= border) arrow.append(j, 1);
    }
    arrow.end_row();
  }
  const csr_matrix<> whole = matrix_of_type<double>(2, arrow);
  std::vector<int> marked(size);
  std::iota(marked.begin(), marked.end(), border);

  // Marked rows merge with no block. The budget holds a block or the border, but not both.
  solver<double> s(2, whole, settings_for<double>(disk_way::branches, 2));
  // In panels of 5 columns a block takes 5 * (40 + 35 + 30 + 25) = 650 values and the border 5 *
  // (20 + 15 + 10 + 5) = 250. The 6 KiB hold 768 doubles, less than the 900 of both.
  ASSERT_EQ(s.set({{ZEB_KIV_MEMORY_KIB, 6}, {ZEB_KIV_PARTIAL, 1}}).mark(marked).run(12), 0);
  const direct_solver::branch_plan& plan = store_of(s).plan;
  // Two stages: levels 1 and 2 with the blocks, then level 3 with the root. Nodes 4 and 5, which
  // follow the four leaves, are empty, and the root must still get the updates from below them.
  ASSERT_EQ(std::vector(plan.stage_levels.begin(), plan.stage_levels.end()),
            (std::vector{1, 3, 4}));
  for (const int node : {4, 5})
    ASSERT_TRUE(direct_solver::pair_at(plan.node_range.data(), node).empty());
  EXPECT_TRUE(multiplied_from_disk(s).equals(whole));
}

TEST(factor_on_disk, follows_trees_of_every_depth_with_any_budget) {
  const csr_matrix<> whole = matrix_needing_pivots<double>(11, grid_matrix(disk_grid));
  for (const int parts : {1, 2, 8, 64}) {
    // L and U together take some 80 KB here, so the range runs from a small part of the factor to
    // more than the whole. The way is not checked, since the budget may lead to any of them.
    for (const int kib : {6, 10, 24, 50, 200}) {
      SCOPED_TRACE(describe("parts", parts, "budget", kib));
      solver<double> s(11, whole, settings_for<double>(disk_way::branches, 11));
      ASSERT_EQ(s.set({{ZEB_KIV_TREE_PARTS, parts}, {ZEB_KIV_MEMORY_KIB, kib}}).run(12), 0);
      EXPECT_TRUE(multiplied_from_disk(s).equals(whole));
    }
  }
}

TEST(factor_on_disk, records_no_corner_below_the_last_row) {
  const csr_matrix<> whole = matrix_of_type<double>(-2, disk_grid);
  solver<double> s(-2, whole, settings_for<double>(disk_way::one_panel, -2));
  ASSERT_EQ(s.set({{ZEB_KIV_PIVOTING, 1}}).run(12), 0);
  // Leaves a known value in the memory that the next run uses again. A driver that reads below the
  // last row would then pick up a 7.
  s.state().fact_cur->factor_values.fill(7);
  ASSERT_EQ(s.run(22), 0);
  const auto* record = reinterpret_cast<const double*>(store_of(s).diagonal_record.data());
  // The record has two values for each row, the second for the entry below the diagonal. The last
  // row has none below it, so its second value must be 0.
  EXPECT_EQ(record[2 * whole.rows - 1], 0);
}

TEST(factor_on_disk, keeps_a_factor_for_each_matrix_number) {
  const csr_matrix<> first = matrix_of_type<double>(11, disk_grid);
  // The same pattern with the sign changed below the diagonal: one analysis serves both, but a
  // factor of one gives wrong solutions for the other.
  const csr_matrix<> second =
      with_values(first, [](int i, int j, double x) { return i > j ? -x : x; });
  for (const disk_way way : disk_ways) {
    solver<double> s(11, first, settings_for<double>(way, 11));
    s.most_factors = 2;
    // Switches number and values together, and measures the error against the matrix that belongs
    // to the number.
    const auto error_with = [&](int number, int phase) {
      s.matrix_number = number;
      s.set_matrix(number == 1 ? first : second);
      return s.error_of(phase, number == 1 ? first : second);
    };
    // The solve for number 1 comes after number 2 was factored, so it fails if they share files.
    // Number 1 is factored anew at the end.
    for (const auto& [number, phase] : {std::pair{1, 13}, {2, 23}, {1, 33}, {2, 33}, {1, 23}}) {
      EXPECT_LE(error_with(number, phase), 1e-15);
    }
  }
}

/// The marked rows fill several ranges, so the second pass streams panels too.
TYPED_TEST(factor_on_disk, ranges_leave_the_schur_complement_and_serve_the_steps_round_it) {
  using T = TypeParam;
  std::vector<int> marked;
  // Rows 3, 9, up to 297 of the 300, which makes 50.
  for (int row = 3; row < 300; row += 6) marked.push_back(row);
  const int ns = static_cast<int>(marked.size());
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> whole = matrix_of_type<T>(type, grid{.nx = 15, .ny = 10, .unknowns = 2});
    for (const int blocks : {0, -100}) {
      SCOPED_TRACE(describe("type", type, "blocks", blocks));
      const solver_settings both = {{ZEB_KIV_SCHUR, 2}, {ZEB_KIV_BLOCKS, blocks}};
      solver<T> in_memory(type, whole, both),
          s(type, whole, settings_for<T>(disk_way::ranges, type));
      // NaN shows an entry of the complement that was never written.
      matrix<T> expected(ns, ns, not_a_number<T>, 0), complement = expected;
      ASSERT_EQ(in_memory.mark(marked).run(12, nullptr, expected.data()), 0);
      ASSERT_EQ(s.set(both).mark(marked).run(12, nullptr, complement.data()), 0);
      // Half of the 50 by 50 complement is 1250 values. A limit below that means the marked panels
      // cannot all be in the buffer at once.
      ASSERT_LT(s.state().context.ooc.panel_limit, ns * ns / 2);
      EXPECT_TRUE(close(complement, expected, 50));
      EXPECT_TRUE(multiplied_from_disk(s).equals(whole));

      const matrix<T> given = right_hand_sides<T>(whole.rows, 2);
      matrix<T> b = given, x = given;
      // Three steps make up one solve, and each takes the result of the step before as its b. Only
      // the last x solves the system, so the error is measured against the b given at first.
      for (const int step : {331, 332, 333}) {
        ASSERT_EQ(s.run(step, b, x), 0);
        b = x;
      }
      EXPECT_LE(backward_error(whole, x, given), solve_tolerance<T>);
    }
  }
}

}  // namespace
}  // namespace zeb::test
