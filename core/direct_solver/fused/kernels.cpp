/// The kernels of the fused routines. They add no arithmetic: every name leads to the factor engine
/// or to the sweep engine.

#include <algorithm>

#include "core/direct_solver/factorization/engine.hpp"
#include "core/direct_solver/factorization/memory.hpp"
#include "core/direct_solver/solve/sweep.hpp"
#include "core/direct_solver/structure/structure.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/fused_kernels.hpp"
#include "zeb_core/direct_solver/fused_rows.hpp"
#include "zeb_core/direct_solver/work_array.hpp"

namespace zeb::direct_solver {
namespace {

/// What the name of a kernel says, besides its role.
struct kernel_name {
  // The export macros fill these fields by position: the row first, then has_nrhs, then is_seq.
  // Swapping the two flags would still compile, and every kernel would then run under the wrong
  // one.
  fused_row row;
  bool has_nrhs;
  bool is_seq;

  // A sequential kernel gets 1 whatever the settings. The others never exceed the slots of the
  // state: with 8 threads available and 4 slots, the answer is 4.
  int threads(const solver_state_base& state) const {
    return is_seq ? 1 : std::min(zeb_serv_get_max_threads(), state.thread_slots);
  }
};

template <class T>
struct sweep_call {
  solver_state_base* state;
  supernode_range range;
  T *x, *scratch;
  int nrhs;
};

// Takes the thread count as an argument because factor_range must sweep with the count it factored
// with, which in ker_sngl comes from the caller and not from the name.
template <class T>
sweep<T> sweep_of(kernel_name name, const sweep_call<T>& call, int threads) {
  // The cast is unchecked, so the state must have been made for the same T as the kernel.
  const auto& state = static_cast<const solver_state<T>&>(*call.state);
  // Both conditions are needed: an _nrhs kernel on a state with a nonzero fused_flag takes the
  // blocks as factorized, and so does every kernel without _nrhs.
  const bool is_for_chunks = name.has_nrhs && state.fused_flag == 0;
  return {.structure = state,
          .factor = state.view_of(*state.fact_cur),
          .kind = name.row.kind<T>(),
          .range = call.range,
          .x = {call.x, call.nrhs, state.n},
          .work = call.scratch,
          .threads = threads,
          .blocks = is_for_chunks ? diagonal_blocks::conjugated : diagonal_blocks::as_factorized};
}

template <class T>
void fwd_ker(kernel_name name, const sweep_call<T>& call, T* solve_base, int top_col0) {
  sweep_of(name, call, name.threads(*call.state))
      .forward({solve_base, call.nrhs, call.state->n}, top_col0);
}

template <class T>
void bwd_ker(kernel_name name, const sweep_call<T>& call) {
  sweep_of(name, call, name.threads(*call.state)).backward();
}

/// The arguments of a factor kernel that matter.
template <class T>
struct factor_call {
  // Mode 1 restricts the work to marked supernodes. Only pass 0 lets the factor kernel sweep
  // forward as well, and top_col0 serves that sweep alone.
  int mode, pass, top_col0;
  double pivot_threshold;
  const T* values;
  T *x, *solve_base, *scratch;
  solver_state_base* state;
  // This and operations are running totals to which each call adds; error is read on entry and
  // overwritten by the engine's result.
  int* perturbed;
  offset* operations;
  int* error;
};

// Both ends of the range count, and an empty range gives 0. Without marks every supernode counts;
// for 3 to 5 with only 4 unmarked, the sum is that of 3 and 5.
offset operations_in(const solver_state_base& state, const engine_request& request) {
  const factor_layout layout = state.layout();
  double operations = 0;
  for (int s = request.range.first; s <= request.range.last; ++s) {
    // Supernodes are numbered from 1, their marks from 0.
    if (request.changed != nullptr && request.changed[s - 1] == 0) continue;
    operations += operations_of(layout.shape_of(s), state.type);
  }
  return static_cast<offset>(operations);
}

// Factors the range, adds to the caller's totals and, for a single right-hand side in a whole
// solve, sweeps forward over the same range at once.
template <class T>
void factor_range(kernel_name name, const factor_call<T>& call, supernode_range range,
                  int threads) {
  // An error already set turns the call into a no-op: factors, totals and x stay as they are.
  if (*call.error != 0) return;
  auto& state = static_cast<solver_state<T>&>(*call.state);
  factorization<T> job = factorization_of(state, call.values);
  job.diagonal_pivoting = diagonal_pivoting_of(name.row.type, name.row.pivoting);
  job.pivot_threshold = call.pivot_threshold;
  // Without a scale, the engine works on the values as given.
  if (state.control[control_entry::scaled] <= 0) job.matrix.scale = nullptr;
  const engine_request request{.range = range,
                               .threads = threads,
                               .changed = call.mode == 1 ? work_array<T>(state).marks() : nullptr};

  pivot_counts counts;
  *call.error = run_factor_engine(state, job, request, counts);
  *call.perturbed += counts.perturbed;
  *call.operations += operations_in(state, request);
  if (*call.error != 0) {
    // A solve follows, and the supernodes not reached may have the pivots of another method.
    forget_interchanges(state, state.fact_cur->pivots);
  } else if (!name.has_nrhs && call.pass == 0 && is_whole_solve(state.last_phase)) {
    // This is reached only without an error, since the sweep reads the factors just computed. The
    // _nrhs kernels leave it to fwd_ker.
    sweep_of<T>(name, {&state, range, call.x, call.scratch, 1}, threads)
        .forward({call.solve_base, 1, state.n}, call.top_col0);
  }
}

// The unnamed last argument is the thread count that the export macro hands to both bodies; here
// the name decides instead.
template <class T>
void ker(kernel_name name, const factor_call<T>& call, int first, int last, int) {
  factor_range(name, call, {first, last}, name.threads(*call.state));
}

// One call does the work of the whole pass. With first_of_pass 5 and nsuper 9, the call for 5
// factors 5 to 9, and those for 6 to 9 return at once.
template <class T>
void ker_sngl(kernel_name name, const factor_call<T>& call, int supernode, int first_of_pass,
              int threads) {
  if (supernode == first_of_pass)
    factor_range(name, call, {supernode, call.state->nsuper}, threads);
}

}  // namespace
}  // namespace zeb::direct_solver

