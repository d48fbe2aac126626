/// The core's forward and backward substitution, over any range of supernodes of a factor in
/// memory. It never writes to the factor, and does not divide by D.
#pragma once

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/substitution.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// With several threads a sweep goes level by level over the nodes of the structure's tree, each
/// cut down to the range. It asks for the memory that this takes, and runs serially without it.
template <class T>
struct sweep {
  const factor_structure& structure;
  factor_view<T> factor;
  solve_kind kind;
  supernode_range range;
  vectors<T> x;  ///< All N rows.
  T* work;       ///< The tallest panel's height for each column.
  int threads = 1;
  diagonal_blocks blocks = diagonal_blocks::as_factorized;

  /// Leaves the interchanges applied. The products for rows beyond the range are subtracted from x,
  /// or from `beyond` if that has any sums; they begin with row `origin`.
  void forward(vectors<T> beyond = {}, int origin = 0) const;

  void backward() const;
};

}  // namespace zeb::direct_solver
