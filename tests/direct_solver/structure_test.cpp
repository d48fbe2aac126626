/// What the analysis leaves, against a dense symbolic elimination and the conditions that the
/// factorization and the solves rely on.

#include <map>
#include <numeric>
#include <set>

#include "tests/direct_solver/graphs.hpp"
#include "tests/direct_solver/solver.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::test {
namespace {

using namespace direct_solver;
using state = solver_state<double>;

// Runs phase 11 on matrices of known shape and reads the state that it leaves in the handle.
// expect_sound_analysis is the core: it replays the elimination, then checks how the panels are
// packed, which supernodes update which, how they are spread over the tree and where the entries
// of the matrix go. The tests vary type, panel width, leaves, blocks, marks and matching, and add
// what is special to each. The state counts rows and supernodes from 1, so lookups subtract 1,
// while the layout counts factor rows from 0.
template <class Predicate>
csr_matrix<> symmetric_pattern(int n, Predicate joins) {
  return pattern_where(n, [&](int i, int j) { return joins(std::min(i, j), std::max(i, j)); });
}

// The forest falls into five parts without a common entry, since only rows equal modulo 5 are
// joined: 240 / 5 = 48 rows each. In the arrow, row 0 is coupled with every other row and these
// not with each other.
std::map<std::string, csr_matrix<>> shapes() {
  return {{"grid", grid_matrix({19, 16})},
          {"box", grid_matrix({6, 6, 5})},
          {"path", grid_matrix({260})},
          {"forest",
           symmetric_pattern(240, [](int i, int j) { return i % 5 == j % 5 && j - i <= 15; })},
          {"arrow", symmetric_pattern(230, [](int i, int) { return i == 0; })},
          {"random", symmetric_pattern(150, [](int i, int j) { return scatter_at(i, j) > 0.96; })},
          {"clique", symmetric_pattern(40, [](int, int) { return true; })},
          {"diagonal", symmetric_pattern(30, [](int, int) { return false; })},
          {"one", grid_matrix({1})}};
}

std::vector<int> list_of(const state& s, int supernode) {
  return {&s.row_index[s.index_start[supernode - 1] - 1],
          &s.row_index[s.index_start[supernode] - 1]};
}

/// Where each of the caller's rows lies in the factor, from 0.
std::vector<int> positions_of_rows(const state& s) {
  std::vector<int> position(s.nrows, -1);
  // row_perm gives the caller's row for a factor row, and this inverts it. As many numbers as
  // places are written, so a -1 that is left means that another row came twice.
  for (int k = 0; k < s.nrows; ++k) position.at(s.row_perm()[k] - 1) = k;
  EXPECT_EQ(std::ranges::count(position, -1), 0);
  return position;
}

/// The rows of the factor, from 0, that the rows of a panel stand for.
std::vector<int> panel_rows(const state& s, int supernode) {
  const factor_layout layout = s.layout();
  std::vector<int> rows;
  int position = 0;
  for (const int block : list_of(s, supernode)) {
    // One list entry stands for a block of one or more rows, and the layout must place it right
    // after the blocks before it. With blocks of 3, the second starts at panel row 3.
    EXPECT_EQ(layout.panel_row_of(supernode, position++), std::ssize(rows));
    for (int k = 0; k < layout.rows_in(block); ++k) rows.push_back(layout.first_row_of(block) + k);
  }
  return rows;
}

/// Every entry of the true factor has a place, and at most `slack` times as many are stored.
void expect_room_for_factor(const state& s, const csr_matrix<>& whole, double slack) {
  const std::vector<int> position = positions_of_rows(s);
  std::vector<std::set<int>> column(whole.rows);
  for (int row = 0; row < whole.rows; ++row) {
    const int i = position[s.is_scaled() ? s.match_iperm[row] - 1 : row];
    whole.for_each_in_row(row, [&](int j, double) {
      // Both triangles end in the column of the smaller index, so the elimination works on the
      // pattern of the matrix joined with its transpose, for an unsymmetric type too.
      column[std::min(i, position[j])].insert(std::max(i, position[j]));
    });
  }
  offset needed = 0, stored = 0;
  for (int supernode = 1; supernode <= s.nsuper; ++supernode) {
    const supernode_shape shape = s.layout().shape_of(supernode);
    const std::vector<int> rows = panel_rows(s, supernode);
    ASSERT_EQ(std::ssize(rows), shape.height);
    for (int k = 0; k < shape.width; ++k) {
      std::set<int>& entries = column[shape.first_row + k];
      ASSERT_EQ(rows[k], shape.first_row + k);
      ASSERT_TRUE(std::includes(rows.begin() + k, rows.end(), entries.begin(), entries.end()));
      needed += entries.size();
      stored += shape.height - k;
      entries.erase(rows[k]);
      // Elimination hands the rest of a column to the column of its smallest row: {0, 2, 5}
      // without its diagonal passes {2, 5} to column 2. Columns must therefore be visited in
      // ascending order, or fill would arrive too late.
      if (!entries.empty()) column[*entries.begin()].insert(entries.begin(), entries.end());
    }
  }
  EXPECT_LE(stored, slack * needed);
  // The two factors of an unsymmetric type are equally large but share the diagonal: a dense one
  // of 3 rows has 6 entries stored and counts 2 * 6 - 3 = 9.
  EXPECT_EQ(s.factor_entries, is_unsymmetric(s.type) ? 2 * stored - s.nrows : stored);
}

void expect_packed_panels(const state& s) {
  offset l_end = 0, u_end = 0;
  for (int supernode = 1; supernode <= s.nsuper; ++supernode) {
    const supernode_shape shape = s.layout().shape_of(supernode);
    EXPECT_EQ(shape.l_start, l_end);
    EXPECT_EQ(shape.u_start, u_end);
    l_end += shape.l_size();
    u_end += is_unsymmetric(s.type) ? shape.u_size() : 0;
  }
  EXPECT_EQ(s.l_size(), l_end);
  EXPECT_EQ(s.u_size(), u_end);
}

/// The lists are closed under elimination, and the updates are exactly those that they imply, each
/// list in the sequence of `order`.
void expect_updates_and_order(const state& s) {
  std::vector<std::vector<std::pair<int, int>>> updates(s.nsuper + 1);
  std::vector<bool> is_done(s.nsuper + 1);
  for (const int supernode : s.order) {
    const std::vector<int> list = list_of(s, supernode);
    ASSERT_EQ(std::ranges::adjacent_find(list, std::greater_equal()), list.end());
    // last_target starts as the supernode itself, which skips its own rows; after that only the
    // first row in each target gets past the exchange. Take the list 4, 5, 9, 10, 12, with 4 and 5
    // its own, 9 and 10 in supernode 7 and 12 in supernode 8: the parent is 7, and the updates
    // have 3 rows for 7 and 1 for 8.
    int parent = 0, last_target = supernode;
    for (auto row = list.begin(); row != list.end(); ++row) {
      const int target = s.column_super[*row - 1];
      if (std::exchange(last_target, target) == target) continue;
      if (parent == 0) parent = target;
      const std::vector<int> above = list_of(s, target);
      // What the list has from this row on must be in the target's list too, or an update would
      // have no place to go. The target must not be done yet, so sources come before targets in
      // order.
      ASSERT_TRUE(std::includes(above.begin(), above.end(), row, list.end()));
      ASSERT_FALSE(is_done[target]);
      updates[target].emplace_back(supernode, list.end() - row);
    }
    EXPECT_EQ(s.super_parent[supernode - 1], parent);
    is_done[supernode] = true;
  }
  for (int supernode = 1; supernode <= s.nsuper; ++supernode) {
    std::vector<std::pair<int, int>> listed;
    for (int e = s.update_start[supernode - 1]; e < s.update_start[supernode]; ++e) {
      listed.emplace_back(s.update_super[e], s.update_rows[e]);
    }
    EXPECT_TRUE(is_done[supernode]);
    EXPECT_EQ(listed, updates[supernode]);
    EXPECT_EQ(s.update_count[supernode - 1], std::ssize(listed));
  }
}

/// The node through the exported function, which must agree with the table by levels.
supernode_range node_at(const state& s, int leaf, int level) {
  // The shifts clear the lowest bits and give the first leaf below the node: for leaf 6 on level 2
  // it is 6 >> 2 << 2 = 4.
  const int levels = tree_levels_of(s.parts), first_leaf = leaf >> level << level;
  supernode_range node;
  EXPECT_EQ(zeb_kiv_get_ddist_bounds(&node.first, &node.last, s.ddist.data(), &first_leaf, &s.parts,
                                     &level, &levels),
            0);
  EXPECT_EQ(node, pair_at(&s.ddist[level_table], leaf * levels + level));
  return node;
}

void expect_sound_tree(const state& s) {
  const int levels = tree_levels_of(s.parts);
  int next = 1;
  const auto expect_next = [&](supernode_range node) {
    EXPECT_EQ(node.first, next);
    // An empty node has last = first - 1, which leaves next where it was. This happens when a
    // single row is spread over eight leaves.
    EXPECT_GE(node.last, next - 1);
    next = node.last + 1;
  };
  for (int leaf = 0; leaf < s.parts; ++leaf) expect_next(node_at(s, leaf, 0));
  const supernode_range inner = {next, s.nsuper};
  for (int leaf = 0; leaf < s.parts; ++leaf) {
    // An inner node gets its numbers once its last leaf has been passed. With four leaves, leaf 1
    // closes a node on level 1, and leaf 3 closes another on level 1 and then the root on level 2.
    for (int level = 1; (leaf + 1) % (1 << level) == 0; ++level)
      expect_next(node_at(s, leaf, level));
  }
  EXPECT_EQ(next, s.nsuper + 1);
  EXPECT_EQ(pair_at(s.ddist.data(), s.parts),
            s.parts > 1 ? inner : (supernode_range{s.nsuper, s.nsuper}));

  for (int leaf = 0; leaf < s.parts; ++leaf) {
    std::set<int> on_branch = {0};
    for (int level = levels - 1; level >= 0; --level) {
      const supernode_range node = node_at(s, leaf, level);
      // The walk goes from the root down to the leaf, and backwards within a node, so that a
      // parent is seen before its children. A parent off this branch would tie the leaf to a node
      // that is not above it.
      for (int supernode = node.last; supernode >= node.first; --supernode) {
        EXPECT_TRUE(on_branch.contains(s.super_parent[supernode - 1]));
        on_branch.insert(supernode);
      }
    }
  }
}

/// Every stored entry or block goes, once, to its own place.
void expect_assembly_lists(const state& s) {
  const matrix_pattern& a = s.has_variable_blocks() ? s.vbsr_pattern : s.pattern;
  std::map<int, std::pair<int, int>> expected, found;
  for (int row = 1; row <= s.n; ++row) {
    const int i = s.iperm[(s.is_scaled() ? s.match_iperm[row - 1] : row) - 1];
    for (int e = a.ia[row - 1]; e < a.ia[row]; ++e) expected[e] = {i, s.iperm[a.ja[e - 1] - 1]};
  }
  // assembly_source has the entries for the lower part first, and those for the upper part follow
  // from this place on.
  const int in_l = s.assembly_start[s.n] - 1;
  for (int column = 1; column <= s.n; ++column) {
    const int supernode = s.column_super[column - 1];
    const std::vector<int> list = list_of(s, supernode);
    for (int k = s.assembly_start[column - 1] - 1; k < s.assembly_start[column] - 1; ++k) {
      // The distance of the target from the start of the column's values is the place in the list.
      // A negative target means that the entry is stored mirrored, so row and column change places
      // below.
      const int row = list.at(std::abs(s.assembly_target[k]) - s.value_start[column - 1]);
      found[s.assembly_source[k]] =
          s.assembly_target[k] < 0 ? std::pair(column, row) : std::pair(row, column);
      EXPECT_EQ(s.assembly_scale[k],
                s.is_scaled() ? s.match_perm[s.perm[row - 1] - 1] : s.perm[row - 1]);
    }
    if (!is_unsymmetric(s.type)) continue;
    for (int k = s.u_assembly_start[column - 1] - 1; k < s.u_assembly_start[column] - 1; ++k) {
      const offset below = s.u_assembly_target[k] - s.u_value_start[column - 1];
      // The upper part leaves out the diagonal block, so its first value belongs to the list entry
      // after the supernode's own columns: with 3 columns, below = 0 means list[3].
      found[s.assembly_source[in_l + k]] = {
          column, list.at(s.layout().shape_of(supernode).columns + below)};
    }
  }
  EXPECT_EQ(found, expected);
}

void expect_sound_analysis(const state& s, const csr_matrix<>& whole, double slack = 2.5) {
  expect_room_for_factor(s, whole, slack);
  expect_packed_panels(s);
  expect_updates_and_order(s);
  expect_sound_tree(s);
  expect_assembly_lists(s);
}

TEST(structure, holds_the_factor_of_every_shape_in_a_sound_tree) {
  for (const auto& [name, pattern] : shapes()) {
    for (const int type : {2, 11}) {
      for (const int parts : {1, 2, 8}) {
        SCOPED_TRACE(describe(name, "type", type, "parts", parts));
        const csr_matrix<> whole = matrix_of_type<double>(type, pattern);
        // Two leaves go with width 0, which leaves the choice to the solver, up to 128. The other
        // cases ask for at most 5.
        const int width = parts == 2 ? 0 : 5;
        solver<double> s(type, whole, {{ZEB_KIV_TREE_PARTS, parts}, {ZEB_KIV_PANEL_WIDTH, width}});
        ASSERT_EQ(s.run(11), 0);
        EXPECT_EQ(s.state().parts, parts);
        EXPECT_LE(s.state().widest_panel, width > 0 ? width : 128);
        expect_sound_analysis(s.state(), whole);
      }
    }
  }
}

TEST(structure, does_not_depend_on_which_routines_found_graph_and_counts) {
  const csr_matrix<> whole = matrix_of_type<double>(2, grid{21, 18});
  std::set<std::vector<int>> lists;
  on_each_thread_count([&] {
    for (const int path : {ZEB_KIV_FACTOR_TASK_QUEUE, ZEB_KIV_FACTOR_CONTEXT}) {
      solver<double> s(2, whole, {{ZEB_KIV_TREE_PARTS, 4}, {ZEB_KIV_FACTOR_PATH, path}});
      ASSERT_EQ(s.run(11), 0);
      lists.emplace(s.state().row_index.begin(), s.state().row_index.end());
    }
  });
  EXPECT_EQ(lists.size(), 1u);
}

TEST(structure, has_as_many_balanced_leaves_as_the_threads_allow) {
  const csr_matrix<> whole = matrix_of_type<double>(2, grid{90, 90});
  on_each_thread_count([&] {
    solver<double> s(2, whole);
    ASSERT_EQ(s.run(11), 0);
    const state& found = s.state();
    // The largest power of two that does not exceed the threads: six threads give four leaves.
    ASSERT_EQ(found.parts, std::bit_floor(unsigned(zeb_serv_get_max_threads())));
    std::vector<offset> values;
    for (int leaf = 0; leaf < found.parts; ++leaf) {
      const supernode_range node = node_at(found, leaf, 0);
      values.push_back(found.value_start[found.super_start[node.last] - 1] -
                       found.value_start[found.super_start[node.first - 1] - 1]);
    }
    EXPECT_LE(std::ranges::max(values), 2 * std::ranges::min(values));
    EXPECT_GE(std::reduce(values.begin(), values.end()), found.l_size() / 2);
  });
}

TEST(structure, doubles_the_leaves_until_each_fits_a_quarter_of_the_panel_stores_budget) {
  // A single thread alone would give one leaf, as the test above has it, so any more of them here
  // come from the memory budget.
  const thread_override one(1);
  solver<double> s(11, matrix_of_type<double>(11, grid{60, 60}),
                   {{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_STORE}, {ZEB_KIV_MEMORY_KIB, 256}});
  ASSERT_EQ(s.run(11), 0);
  const state& found = s.state();
  EXPECT_GT(found.parts, 4);
  EXPECT_LT(found.parts, 128);
  for (int leaf = 0; leaf < found.parts; ++leaf) {
    const supernode_range node = node_at(found, leaf, 0);
    offset values = 0;
    for (int supernode = node.first; supernode <= node.last; ++supernode) {
      const supernode_shape shape = found.layout().shape_of(supernode);
      values += shape.l_size() + shape.u_size();
    }
    // A quarter of 256 KiB is 64 KiB, or 8192 doubles, for both factors of a leaf together.
    EXPECT_LE(values * sizeof(double), 64 * 1024u);
  }
}

TEST(structure, puts_marked_rows_last_in_the_callers_order_and_dense) {
  const csr_matrix<> pattern = grid_matrix({.nx = 9, .ny = 8, .unknowns = 2});
  std::vector<int> every_row(pattern.rows);
  std::iota(every_row.begin(), every_row.end(), 0);
  for (const std::vector<int>& marked : {{0}, {3, 4, 5, 50, 77, 100, 101, 143}, every_row}) {
    for (const int type : {-2, 11}) {
      for (const int blocks : {0, -80}) {
        SCOPED_TRACE(describe(marked.size(), "marked, type", type, "blocks", blocks));
        const csr_matrix<> whole = matrix_of_type<double>(type, pattern);
        solver<double> s(type, whole,
                         {{ZEB_KIV_SCHUR, 1},
                          {ZEB_KIV_BLOCKS, blocks},
                          {ZEB_KIV_MATCHING, 1},
                          {ZEB_KIV_PANEL_WIDTH, 3},
                          {ZEB_KIV_TREE_PARTS, 4}});
        ASSERT_EQ(s.mark(marked).run(11), 0);
        const state& found = s.state();
        // The marked rows are stored as a dense block even where the true factor has no entries,
        // hence the large slack.
        expect_sound_analysis(found, whole, 20);

        const int count = static_cast<int>(marked.size()), first = found.first_marked_supernode();
        ASSERT_EQ(found.ns, count);
        for (int k = 0; k < count; ++k) {
          EXPECT_EQ(found.row_perm()[found.nrows - count + k], marked[k] + 1);
        }
        EXPECT_EQ(found.layout().shape_of(first).first_row, found.nrows - count);
        EXPECT_EQ(found.layout().shape_of(first).height, count);
        EXPECT_TRUE(node_at(found, 0, 2).holds(first));
        for (int k = first; k <= found.nsuper; ++k) EXPECT_EQ(found.order[k - 1], k);
      }
    }
  }
}

TEST(structure, in_blocks_is_that_of_the_expanded_matrix) {
  const csr_matrix<> pattern = grid_matrix({.nx = 8, .ny = 7, .with_corners = true, .unknowns = 3});
  const solver_settings storages[] = {{{ZEB_KIV_BLOCKS, 3}},
                                      {{ZEB_KIV_BLOCKS, 3}, {ZEB_KIV_ZERO_BASED, 1}},
                                      {{ZEB_KIV_BLOCKS, -100}},
                                      {{ZEB_KIV_BLOCKS, -65}},
                                      {{ZEB_KIV_BLOCKS, -100}, {ZEB_KIV_FACTOR_PATH, 3}}};
  for (const solver_settings& storage : storages) {
    for (const int type : {2, 11}) {
      SCOPED_TRACE(describe(testing::PrintToString(storage), "type", type));
      const csr_matrix<> whole = matrix_of_type<double>(type, pattern);
      solver<double> s(type, whole, storage);
      s.a.a.clear();
      ASSERT_EQ(s.set({{ZEB_KIV_PANEL_WIDTH, 24}}).run(11), 0);
      // The grid has 8 * 7 = 56 points with 3 unknowns each, so n is 56 when each point is one
      // block. With -65 the partition must be another one. The block setting has to stand first in
      // each storage, since it is read from there.
      EXPECT_EQ(s.state().n == 56, storage[0].second != -65);
      EXPECT_LE(s.state().widest_panel, 24);
      expect_sound_analysis(s.state(), whole, 4);
    }
  }
}

TEST(structure, is_that_of_the_matched_matrix) {
  const csr_matrix<> ordered = matrix_of_type<double>(11, grid{15, 14});
  csr_matrix<> shuffled{ordered.rows, ordered.rows, 1};
  for (int row = 0; row < ordered.rows; ++row) {
    // Row 0 takes the ordered row 3, row 1 the row 14. As 11 has no common factor with the 210
    // rows, each is taken once, and the matching can bring the dominant entries back to the
    // diagonal.
    ordered.for_each_in_row((11 * row + 3) % ordered.rows,
                            [&](int column, double value) { shuffled.append(column, value); });
    shuffled.end_row();
  }
  solver<double> plain(11, ordered), matched(11, shuffled, {{ZEB_KIV_MATCHING, 1}});
  ASSERT_EQ(plain.run(11), 0);
  ASSERT_EQ(matched.run(11), 0);
  expect_sound_analysis(matched.state(), shuffled);
  EXPECT_EQ(matched.report().factor_entries, plain.report().factor_entries);
}

TEST(structure, joins_no_rows_that_have_no_neighbours) {
  constexpr int n = 50;
  const csr_matrix<> identity = symmetric_pattern(n, [](int, int) { return false; });
  for (const int type : {11, -2}) {
    for (const int route : {ZEB_KIV_FACTOR_AUTOMATIC, ZEB_KIV_FACTOR_CONTEXT}) {
      solver<double> s(type, identity, {{ZEB_KIV_BLOCKS, -80}, {ZEB_KIV_FACTOR_PATH, route}});
      ASSERT_EQ(s.run(11), 0);
      // Two joined rows would store a dense block, with at least one entry more than their two
      // diagonals, so exactly n entries mean that nothing was joined.
      EXPECT_EQ(s.report().factor_entries, n) << describe(type, route);
    }
  }
}

TEST(structure, never_parts_the_rows_of_a_pivot_of_two) {
  // Rows k and k + n have zero diagonals and are coupled strongly, everything else weakly.
  constexpr int n = 60;
  csr_matrix<> whole = symmetric_pattern(
      2 * n, [](int i, int j) { return j == i + n || (j < n && (j == i + 1 || j == i + 8)); });
  for (int i = 0; i < 2 * n; ++i) {
    for (int e = whole.ia[i]; e < whole.ia[i + 1]; ++e) {
      whole.a[e] = whole.ja[e] == i ? 0 : std::abs(whole.ja[e] - i) == n ? 1 : 0.01;
    }
  }
  for (const int width : {1, 3, 0}) {
    solver<double> s(-2, whole, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PANEL_WIDTH, width}});
    ASSERT_EQ(s.run(11), 0);
    const state& found = s.state();
    expect_sound_analysis(found, whole, 4);
    for (int k = 0; k < n; ++k) {
      // Both rows of a strongly coupled pair must lie in one supernode, even at a panel width of
      // 1, because with zero diagonals they can be pivots only together.
      EXPECT_EQ(found.column_super[found.iperm[k] - 1], found.column_super[found.iperm[k + n] - 1]);
    }
  }
}

}  // namespace
}  // namespace zeb::test
