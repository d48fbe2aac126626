/// A solve that goes through the tree level by level: the nodes of a level, which are independent,
/// and the vectors in which they leave their products for the nodes above them.
#pragma once

#include <algorithm>

#include "zeb_core/direct_solver/substitution.hpp"
#include "zeb_core/direct_solver/tree.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {

/// The rows of a range of supernodes, from 0.
inline share rows_of(const factor_layout& layout, supernode_range range) {
  if (range.empty()) return {0, 0};
  const int first = layout.first_row_of(layout.super_start[range.first - 1]);
  return {first, layout.first_row_of(layout.super_start[range.last]) - first};
}

/// The leaves, from 0, below node `index` of a level.
constexpr share leaves_below(int level, int index) { return {index << level, 1 << level}; }

/// The tree as the layer's drivers know it: the leaves from their own copy of the table by leaf and
/// level, the inner nodes from the core.
class tree_levels {
 public:
  /// `parts` is a power of two. Ask whether the copy was granted.
  tree_levels(int parts, const int* ddist, const int* table)
      : parts_(parts), count_(tree_levels_of(parts)), ddist_(ddist), table_(2 * parts * count_) {
    for (int index = 0; table_ && index < parts * count_; ++index) {
      const supernode_range node = pair_at(table, index);
      table_[2 * index] = node.empty() ? 2 : node.first;
      table_[2 * index + 1] = node.empty() ? 1 : node.last;
    }
  }

  explicit operator bool() const { return static_cast<bool>(table_); }

  int parts() const { return parts_; }
  int count() const { return count_; }
  int nodes_at(int level) const { return parts_ >> level; }

  supernode_range node(int level, int index) const {
    if (level == 0) return pair_at(table_.data(), index * count_);
    const int first_leaf = leaves_below(level, index).first;
    supernode_range range;
    zeb_kiv_get_ddist_bounds(&range.first, &range.last, ddist_, &first_leaf, &parts_, &level,
                             &count_);
    return range;
  }

 private:
  int parts_, count_;
  const int* ddist_;
  malloc_scratch<int> table_;
};

/// One block of partial sums for each leaf. A node subtracts its products for the rows above it
/// from the block of its first leaf; the node that owns those rows collects the blocks of all its
/// leaves.
template <class T>
struct part_vectors {
  T* data;
  int rows;  ///< Of a block; they begin with row `origin`.
  int origin = 0;
  int columns = 1;

  vectors<T> block_of(int leaf) const {
    return {at(data, rows, 0, offset{leaf} * columns), columns, rows};
  }

  /// For a node whose own rows end before `end_row`.
  rows_beyond<T> beyond(int leaf, int end_row, share part = {0, 1}) const {
    return {end_row, block_of(leaf).columns(part), origin};
  }

  void clear(share leaves, share node_rows) const {
    for (int leaf = leaves.first; leaf < leaves.end(); ++leaf) {
      for (int j = 0; j < columns; ++j) {
        std::fill_n(block_of(leaf).column(j) + (node_rows.first - origin), node_rows.count, T{0});
      }
    }
  }

  /// Clears all that is ever used: the rows of each inner node, in the blocks of the leaves below
  /// it.
  void clear_inner_nodes(const factor_layout& layout, const tree_levels& tree) const {
    for (int level = 1; level < tree.count(); ++level) {
      for (int index = 0; index < tree.nodes_at(level); ++index) {
        clear(leaves_below(level, index), rows_of(layout, tree.node(level, index)));
      }
    }
  }

  /// Adds some rows of the leaves' blocks, from column `first_column` on, to the rows at `target`.
  void collect(share leaves, share node_rows, vectors<T> target, int first_column = 0) const {
    for (int leaf = leaves.first; leaf < leaves.end(); ++leaf) {
      for (int j = 0; j < target.count; ++j) {
        const T* const sums = block_of(leaf).column(first_column + j) + (node_rows.first - origin);
        for (int i = 0; i < node_rows.count; ++i) target.column(j)[i] += sums[i];
      }
    }
  }
};

}  // namespace zeb::direct_solver
