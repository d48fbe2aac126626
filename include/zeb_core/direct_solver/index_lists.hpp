/// A view of the rows of a pattern, or of the neighbours in a graph.
#pragma once

#include <span>

namespace zeb::direct_solver {

/// Starts and indices count from `base`.
struct index_lists {
  const int *start, *index;
  int base = 0;

  std::span<const int> operator[](int k) const {
    return {index + (start[k] - base), index + (start[k + 1] - base)};
  }
};

}  // namespace zeb::direct_solver
