/// All eigenpairs in an interval, by the entry's subspace iterations. Both start with a block that
/// should do, and enlarge it as long as the entry finds it too small.
#pragma once

#include "sparse/eigen/interval.hpp"

namespace zeb::sparse::eigen {

/// By a contour integral, for a matrix or a pencil.
template <class T>
eigenpairs<T> contour_pairs(linear_operator<T>& op, const search_interval& range,
                            const int* parameters);

/// By a polynomial filter, for any symmetric operator whose eigenvalues lie in `range.spectrum`.
template <class T>
eigenpairs<T> filtered_pairs(linear_operator<T>& op, const search_interval& range, int k0,
                             const int* parameters);

}  // namespace zeb::sparse::eigen
