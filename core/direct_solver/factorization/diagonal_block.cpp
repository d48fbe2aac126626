/// All pivoting methods eliminate one pivot after another from the whole rest of the block, since
/// the next search reads it. No comparison holds for a NaN, so every search ends; the NaN spreads
/// until it is a pivot, and fails there.

#include "core/direct_solver/factorization/diagonal_block.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "zeb_core/lapack/potrf.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/pack.hpp"

namespace zeb::direct_solver {
namespace {

/// A diagonal entry stays the pivot while it is at least this share of the largest in its column.
constexpr double diagonal_preference = 0.1;

/// (1 + sqrt(17)) / 8, which bounds the growth of Bunch-Kaufman's elements best.
constexpr double pair_threshold = 0.6403882032022076;

/// The largest of the entries offered to it, and the place of the first such.
template <class T>
struct largest_entry {
  int row, column;
  real_t<T> size = 0;

  void offer(const diagonal_block<T>& a, int i, int j) {
    if (cabs1(a(i, j)) > size) *this = {i, j, cabs1(a(i, j))};
  }

  void offer_column(const diagonal_block<T>& a, int first_row, int j) {
    for (int i = first_row; i < a.order; ++i) offer(a, i, j);
  }
};

/// The steps of one factorization with pivoting. Each takes the first column that is left.
template <class T>
class elimination {
 public:
  elimination(const diagonal_block<T>& block, pivot_counts& counts) : a(block), counts_(counts) {}

  /// Returns the block's status.
  int run() {
    std::iota(a.pivots, a.pivots + a.order, 1);
    if (is_lu(a.method) && a.column_pivots != nullptr) {
      std::iota(a.column_pivots, a.column_pivots + a.order, 1);
    }
    for (int k = 0, columns = 0; k < a.order; k += columns) {
      columns = is_lu(a.method) ? lu_step(k) : symmetric_step(k);
      if (columns == 0) return unusable_pivot;
    }
    return 0;
  }

 private:
  using R = real_t<T>;

  largest_entry<T> largest_below(int k) const {
    largest_entry<T> largest{k, k};
    largest.offer_column(a, k + 1, k);
    return largest;
  }

  bool keeps_diagonal(int k, const largest_entry<T>& below) const {
    return cabs1(a(k, k)) >= R(diagonal_preference) * below.size;
  }

  /// Perturbs a small pivot; false if it cannot serve.
  bool settle_pivot(T& pivot) {
    if (cabs1(pivot) < smallest_pivot_) {
      pivot = std::real(pivot) < 0 ? -a.pivot_threshold : a.pivot_threshold;
      ++counts_.perturbed;
    }
    return is_finite(pivot) && pivot != T{0};
  }

  /// Rows from `first` on of column j := themselves - column k times `factor`.
  template <int bytes>
  void subtract_column(core::vector_bytes<bytes>, int first, int j, int k, T factor) const {
    T* const target = &a(0, j);
    const T* const source = &a(0, k);
    core::for_each_run<T, bytes>(first, a.order, [&]<class Pack>(int i, int packs, Pack) {
      for (; packs > 0; --packs, i += Pack::size) {
        (Pack::load(target + i) - Pack::load(source + i) * factor).store(target + i);
      }
    });
  }

  /// The steps return the number of columns that they have eliminated: 0 at an unusable pivot.
  int lu_step(int k) {
    largest_entry<T> pivot = largest_below(k);
    if (!keeps_diagonal(k, pivot)) {
      for (int j = k + 1; j < a.order && a.method == factor_method::complete_pivots; ++j) {
        pivot.offer_column(a, k, j);
      }
      bring_to_diagonal(k, pivot.row, pivot.column);
    }
    if (!settle_pivot(a(k, k))) return 0;
    core::with_widest_vectors([&](auto bytes) {
      const T reciprocal = T{1} / a(k, k);
      for (int i = k + 1; i < a.order; ++i) a(i, k) *= reciprocal;
      for (int j = k + 1; j < a.order; ++j) subtract_column(bytes, k + 1, j, k, a(k, j));
    });
    return 1;
  }

  void bring_to_diagonal(int k, int row, int column) {
    a.pivots[k] = row + 1;
    for (int j = 0; j < a.order; ++j) std::swap(a(k, j), a(row, j));
    if (column == k) return;
    a.column_pivots[k] = column + 1;
    std::swap_ranges(&a(0, k), &a(a.order, k), &a(0, column));
  }

  int symmetric_step(int k) {
    const largest_entry<T> below = largest_below(k);
    if (a.method == factor_method::bunch_kaufman) return bunch_kaufman_step(k, below);
    if (keeps_diagonal(k, below)) return single_pivot(k, k);
    largest_entry<T> diagonal{k, k};
    for (int j = k; j < a.order; ++j) diagonal.offer(a, j, j);
    return single_pivot(k, diagonal.row);
  }

