/// How a fused routine deals the nodes of the tree to its shares, each of which has an area for
/// the partial sums of the top rows. One thread does the work of all shares, level by level.
#pragma once

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/tree.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {

class tree_schedule {
 public:
  /// There is a single node if the tree is not to be followed, or has more leaves than the shares
  /// can take in pairs.
  tree_schedule(const solver_state_base& state, int threads, bool follows_tree)
      : ddist_(state.ddist.data()),
        nsuper_(state.nsuper),
        shares_(threads == 1 ? 1 : threads - threads % 2),
        parts_(follows_tree && is_power_of_two(state.nparts) && state.nparts <= 2 * shares_
                   ? state.nparts
                   : 1),
        top_col0_(parts_ == 1 ? 0 : state.super_start[top().first - 1] - 1) {}

  int shares() const { return shares_; }
  int levels() const { return tree_levels_of(parts_); }
  int nodes_at(int level) const { return parts_ >> level; }

  /// Whether two neighbouring leaves have one share.
  bool pairs_leaves() const { return shares_ != parts_; }

  /// All nodes above the leaves, and the rows before them.
  supernode_range top() const { return pair_at(ddist_, parts_); }
  int top_col0() const { return top_col0_; }

  supernode_range node(int level, int index) const {
    if (parts_ == 1) return {1, nsuper_};
    const int first_leaf = index << level, count = levels();
    if (level == 0) return pair_at(ddist_ + level_table, first_leaf * count);
    supernode_range range;
    zeb_kiv_get_ddist_bounds(&range.first, &range.last, ddist_, &first_leaf, &parts_, &level,
                             &count);
    return range;
  }

  /// The shares of the leaves below a node. The node itself uses the area of the first.
  share group_of(int level, int index) const {
    const int leaves_per_share = pairs_leaves() ? 2 : 1;
    return {(index << level) / leaves_per_share, std::max(1, (1 << level) / leaves_per_share)};
  }

  /// Calls body(node, its group) for the nodes of a level that are not empty.
  template <class Body>
  void for_each_node(int level, Body body) const {
    for (int index = 0; index < nodes_at(level); ++index) {
      const supernode_range range = node(level, index);
      if (!range.empty()) body(range, group_of(level, index));
    }
  }

 private:
  const int* ddist_;
  int nsuper_, shares_, parts_, top_col0_;
};

}  // namespace zeb::direct_solver
