/// How one side of the matrix was permuted and scaled: the way of a vector between the caller's
/// order and the factor's.
#pragma once

namespace zeb::direct_solver {

template <class R>
struct row_map {
  const int* perm;
  const int* match_perm;  ///< Null on the side of the columns.
  const R* scale;         ///< Null without scaling.
  bool divide = false;

  /// The caller's row at a position of the factor; both count from 0.
  int row_at(int position) const {
    const int row = perm[position] - 1;
    return match_perm != nullptr ? match_perm[row] - 1 : row;
  }

  template <class T>
  T scaled(T value, int row) const {
    if (scale == nullptr) return value;
    return divide ? value / scale[row] : value * scale[row];
  }
};

}  // namespace zeb::direct_solver
