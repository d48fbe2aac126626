/// From an ordered graph to the structure of its factor. The analysis calls, in this order:
///
///   build_elimination_tree   the tree, with the ordering made a postorder of it
///   (the column counts, which the layer finds)
///   build_structure          supernodes, their tree and numbering, row lists, schedule
///   build_unsymmetric_lists  where the entries of the matrix go; the layer lists symmetric ones
#pragma once

#include <span>

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

/// Reads the graph and `perm` of the context, whose last `marked` vertices stay where they are and
/// count as a clique. Reorders `perm`, and fills `iperm` and `tree_parent`; a root's parent is n. A
/// vertex that stands right before its parent still does so afterwards.
void build_elimination_tree(graph_context& graph, int marked);

struct structure_options {
  int type;
  int marked;
  bool factors_marked;  ///< Or leaves their Schur complement as it is.
  /// For each vertex the one with which it must share a supernode, or -1; may be empty. The two
  /// stand side by side in the ordering, and have the same neighbours.
  std::span<const int> partner;
  int panel_width;  ///< In rows; 0 chooses by the size of the front.
  int parts;
  /// If above 0, `parts` is doubled until no leaf has more blocks of L than this.
  offset most_blocks_in_leaf;
  int threads;
};

/// Fills all of `factor` but the assembly lists, given n, nrows, block_size and row_block_start.
void build_structure(const graph_context& graph, const structure_options& options,
                     factor_structure& factor);

/// Fills the assembly lists. Unless `matched_row` is null, it gives for each row of the pattern the
/// row that the ordering saw.
void build_unsymmetric_lists(const matrix_pattern& pattern, const int* matched_row, int threads,
                             factor_structure& factor);

/// Counts to starts: entry k + 1 holds the count of item k on entry, and entry k its start on
/// return, the first of them `base`.
template <class Integer>
void sum_up(array<Integer>& counts, std::type_identity_t<Integer> base) {
  counts[0] = base;
  for (std::size_t k = 1; k < counts.size(); ++k) {
    // A list that its index type cannot count is one that we have no room for.
    if (__builtin_add_overflow(counts[k], counts[k - 1], &counts[k])) throw std::bad_alloc();
  }
}

/// Of a permutation that counts from `base`, as the result does.
inline array<int> inverse_of(const array<int>& perm, int base) {
  array<int> inverse(perm.size());
  for (int k = 0; k < std::ssize(perm); ++k) inverse[perm[k] - base] = k + base;
  return inverse;
}

/// Items 0, 1, ... sorted into buckets; within a bucket they ascend.
class buckets {
 public:
  /// An item for which bucket_of(item) is negative is left out.
  template <class BucketOf>
  buckets(int items, int count, BucketOf bucket_of) : start_(count + 2, 0) {
    for (int item = 0; item < items; ++item) {
      if (const int bucket = bucket_of(item); bucket >= 0) ++start_[bucket + 2];
    }
    sum_up(start_, 0);
    items_.resize(start_.back());
    for (int item = 0; item < items; ++item) {
      if (const int bucket = bucket_of(item); bucket >= 0) items_[start_[bucket + 1]++] = item;
    }
  }

  std::span<int> operator[](int bucket) const {
    return {items_.data() + start_[bucket], items_.data() + start_[bucket + 1]};
  }

  /// The items, one bucket after another, and where a bucket begins among them.
  std::span<int> all() const { return items_; }
  int start_of(int bucket) const { return start_[bucket]; }

 private:
  array<int> start_, items_;
};

/// The operations that a supernode's columns cause, in it and in its ancestors.
double operations_of(const supernode_shape& shape, int type);

}  // namespace zeb::direct_solver
