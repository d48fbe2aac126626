/// The ways to improve the solution in a call's x, whose b is still whole. They leave their steps
/// in the private parameters, and return 0 or the error of a solve: how good x is, only a
/// measurement tells.
#pragma once

#include "entry/direct_solver/accuracy.hpp"

namespace zeb::direct_solver {

/// Corrects x until no column gains any more, or the steps are used up, and leaves the best x of
/// each column. The steps that led there are counted. `check` has measured x.
template <class T>
int refine(solver_call<T>& call, accuracy<T>& check);

/// One correction of all columns after a fused or a chunk solve, which have drivers of their own.
template <class T>
int correct_by_fused(solver_call<T>& call);

/// Solves with the values of this call by CGS, with the factor as preconditioner. x holds the plain
/// solve's result, and need not be the call's.
template <class T>
int iterate_cgs(solver_call<T>& call, T* x);

}  // namespace zeb::direct_solver
