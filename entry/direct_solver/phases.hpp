/// One call of the solver as its phases see it.
///
/// Before a phase runs, the entry has checked arguments and settings and chosen the routes. It has
/// pointed `fact_cur` at the matrix, and filled for that phase the private parameters, the control
/// array, `nrhs` and the scalars of the context. A phase returns 0 or an error, and may throw
/// std::bad_alloc, which the entry turns into ZEB_KIV_NO_MEMORY.
#pragma once

#include "entry/direct_solver/input.hpp"
#include "entry/direct_solver/settings.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

/// What a call is asked to do, and by which routes.
struct call_plan {
  void** handle;
  int matrix_number;  ///< From 1.
  int phase;
  int msglvl;
  int nrhs = 0;  ///< 0 unless the phase solves.
  int threads;
  const int* permutation;  ///< Marks or changed rows.

  factor_settings factoring = {};  ///< Read only if the phase factorizes,
  solve_settings solving = {};     ///< and only if it solves.
  /// Entry 50 is not 0. Even a call that does not solve then makes a factor for such a solve.
  bool names_solve_path = false;

  /// A diagonal matrix is tried on its own route first, and takes `factor_by` if an entry does not
  /// allow that. Either way the factorization leaves in `factor_by` the route that it took.
  bool tries_diagonal = false;
  factor_route factor_by = factor_route::none;
  /// In phases 13 and 23 the factorization may read it; it becomes `diagonal` with `factor_by`.
  solve_route solve_by = solve_route::none;

  /// Set by a factorization that has done the forward pass on x, or the whole solve.
  bool has_swept_forward = false, has_solved = false;
};

template <class T>
struct solver_call : call_plan {
  solver_state<T>& state;
  const T* callers_values;
  T* b;
  T* x;
  const T* gathered = nullptr;

  numeric_factor<T>& factor() const { return *state.fact_cur; }

  /// The values in the order of the clean copy. They are gathered once in a call, if at all.
  const T* values();
};

/// Matches, orders and analyses. The state is new, and holds the type and the settings.
template <class T>
int analysis_phase(solver_call<T>& call, const callers_pattern& given);

/// Factorizes. It leaves the three counts of pivots in the private parameters; the entry copies
/// them to the factor and the caller, and sets the factor's route, which is none until then.
template <class T>
int factor_phase(solver_call<T>& call);

/// Solves, and improves the solution. It leaves STEPS_DONE in the private parameters, and a
/// backward error that it measures in the report. `nrhs` is at least 1, b and x are distinct, and
/// the factor is sound and fits the phase and the route.
template <class T>
int solve_phase(solver_call<T>& call);

/// With variable blocks: brings the values of the call into the blocks that the assembly lists
/// name, which are in vbsr_a_values or in the context's vbsr_values, and returns them.
template <class T>
const T* values_in_variable_blocks(solver_call<T>& call);

}  // namespace zeb::direct_solver
