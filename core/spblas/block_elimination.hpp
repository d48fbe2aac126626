/// Solves with one small dense block.
#pragma once

#include <complex>
#include <utility>

#include "core/spblas/dense.hpp"

namespace zeb::core::spblas {

/// Takes `factor` times one row of a matrix from another, in these columns.
template <class T>
void subtract_row(view<T> x, int from, T factor, int row, share columns) {
  for (int j = columns.first; j < columns.end(); ++j) x(from, j) -= factor * x(row, j);
}

template <class T>
void swap_rows(view<T> x, int one, int other, share columns) {
  for (int j = columns.first; j < columns.end(); ++j) std::swap(x(one, j), x(other, j));
}

/// X := inv(U) X for the upper triangle U of a block.
template <class T>
void substitute_backward(int order, view<T> d, view<T> x, share columns) {
  for (int i = order - 1; i >= 0; --i) {
    for (int known = i + 1; known < order; ++known) subtract_row(x, i, d(i, known), known, columns);
    for (int j = columns.first; j < columns.end(); ++j) x(i, j) /= d(i, i);
  }
}

/// X := inv(D) X by elimination with row exchanges, which leaves its pivots on the diagonal of D.
template <class T>
void solve_with_block(int order, view<T> d, view<T> x, share columns) {
  for (int step = 0; step < order; ++step) {
    const share open{step, order - step};
    int pivot = step;
    for (int i = step + 1; i < order; ++i) {
      if (std::abs(d(i, step)) > std::abs(d(pivot, step))) pivot = i;
    }
    swap_rows(d, step, pivot, open);
    swap_rows(x, step, pivot, columns);
    for (int i = step + 1; i < order; ++i) {
      const T factor = d(i, step) / d(step, step);
      subtract_row(d, i, factor, step, open);
      subtract_row(x, i, factor, step, columns);
    }
  }
  substitute_backward(order, d, x, columns);
}

}  // namespace zeb::core::spblas