  int bunch_kaufman_step(int k, const largest_entry<T>& below) {
    const R alpha = pair_threshold, diagonal = cabs1(a(k, k));
    const bool negligible = std::max(diagonal, below.size) < smallest_pivot_;
    if (negligible || !(diagonal < alpha * below.size)) return single_pivot(k, k);

    const int rival = below.row;
    largest_entry<T> beside_rival{rival, k};
    for (int j = k; j < rival; ++j) beside_rival.offer(a, rival, j);
    beside_rival.offer_column(a, rival + 1, rival);
    if (diagonal >= alpha * below.size * (below.size / beside_rival.size)) {
      return single_pivot(k, k);
    }
    if (cabs1(a(rival, rival)) >= alpha * beside_rival.size) return single_pivot(k, rival);
    return pair_pivot(k, rival);
  }

  /// Exchanges rows and columns k and p > k of the matrix of which this is the lower triangle.
  void exchange_symmetrically(int k, int p) {
    for (int j = 0; j < k; ++j) std::swap(a(k, j), a(p, j));
    std::swap(a(k, k), a(p, p));
    for (int j = k + 1; j < p; ++j) a(j, k) = a.mirror(std::exchange(a(p, j), a.mirror(a(j, k))));
    a(p, k) = a.mirror(a(p, k));
    std::swap_ranges(&a(p + 1, k), &a(a.order, k), &a(p + 1, p));
  }

  void drop_imaginary_part(int k) {
    if (a.conjugating) a(k, k) = std::real(a(k, k));
  }

  int single_pivot(int k, int chosen) {
    a.pivots[k] = chosen + 1;
    if (chosen != k) exchange_symmetrically(k, chosen);
    drop_imaginary_part(k);
    if (!settle_pivot(a(k, k))) return 0;
    count_sign(a(k, k), 1, counts_);
    core::with_widest_vectors([&](auto bytes) {
      const T reciprocal = T{1} / a(k, k);
      for (int j = k + 1; j < a.order; ++j) {
        const T multiplier = a(j, k) * reciprocal;
        subtract_column(bytes, j, j, k, a.mirror(multiplier));
        a(j, k) = multiplier;
      }
    });
    return 1;
  }

  int pair_pivot(int k, int partner) {
    a.pivots[k] = a.pivots[k + 1] = -(partner + 1);
    if (partner != k + 1) exchange_symmetrically(k + 1, partner);
    drop_imaginary_part(k);
    drop_imaginary_part(k + 1);
    const pair_inverse<T> inverse(a(k, k), a(k + 1, k), a(k + 1, k + 1), a.conjugating);
    if (!is_finite(inverse.scaled_determinant())) return 0;
    count_signs(inverse, a(k, k) + a(k + 1, k + 1), counts_);
    core::with_widest_vectors([&](auto bytes) {
      for (int j = k + 2; j < a.order; ++j) {
        T multipliers[2] = {a(j, k), a(j, k + 1)};
        inverse.multiply_row(multipliers[0], multipliers[1]);
        for (int l = 0; l < 2; ++l) {
          subtract_column(bytes, j, j, k + l, a.mirror(multipliers[l]));
          a(j, k + l) = multipliers[l];
        }
      }
    });
    return 2;
  }

  const diagonal_block<T> a;
  pivot_counts& counts_;
  /// LU may replace a pivot by more than the others do, but not as soon.
  const R smallest_pivot_ =
      a.pivot_threshold * (is_lu(a.method) ? std::sqrt(std::numeric_limits<R>::epsilon())
                                           : std::cbrt(std::numeric_limits<R>::epsilon()));
};

template <class T>
int factor_by_cholesky(const diagonal_block<T>& a, pivot_counts& counts) {
  int failing_column = 0;
  core::potrf_local('L', a.order, a.values, a.ld, &failing_column, 1, -1);
  for (int k = 0; k < (failing_column != 0 ? failing_column : a.order); ++k) {
    if (!is_finite(a(k, k))) return unusable_pivot;
  }
  counts.positive += failing_column != 0 ? failing_column - 1 : a.order;
  return failing_column;
}

thread_local bool block_has_failed = false;

}  // namespace

bool take_block_failure() { return std::exchange(block_has_failed, false); }

template <class T>
int diagonal_block<T>::factor(pivot_counts& counts) const {
  const int status = method == factor_method::cholesky ? factor_by_cholesky(*this, counts)
                                                       : elimination<T>(*this, counts).run();
  if (status != 0) block_has_failed = true;
  return status;
}

template struct diagonal_block<float>;
template struct diagonal_block<double>;
template struct diagonal_block<zeb_complex_float>;
template struct diagonal_block<zeb_complex_double>;

}  // namespace zeb::direct_solver
