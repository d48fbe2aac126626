/// The step with D between the two sweeps, over all supernodes and on the calling thread.
#pragma once

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/substitution.hpp"

namespace zeb::direct_solver {

/// For a conjugate system, Bunch-Kaufman's blocks must be conjugated while they are solved with:
/// here, one at a time, if `conjugates_each`, or else by the caller.
template <class T>
void diagonal_step(const solver_state<T>& state, solve_kind kind, vectors<T> x,
                   bool conjugates_each) {
  const factor_view<T> factor = state.view_of(*state.fact_cur);
  for (int number = 1; number <= state.nsuper; ++number) {
    fetch_diagonal_ahead(factor, number, state.nsuper);
    const supernode_view<T> s = factor.supernode(number);
    if (conjugates_each) conjugate_diagonal_block(s);
    solve_with_diagonal(kind, s, x, diagonal_blocks::conjugated);
    if (conjugates_each) conjugate_diagonal_block(s);
  }
}

}  // namespace zeb::direct_solver
