/// Where a supernode lies in the factor, in point, fixed-block and variable-block storage.
///
/// A supernode of w columns and h rows has a row list, an L panel and, for L U, a U panel. The list
/// holds its own columns and then the rows below, ascending; with blocks it holds block rows. The L
/// panel is h x w and column-major, with the whole diagonal block on top. The U panel is U12
/// transposed, (h - w) x w. Block storage has the values of the point factor of the expanded
/// structure. Interchanges count from 1 inside their supernode and apply to nothing outside it.
#pragma once

#include "zeb_core/direct_solver/codes.hpp"

namespace zeb::direct_solver {

enum class block_storage { point, fixed, variable };

/// One supernode without its values.
struct supernode_shape {
  int first_column;         ///< From 1, in blocks.
  int columns;              ///< In blocks.
  int list_length;          ///< Of the row list, the own columns included.
  int first_row;            ///< From 0, in rows: where its piece of a vector and its pivots begin.
  int width, height;        ///< In rows.
  offset l_start, u_start;  ///< From 0, in values; u_start is 0 without U.

  int last_column() const { return first_column + columns - 1; }
  int below() const { return height - width; }
  offset l_size() const { return offset{height} * width; }
  offset u_size() const { return offset{below()} * width; }
};

/// The index arrays of a factor. All that they hold counts from 1, but for vbsr_row_offset; so do
/// the supernodes and blocks that the functions take.
struct factor_layout {
  const int* super_start = nullptr;
  const int* index_start = nullptr;
  const int* row_index = nullptr;
  const offset* value_start = nullptr;  ///< In blocks.
  /// Null without U. In blocks if these are fixed; with variable blocks it is vbsr_xunz.
  const offset* u_value_start = nullptr;
  int block_size = 1;  ///< Not read with variable blocks.
  /// These three are null unless the blocks are variable.
  const int* vbsr_starts = nullptr;
  const offset* vbsr_xlnz = nullptr;
  const int* vbsr_row_offset = nullptr;

  block_storage storage() const {
    if (vbsr_starts != nullptr) return block_storage::variable;
    return block_size > 1 ? block_storage::fixed : block_storage::point;
  }

  /// From 0. The block behind the last one gives the number of rows.
  int first_row_of(int block) const {
    return vbsr_starts != nullptr ? vbsr_starts[block - 1] - 1 : (block - 1) * block_size;
  }

  int rows_in(int block) const {
    return vbsr_starts != nullptr ? vbsr_starts[block] - vbsr_starts[block - 1] : block_size;
  }

  /// Where the values of a block column begin, from 0; the one behind the last gives their number.
  offset l_start_of(int column) const {
    if (vbsr_starts != nullptr) return vbsr_xlnz[column - 1] - 1;
    return (value_start[column - 1] - 1) * block_size * block_size;
  }

  offset u_start_of(int column) const {
    if (u_value_start == nullptr) return 0;
    const offset start = u_value_start[column - 1] - 1;
    return vbsr_starts != nullptr ? start : start * block_size * block_size;
  }

  const int* rows_of(int supernode) const { return row_index + (index_start[supernode - 1] - 1); }

  /// The row of the panel, from 0, at which entry `position` (from 0) of the row list begins.
  int panel_row_of(int supernode, int position) const {
    if (vbsr_starts == nullptr) return position * block_size;
    return vbsr_row_offset[index_start[supernode - 1] - 1 + position];
  }

  /// Reads neither index_start nor the row lists.
  supernode_shape shape_of(int supernode) const {
    const int first = super_start[supernode - 1], end = super_start[supernode];
    const int list_length = static_cast<int>(value_start[first] - value_start[first - 1]);
    const int first_row = first_row_of(first);
    const int height =
        vbsr_starts == nullptr
            ? list_length * block_size
            : static_cast<int>((vbsr_xlnz[first] - vbsr_xlnz[first - 1]) / rows_in(first));
    return {.first_column = first,
            .columns = end - first,
            .list_length = list_length,
            .first_row = first_row,
            .width = first_row_of(end) - first_row,
            .height = height,
            .l_start = l_start_of(first),
            .u_start = u_start_of(first)};
  }
};

/// One supernode with its values. A panel that was read from disk puts its own addresses here.
template <class T>
struct supernode_view : supernode_shape {
  const int* rows;  ///< The row list.
  T* l;             ///< Leading dimension `height`.
  T* u;             ///< Leading dimension below(); null without U.
  int* pivots;      ///< `width` entries each, or null where the factor has none.
  int* column_pivots;

  const int* rows_below() const { return rows + columns; }
  T* l_below() const { return l + width; }
  T& diagonal(int j) const { return *at(l, height, j, j); }
};

/// A factor in memory.
template <class T>
struct factor_view {
  factor_layout layout;
  T* factor_values = nullptr;
  T* u_values = nullptr;
  int* pivots = nullptr;
  int* column_pivots = nullptr;

  supernode_view<T> supernode(int number) const {
    const supernode_shape shape = layout.shape_of(number);
    const bool has_u = layout.u_value_start != nullptr && u_values != nullptr;
    return {shape,
            layout.rows_of(number),
            factor_values + shape.l_start,
            has_u ? u_values + shape.u_start : nullptr,
            pivots != nullptr ? pivots + shape.first_row : nullptr,
            column_pivots != nullptr ? column_pivots + shape.first_row : nullptr};
  }
};

}  // namespace zeb::direct_solver
