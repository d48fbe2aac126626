/*
 * Works through a range of supernodes one by one, changing x in place. The forward step solves
 * with a supernode's diagonal block and then updates the rows below it, so it goes up through the
 * numbers. The backward step first folds those rows in and then solves, so it goes down. A
 * separate pass over the pivots exchanges rows of x between such steps, and each kernel is
 * instantiated for all value types at the end.
 */
#include "direct_solver/solve/kernels.hpp"

#include "zeb_core/define.hpp"

namespace zeb::direct_solver {

constexpr diagonal_blocks prepared = diagonal_blocks::conjugated_or_filled;

template <class T>
int block_kernels<T>::forward(supernode_range range, vectors<T> x, T* work,
                              const rows_beyond<T>& beyond) const {
  // If the driver has conjugated the blocks already, doing it here as well would cancel the
  // conjugation.
  const bool conjugates_itself = kind.conjugated && !blocks_below_conjugated;
  int status = 0;
  for (int number = range.first; number <= range.last; ++number) {
    const supernode_view<T> s = factor.supernode(number);
    status = solve_block_forward(kind, s, x, arithmetic::blas, prepared);
    if (s.below() == 0) continue;

    dense_block<T> block = forward_block(kind, s);
    // The product must take the values as they are stored. With the flag left on, blocks that
    // already hold conjugated values would be conjugated twice.
    block.conjugated = false;
    if (conjugates_itself) conjugate_block(block);
    update_rows_below(factor.layout, s, block, x, work, arithmetic::blas, beyond);
    // This second conjugation gives the factor its own values back, so that later steps and solves
    // find it unchanged.
    if (conjugates_itself) conjugate_block(block);
  }
  return status;
}

template <class T>
int block_kernels<T>::diagonal(supernode_range range, vectors<T> x) const {
  int status = 0;
  for (int number = range.first; number <= range.last; ++number) {
    fetch_diagonal_ahead(factor, number, range.last);
    status = solve_with_diagonal(kind, factor.supernode(number), x, prepared);
  }
  return status;
}

template <class T>
int block_kernels<T>::backward(supernode_range range, vectors<T> x, T* work) const {
  int status = 0;
  for (int number = range.last; number >= range.first; --number) {
    const supernode_view<T> s = factor.supernode(number);
    fold_rows_below(factor.layout, s, backward_block(kind, s), x, work, arithmetic::blas);
    if (has_unit_backward_diagonal) {
      // The forward step has already divided by this diagonal. Marking the triangle as unit keeps
      // the solve from reading the diagonal and dividing again.
      triangle shape = kind.backward_triangle();
      shape.unit = true;
      solve_triangle(shape, s.width, s.l, s.height, x.from_row(s.first_row), arithmetic::blas);
    } else {
      status = solve_block_backward(kind, s, x, arithmetic::blas, prepared);
    }
  }
  return status;
}

// Interchanges never leave their supernode, so the order of the supernodes does not matter.
template <class T>
void blkslv_pivots(const factor_view<T>& factor, bool diagonal_pivoting, bool undo, bool apply,
                   int last, vectors<T> x) {
  if (undo == apply || x.count < 1) return;
  for (int number = 1; number <= last; ++number) {
    const supernode_shape s = factor.layout.shape_of(number);
    const int* const pivots = factor.pivots + s.first_row;
    const vectors<T> own = x.from_row(s.first_row);
    if (diagonal_pivoting) {
      (undo ? undo_interchanges<T> : apply_interchanges<T>)(s.width, pivots, own, arithmetic::blas);
    } else if (undo) {
      undo_bunch_kaufman_interchanges(s.width, pivots, own);
    } else {
      apply_bunch_kaufman_interchanges(s.width, pivots, own);
    }
  }
}

#define ZEB_INSTANTIATE(p, T, R)    \
  template struct block_kernels<T>; \
  template void blkslv_pivots(const factor_view<T>&, bool, bool, bool, int, vectors<T>);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
