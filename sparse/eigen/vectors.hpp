/// Passes over long vectors. The layer's own level 1 and its gemv with a short result are serial,
/// so these cut the rows into fixed blocks for the core's kernels and spread the blocks. Partial
/// sums are added in the order of the blocks: the number of threads changes no result.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/region.hpp"
#include "sparse/eigen/problem.hpp"
#include "zeb/serv.h"
#include "zeb_core/split.hpp"

namespace zeb::sparse::eigen {

/// Some rows of a long vector.
struct row_block {
  int index;
  std::ptrdiff_t first;
  int count;
};

/// A multiple of a vector, or nothing.
template <class T>
struct multiple {
  double factor = 0;
  const T* vector = nullptr;
};

/// The operations on vectors of one length; the columns of a basis follow each other without gaps.
template <class T>
class long_vectors {
 public:
  /// `columns` is the most that a basis will have.
  explicit long_vectors(std::ptrdiff_t length, int columns = 0);

  std::ptrdiff_t length() const { return length_; }

  /// Calls body(row_block) for all blocks. `passes` tells how many vectors the body walks.
  template <class Body>
  void for_each_block(int passes, Body body) const {
    const auto run_share = [&](int part, int parts) {
      const share blocks = balanced_share(part, parts, blocks_);
      for (int index = blocks.first; index < blocks.end(); ++index) {
        const std::ptrdiff_t first = index * block_length;
        body(row_block{index, first, static_cast<int>(std::min(block_length, length_ - first))});
      }
    };
    const int threads = threads_for(passes);
    threads == 1 ? run_share(0, 1) : run_region(threads, run_share, affinity_);
  }

  /// The sum of term(row_block) over all blocks.
  template <class Term>
  double sum(int passes, Term term) const {
    for_each_block(passes, [&](row_block rows) { block_results_[rows.index] = term(rows); });
    double total = 0;
    for (const double result : block_results_) total += result;
    return total;
  }

  double norm(const T* x) const { return subtract_columns(nullptr, 0, nullptr, const_cast<T*>(x)); }

  /// NaN if x holds one.
  double largest_magnitude(const T* x) const;

  /// y := x / divisor; y may be x.
  void divide(const T* x, double divisor, T* y) const;

  /// w := w - known, then the product of v and w.
  double subtract_and_dot(multiple<T> known, T* w, const T* v) const;

  /// w := w - known, then h := V^T w.
  void subtract_and_project(multiple<T> known, T* w, const T* basis, int columns, T* h) const;

  /// w := w - V h, then the norm of w.
  double subtract_columns(const T* basis, int columns, const T* h, T* w) const;

  /// Y := V Z, where Z is `columns` x `results`. With `copy_back`, Y also replaces the first
  /// columns of V.
  void combine_columns(T* basis, int columns, const T* z, int results, T* y, bool copy_back) const;

 private:
  static constexpr std::ptrdiff_t block_length = 2048;

  int threads_for(int passes) const;

  std::ptrdiff_t length_;
  int blocks_;
  array<double> block_results_;
  array<T> block_projections_;
  /// Keeps a block with the thread in whose cache it may still be.
  region_affinity affinity_;
};

}  // namespace zeb::sparse::eigen
