/// The sequence in which workers take the supernodes, and who updates whom.
///
/// Neighbours in the queue should neither wait for each other nor write side by side in memory. So
/// the small subtrees are dealt to many lanes, each of which goes through its own in the order of
/// the numbering, while they are in the cache, and the queue takes from the lanes in turn. The rest
/// of the tree follows by height. On a square grid that is a tenth faster than going by height
/// within cache-sized groups; the number of lanes hardly matters.

#include "core/direct_solver/structure/fronts.hpp"

namespace zeb::direct_solver {
namespace {

/// Supernodes count from 0 in the next three functions.
struct subtrees {
  array<offset> values;
  array<int> supernodes, height;
};

subtrees measure_subtrees(const factor_structure& factor) {
  const factor_layout layout = factor.layout();
  const int nsuper = factor.nsuper;
  subtrees below{array<offset>(nsuper, 0), array<int>(nsuper, 1), array<int>(nsuper, 0)};
  for (int s = 0; s < nsuper; ++s) {
    below.values[s] += layout.shape_of(s + 1).l_size();
    const int parent = factor.super_parent[s] - 1;
    if (parent < 0) continue;
    below.values[parent] += below.values[s];
    below.supernodes[parent] += below.supernodes[s];
    below.height[parent] = std::max(below.height[parent], below.height[s] + 1);
  }
  return below;
}

/// The lane of each supernode, or -1 above the small subtrees. Each goes to the shortest lane.
array<int> deal_to_lanes(const factor_structure& factor, const subtrees& below, int lanes) {
  const offset most_values = std::min<offset>(1 << 16, factor.l_size() / (4 * lanes));
  const int unmarked = factor.first_marked_supernode() - 1;
  const auto is_small = [&](int s) {
    return s >= 0 && s < unmarked && below.values[s] <= most_values;
  };
  array<int> lane(factor.nsuper, -1), length(lanes, 0);
  for (int s = 0; s < unmarked; ++s) {
    if (!is_small(s) || is_small(factor.super_parent[s] - 1)) continue;
    lane[s] = static_cast<int>(std::ranges::min_element(length) - length.begin());
    length[lane[s]] += below.supernodes[s];
  }
  for (int s = unmarked - 1; s >= 0; --s) {
    if (is_small(factor.super_parent[s] - 1)) lane[s] = lane[factor.super_parent[s] - 1];
  }
  return lane;
}

void find_order(factor_structure& factor) {
  const int nsuper = factor.nsuper, unmarked = factor.first_marked_supernode() - 1;
  const int lanes = 4 * std::clamp(factor.parts, 8, 64);
  const subtrees below = measure_subtrees(factor);
  const array<int> lane = deal_to_lanes(factor, below, lanes);

  array<int> round(nsuper), length(lanes, 0);
  for (int s = 0; s < unmarked; ++s) {
    if (lane[s] >= 0) round[s] = length[lane[s]]++;
  }
  const int first_by_height = std::ranges::max(length);
  const int last_round = first_by_height + std::ranges::max(below.height) + 1;
  for (int s = 0; s < nsuper; ++s) {
    if (lane[s] < 0) round[s] = s < unmarked ? first_by_height + below.height[s] : last_round;
  }
  const buckets by_round(nsuper, last_round + 1, [&](int s) { return round[s]; });
  factor.order.resize(nsuper);
  for (int k = 0; k < nsuper; ++k) factor.order[k] = by_round.all()[k] + 1;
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
