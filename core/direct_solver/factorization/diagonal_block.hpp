/// The factorizations of a supernode's diagonal block. Pivots are sought inside the block only.
#pragma once

#include <cmath>

#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/magnitude.hpp"

namespace zeb::direct_solver {

enum class factor_method {
  cholesky,         ///< A = L L'
  diagonal_pivots,  ///< P A P' = L D L', D diagonal
  bunch_kaufman,  ///< The same with 2 x 2 blocks in D, whose corners lie in the place of L's zeros
  row_pivots,     ///< P A = L U
  complete_pivots,  ///< P A Q = L U
};

/// The method that the drivers' three words name.
constexpr factor_method method_of(int has_u, int factor_kind, int diagonal_pivoting) {
  if (has_u != 0) {
    return factor_kind == 0 ? factor_method::row_pivots : factor_method::complete_pivots;
  }
  if (factor_kind == 0) return factor_method::cholesky;
  return diagonal_pivoting != 0 ? factor_method::diagonal_pivots : factor_method::bunch_kaufman;
}

constexpr bool is_lu(factor_method method) {
  return method == factor_method::row_pivots || method == factor_method::complete_pivots;
}

/// The status of a block with a pivot that is not finite, or is zero and may not be perturbed.
constexpr int unusable_pivot = -1;

/// Whether a block has failed on this thread since the last call. The serial drivers answer -1 both
/// for that and for a stop request.
bool take_block_failure();

template <class T>
struct diagonal_block {
  factor_method method;
  bool conjugating;  ///< Whether ' conjugates. Cholesky's always does.
  int order;
  T* values;  ///< The symmetric methods read and write only the lower triangle.
  int ld;

  /// Interchanges from 1, which reach the earlier columns of L too. They are valid after a failure
  /// as well. Cholesky writes neither array, and only LU the second.
  int* pivots;
  int* column_pivots;

  /// A pivot below this times the cube root of the precision (LU: the square root) is replaced by
  /// it, with its own sign.
  real_t<T> pivot_threshold;

  /// Factors the block in place and adds to the counts. Returns 0, `unusable_pivot`, or the column
  /// (from 1) at which Cholesky meets a pivot that is not positive.
  int factor(pivot_counts& counts) const;

  T& operator()(int i, int j) const { return *at(values, ld, i, j); }
  T mirror(T x) const { return conjugating ? conjugate(x) : x; }
};

/// The inverse of a 2 x 2 block of D, which is given by its lower triangle.
template <class T>
class pair_inverse {
 public:
  /// The corner, which is the block's large entry, scales it: its determinant could overflow.
  pair_inverse(T first, T corner, T second, bool conjugating) {
    const real_t<T> scale = 1 / cabs1(corner);
    const T lower = corner * scale, upper = conjugating ? conjugate(lower) : lower;
    scaled_determinant_ = (first * scale) * (second * scale) - lower * upper;
    const T factor = scale / scaled_determinant_;
    first_ = second * scale * factor;
    second_ = first * scale * factor;
    lower_ = -lower * factor;
    upper_ = -upper * factor;
  }

  /// (x y) := (x y) times the inverse.
  void multiply_row(T& x, T& y) const {
    const T left = x * first_ + y * lower_;
    y = x * upper_ + y * second_;
    x = left;
  }

  /// The block's determinant times some positive number.
  T scaled_determinant() const { return scaled_determinant_; }

 private:
  T first_, second_, lower_, upper_, scaled_determinant_;
};

/// Counts the signs of so many equal pivots.
template <class T>
void count_sign(T pivot, int times, pivot_counts& counts) {
  (std::real(pivot) < 0 ? counts.negative : counts.positive) += times;
}

/// Counts the signs of the eigenvalues of a 2 x 2 block of D.
template <class T>
void count_signs(const pair_inverse<T>& inverse, T trace, pivot_counts& counts) {
  if (std::real(inverse.scaled_determinant()) < 0) {
    ++counts.positive;
    ++counts.negative;
  } else {
    count_sign(trace, 2, counts);
  }
}

}  // namespace zeb::direct_solver
