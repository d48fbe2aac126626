/// The thick-restart Krylov-Schur iteration.
#pragma once

#include "sparse/eigen/operator.hpp"

namespace zeb::sparse::eigen {

/// k0 pairs at one end, or all, converged or as the last iteration left them. k0 is at most the
/// operator's length, and at most a given basis size.
template <class T>
eigenpairs<T> krylov_schur(linear_operator<T>& op, spectrum_end end, int k0, const int* parameters);

/// A residual as the parameters want it: divided by the eigenvalue, unless that is both tiny and
/// no larger than its `rounding`.
double scaled_residual(double residual, double eigenvalue, double rounding, const int* parameters);

}  // namespace zeb::sparse::eigen
