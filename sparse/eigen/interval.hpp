/// Where the contour method searches: from the wanted end of the spectrum to the point at which the
/// estimated count somewhat exceeds k0. Both functions give `failed` for whatever goes wrong.
#pragma once

#include "sparse/eigen/operator.hpp"

namespace zeb::sparse::eigen {

struct search_interval {
  interval search;
  /// The widened bounds of all eigenvalues.
  interval spectrum;
  /// Those in `search`: exact if an inertia count succeeded, else the target.
  int count;
};

/// For a matrix or a pencil. While the inertia count lies far from the target, the degree of the
/// estimate is doubled.
template <class T>
search_interval feast_interval(linear_operator<T>& op, spectrum_end end, int k0);

/// For the squared singular values, of which there are as many as the shorter side is long.
template <class T>
search_interval svd_feast_interval(described_matrix a, spectrum_end end, int k0);

}  // namespace zeb::sparse::eigen
