/// The exact number of eigenvalues in an interval: A - sigma B has one positive eigenvalue for each
/// eigenvalue of the pencil above sigma.
#pragma once

#include <optional>

#include "sparse/eigen/operator.hpp"

namespace zeb::sparse::eigen {

struct inertia_count {
  /// Of (low, high]; none if a shifted matrix could not be formed or factorized.
  std::optional<int> eigenvalues;
  /// Whether another interval would fare no better.
  bool is_hopeless = false;
};

/// For the operator of a matrix or of a pencil.
template <class T>
inertia_count count_by_inertia(const linear_operator<T>& op, interval range) noexcept;

}  // namespace zeb::sparse::eigen
