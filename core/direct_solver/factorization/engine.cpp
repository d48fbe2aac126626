/*
 * Turns a solver state into a job record and runs that job over a range of supernodes.
 * `factorization_of` copies pointers out of the state and keeps the one to `values`, so both must
 * outlive the job, and the state's arrays must stay where they are. `run_factor_engine` first
 * settles which supernodes are queued and which count as ready, then lets its threads draw from
 * one shared queue, and adds up the pivot counts once they are back.
 */
#include "core/direct_solver/factorization/engine.hpp"

#include <algorithm>

#include "core/parallel.hpp"
#include "zeb_core/define.hpp"

namespace zeb::direct_solver {
namespace {

/// The largest update, or panel with an int for each row; behind it the largest diagonal block.
offset update_buffer_blocks(const factor_structure& structure, int block_size) {
  const offset front =
      std::max(structure.largest_update, structure.largest_panel + structure.tallest_panel);
  const offset values = front + offset{structure.widest_panel} * structure.widest_panel;
  // The division rounds down, and the 1 makes up for the remainder: a front of 10 and a widest
  // panel of 3 make 19 values, which in blocks of 2 x 2 gives 19 / 4 + 1 = 5 blocks, room for 20.
  return values / (offset{block_size} * block_size) + 1;
}

/// The supernodes to work on, and the ready counts of the whole range.
struct engine_queue {
  array<int> order, ready;

  /// One thread goes by the numbering, in which a subtree is finished while it is in the cache.
  engine_queue(const factor_structure& structure, const engine_request& request)
      : ready(structure.nsuper) {
    const supernode_range range = request.range;
    order.reserve(range.last - range.first + 1);
    const auto offer = [&](int supernode) {
      const bool is_wanted = request.changed == nullptr || request.changed[supernode - 1] != 0;
      // A supernode that is left out counts as ready from the start; it is never queued, so
      // whoever waited for it would wait forever. Entries outside the range are not set here.
      ready[supernode - 1] = is_wanted ? 0 : 1;
      if (is_wanted) order.push_back(supernode);
    };
    if (request.threads <= 1) {
      for (int supernode = range.first; supernode <= range.last; ++supernode) offer(supernode);
      return;
    }
    for (const int supernode : structure.order) {
      if (range.holds(supernode)) offer(supernode);
    }
  }
};

}  // namespace

template <class T>
factorization<T> factorization_of(const solver_state<T>& state, const T* values) {
  const int type = state.type;
  // With row pivots only, the kind is 0 whatever the type, and the scale below is then null too.
  const int factor_kind = state.settings.row_pivots_only ? 0 : factor_kind_of(type);
  factor_view<T> factor = state.view_of(*state.fact_cur);
  // Only this local view changes. The update buffer below is counted in blocks of the same size,
  // so this has to come first.
  if (state.has_variable_blocks()) factor.layout.block_size = state.largest_block;
  const matrix_assembly<T> matrix{
      .n = state.n,
      .a_values = values,
      .start = state.assembly_start.data(),
      .target = state.assembly_target.data(),
      .u_start = is_unsymmetric(type) ? state.u_assembly_start.data() : nullptr,
      .u_target = state.u_assembly_target.data(),
      .u_value_start = state.u_value_start.data(),
      .source = state.assembly_source.data(),
      .scale = factor_kind == 2 && state.is_scaled() ? state.scale.data() : nullptr,
      .scale_index = state.assembly_scale.data(),
      .value_scale_index = state.pattern.ja.data(),
      .perm = state.perm.data(),
      .conj_sign = conj_sign_of(type),
      .block_orientation = state.block_orientation,
      .vbsr_a_start = state.vbsr_a_start.data(),
      .vbsr_a_stride = state.vbsr_a_stride.data()};
  return {.factor = factor,
          .column_super = state.column_super.data(),
          .updates = {state.update_count.data(), state.update_start.data(),
                      state.update_super.data(), state.update_rows.data()},
          .matrix = matrix,
          .has_u = has_u_of(type),
          .factor_kind = factor_kind,
          .conj_sign = conj_sign_of(type),
          .diagonal_pivoting = diagonal_pivoting_of(type, state.params[ZEB_KIV_PIVOTING]),
          .pivot_threshold = state.pivot_threshold,
          .update_buffer_blocks = update_buffer_blocks(state, factor.layout.block_size),
          .first_marked = state.first_marked_supernode(),
          .marked_pivot_threshold = state.marked_pivot_threshold};
}

template <class T>
int run_factor_engine(const factor_structure& structure, const factorization<T>& job,
                      const engine_request& request, pivot_counts& counts) noexcept {
  if (request.range.empty()) return 0;
  // The queue's arrays may be refused memory, and no exception may leave a noexcept function.
  return unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    const engine_queue items(structure, request);
    const int first = request.range.first;
    // Assembled panels already have the updates from before the range, so their descendants begin
    // at its first supernode. For a range of 5 to 9 with `first_unfactored` 8, they are 5 to 7 if
    // assembled, and otherwise 1 to 7.
    const queue_pass pass{
        .order = items.order,
        .ready = items.ready.data(),
        .first_awaited = first,
        .loads = !request.is_assembled,
        .descendants = {request.is_assembled ? first : 1, request.first_unfactored - 1},
        .first_unfactored = request.first_unfactored};
    queue_result result;
    supernode_queue<T> queue(job, pass, result);
    core::run_sections(std::min(request.threads, static_cast<int>(items.order.size())),
                       [&](int, int) { queue.work([](const supernode_view<T>&) {}); });
    // Reached only after the sections have ended, and also when the status is not 0.
    counts += result.counts();
    return result.status();
  });
}

#define ZEB_INSTANTIATE(p, T, R)                                                   \
  template factorization<T> factorization_of(const solver_state<T>&, const T*);    \
  template int run_factor_engine(const factor_structure&, const factorization<T>&, \
                                 const engine_request&, pivot_counts&) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
