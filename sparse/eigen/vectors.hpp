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
  /// Blocks with the same part are taken one after the other.
  int part;
};

/// The order in which a thread takes its blocks. A pass that runs against the one before it begins
/// with what that has left in the cache.
enum class sweep { forward, backward };

/// A multiple of a vector, or nothing.
template <class T>
struct multiple {
  double factor = 0;
  const T* vector = nullptr;
};

/// The operations on vectors of one length, and on a basis of them.
template <class T>
class long_vectors {
 public:
  /// `columns` is the most that a basis will have.
  explicit long_vectors(std::ptrdiff_t length, int columns = 0);

  std::ptrdiff_t length() const { return length_; }

  /// The distance between the columns of a basis, which all begin at a cache line.
  int stride() const { return stride_; }

  /// Calls body(row_block) for all blocks. `passes` tells how many vectors the body walks.
  template <class Body>
  void for_each_block(int passes, Body body, sweep order = sweep::forward) const {
    const auto run_share = [&](int part, int parts) {
      const share blocks = balanced_share(part, parts, blocks_);
      for (int step = 0; step < blocks.count; ++step) {
        const int index = order == sweep::forward ? blocks.first + step : blocks.end() - 1 - step;
        const std::ptrdiff_t first = index * block_length_;
        const int count = static_cast<int>(std::min(block_length_, length_ - first));
        body(row_block{index, first, count, part});
      }
    };
    const int threads = threads_for(passes);
    threads == 1 ? run_share(0, 1) : run_region(threads, run_share, affinity_);
  }

  /// The sum of term(row_block) over all blocks.
  template <class Term>
  double sum(int passes, Term term, sweep order = sweep::forward) const {
    for_each_block(
        passes, [&](row_block rows) { block_results_[rows.index] = term(rows); }, order);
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

  /// h := V^T x.
  void project(const T* x, const T* basis, int columns, T* h) const {
    subtract_and_project({}, const_cast<T*>(x), basis, columns, h);
  }

  /// w := w - V h, then the norm of w.
  double subtract_columns(const T* basis, int columns, const T* h, T* w) const;

  /// Y := V Z, where Z is `columns` x `results`, and Y has no gaps.
  void combine_columns(const T* basis, int columns, const T* z, int results, T* y) const;

  /// V Z replaces the first columns of V; `work` is as large as Y above.
  void rotate_columns(T* basis, int columns, const T* z, int results, T* work) const;

 private:
  int threads_for(int passes) const;

  std::ptrdiff_t length_, block_length_;
  int blocks_, stride_;
  array<double> block_results_;
  array<T> block_projections_;
  /// Keeps a block with the thread in whose cache it may still be.
  region_affinity affinity_;
};

}  // namespace zeb::sparse::eigen
