/// The routes of a factorization, each of which fills the arguments of its driver.
///
/// A route finds the state's pivot thresholds set. It adds to the counts, and returns 0, an error
/// of the installed header or, for a matrix that is not positive definite, the caller's block
/// column. It may throw std::bad_alloc.
#pragma once

#include "entry/direct_solver/phases.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"

namespace zeb::direct_solver {

template <class T>
int factor_by_task_queue(solver_call<T>& call, pivot_counts& counts);

template <class T>
int factor_by_many_core(solver_call<T>& call, pivot_counts& counts);

template <class T>
int factor_by_context(solver_call<T>& call, pivot_counts& counts);

template <class T>
int factor_by_panel_store(solver_call<T>& call, pivot_counts& counts);

/// In phases 13 and 23 it solves as well, if that is routed here too.
template <class T>
int factor_by_fused(solver_call<T>& call, pivot_counts& counts);

/// The values that the assembly lists name.
template <class T>
const T* values_to_assemble(solver_call<T>& call) {
  return call.state.has_variable_blocks() ? values_in_variable_blocks(call) : call.values();
}

/// The drivers' `ready` array, which carries the orientation of the blocks in.
inline array<int> ready_counts_for(const solver_state_base& state) {
  array<int> ready(std::max(state.nsuper, 1));
  ready[0] = state.block_orientation;
  return ready;
}

}  // namespace zeb::direct_solver

/// Instantiates a route for the four element types, inside the namespace.
#define ZEB_INSTANTIATE_FACTOR_ROUTE(name)                           \
  template int name(solver_call<float>&, pivot_counts&);             \
  template int name(solver_call<double>&, pivot_counts&);            \
  template int name(solver_call<zeb_complex_float>&, pivot_counts&); \
  template int name(solver_call<zeb_complex_double>&, pivot_counts&);
