/// Copies of a factor in the order in which the tiled product reads it: slivers of a few
/// rows, each with its columns one after the other. For AVX-512 only.
#pragma once

#include <algorithm>

#include "core/blas/tiled_product.hpp"
#include "core/shares.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {

/// The part of `depth` in which some of these rows of a factor are not zero.
inline share nonzero_columns(const factor& x, share rows, share depth) {
  if (!x.above.data) return overlap(depth, {0, rows.end()});
  return x.below.data ? depth : overlap(depth, {rows.first, depth.end() - rows.first});
}

/// The copy of one block of a factor, which keeps the factor's row and column numbers.
template <int height>
struct slivers {
  double* data;
  share rows, columns;

  double* at(int i, int j) const {
    const unsigned row = i - rows.first;
    return data + (row / height * columns.count + (j - columns.first)) * height + row % height;
  }

  /// Columns in which all rows are zero stay as they are.
  void fill(const factor& source) const {
    // Rows beyond the last are multiplied too; leftovers there could be slow subnormal numbers.
    if (rows.count % side != 0) clear({rows.end() - rows.count % side, side}, columns);
    source.is_general ? copy(source.below, rows, columns)
                      : fill_around_diagonal(source, rows, nonzero_columns(source, rows, columns));
  }

 private:
  static constexpr int side = 8;
  using line = vector_of<double, side>;

  void fill_around_diagonal(const factor& source, share some_rows, share some_columns) const {
    const share before = overlap(some_columns, {0, some_rows.first});
    const share crossing = overlap(some_columns, some_rows);
    const share after = overlap(some_columns, {some_rows.end(), columns.end() - some_rows.end()});
    source.below.data ? copy(source.below, some_rows, before) : clear(some_rows, before);
    source.above.data ? copy(source.above, some_rows, after) : clear(some_rows, after);
    if (crossing.empty()) return;
    if (some_rows.count > side) {
      return for_each_block_of(some_rows, side,
                               [&](share few) { fill_around_diagonal(source, few, crossing); });
    }
    for_each_entry(some_rows, crossing, [&](int i, int j) -> double {
      if (i == j && source.has_unit_diagonal) return 1;
      const auto& half = i > j || (i == j && source.below.data) ? source.below : source.above;
      return half.data ? half(i, j) : 0;
    });
  }

  void for_each_entry(share some_rows, share some_columns, auto value) const {
    for (int i = some_rows.first; i < some_rows.end(); ++i) {
      for (int j = some_columns.first; j < some_columns.end(); ++j) *at(i, j) = value(i, j);
    }
  }

  void clear(share some_rows, share some_columns) const {
    for (int i = some_rows.first; i < some_rows.end(); i += side) {
      for (int j = some_columns.first; j < some_columns.end(); ++j) std::fill_n(at(i, j), side, 0);
    }
  }

  /// Whole squares go through registers, the rest one by one.
  void copy(view<const double> source, share some_rows, share some_columns) const {
    if (some_columns.empty()) return;
    const share square_rows{some_rows.first, some_rows.count / side * side};
    const share square_columns{some_columns.first, some_columns.count / side * side};
    with_vectors_of<64>(
        [=, target = *this] { target.copy_squares(source, square_rows, square_columns); });
    for_each_entry(square_rows, {square_columns.end(), some_columns.count % side}, source);
    for_each_entry({square_rows.end(), some_rows.count % side}, some_columns, source);
  }

  /// Follows the source's memory, and asks for the lines beside the present ones meanwhile.
  void copy_squares(view<const double> source, share some_rows, share some_columns) const {
    const auto copy_square = [&](int i, int j, std::ptrdiff_t step, bool turns) {
      const double* const corner = &source(i, j);
      double* const target = at(i, j);
      line lines[side];
#pragma GCC unroll 8
      for (int l = 0; l < side; ++l) {
        __builtin_prefetch(corner + (l + side) * step, 0, 2);
        lines[l] = *reinterpret_cast<const line*>(corner + l * step);
      }
      if (turns) transpose(lines);
#pragma GCC unroll 8
      for (int l = 0; l < side; ++l) *reinterpret_cast<line*>(target + l * height) = lines[l];
    };
    if (source.row_step == 1) {
      for (int j = some_columns.first; j < some_columns.end(); j += side) {
        for (int i = some_rows.first; i < some_rows.end(); i += side)
          copy_square(i, j, source.column_step, false);
      }
    } else {
      for (int i = some_rows.first; i < some_rows.end(); i += side) {
        for (int j = some_columns.first; j < some_columns.end(); j += side)
          copy_square(i, j, source.row_step, true);
      }
    }
  }

  /// Three perfect shuffles exchange the three bits of an entry's row with those of its column.
  static void transpose(line (&x)[side]) {
#pragma GCC unroll 3
    for (int shuffle = 0; shuffle < 3; ++shuffle) {
      const line old[] = {x[0], x[1], x[2], x[3], x[4], x[5], x[6], x[7]};
#pragma GCC unroll 4
      for (int l = 0; l < 4; ++l) {
        x[2 * l] = __builtin_shufflevector(old[l], old[l + 4], 0, 8, 1, 9, 2, 10, 3, 11);
        x[2 * l + 1] = __builtin_shufflevector(old[l], old[l + 4], 4, 12, 5, 13, 6, 14, 7, 15);
      }
    }
  }
};

}  // namespace zeb::core
