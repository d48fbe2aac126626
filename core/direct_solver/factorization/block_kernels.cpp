/// The kernels that the supernode step calls: they turn its block geometry into scalars.

#include <algorithm>

#include "core/direct_solver/factorization/panel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/supernode.hpp"

namespace zeb::direct_solver {
namespace {

/// What an update kernel is told of the structure.
struct update_geometry {
  factor_layout layout;  ///< Without super_start.
  // Columns count from 1 and last_column is included, whereas shape_of takes the column behind the
  // last: a target of columns 5 to 8 gets the bounds 5 and 9.
  int first_column, last_column, source_first_column, source_columns;
  int row_count;
  // The entries of `rows` count from 1 and are looked up in row_map, which must have been filled
  // for this same target before row_in_target reads it.
  const int *rows, *row_map, *rel_index;
  int kind, scalar_count;
  const int* column_super = nullptr;  ///< With variable blocks.

  // The exported kernels give no values for these two shapes, so their default initializers
  // compute them. Those run in the order of declaration, and hence the layout and the column
  // numbers must stay above.
  supernode_shape target = shape_of(first_column, last_column + 1);
  supernode_shape source = shape_of(source_first_column, source_first_column + source_columns);

  /// The row of the source's panel at which the update begins.
  int top() const { return panel_row(source, source.list_length - row_count); }

  // With same_rows the update covers the full width of the target, and scalar_count is not read.
  int columns() const { return kind == same_rows ? target.width : scalar_count; }

  /// Scattered blocks are expanded to rows, into `room`.
  placement places(int* room) const {
    if (kind == same_rows) return {};
    // One row is enough here, since the others follow it without a gap in the target's panel.
    if (kind == consecutive_rows) return {nullptr, row_in_target(0)};
    // In point storage a list entry is a single row, so rel_index serves as it is and nothing is
    // written to `room`. It goes with the target's list length, while the rows expanded below are
    // final and go with 0.
    if (layout.storage() == block_storage::point) return {rel_index, target.list_length};
    int* next = room;
    for (int k = 0; k < row_count; ++k) {
      // A list entry stands for all rows of its block. Two blocks of 2 rows that begin at the
      // target's rows 4 and 10 yield 4, 5, 10, 11.
      const int first = row_in_target(k), end = first + layout.rows_in(rows[k]);
      for (int row = first; row < end; ++row) *next++ = row;
    }
    return {room, 0};
  }

  // Describes a supernode by its columns alone. The copied layout gets a table with just these two
  // bounds, in which the supernode is number 1. The table is local, so the copy must not leave
  // this function.
  supernode_shape shape_of(int first, int end) const {
    const int bounds[] = {first, end};
    factor_layout alone = layout;
    alone.super_start = bounds;
    return alone.shape_of(1);
  }

  // Positions count list entries from 0, and the layout turns them into scalar rows. Only variable
  // blocks need to know the supernode, which is found through its first column; otherwise 0 is
  // passed.
  int panel_row(const supernode_shape& s, int position) const {
    const int supernode = column_super != nullptr ? column_super[s.first_column - 1] : 0;
    return layout.panel_row_of(supernode, position);
  }

