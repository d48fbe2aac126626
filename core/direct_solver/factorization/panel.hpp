/// The two things that happen to a supernode's panels, on every route and in every storage: the
/// update by a descendant, and the factorization. All sizes count scalars.
#pragma once

#include "core/direct_solver/factorization/diagonal_block.hpp"
#include "core/direct_solver/factorization/scattered_product.hpp"

namespace zeb::direct_solver {

/// Subtracts from a target what the last `rows` rows of a factored descendant contribute to it.
template <class T>
struct panel_update {
  factor_method method;
  bool conjugating;

  int rows;     ///< From the descendant's first row inside the target to its last.
  int columns;  ///< Those of the rows that are columns of the target.
  int depth;    ///< The descendant's width.
  const T* l;   ///< The first of the rows, in the descendant's L panel.
  int ldl;
  const T* u;  ///< The same in its U panel; for LU.
  int ldu;
  const T* d;  ///< Its diagonal block; for L D L'.
  int ldd = ldl;
  const int* pivots;  ///< Its pivots; for Bunch-Kaufman.

  T* target_l;
  T* target_u;
  int target_height, target_width;
  placement places;  ///< Of the rows, in the target's L panel.

  /// `buffer` has room for columns x depth elements. Unless the method is LU, the upper triangle of
  /// the target's diagonal block is left with values that mean nothing.
  void apply(T* buffer, bool may_go_parallel) const;
};

/// A supernode that has had all its updates.
template <class T>
struct panel {
  diagonal_block<T> block;  ///< Its leading dimension is the panel's height.
  T* u;                     ///< For LU.

  /// Factors the block, then solves the rows below. Returns the block's status.
  int factor(pivot_counts& counts, bool may_go_parallel) const;

  /// Of a factored panel, with A its entries before the factorization: stores inverse(A11) and
  /// below it A21 inverse(A11) in the shape of the L panel, and for LU inverse(A11) A12 in that of
  /// the U panel. `scratch` has room for the block.
  void divide_by_block(T* l_result, T* u_result, T* scratch) const;
};

}  // namespace zeb::direct_solver
