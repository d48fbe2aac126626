/// The serial pieces of the block solves, each over a range of supernodes of a factor in memory.
#pragma once

#include "zeb_core/direct_solver/substitution.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// Each returns the status of its last Bunch-Kaufman step, or 0. For a conjugate system they rely
/// on prepared diagonal blocks: see diagonal_blocks::conjugated_or_filled.
template <class T>
struct block_kernels {
  factor_view<T> factor;
  solve_kind kind;
  /// The driver has conjugated the blocks that the forward step multiplies with, if the system is a
  /// conjugate one. Otherwise the kernel does so itself, round each product.
  bool blocks_below_conjugated = false;
  /// A Cholesky factor whose diagonal only the forward step divides by.
  bool has_unit_backward_diagonal = false;

  /// `work` holds the tallest panel's height for each column.
  int forward(supernode_range range, vectors<T> x, T* work,
              const rows_beyond<T>& beyond = {}) const;
  int diagonal(supernode_range range, vectors<T> x) const;
  int backward(supernode_range range, vectors<T> x, T* work) const;
};

/// Undoes or applies the interchanges of the supernodes 1 to `last` of an indefinite factor, in all
/// columns. Both at once, or neither, is nothing: so a driver passes the flags of the step before
/// and the step after, and x leaves a call with the interchanges undone.
template <class T>
void blkslv_pivots(const factor_view<T>& factor, bool diagonal_pivoting, bool undo, bool apply,
                   int last, vectors<T> x);

}  // namespace zeb::direct_solver
