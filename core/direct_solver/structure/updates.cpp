/// The sequence in which workers take the supernodes, and who updates whom.
///
/// Supernodes go by their height in the tree, so that neighbours in the queue do not wait for each
/// other. Near the leaves that would push every panel out of the cache before it is used again, so
/// there it is done within one group of subtrees after another.

#include "core/direct_solver/structure/fronts.hpp"

namespace zeb::direct_solver {
namespace {

/// The values of a group, and of the largest subtree that may join one. On a 1000 x 1000 grid
/// groups of a quarter and of four times this size factorized a tenth to a quarter slower.
constexpr offset group_values = 1 << 18, subtree_values = group_values / 16;

/// The group of each supernode (from 0 here), with the marked ones in the last and the rest of the
/// top of the tree in the one before. Returns the number of groups.
int find_groups(const factor_structure& factor, array<int>& group) {
  const factor_layout layout = factor.layout();
  const int unmarked = factor.first_marked_supernode() - 1;
  array<offset> values(factor.nsuper, 0);
  for (int s = 0; s < unmarked; ++s) {
    values[s] += layout.shape_of(s + 1).l_size();
    if (factor.super_parent[s] > 0) values[factor.super_parent[s] - 1] += values[s];
  }
  const auto is_low = [&](int s) { return s >= 0 && s < unmarked && values[s] <= subtree_values; };

  offset grouped = 0;
  for (int s = 0; s < unmarked; ++s) {
    if (!is_low(s) || is_low(factor.super_parent[s] - 1)) continue;
    group[s] = static_cast<int>(grouped / group_values);
    grouped += values[s];
  }
  const int top = static_cast<int>(grouped / group_values) + 1;
  for (int s = factor.nsuper - 1; s >= 0; --s) {
    if (!is_low(s)) {
      group[s] = s < unmarked ? top : top + 1;
    } else if (is_low(factor.super_parent[s] - 1)) {
      group[s] = group[factor.super_parent[s] - 1];
    }
  }
  return top + 2;
}

void find_order(factor_structure& factor) {
  const int nsuper = factor.nsuper;
  array<int> height(nsuper, 0), group(nsuper);
  for (int s = 0; s < nsuper; ++s) {
    const int parent = factor.super_parent[s] - 1;
    if (parent >= 0) height[parent] = std::max(height[parent], height[s] + 1);
  }
  const int groups = find_groups(factor, group);
  const buckets by_height(nsuper, std::ranges::max(height) + 1, [&](int s) { return height[s]; });
  const buckets by_group(nsuper, groups, [&](int k) { return group[by_height.all()[k]]; });
  factor.order.resize(nsuper);
  for (int k = 0; k < nsuper; ++k) factor.order[k] = by_height.all()[by_group.all()[k]] + 1;
}

/// Calls body(ancestor, first, end) for each run [first, end) of a supernode's row list that lies
/// in the columns of one ancestor.
template <class Body>
void for_each_target(const factor_structure& factor, int supernode, Body body) {
  const int* const rows = &factor.row_index[factor.index_start[supernode - 1] - 1];
  const int length = factor.index_start[supernode] - factor.index_start[supernode - 1];
  for (int end = factor.super_start[supernode] - factor.super_start[supernode - 1]; end < length;) {
    const int first = end, ancestor = factor.column_super[rows[first] - 1];
    while (end < length && rows[end] < factor.super_start[ancestor]) ++end;
    body(ancestor, first, end);
  }
}

void count_updates(factor_structure& factor) {
  const factor_layout layout = factor.layout();
  factor.update_start = array<int>(factor.nsuper + 1, 0);
  for (int s = 1; s <= factor.nsuper; ++s) {
    const supernode_shape shape = layout.shape_of(s);
    for_each_target(factor, s, [&](int ancestor, int first, int end) {
      ++factor.update_start[ancestor];
      const offset top = layout.panel_row_of(s, first);
      const offset bottom = end < shape.list_length ? layout.panel_row_of(s, end) : shape.height;
      factor.largest_update =
          std::max(factor.largest_update, (shape.height - top) * (bottom - top));
    });
  }
  sum_up(factor.update_start, 0);
}

/// Filled in the sequence of `order`, so that a worker waits last for what finishes last.
void list_updates(factor_structure& factor) {
  factor.update_count = array<int>(factor.nsuper, 0);
  factor.update_super.resize(factor.update_start.back());
  factor.update_rows.resize(factor.update_start.back());
  for (const int s : factor.order) {
    const int length = factor.index_start[s] - factor.index_start[s - 1];
    for_each_target(factor, s, [&](int ancestor, int first, int) {
      const int slot = factor.update_start[ancestor - 1] + factor.update_count[ancestor - 1]++;
      factor.update_super[slot] = s;
      factor.update_rows[slot] = length - first;
    });
  }
}

}  // namespace

void plan_updates(factor_structure& factor) {
  find_order(factor);
  count_updates(factor);
  list_updates(factor);
}

}  // namespace zeb::direct_solver
