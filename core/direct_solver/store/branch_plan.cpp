#include "core/direct_solver/store/branch_plan.hpp"

#include <algorithm>

#include "core/direct_solver/store/panel_files.hpp"

namespace zeb::direct_solver {
namespace {

/// The values of the heaviest branch over the levels `lowest` to `highest`, which count from 0.
offset heaviest_branch(const factor_structure& structure, int lowest, int highest) {
  const factor_layout layout = structure.layout();
  offset heaviest = 0;
  for (int leaf = 0; leaf < structure.parts; leaf += 1 << lowest) {
    offset values = 0;
    for (int level = lowest; level <= highest; ++level) {
      values += stream_size(layout, l_stream,
                            tree_node(structure.ddist.data(), structure.parts, leaf, level));
    }
    heaviest = std::max(heaviest, values);
  }
  return heaviest;
}

/// Each stage takes as many levels as leave room for a window, which the leaves do not need. Every
/// window costs a pass over the branch, so only a single level may squeeze it to one panel. Empty
/// if even that does not fit.
array<int> plan_stages(const factor_structure& structure, int levels, offset capacity) {
  array<int> stage_levels(1, 1);
  for (int lowest = 0, end = 0; lowest < levels; lowest = end) {
    const auto fits = [&](int highest, offset window) {
      return heaviest_branch(structure, lowest, highest) + (lowest > 0 ? window : 0) <= capacity;
    };
    if (!fits(lowest, structure.largest_panel)) return {};
    const offset wide_window = std::max(structure.largest_panel, capacity / 4);
    for (end = lowest + 1; end < levels && fits(end, wide_window);) ++end;
    stage_levels.push_back(end + 1);
  }
  return stage_levels;
}

}  // namespace

branch_plan::branch_plan(const factor_structure& structure, offset capacity)
    : levels(tree_levels_of(structure.parts)),
      node_range(2 * (2 * structure.parts - 1)),
      stage_levels(plan_stages(structure, levels, capacity)),
      branch_nodes(levels * structure.parts),
      final_visit(levels * structure.parts),
      window_node(2 * structure.parts - 1),
      window_depth(2 * structure.parts - 1) {
  if (structure.l_size() > capacity) {
    mode = stage_levels.empty() ? storage_mode::one_panel : storage_mode::branches;
  }
  for (int leaf = 0; leaf < structure.parts; ++leaf) {
    for (int level = 0; level < levels; ++level) {
      const int node = node_number(structure.parts, leaf, level);
      const int first_leaf = leaf >> level << level;
      const supernode_range range = tree_node(structure.ddist.data(), structure.parts, node);
      node_range[2 * node] = range.first;
      node_range[2 * node + 1] = range.last;
      branch_nodes[leaf * levels + level] = node + 1;
      final_visit[leaf * levels + level] = leaf + 1 == first_leaf + (1 << level);
      window_node[node] = level > 0 ? first_leaf + 1 : 0;
      window_depth[node] = level + 1;
    }
  }
}

}  // namespace zeb::direct_solver
