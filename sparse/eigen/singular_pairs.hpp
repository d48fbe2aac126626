/// Singular values and vectors from the eigenpairs of A^T A or A A^T.
#pragma once

#include "sparse/eigen/operator.hpp"

namespace zeb::sparse::eigen {

/// An eigenvalue has the rounding of the largest one, which leaves nothing of a small singular
/// value and mixes its vector with others. So these are found again from A itself, within the space
/// that their vectors span. After Krylov-Schur they stay as they are if that would take over 1 GB.
template <class T>
void refine_small_values(const linear_operator<T>& op, const int* parameters, eigenpairs<T>& pairs);

/// The chosen pairs of the shorter side, as pairs of the longer one: u = A v / |A v|.
template <class T>
eigenpairs<T> on_longer_side(linear_operator<T>& shorter, linear_operator<T> longer,
                             const int* parameters, const eigenpairs<T>& pairs,
                             const array<int>& chosen);

}  // namespace zeb::sparse::eigen
