/// The route of the threaded solve, whose dispatcher gathers and scatters itself.

#include "entry/direct_solver/solve_routes.hpp"
#include "zeb/direct_solver/threaded_solve.h"
#include "zeb_core/direct_solver/names.hpp"

namespace zeb::direct_solver {

// Solves from pass.b to pass.x in a single call for all right-hand sides. The outcome comes back
// in the state's control array.
template <class T>
int solve_by_threaded(const solve_pass<T>& pass) {
  solver_state<T>& state = pass.state();
  const factor_view<T> factor = state.view_of(pass.call.factor());
  const factor_layout& layout = factor.layout;
  // A solve that does not overwrite b is given a work array: the spare of the pass if there is
  // one, else nrows elements held until this call returns. A solve that overwrites b obtains
  // nothing, and its spare is passed on even when null.
  const bool needs_work = !pass.overwrites_b && pass.spare == nullptr;
  const array<T> own_work = needs_work ? array<T>(state.nrows) : array<T>();

  // A count of marked rows alone would keep a whole solve on one thread.
  int partial[ZEB_KIV_PARTIAL_PARAMS_LENGTH] = {};
  partial[ZEB_KIV_PARTIAL_KIND] = state.params[ZEB_KIV_PARTIAL];
  // With the partial parameter at 0, a count left in ns is kept from the solver.
  partial[ZEB_KIV_PARTIAL_ROWS] = state.params[ZEB_KIV_PARTIAL] != 0 ? state.ns : 0;

  member_for<T, ZEB_KIV_PRECISIONS(sssslv_thr_vortane)>(
      &pass.call.nrhs, pass.x, pass.b, state.perm.data(), nullptr, layout.super_start,
      layout.index_start, layout.row_index, layout.value_start, factor.factor_values,
      layout.u_value_start, factor.u_values, state.column_super.data(), factor.pivots,
      factor.column_pivots, state.control.data(), partial,
      needs_work ? own_work.data() : pass.spare, state.match_perm.data(), state.scale.data(),
      state.ddist.data(), state.supernode_marks.data(), layout.vbsr_xlnz, layout.vbsr_row_offset,
      layout.vbsr_starts, state.row_block_start.data());
  // Any status but 0 is reported as a lack of memory.
  return state.control[control_entry::status] == 0 ? ZEB_KIV_SUCCESS : ZEB_KIV_NO_MEMORY;
}

ZEB_SOLVE_ROUTE_INSTANCES(solve_by_threaded)

}  // namespace zeb::direct_solver
