/// The two ways to improve the solution in a call's x, whose b is still whole. Both leave their
/// steps in the private parameters, and return 0 or the error of a solve.
#pragma once

#include "core/direct_solver/entry/accuracy.hpp"

namespace zeb::direct_solver {

/// Corrects x until no column gains any more, or the steps are used up. `check` has just measured
/// x, and has measured it again afterwards.
template <class T>
int refine(solver_call<T>& call, accuracy<T>& check);

/// The same after a fused or a chunk solve, which have drivers of their own.
template <class T>
int refine_by_fused(solver_call<T>& call, accuracy<T>& check);

/// Solves with the values of this call by CGS, with the factor as preconditioner; x holds the plain
/// solve's result. Without convergence the error is ZEB_KIV_INACCURATE.
template <class T>
int iterate_cgs(solver_call<T>& call, double tolerance);

}  // namespace zeb::direct_solver
