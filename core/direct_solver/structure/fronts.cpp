/// Fundamental supernodes, and their merging: a few stored zeros buy wider panels and fewer
/// updates.

#include "core/direct_solver/structure/fronts.hpp"

#include <numeric>

namespace zeb::direct_solver {
namespace {

/// A column continues the front of the one before if its list is the rest of that one's.
front_forest fundamental_fronts(const graph_context& graph, const structure_options& options) {
  const int n = graph.n, first_marked = n - options.marked;
  const auto count_of = [&](int column) {
    return column >= first_marked ? n - column : graph.column_count[column];
  };

  front_forest forest{{}, array<int>(n), options.marked > 0};
  forest.fronts.reserve(n);
  for (int column = 0; column < n; ++column) {
    const bool continues = column > 0 && column != first_marked &&
                           graph.tree_parent[column - 1] == column &&
                           count_of(column - 1) == count_of(column) + 1;
    if (!continues) forest.fronts.push_back({});
    front& current = forest.fronts.back();
    current = {current.columns + 1, count_of(column) - 1, graph.tree_parent[column]};
    forest.front_of[column] = forest.size() - 1;
  }
  for (front& each : forest.fronts) {
    each.parent = each.parent < n ? forest.front_of[each.parent] : -1;
  }
  return forest;
}

/// The share of zeros that a front of so many scalar columns may hold.
double tolerated_zeros(double width) {
  if (width <= 4) return 0.8;
  if (width <= 16) return 0.5;
  return width <= 48 ? 0.1 : 0.05;
}

/// Merges children into their parents, bottom up; the child that shares most rows is asked first.
/// Returns for each front the one that it was merged into, or itself.
array<int> merge_children(front_forest& forest, double rows_in_block) {
  const buckets children = forest.children();
  array<offset> zeros(forest.size(), 0);
  array<int> merged_into(forest.size());
  std::iota(merged_into.begin(), merged_into.end(), 0);

  for (int parent = 0; parent < forest.size() - forest.has_marked; ++parent) {
    front& whole = forest.fronts[parent];
    std::ranges::sort(children[parent], std::greater(),
                      [&](int child) { return std::pair(forest.fronts[child].below, child); });
    for (const int child : children[parent]) {
      const front& part = forest.fronts[child];
      const offset columns = whole.columns + part.columns;
      const offset entries = columns * (columns + 1) / 2 + columns * whole.below;
      const offset all_zeros = zeros[parent] + zeros[child] +
                               offset{part.columns} * (whole.columns + whole.below - part.below);
      if (all_zeros > tolerated_zeros(columns * rows_in_block) * entries) continue;
      whole.columns += part.columns;
      zeros[parent] = all_zeros;
      merged_into[child] = parent;
    }
  }
  return merged_into;
}

void drop_merged(front_forest& forest, const array<int>& merged_into) {
  array<int> number(forest.size());
  int kept = 0;
  for (int old = 0; old < forest.size(); ++old) {
    if (merged_into[old] != old) continue;
    number[old] = kept;
    forest.fronts[kept++] = forest.fronts[old];
  }
  for (int old = forest.size() - 1; old >= 0; --old) number[old] = number[merged_into[old]];

  forest.fronts.resize(kept);
  for (front& each : forest.fronts) each.parent = each.parent >= 0 ? number[each.parent] : -1;
  for (int& old : forest.front_of) old = number[old];
}

}  // namespace

front_forest find_fronts(const graph_context& graph, const structure_options& options,
                         double rows_in_block) {
  front_forest forest = fundamental_fronts(graph, options);
  drop_merged(forest, merge_children(forest, rows_in_block));
  return forest;
}

}  // namespace zeb::direct_solver