// The right-hand names must match the parameters that the signature macro declares. The
// kernel_name comes last, as variadic arguments, because the commas inside its braces would
// otherwise split it.
#define ZEB_EXPORT_FACTOR_KERNEL(function, body, T, ...)                     \
  ZEB_DEFINE_LONG(ZEB_KIV_FUSED_FACTOR_KERNEL(function, T),                  \
                  zeb::direct_solver::body<T>({__VA_ARGS__},                 \
                                              {.mode = mode,                 \
                                               .pass = pass,                 \
                                               .top_col0 = top_col0,         \
                                               .pivot_threshold = fct_value, \
                                               .values = values,             \
                                               .x = x,                       \
                                               .solve_base = solve_base,     \
                                               .scratch = fact_dwork,        \
                                               .state = state,               \
                                               .perturbed = perturbed,       \
                                               .operations = operations,     \
                                               .error = error},              \
                                              supernode, other_end, threads))

/// The four kernels of one form; the rest of the arguments is their kernel_name.
#define ZEB_EXPORT_KERNEL_SET(kind, system, range_form, form, ending, T, ...)                      \
  ZEB_EXPORT_FACTOR_KERNEL(ZEB_KIV_FUSED_KERNEL(kind, ker, system, range_form, ending), ker, T,    \
                           __VA_ARGS__)                                                            \
  ZEB_EXPORT_FACTOR_KERNEL(ZEB_KIV_FUSED_KERNEL(kind, ker_sngl, system, form, ending), ker_sngl,   \
                           T, __VA_ARGS__)                                                         \
  ZEB_DEFINE_LONG(                                                                                 \
      ZEB_KIV_FUSED_FORWARD_KERNEL(ZEB_KIV_FUSED_KERNEL(kind, fwd_ker, system, form, ending), T),  \
      zeb::direct_solver::fwd_ker<T>({__VA_ARGS__}, {state, {first, last}, x, scratch, nrhs},      \
                                     solve_base, top_col0))                                        \
  ZEB_DEFINE_LONG(                                                                                 \
      ZEB_KIV_FUSED_BACKWARD_KERNEL(ZEB_KIV_FUSED_KERNEL(kind, bwd_ker, system, form, ending), T), \
      zeb::direct_solver::bwd_ker<T>({__VA_ARGS__}, {state, {first, last}, x, scratch, nrhs}))

// Appends is_seq, the last field of kernel_name. In the threaded form ker is named with loop, the
// other three kernels with par.
#define ZEB_EXPORT_KERNEL_FORMS(kind, system, ending, T, ...)                 \
  ZEB_EXPORT_KERNEL_SET(kind, system, seq, seq, ending, T, __VA_ARGS__, true) \
  ZEB_EXPORT_KERNEL_SET(kind, system, loop, par, ending, T, __VA_ARGS__, false)

// Each row yields 16 kernels: four roles, sequential or threaded, with and without _nrhs. The
// trailing arguments absorb whatever else a row holds.
#define ZEB_EXPORT_KERNELS_OF_ROW(kind, system, field, T, type, pivoting, option, ...) \
  ZEB_EXPORT_KERNEL_FORMS(kind, system, field, T, {type, pivoting, option}, false)     \
  ZEB_EXPORT_KERNEL_FORMS(kind, system, _nrhs##field, T, {type, pivoting, option}, true)
ZEB_KIV_FOR_FUSED_ROWS(ZEB_EXPORT_KERNELS_OF_ROW)
