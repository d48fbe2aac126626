/// Whether a factor solves any b as well as the first one. A b that reaches only a part of the
/// matrix tells nothing of the others. Who solves only once need not know, so this is found out
/// before the second solve.
#pragma once

#include "entry/direct_solver/accuracy.hpp"

namespace zeb::direct_solver {

/// Notes how good an unrefined solution is.
template <class T>
void note_plain_solution(const solver_call<T>& call, const accuracy<T>& check);

/// Whether an unrefined solution may go unmeasured. With Cholesky, which needs no choice of pivots,
/// it always may. For others, the first call after a good one looks at the pivots, and if these are
/// uneven, solves for a b of its own.
template <class T>
bool is_proven(const solver_call<T>& call);

/// Whether the factor is that of a regular matrix, so that a solve finds numbers that are known.
/// This takes a solve, but only one for each factor.
template <class T>
bool is_regular(const solver_call<T>& call);

/// Whether a Schur complement is nearly right, or the factor good enough for partial solves.
/// Nothing refines these, and a partial solve may come without the values, so a factorization finds
/// it out.
template <class T>
bool serves_marked_rows(const solver_call<T>& call);

}  // namespace zeb::direct_solver
