/// Where the reflectors of a tall-skinny QR lie in A and in T; zeb/lapack/tsqr.h tells it in words.
/// The factorization and the application both find them through here, and so cannot disagree.
#pragma once

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <optional>

#include "zeb/lapack.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {

/// The elements at the start of T.
namespace tsqr_header {
enum { total_size, layout_tag, n_cols, row_block, n_leaves, length };

/// The `layout_tag` of chains under one top QR.
inline constexpr int two_levels = 2;
}  // namespace tsqr_header

/// One link of a leaf's chain: its rows of A, and its scalar factors.
template <class T>
struct tsqr_block {
  share rows;
  T* tau;
};

/// The array T of a matrix of `rows` x `n_cols`. For a reader the element type is const.
template <class T>
struct tsqr_factor {
  T* t;
  int rows, n_cols, row_block, n_leaves;

  int chunk_rows() const { return row_block - n_cols; }

  /// The rows of the leaves' triangles, one under the other.
  int stack_rows() const { return n_leaves * n_cols; }

  std::int64_t leaf_stride() const {
    return chunk_rows() == 0 ? 0 : (std::int64_t{rows} / n_leaves / chunk_rows() + 1) * n_cols;
  }

  std::int64_t total_size() const {
    return n_leaves * leaf_stride() + n_cols + tsqr_header::length;
  }

  /// Whether T[0] shows that T was laid out for fewer rows and ends before this layout does. A
  /// value that is too small for any number of rows, or a NaN, shows nothing.
  bool overruns_stored_size() const {
    const double stored = std::real(t[tsqr_header::total_size]);
    const tsqr_factor least{t, 0, n_cols, row_block, n_leaves};
    return stored >= least.total_size() && stored < core::as_lwork(total_size());
  }

  T* top_tau() const { return t + tsqr_header::length; }
  T* leaf_tau() const { return top_tau() + n_cols; }

  void write_header() const {
    t[tsqr_header::total_size] = core::whole_number<T>(core::as_lwork(total_size()));
    t[tsqr_header::layout_tag] = core::whole_number<T>(tsqr_header::two_levels);
    t[tsqr_header::n_cols] = core::whole_number<T>(n_cols);
    t[tsqr_header::row_block] = core::whole_number<T>(row_block);
    t[tsqr_header::n_leaves] = core::whole_number<T>(n_leaves);
  }

  /// Nothing if no matrix at all has this header. Every test fails for a NaN.
  static std::optional<tsqr_factor> from_header(T* t, int rows) {
    const auto entry = [t](int index) { return std::trunc(double{std::real(t[index])}); };
    const double n_cols = entry(tsqr_header::n_cols), row_block = entry(tsqr_header::row_block),
                 n_leaves = entry(tsqr_header::n_leaves);
    const bool ordered = n_leaves >= 1 && n_cols >= 0 && row_block >= n_cols;
    if (!ordered || std::max({row_block, n_leaves, n_leaves * n_cols}) > INT_MAX) return {};
    return tsqr_factor{t, rows, static_cast<int>(n_cols), static_cast<int>(row_block),
                       static_cast<int>(n_leaves)};
  }
};

/// Leaf `index` of a factor, as a first block and chunks 1 to chunks().
template <class T>
class tsqr_leaf {
 public:
  tsqr_leaf(const tsqr_factor<T>& factor, int index)
      : factor_(factor),
        index_(index),
        rows_(core::divbythreads(index, factor.n_leaves, factor.rows)) {}

  /// The rows that every block of the chain acts on, and the top QR too.
  share carried() const { return {rows_.first, factor_.n_cols}; }

  /// Their place in the stack of all leaves.
  share slot() const { return {index_ * factor_.n_cols, factor_.n_cols}; }

  tsqr_block<T> first_block() const { return {{rows_.first, first_rows()}, tau_of(0)}; }

  int chunks() const {
    return factor_.chunk_rows() == 0 ? 0 : blocks_for(later_rows(), factor_.chunk_rows());
  }

  tsqr_block<T> chunk(int number) const {
    const share rows = nth_block(number - 1, factor_.chunk_rows(), later_rows());
    return {{rows_.first + first_rows() + rows.first, rows.count}, tau_of(number)};
  }

 private:
  int first_rows() const { return std::min(rows_.count, factor_.row_block); }
  int later_rows() const { return rows_.count - first_rows(); }

  T* tau_of(std::int64_t block) const {
    return factor_.leaf_tau() + index_ * factor_.leaf_stride() + block * factor_.n_cols;
  }

  const tsqr_factor<T>& factor_;
  int index_;
  share rows_;
};

/// B := the upper trapezoid of the m x n matrix A, with zeros below it.
template <class T>
void copy_upper_and_clear_lower(int m, int n, const T* a, int lda, T* b, int ldb) {
  layer::laset('L', m, n, T{0}, T{0}, b, ldb);
  layer::lacpy('U', m, n, a, lda, b, ldb);
}

}  // namespace zeb::lapack
