/// The route of the block solves: on the calling thread, or by levels and column groups.

#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"

namespace zeb::direct_solver {
namespace {

/// Solves in place in x. The drivers for variable blocks get their three arrays behind the rest.
template <class T>
int run_driver(const solve_pass<T>& pass, auto serial, auto by_levels, auto... blocks) {
  solver_state<T>& state = pass.state();
  const factor_view<T> factor = state.view_of(pass.call.factor());
  const factor_layout& layout = factor.layout;
  const solve_extent extent = extent_of(state);
  const int type = state.type, height = state.control[control_entry::panel_height];
  const int diagonal_pivoting = diagonal_pivoting_of(type, state.params[ZEB_KIV_PIVOTING]);
  const int trans = state.control[control_entry::transpose];

  // Other solves leave their own marks there.
  int* const marks = state.supernode_marks.data();
  // The marks array belongs to the state and outlives this call, so its first entry is cleared
  // before each run, and the second hands the partial-solve parameter to either driver.
  marks[0] = 0;
  marks[1] = state.params[ZEB_KIV_PARTIAL];

  int error = 0;
  // Levels are used only if that route was chosen; any other choice that arrives here runs
  // serially.
  if (pass.call.solve_by == solve_route::levels) {
    // This driver takes the real thread count together with the parts and ddist that split the
    // work. It gets no supernode range, unlike the serial one.
    by_levels(state.block_size, state.n, pass.call.threads, pass.call.nrhs, height, state.nsuper,
              layout.super_start, layout.index_start, layout.row_index, layout.value_start,
              factor.factor_values, layout.u_value_start, factor.u_values, factor.pivots,
              factor.column_pivots, pass.x, diagonal_pivoting, state.parts, state.ddist.data(),
              marks, factor_kind_of(type), has_u_of(type), conj_sign_of(type), extent.mode, trans,
              &error, blocks...);
  } else {
    // The thread count is fixed at 1 here. The first and last supernode of the extent limit the
    // solve, and the last flag before the error says whether the diagonal step follows the forward
    // one.
    serial(state.block_size, state.n, 1, pass.call.nrhs, height, state.nsuper, extent.range.first,
           extent.range.last, layout.super_start, layout.index_start, layout.row_index,
           layout.value_start, factor.factor_values, layout.u_value_start, factor.u_values,
           factor.pivots, factor.column_pivots, pass.x, diagonal_pivoting, marks,
           factor_kind_of(type), has_u_of(type), conj_sign_of(type), extent.mode, trans,
           int{extent.diagonal_follows_forward}, &error, blocks...);
  }
  return error;
}

}  // namespace

template <class T>
int solve_by_blocks(const solve_pass<T>& pass) {
  const solver_state<T>& state = pass.state();
  // The driver works in place on pass.x and never sees b, so the columns have to be gathered
  // before it runs.
  gather_columns(pass);
  const int error =
      state.has_variable_blocks()
          ? run_driver(pass, blkslv_ll_vbsr, blkslv_omp_vyn_vbsr, state.vbsr_xlnz.data(),
                       state.vbsr_row_offset.data(), state.vbsr_starts.data())
          : run_driver(pass, blkslv_ll, blkslv_omp_vyn);
  // Each nonzero driver error is reported as a lack of memory. The return comes before
  // scatter_columns, so a failed solve is not scattered.
  if (error != 0) return ZEB_KIV_NO_MEMORY;
  scatter_columns(pass);
  return ZEB_KIV_SUCCESS;
}

ZEB_SOLVE_ROUTE_INSTANCES(solve_by_blocks)

}  // namespace zeb::direct_solver
