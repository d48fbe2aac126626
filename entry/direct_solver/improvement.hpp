/// The ways to improve the solution in a call's x, whose b is still whole. They leave their steps
/// in the private parameters, and return 0 or the error of a solve: how good x is, only a
/// measurement tells.
#pragma once

#include "entry/direct_solver/accuracy.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {

/// Improves x by refinement or, if that is asked for, by CGS; and by GMRES where refinement does
/// not get far enough. `check` has measured x.
template <class T>
int refine(solver_call<T>& call, accuracy<T>& check);

/// Corrects x until no column gains any more, or the steps are used up, and leaves the best x of
/// each column. The steps that led there are added to `steps`. `correct` gets the residual.
template <class T, class Correct>
int correct_repeatedly(solver_call<T>& call, accuracy<T>& check, correction_limits most, int& steps,
                       Correct correct) {
  const array<T> best(elements(call.state.nrows, call.nrhs));
  int error = 0, useful = 0;
  for (int i = 1; i <= most.steps && error == 0 && !check.unfinished_columns(most).empty(); ++i) {
    check.save_best(best.data());
    error = correct(check.residual());
    if (error == 0 && check.measure_gain(most)) useful = i;
  }
  check.restore_best(best.data());
  steps += useful;
  return error;
}

/// One correction of all columns after a fused or a chunk solve, which have drivers of their own.
template <class T>
int correct_by_fused(solver_call<T>& call);

/// Corrects x by CGS, with the factor as preconditioner.
template <class T>
int refine_by_cgs(solver_call<T>& call, accuracy<T>& check);

/// Corrects these columns one after another, and adds its steps to `steps`.
template <class T>
int iterate_gmres(solver_call<T>& call, accuracy<T>& check, const array<int>& columns, int& steps);

}  // namespace zeb::direct_solver
