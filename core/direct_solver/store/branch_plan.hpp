/// How a factorization on the panel store walks the tree: its storage mode, and the tables of the
/// subtree schedule. Levels, leaves and nodes count from 1.
#pragma once

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

namespace storage_mode {
enum : int {
  resident = 0,   ///< The buffer holds the whole factor, and there is no file.
  one_panel = 2,  ///< Some node of the tree does not fit the buffer.
  branches = 3
};
}  // namespace storage_mode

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
