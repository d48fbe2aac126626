/// The Schur complement, as it stands in the trailing supernodes once all others have updated them.
/// They begin with its first column, and each of their rows is a block of its own.
#pragma once

#include <algorithm>

#include "zeb_core/direct_solver/supernode.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// The last `order` columns of the factor.
struct schur_block {
  int order;
  int first_column;  ///< From 1.
  bool has_u;

  /// Calls visit(row, column, whether it lies in U, its place in that panel) for what a trailing
  /// supernode holds of the block, counted from 0: without U, of its lower triangle. The columns of
  /// each row ascend.
  void for_each_entry(const supernode_shape& s, const int* rows, auto visit) const {
    const auto index = [&](int position) { return rows[position] - first_column; };
    for (int j = 0; j < s.columns; ++j) {
      for (int i = has_u ? 0 : j; i < s.list_length; ++i) {
        visit(index(i), index(j), false, i + offset{j} * s.height);
      }
    }
    for (int j = 0; has_u && j < s.columns; ++j) {
      for (int i = s.columns; i < s.list_length; ++i) {
        visit(index(j), index(i), true, i - s.columns + offset{j} * s.below());
      }
    }
  }

  /// The same with visit(row, column, value).
  template <class T>
  void for_each_value(const supernode_view<T>& s, auto visit) const {
    for_each_entry(s, s.rows, [&](int row, int column, bool in_u, offset place) {
      visit(row, column, (in_u ? s.u : s.l)[place]);
    });
  }
};

/// The complement as a row-major array, with both triangles.
template <class T>
struct dense_schur {
  schur_block block;
  bool conjugating;
  T* values;

  void clear() const { std::fill_n(values, offset{block.order} * block.order, T{}); }

  /// No two supernodes write the same element.
  void gather(const supernode_view<T>& s) const {
    block.for_each_value(s, [&](int row, int column, T value) {
      *at(values, block.order, column, row) = value;
      if (block.has_u || row == column) return;
      *at(values, block.order, row, column) = conjugating ? conjugate(value) : value;
    });
  }
};

/// The complement in CSR, counted from 0; without U its lower triangle. The entries are counted
/// from the structure before the factorization, and then go straight to their places.
class sparse_schur {
 public:
  /// Fills the row starts. Throws if its table is refused.
  sparse_schur(schur_block block, const factor_layout& layout, supernode_range trailing,
               int* row_starts);

  template <class T>
  void gather(int supernode, const supernode_view<T>& s, int* columns, T* values) const {
    int* const earlier = entries_before(supernode);
    block_.for_each_value(s, [&](int row, int column, T value) {
      const int place = row_starts_[row] + earlier[row]++;
      columns[place] = column;
      values[place] = value;
    });
  }

 private:
  /// For each row, the entries that it gets from the supernodes before this one.
  int* entries_before(int supernode) const {
    return at(schur_snapshot_.data(), block_.order, 0, supernode - first_supernode_);
  }

  schur_block block_;
  int first_supernode_;
  int* row_starts_;
  array<int> schur_snapshot_;
};

}  // namespace zeb::direct_solver
