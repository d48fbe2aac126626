/// What all routes of a solve share: their choice, their extent, and the way in and out of the
/// factor's order.

#include "entry/direct_solver/solve_routes.hpp"

#include <algorithm>

#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/solve_kind.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

// A partial transfer covers the last ns rows: with 100 rows and ns of 20 it starts at row 80,
// counted from 0.
transfer_rule rule_for(const solver_state_base& state, bool is_partial, transfer_scaling scaling) {
  return {is_partial ? state.nrows - state.ns : 0, scaling.scales, scaling.divides};
}

// One group for each 16384 values, but at least one and no more than there are threads or columns.
// With 10000 rows, 8 columns and 8 threads, 80000 / 16384 gives 4 groups. The product is formed as
// an offset so that it cannot overflow an int.
int column_groups(const call_plan& call, int rows) {
  constexpr int least_values = 1 << 14;
  return std::clamp<offset>(offset{rows} * call.nrhs / least_values, 1,
                            std::min(call.threads, call.nrhs));
}

/// Calls body(index of the group, its columns).
template <class Body>
void for_each_column_group(int groups, int nrhs, Body body) {
  core::run_sections(
      groups, [&](int index, int count) { body(index, balanced_share(index, count, nrhs)); });
}

}  // namespace

// Reads the published records, so a publisher must have run for this phase. Supernodes count from
// 1; a partial solve starts at the first marked one.
solve_extent extent_of(const solver_state_base& state) {
  const int mode = state.control[control_entry::solve_mode],
            marked = state.first_marked_supernode();
  if (state.control[control_entry::split] != 0) {
    return solve_extent::of_split_step(mode, marked, state.nsuper);
  }
  return {mode, {state.params[ZEB_KIV_PARTIAL] != 0 ? marked : 1, state.nsuper}};
}

// Entry and exit are judged by separate predicates, so a partial solve may restrict one and leave
// the other whole.
transfer_rule gather_rule(const solver_state_base& state) {
  return rule_for(state, has_partial_rhs(state.params[ZEB_KIV_PARTIAL]),
                  transfer_scaling::of_gather(state.control.data()));
}

transfer_rule scatter_rule(const solver_state_base& state) {
  return rule_for(state, has_partial_solution(state.params[ZEB_KIV_PARTIAL]),
                  transfer_scaling::of_scatter(state.control.data()));
}

template <class T>
void gather_columns(const solve_pass<T>& pass) {
  const solver_state<T>& state = pass.state();
  const transfer_rule rule = gather_rule(state);
  const int n = state.nrows;
  for_each_column_group(column_groups(pass.call, n), pass.call.nrhs, [&](int, share columns) {
    T* const x = at(pass.x, n, 0, columns.first);
    // The driver counts rows from 1, hence the added 1. Groups own disjoint columns of x, so they
    // need no locking.
    psol_fwgath(1, n, state.type, columns.count, x, at(pass.b, n, 0, columns.first),
                state.row_perm(), state.match_perm.data(), state.scale.data(), int{rule.scales},
                int{rule.divides}, rule.first_row + 1, state.control[control_entry::transpose]);
    // These rows may hold old contents of x and must enter the solve as zeros. With a first row of
    // 80, rows 0 to 79 are cleared; with 0, none.
    for (int j = 0; j < columns.count; ++j) std::fill_n(at(x, n, 0, j), rule.first_row, T{0});
  });
}

template <class T>
void scatter_columns(const solve_pass<T>& pass) {
  const solver_state<T>& state = pass.state();
  const transfer_rule rule = scatter_rule(state);
  const int n = state.nrows, groups = column_groups(pass.call, n);
  const bool needs_work = !pass.overwrites_b && pass.spare == nullptr;
  // One column of n values per group: 4 groups of 1000 rows take 4000. A spare block of n x nrhs
  // is large enough, as there are never more groups than columns. Allocating before the parallel
  // part lets a failure throw outside it.
  const array<T> own_work = needs_work ? array<T>(elements(n, groups)) : array<T>();
  T* const work = needs_work ? own_work.data() : pass.spare;

  for_each_column_group(groups, pass.call.nrhs, [&](int group, share columns) {
    // Its address is passed on, so each group has a copy of its own.
    int threads = pass.call.threads;
    psol_bwscat(int{pass.overwrites_b}, &threads, n, state.type, columns.count,
                at(pass.x, n, 0, columns.first), at(pass.b, n, 0, columns.first),
                pass.overwrites_b ? nullptr : at(work, n, 0, group), state.row_perm(),
                state.scale.data(), state.match_perm.data(), columns.count, int{rule.scales},
                int{rule.divides}, rule.first_row + 1, state.control[control_entry::transpose]);
  });
}

template <class T>
int plain_solve(const solve_pass<T>& pass) {
  solver_state<T>& state = pass.state();
  // The published value is the caller's wish, but solve_phase puts off the overwriting when a
  // check follows, so the pass decides here.
  state.params[ZEB_KIV_OVERWRITE_RHS] = state.control[control_entry::destination] =
      pass.overwrites_b;
  // The middle step round a complement changes no leading row, and the marked ones have factors 1.
  if (state.control[control_entry::split] != 0 && pass.call.phase == ZEB_KIV_DIAGONAL_STEP) {
    // The zeros last until the control array is next filled.
    state.control[control_entry::matched] = state.control[control_entry::scaled] = 0;
  }

  // A route that calls scatter_columns may throw std::bad_alloc, so the choice runs inside this
  // wrapper, which is given the out-of-memory code.
  return unless_refused(int{ZEB_KIV_NO_MEMORY}, [&] {
    switch (pass.call.solve_by) {
      case solve_route::diagonal:
        return solve_by_diagonal(pass);
      case solve_route::panel_store:
        return solve_from_store(pass);
      case solve_route::threaded:
        return solve_by_threaded(pass);
      case solve_route::context:
        return solve_by_context(pass);
      case solve_route::fused:
      case solve_route::chunks:
        return solve_by_fused(pass);
      // Any route without a case above lands here, so a new one needs its own case or it is
      // silently solved by blocks.
      default:
        return solve_by_blocks(pass);
    }
  });
}

// The template bodies are in this file alone, so other files can link to them only for the types
// instantiated here.
#define ZEB_INSTANTIATE(p, T, R)                       \
  template void gather_columns(const solve_pass<T>&);  \
  template void scatter_columns(const solve_pass<T>&); \
  template int plain_solve(const solve_pass<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
