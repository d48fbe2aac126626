/// A front is a group of columns that share one row list. The supernodes are the fronts, the wide
/// ones cut into pieces. Here everything counts from 0, and in blocks.
#pragma once

#include "core/direct_solver/structure/structure.hpp"

namespace zeb::direct_solver {

struct front {
  int columns;
  int below;   ///< The rows of its list that are not its own columns.
  int parent;  ///< A later front, or -1.
};

struct front_forest {
  array<front> fronts;
  array<int> front_of;  ///< For each column of the ordered graph.
  bool has_marked;      ///< The last front is that of the marked rows.

  int size() const { return static_cast<int>(fronts.size()); }

  buckets children() const {
    return {size(), size(), [this](int child) { return fronts[child].parent; }};
  }
};

/// The fundamental supernodes, small ones merged into their parents. They are in postorder.
front_forest find_fronts(const graph_context& graph, const structure_options& options,
                         double rows_in_block);

/// For each front its node in the numbering of tree.hpp, with the nodes' number of leaves.
struct tree_cut {
  int parts;
  array<int> node_of;
};

tree_cut cut_tree(const front_forest& forest, int parts, offset most_in_leaf);

/// Numbers the columns node by node, cuts the fronts into supernodes and fills their row lists.
void lay_out_supernodes(const graph_context& graph, const structure_options& options,
                        const front_forest& forest, const tree_cut& cut, factor_structure& factor);

/// Fills `order` and the update lists of a factor whose layout is complete.
void plan_updates(factor_structure& factor);

}  // namespace zeb::direct_solver
