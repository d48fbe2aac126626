/*
 * Settles how much of a factor is held in memory and keeps track of where each panel lies there.
 * The constructor fixes the capacity, then the plan that depends on it, then the control record
 * built from both. After that, add_node stacks the nodes of a branch, set_window puts a window
 * behind them, and place_of finds a panel in either. The window starts where the branch ends, so
 * the branch has to be complete first.
 */
#include "core/direct_solver/store/panel_store.hpp"

#include <algorithm>
#include <numeric>

namespace zeb::direct_solver {
namespace {

/// A factor that fits the budget as a whole is resident, however it divides into L and U.
offset capacity_for(const solver_state_base& state, offset element_size) {
  // With room for 100 values, L = 70 and U = 30 fit together, although half the budget would not
  // hold L. Returning l_size() then makes the plan choose the resident mode.
  const bool fits = state.l_size() + state.u_size() <= state.settings.memory_bytes / element_size;
  return fits ? state.l_size() : budget_per_stream(state, element_size);
}

}  // namespace

target_lists::target_lists(const factor_structure& structure)
    : start(structure.nsuper + 1, 0),
      column(structure.update_super.size()),
      trail(structure.update_super.size()) {
  // List lengths 2, 0, 1 turn start into 3, 3, 4, 4, one past each list's end; filling brings it
  // to 1, 3, 3, 4. The longest is taken before start[0] grows by one, or it could come out too
  // large.
  for (const int descendant : structure.update_super) ++start[descendant - 1];
  longest = std::ranges::max(start);
  ++start[0];
  std::partial_sum(start.begin(), start.end(), start.begin());

  // Each list is filled from its end, which brings its start into place.
  for (int target = structure.nsuper - 1; target >= 0; --target) {
    for (int e = structure.update_start[target]; e < structure.update_start[target + 1]; ++e) {
      const int slot = --start[structure.update_super[e] - 1] - 1;
      column[slot] = structure.super_start[target];
      trail[slot] = structure.update_rows[e];
    }
  }
}

bool panel_buffer::add_node(supernode_range node) {
  const offset size = stream_size(layout_, stream_, node);
  if (nodes_ == std::ssize(branch_) || branch_size_ + size > capacity_) return false;
  branch_[nodes_++] = {node, branch_size_};
  branch_size_ += size;
  return true;
}

supernode_range panel_buffer::fitting(supernode_range range, bool forward) const {
  return (forward ? leading_run : trailing_run)(layout_, stream_, range, capacity_ - branch_size_);
}

offset panel_buffer::set_window(supernode_range range) {
  window_ = {range, branch_size_};
  return window_.place;
}

offset panel_buffer::place_of(int supernode) const {
  const auto place_in = [&](const run& held) {
    return held.place + stream_size(layout_, stream_, {held.range.first, supernode - 1});
  };
  if (window_.range.holds(supernode)) return place_in(window_);
  for (int node = nodes_ - 1; node >= 0; --node) {
    if (branch_[node].range.holds(supernode)) return place_in(branch_[node]);
  }
  return -1;
}

// With least_write 100, panels of 60, 30 and 20 values give 0, 0 and 110. Panels without values
// are not waited for, and a supernode outside the branch is due at once.
offset panel_buffer::due_after(int supernode, offset least_write) {
  unwritten_ += stream_size(layout_, stream_, {supernode, supernode});
  const bool more_follows = std::any_of(&branch_[0], &branch_[0] + nodes_, [&](const run& node) {
    return node.range.holds(supernode) &&
           stream_size(layout_, stream_, {supernode + 1, node.range.last}) > 0;
  });
  return more_follows && unwritten_ < least_write ? 0 : std::exchange(unwritten_, 0);
}

int longest_assembly_list(const factor_structure& structure, const array<int>& start) {
  int longest = 0;
  for (int s = 0; s < structure.nsuper && !start.empty(); ++s) {
    longest = std::max(
        longest, start[structure.super_start[s + 1] - 1] - start[structure.super_start[s] - 1]);
  }
  return longest;
}

// The control record points at this object, so it must stay where it is, and the state it refers
// to must outlive it.
panel_store::panel_store(const solver_state_base& state, offset element_bytes)
    : structure(state),
      layout(state.layout()),
      element_size(element_bytes),
      capacity(capacity_for(state, element_size)),
      plan(state, capacity),
      targets(state),
      diagonal_record((is_indefinite(state.type) ? 2 : 1) * element_size * state.n),
      control{.panel_bound = state.largest_panel,
              .index_bound = state.longest_list,
              .row_bound = state.longest_list,
              .u_value_offset = longest_assembly_list(state, state.assembly_start),
              .storage_mode = plan.mode,
              .tree_levels = plan.levels,
              .stage_count = std::max(static_cast<int>(plan.stage_levels.size()) - 1, 0),
              .ooc_state = this,
              .structure_id = this},
      buffers{panel_buffer(layout, l_stream, capacity), panel_buffer(layout, u_stream, capacity)} {}

void panel_store::start_over() {
  control.status = 0;
  files.start_over();
  for (panel_buffer& buffer : buffers) {
    buffer.clear_branch();
    buffer.clear_window();
  }
}

offset panel_store::buffer_size(int stream) const {
  return is_resident() ? stream_size(layout, stream, {1, structure.nsuper}) : capacity;
}

// A negative place means that the panel is in neither the branch nor the window.
offset panel_store::place_in_hand(int supernode) const {
  if (is_resident()) return stream_start(layout, l_stream, supernode);
  return plan.mode == storage_mode::one_panel ? 0 : buffers[l_stream].place_of(supernode);
}

}  // namespace zeb::direct_solver
