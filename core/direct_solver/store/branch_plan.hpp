/// How a factorization on the panel store walks the tree: its storage mode, and the tables of the
/// subtree schedule. Levels, leaves and nodes count from 1.
#pragma once

#include "zeb_core/direct_solver/panel_store.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

struct branch_plan {
  /// For a buffer of `capacity` values of L.
  branch_plan(const factor_structure& structure, offset capacity);

  int levels;
  int mode = storage_mode::resident;
  array<int> node_range;  ///< The first and the last supernode of each node.
  /// See structure_key.
  array<int> stage_levels, branch_nodes, final_visit, window_node, window_depth;
};

}  // namespace zeb::direct_solver
