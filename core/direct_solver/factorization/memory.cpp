/*
 * Allocates the panels and pivots of the current factor, if they are not there yet, and resets
 * interchanges. `obtain_factor` asks for the L array and then the U array through the exported
 * `zeb_kiv_alloc_data`, which reports nothing; an empty L array afterwards is the sign of failure.
 */
#include "core/direct_solver/factorization/memory.hpp"

#include <numeric>

#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"

namespace zeb::direct_solver {
namespace {

constexpr int l_array = 8, u_array = 9;

/// The panels' pages stay untouched: the workers' loads fault them in, side by side.
template <class T>
void obtain_array(int number, solver_state<T>& state) {
  numeric_factor<T>& factor = *state.fact_cur;
  // An array that is there is kept, and its bytes are not added again.
  if (number == l_array && !factor.factor_values) {
    factor.pivots = no_interchanges(state);
    factor.factor_values = array<T>(state.l_size() + state.entries());
    // The U array is only tried once L is there, so a refused L is not followed by a lone U.
    state.context.add_bytes(factor.factor_values.bytes());
  } else if (number == u_array && factor.factor_values && !factor.u_values &&
             is_unsymmetric(state.type)) {
    factor.column_pivots = no_interchanges(state);
    factor.u_values = array<T>(state.u_size());
    state.context.add_bytes(factor.u_values.bytes());
  }
}

void alloc_data(int number, int, solver_state_base* base) {
  with_whole_state(*base, [number](auto& state) {
    try {
      obtain_array(number, state);
    } catch (const std::bad_alloc&) {
      // Also when U was refused: giving up L is what tells `obtain_factor`.
      state.context.release(state.fact_cur->factor_values);
    }
  });
}

}  // namespace

void forget_interchanges(const factor_structure& structure, const array<int>& pivots) {
  const factor_layout layout = structure.layout();
  for (int s = 0; s < structure.nsuper; ++s) {
    // Counting restarts in each supernode, so one with three rows gets 1, 2, 3: each row changes
    // places with itself.
    std::iota(pivots.data() + layout.first_row_of(layout.super_start[s]),
              pivots.data() + layout.first_row_of(layout.super_start[s + 1]), 1);
  }
}

array<int> no_interchanges(const factor_structure& structure) {
  array<int> pivots(structure.nrows);
  forget_interchanges(structure, pivots);
  return pivots;
}

template <class T>
void obtain_factor(solver_state<T>& state) {
  zeb_kiv_alloc_data(l_array, 0, &state);
  zeb_kiv_alloc_data(u_array, 0, &state);
  if (!state.fact_cur->factor_values) throw std::bad_alloc();
}

#define ZEB_INSTANTIATE(p, T, R) template void obtain_factor(solver_state<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver

ZEB_DEFINE(zeb_kiv_alloc_data, 3, zeb::direct_solver::alloc_data)
