/// Whether x is more than rounding. Where new values have outgrown the scale factors, the pivot
/// that should tell a singular matrix may be nothing but rounding, and yet pass for a sound one; or
/// that pivot was replaced. Then x may be huge, and the product with it rounds by as much as b: a
/// small residual says nothing.
#pragma once

#include "entry/direct_solver/phases.hpp"

namespace zeb::direct_solver {

/// Solves once more, for what makes the largest element of this column of x. Returns
/// ZEB_KIV_INACCURATE if that may be rounding in the product with x, unless b leaves the element
/// free; or the error of the solve. `weights` are those by which rows are compared.
template <class T>
int check_against_rounding(solver_call<T>& whole, const array<double>& weights, int column);

}  // namespace zeb::direct_solver
