/// A factor on disk as the context drivers keep it: one range of supernodes at a time lies in the
/// context's buffers, and the factor's store is a plain `panel_files`.
#pragma once

#include "core/direct_solver/store/panel_files.hpp"
#include "zeb_core/direct_solver/supernode_step.hpp"

namespace zeb::direct_solver {

/// Gives the current factor its files and its pivots, and the context its buffers. They take most
/// of the budget; the rest is for earlier panels to pass through.
template <class T>
void obtain_factor_on_disk(solver_state<T>& state);

inline panel_files& files_of(const context_base& context) {
  return with_whole_state(*context.owner, [](auto& state) {
    return std::ref(static_cast<panel_files&>(*state.fact_cur->store));
  });
}

/// A view in which the supernodes from `first` on lie at the start of the buffers. No earlier one
/// may be reached through it.
template <class T>
factor_view<T> in_buffers(factor_view<T> factor, const ooc_buffers<T>& ooc, int first) {
  factor.factor_values = ooc.l_buffer.data() - stream_start(factor.layout, l_stream, first);
  if (ooc.u_buffer) {
    factor.u_values = ooc.u_buffer.data() - stream_start(factor.layout, u_stream, first);
  }
  return factor;
}

/// Applies to a range in the buffers the updates of the descendants in `earlier`, each of which is
/// read once; before that it loads the range, if asked to. Returns 0, -2 or ZEB_KIV_DISK.
template <class T>
int assemble_range(solver_context<T>& context, const factorization<T>& job, supernode_range range,
                   bool loads, supernode_range earlier, int threads) noexcept;

}  // namespace zeb::direct_solver
