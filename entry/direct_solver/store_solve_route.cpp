/// The route of the solves with a factor in the panel store.

#include "core/direct_solver/store/panel_store.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/substitution.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// Solves in place in x, with the driver of the type. The outcome is in the control record.
template <class T>
void run_driver(const solve_pass<T>& pass, T* work, ooc_control& control) {
  const solver_state<T>& state = pass.state();
  const factor_view<T> factor = state.view_of(pass.call.factor());
  const int* const trans = &state.control[control_entry::transpose];
  const int diagonal_pivoting = diagonal_pivoting_of(state.type, state.params[ZEB_KIV_PIVOTING]);
  const auto call = [&](auto driver, auto... arguments) {
    driver(&state.n, &pass.call.nrhs, &state.tallest_panel, nullptr, &state.nsuper, nullptr,
           state.super_start.data(), state.index_start.data(), state.row_index.data(),
           state.value_start.data(), factor.factor_values, arguments..., nullptr, nullptr,
           &state.control[control_entry::solve_mode], &control);
  };

  if (is_positive_definite(state.type)) {
    call(ooc_solves<T>::cholesky, trans, nullptr, pass.x, work);
  } else if (is_indefinite(state.type)) {
    call(is_hermitian(state.type) ? ooc_solves<T>::hermitian_ldl : ooc_solves<T>::symmetric_ldl,
         trans, factor.pivots, pass.x, work, &diagonal_pivoting);
  } else if (state.settings.row_pivots_only) {
    call(ooc_solves<T>::row_pivots_lu, state.u_value_start.data(), factor.u_values, trans,
         factor.pivots, pass.x, work);
  } else {
    call(ooc_solves<T>::complete_lu, state.u_value_start.data(), factor.u_values, trans,
         factor.pivots, factor.column_pivots, pass.x, work);
  }
}

/// Between single steps the drivers keep the interchanges of L D L' applied, and the caller gets
/// them undone. Bunch and Kaufman's encoding includes that of plain interchanges.
template <class T>
void move_interchanges(const solve_pass<T>& pass, void (*move)(int, const int*, vectors<T>)) {
  const solver_state<T>& state = pass.state();
  if (!is_indefinite(state.type)) return;
  const vectors<T> x{pass.x, pass.call.nrhs, state.n};
  const factor_layout layout = state.layout();
  for (int supernode = 1; supernode <= state.nsuper; ++supernode) {
    const supernode_shape s = layout.shape_of(supernode);
    move(s.width, &pass.call.factor().pivots[s.first_row], x.from_row(s.first_row));
  }
}

}  // namespace

template <class T>
int solve_from_store(const solve_pass<T>& pass) {
  const solver_state<T>& state = pass.state();
  const int phase = pass.call.phase;
  // Only the first pass finds its forward step done: the corrections of a refinement need theirs.
  const bool is_swept = std::exchange(pass.call.has_swept_forward, false);
  const array<T> work(elements(state.tallest_panel, pass.call.nrhs));
  if (!is_swept) gather_columns(pass);
  if (phase == ZEB_KIV_DIAGONAL_STEP || phase == ZEB_KIV_BACKWARD_STEP) {
    move_interchanges(pass, apply_bunch_kaufman_interchanges<T>);
  }

  ooc_control& control = panel_store_of(pass.call.factor()).control;
  control.status = 0;
  control.phase_word = phase;
  control.fused_switch = is_swept ? 0 : 1;
  run_driver(pass, work.data(), control);
  control.fused_switch = 1;
  if (control.status != 0) return control.status;

  if (phase == ZEB_KIV_FORWARD_STEP || phase == ZEB_KIV_DIAGONAL_STEP) {
    move_interchanges(pass, undo_bunch_kaufman_interchanges<T>);
  }
  scatter_columns(pass);
  return ZEB_KIV_SUCCESS;
}

ZEB_SOLVE_ROUTE_INSTANCES(solve_from_store)

}  // namespace zeb::direct_solver