  int row_in_target(int k) const {
    // row_map holds distances from the end of the target's list, so this turns them back into
    // positions. In a list of 5 entries the third has the distance 2, and 5 - 1 - 2 = 2 is its
    // position from 0.
    return panel_row(target, target.list_length - 1 - row_map[rows[k] - 1]);
  }
};

// The operands of an update. ZEB_UPDATE_VALUES fills the members by position, so their order must
// agree with the macro's.
template <class T>
struct update_values {
  factor_method method;
  bool conjugating, may_go_parallel;
  // source_l points at the first row that takes part in the update, not at the top of the source's
  // panel.
  const T *source_l, *source_u;
  const int* source_pivots;
  T *target_l, *target_u, *buffer;
};

template <class T>
void update_block(const update_geometry& geometry, const update_values<T>& values) {
  const supernode_shape &source = geometry.source, &target = geometry.target;
  const int top = geometry.top(), columns = geometry.columns();
  // The buffer serves twice: its front takes an operand of `columns` by the source's width, and
  // the row numbers of scattered blocks follow as ints. It must have room for both. The product is
  // formed in the wider type, because it could overflow an int.
  int* const behind_operand =
      reinterpret_cast<int*>(values.buffer + offset{columns} * source.width);
  // Going back `top` rows from source_l leads to the head of the panel, where D lies. With a
  // height of 10 and the update beginning at row 6, 4 rows take part and D begins 6 entries before
  // source_l. U has no rows for the diagonal block, hence its smaller leading dimension.
  const panel_update<T> update{.method = values.method,
                               .conjugating = values.conjugating,
                               .rows = source.height - top,
                               .columns = columns,
                               .depth = source.width,
                               .l = values.source_l,
                               .ldl = source.height,
                               .u = values.source_u,
                               .ldu = source.below(),
                               .d = values.source_l - top,
                               .pivots = values.source_pivots,
                               .target_l = values.target_l,
                               .target_u = values.target_u,
                               .target_height = target.height,
                               .target_width = target.width,
                               .places = geometry.places(behind_operand)};
  update.apply(values.buffer, values.may_go_parallel);
}

template <class T>
void factor_block(int* team_words, int, int, int, int width, int height, T* l, T* u, T*,
                  real_t<T> pivot_threshold, int* column_pivots, int* pivots, int& perturbed,
                  int& positive, int& negative, int diagonal_pivoting, int factor_kind, int has_u,
                  int conj_sign, int& status, int diagonal_flag, T* matrix_diagonal,
                  const T* block_copy) {
  // The status is handed in as well as out: after an earlier failure the block stays as it is, and
  // so do the counts.
  if (status != 0) return;
  // Keeps the diagonal from the square copy of the block, whose leading dimension is its width.
  // The condition on the flags does not change in the loop; it merely makes it run in full or not
  // at all.
  for (int j = 0; j < width && has_u != 0 && diagonal_flag == 1; ++j) {
    matrix_diagonal[j] = *at(block_copy, width, j, j);
  }
  const diagonal_block<T> block{.method = method_of(has_u, factor_kind, diagonal_pivoting),
                                .conjugating = conj_sign < 0,
                                .order = width,
                                .values = l,
                                .ld = height,
                                .pivots = pivots,
                                .column_pivots = column_pivots,
                                .pivot_threshold = pivot_threshold};
  pivot_counts counts;
  status = panel<T>{block, u}.factor(counts, team_words != nullptr);
  // The counts of this block are added to the caller's totals, even if the factorization has
  // failed.
  perturbed += counts.perturbed;
  positive += counts.positive;
  negative += counts.negative;
}

}  // namespace
}  // namespace zeb::direct_solver

// Enters each listed row's distance from the end of the list: rows 3, 7, 9 put 2, 1, 0 into the
// places 2, 6, 8. Entries of other rows keep what they held, so a lookup is meaningful only for
// rows in the list.
void zeb_kiv_ldindx_vortane_vyn(int length, const int* rows, int* row_map) noexcept {
  for (int k = 0; k < length; ++k) row_map[rows[k] - 1] = length - 1 - k;
}

/// The arguments that both update kernels hand on, up to the kind.
#define ZEB_UPDATE_ROWS                                                                     \
  first_column, last_column, source_first_column, source_columns, row_count, rows, row_map, \
      rel_index, kind
// The names are those of the exported kernels' parameters. A null team_words means that the update
// must stay serial.
#define ZEB_UPDATE_VALUES                                                                    \
  {                                                                                          \
    zeb::direct_solver::method_of(has_u, factor_kind, diagonal_pivoting), conj_sign < 0,     \
        team_words != nullptr, source_l, source_u, source_pivots, target_l, target_u, buffer \
  }

// With blocks of one size the number of scalar columns is a product. Variable blocks have no such
// factor, so their kernel is given the number directly, together with column_super to find the
// target's and the source's supernode.
#define ZEB_EXPORT_BLOCK_KERNELS(sp, field, T, R)                                                  \
  ZEB_DEFINE_LONG(                                                                                 \
      ZEB_KIV_UPD_BLOCK(zeb_kiv_##sp##upd##field##_block, T),                                      \
      zeb::direct_solver::update_block<T>({{.value_start = value_start, .block_size = block_size}, \
                                           ZEB_UPDATE_ROWS,                                        \
                                           count * block_size},                                    \
                                          ZEB_UPDATE_VALUES))                                      \
  ZEB_DEFINE_LONG(ZEB_KIV_UPD_BSR_BLOCK(zeb_kiv_##sp##upd_bsr##field##_block, T),                  \
                  zeb::direct_solver::update_block<T>({{.index_start = index_start,                \
                                                        .value_start = value_start,                \
                                                        .vbsr_starts = vbsr_starts,                \
                                                        .vbsr_xlnz = vbsr_xlnz,                    \
                                                        .vbsr_row_offset = vbsr_row_offset},       \
                                                       ZEB_UPDATE_ROWS,                            \
                                                       scalar_count,                               \
                                                       column_super},                              \
                                                      ZEB_UPDATE_VALUES))                          \
  ZEB_DEFINE(zeb_kiv_##sp##fct##field##_block, 23, zeb::direct_solver::factor_block<T>)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_BLOCK_KERNELS)
