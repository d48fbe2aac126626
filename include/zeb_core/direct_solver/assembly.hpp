/// The load of a supernode: its panels are cleared and get their entries of the matrix.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "zeb_core/direct_solver/supernode.hpp"

namespace zeb::direct_solver {

/// The matrix, and the lists that say for each block column of the factor where its entries go.
template <class T>
struct matrix_assembly {
  using R = real_t<T>;

  int n;
  const T* a_values;

  /// An entry goes to block |target| of L; a mirrored one, from the other triangle, is not above 0.
  const int* start;
  const offset* target;
  /// Null without U. The sources and scale indices of U's entries follow those of L's.
  const int* u_start;
  const offset* u_target;
  const offset* u_value_start;  ///< In blocks, as the targets count.
  const int* source;

  /// Null for no scaling, which takes point storage. With U the row factors follow the n others.
  const R* scale;
  const int* scale_index;        ///< An entry's row in the factor, as the caller numbers it.
  const int* value_scale_index;  ///< A value's column in the caller's matrix.
  const int* perm;

  int conj_sign;
  int block_orientation;  ///< Not 0: fixed blocks are row-major.

  /// Variable blocks: where each begins among the values, from 0. They are column-major unless
  /// there are strides, each the distance between the rows of a block.
  const offset* vbsr_a_start = nullptr;
  const int* vbsr_a_stride = nullptr;

  /// The entries of a column that go to L, as places in the lists.
  int first_entry(int column) const { return start[column - 1] - 1; }
  int end_entry(int column) const { return start[column] - 1; }

  T value_of(int entry) const { return a_values[source[entry] - 1]; }

  /// The diagonal entry of a supernode's column, unscaled; in point storage.
  T diagonal(const supernode_shape& s, int j) const {
    const int column = s.first_column + j;
    const offset place = s.l_start + offset{j} * (s.height + 1);
    for (int entry = first_entry(column); entry < end_entry(column); ++entry) {
      if (std::abs(target[entry]) - 1 == place) return value_of(entry);
    }
    return T{};
  }
};

template <class T>
class panel_loader {
 public:
  panel_loader(const matrix_assembly<T>& matrix, const factor_layout& layout, int supernode,
               const supernode_view<T>& view)
      : a(matrix), layout_(layout), supernode_(supernode), s(view) {}

  void load() const {
    std::fill_n(s.l, s.l_size(), T{});
    if (has_u()) std::fill_n(s.u, s.u_size(), T{});
    for (int column = s.first_column; column <= s.last_column(); ++column) {
      if (a.scale != nullptr) {
        has_u() ? load_scaled_unsymmetric(column) : load_scaled_symmetric(column);
      } else if (layout_.block_size <= 1) {
        load_points(column);
      } else {
        load_blocks(column);
      }
    }
  }

 private:
  using R = real_t<T>;

  bool has_u() const { return a.u_start != nullptr; }

  T mirror(T x) const { return a.conj_sign < 0 && !has_u() ? conjugate(x) : x; }

  /// Call visit(target, place in the shared lists) for a column's entries.
  void for_each_l_entry(int column, auto visit) const {
    for (int entry = a.first_entry(column); entry < a.end_entry(column); ++entry) {
      visit(a.target[entry], entry);
    }
  }

  void for_each_u_entry(int column, auto visit) const {
    if (!has_u()) return;
    const int l_entries = a.end_entry(a.n);
    for (int entry = a.u_start[column - 1] - 1; entry < a.u_start[column] - 1; ++entry) {
      visit(a.u_target[entry], l_entries + entry);
    }
  }

  T& l_point(offset target) const { return s.l[std::abs(target) - 1 - s.l_start]; }
  T& u_point(offset target) const { return s.u[target - 1 - s.u_start]; }

  void load_points(int column) const {
    for_each_l_entry(column, [&](offset target, int entry) {
      l_point(target) = target > 0 ? a.value_of(entry) : mirror(a.value_of(entry));
    });
    for_each_u_entry(column,
                     [&](offset target, int entry) { u_point(target) = a.value_of(entry); });
  }

  R row_factor(int entry) const { return a.scale[(has_u() ? a.n : 0) + a.scale_index[entry] - 1]; }

  R column_factor(int column, offset target, int entry) const {
    const int index = target > 0 ? a.value_scale_index[a.source[entry] - 1] : a.perm[column - 1];
    return a.scale[index - 1];
  }

  void load_scaled_symmetric(int column) const {
    for_each_l_entry(column, [&](offset target, int entry) {
      const T x = (column_factor(column, target, entry) * a.value_of(entry)) * row_factor(entry);
      l_point(target) = target > 0 ? x : mirror(x);
    });
  }

  void load_scaled_unsymmetric(int column) const {
    for_each_u_entry(column, [&](offset target, int entry) {
      u_point(target) =
          (a.value_of(entry) * column_factor(column, target, entry)) * row_factor(entry);
    });
    for_each_l_entry(column, [&](offset target, int entry) {
      const R by_row = row_factor(entry), by_column = column_factor(column, target, entry);
      l_point(target) = target > 0 ? (by_row * a.value_of(entry)) * by_column
                                   : (by_column * by_row) * a.value_of(entry);
    });
  }

  /// A symmetric matrix gives the upper triangle of a diagonal block, which comes first in its
  /// list: so that one is mirrored too.
  void load_blocks(int column) const {
    const int left = layout_.first_row_of(column) - s.first_row, width = layout_.rows_in(column);
    for_each_l_entry(column, [&](offset target, int entry) {
      const int position = static_cast<int>(std::abs(target) - layout_.value_start[column - 1]);
      const bool mirrored = target <= 0 || (!has_u() && entry == a.first_entry(column));
      copy_block(entry, mirrored, layout_.rows_in(s.rows[position]), width,
                 at(s.l, s.height, layout_.panel_row_of(supernode_, position), left), s.height);
    });
    for_each_u_entry(column, [&](offset target, int entry) {
      const int position = s.columns + static_cast<int>(target - a.u_value_start[column - 1]);
      const int top = layout_.panel_row_of(supernode_, position) - s.width;
      copy_block(entry, true, layout_.rows_in(s.rows[position]), width,
                 at(s.u, s.below(), top, left), s.below());
    });
  }

  /// Fills `height` x `width` values from an entry's block, or from its mirror image.
  void copy_block(int entry, bool mirrored, int height, int width, T* to, int ld) const {
    const int block = a.source[entry] - 1, size = layout_.block_size;
    const bool variable = a.vbsr_a_start != nullptr;
    const T* const from =
        a.a_values + (variable ? a.vbsr_a_start[block] : offset{block} * size * size);
    const bool row_major = variable ? a.vbsr_a_stride != nullptr : a.block_orientation != 0;
    offset row_step = 1, column_step = mirrored ? width : height;
    if (row_major) {
      row_step = variable ? a.vbsr_a_stride[block] : size;
      column_step = 1;
    }
    if (mirrored) std::swap(row_step, column_step);
    for (int j = 0; j < width; ++j) {
      for (int i = 0; i < height; ++i) {
        const T x = from[i * row_step + j * column_step];
        *at(to, ld, i, j) = mirrored ? mirror(x) : x;
      }
    }
  }

  const matrix_assembly<T>& a;
  const factor_layout& layout_;
  int supernode_;
  const supernode_view<T>& s;
};

}  // namespace zeb::direct_solver
