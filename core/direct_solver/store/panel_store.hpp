/// The store behind the services of zeb_core/direct_solver/panel_store.hpp.
///
/// The factor's `factor_values` and `u_values` are its buffers. If the factor fits the budget they
/// hold all of it, and nothing is ever copied. All lists of indices stay in the state: a driver
/// that gets the state's `row_index` as its buffer finds every row list in its place.
#pragma once

#include "core/direct_solver/store/branch_plan.hpp"
#include "core/direct_solver/store/panel_files.hpp"
#include "zeb_core/direct_solver/panel_store.hpp"

namespace zeb::direct_solver {

/// The update lists turned round: for each supernode the first column of every ancestor that it
/// updates, and how many of its rows lie in or below that ancestor. `start` counts from 1.
struct target_lists {
  explicit target_lists(const factor_structure& structure);

  array<int> start, column, trail;
  int longest = 0;
};

/// Which panels of one stream lie where in its buffer: the nodes of a branch from the top down, and
/// behind them a window. A node lies on every branch until its last, under the same nodes, and so
/// never moves.
class panel_buffer {
 public:
  struct run {
    supernode_range range;
    offset place;  ///< From 0.
  };

  panel_buffer(const factor_layout& layout, int stream, offset capacity)
      : layout_(layout), stream_(stream), capacity_(capacity) {}

  void clear_branch() { nodes_ = 0, branch_size_ = unwritten_ = 0; }
  void clear_window() { window_ = {{1, 0}, 0}; }

  /// Puts a node below the others; false if it does not fit.
  bool add_node(supernode_range node);

  /// The part of a range, from its front or from its back, that fits the window.
  supernode_range fitting(supernode_range range, bool forward) const;

  /// Returns the window's place.
  offset set_window(supernode_range range);

  /// Where a supernode's panel begins, from 0; negative if it is not resident.
  offset place_of(int supernode) const;

  /// Takes note of a finished panel of the branch, and returns how many values are due to be
  /// written now; they end with that panel. A node is finished in order, so its small panels can
  /// wait for each other, but not beyond its last.
  offset due_after(int supernode, offset least_write);

 private:
  factor_layout layout_;
  int stream_;
  offset capacity_;

  std::array<run, tree_levels_of(most_tree_parts)> branch_ = {};
  int nodes_ = 0;
  offset branch_size_ = 0, unwritten_ = 0;
  run window_ = {{1, 0}, 0};
};

struct panel_store : attachment {
  /// For a state in point storage; throws std::bad_alloc.
  panel_store(const solver_state_base& state, offset element_size);

  bool is_resident() const { return plan.mode == storage_mode::resident; }

  file_extent extent_of(int stream, supernode_range range) const {
    return file_extent_of(layout, stream, range, element_size);
  }

  /// Forgets what an earlier factorization has left. The files stay, with their pages.
  void start_over();

  /// The values that the buffer of a stream must hold.
  offset buffer_size(int stream) const;

  /// Where in its buffer a driver has the L panel of the supernode that it works on; from 0.
  offset place_in_hand(int supernode) const;

  const factor_structure& structure;
  const factor_layout layout;
  const offset element_size, capacity;
  const branch_plan plan;
  const target_lists targets;
  array<std::byte> diagonal_record;

  /// Complete but for `phase_word` and `fused_switch`, which belong to a call.
  ooc_control control;
  panel_files files;
  std::array<panel_buffer, 2> buffers;
};

/// Of a factor whose route is the panel store.
template <class T>
panel_store& panel_store_of(const numeric_factor<T>& factor) {
  return static_cast<panel_store&>(*factor.store);
}

/// The most entries that one supernode has in assembly lists with these starts; 0 without any.
int longest_assembly_list(const factor_structure& structure, const array<int>& start);

}  // namespace zeb::direct_solver
