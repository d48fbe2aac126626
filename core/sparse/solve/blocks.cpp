/// The solves with single diagonal elements, with factored diagonal blocks, and with a triangle of
/// whole blocks.

#include "core/spblas/block_elimination.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/solve.hpp"

namespace zeb::sparse {
namespace {

using namespace core::spblas;

// Solves a single row of a diagonal system. `positions` gives the place of each row's diagonal
// element in `values`; with a nonzero `unit` neither is read.
template <class T, bool conjugates>
void csr_td_sv_ker(int unit, int row, T alpha, const T* values, const int*, const int*,
                   const int* positions, const T* x, T* y, int) {
  y[row] = alpha * x[row];
  if (unit == 0) y[row] /= conjugates ? conjugate(values[positions[row]]) : values[positions[row]];
}

/// Y := alpha X in these rows.
template <class T>
void copy_scaled(T alpha, view<const T> x, view<T> y, share rows, share columns) {
  for_each_element(y, rows, columns, [=](int i, int j) { y(i, j) = alpha * x(i, j); });
}

// Solves one block row of a block diagonal system for `count` right-hand sides. It copies alpha X
// into Y and then works in Y alone, using what `exec` holds: reciprocals for blocks of one
// element, pivoted LU factors for larger ones.
template <class T>
void bsr_ntd_sm_ker(int block_row, int, int order, int layout, int count, T alpha, const T* x, T* y,
                    const sparse_exec_record* exec, int ldx, int ldy) {
  const bool row_major = layout == dense_layout::row_major;
  const share rows{block_row * order, order}, columns{0, count};
  copy_scaled(alpha, laid_out(row_major, x, ldx), laid_out(row_major, y, ldy), rows, columns);

  const view<T> unknowns = laid_out(row_major, y, ldy).from(rows.first, 0);
  // Blocks of one element are not factored.
  if (order == 1) return scale(exec->diag_inverse.as<T>()[block_row], unknowns, {0, 1}, columns);

  // The factors lie side by side in column-major order, `order` columns for each block: with order
  // 3, block 2 starts at column 6.
  const view<T> lu = laid_out(false, at(exec->block_lu.as<T>(), order, 0, rows.first), order);
  const int* const pivots = exec->block_pivots + rows.first;
  // Pivots count from 1 within the block. The swaps build on each other, so they must run in
  // ascending order, and before the elimination: pivots 3, 3, 3 swap rows 0 and 2, then rows 1 and
  // 2.
  for (int i = 0; i < order; ++i) swap_rows(unknowns, i, pivots[i] - 1, columns);
  // The lower factor has an implied diagonal of ones, so nothing is divided here. Rows above i are
  // final by the time they are subtracted.
  for (int i = 1; i < order; ++i) {
    for (int known = 0; known < i; ++known) subtract_row(unknowns, i, lu(i, known), known, columns);
  }
  substitute_backward(order, lu, unknowns, columns);
}

/// Y := inv(op(M)) Y for the blocks M of a matrix that `part` names.
template <class T>
struct block_substitution {
  /// Element (i, j) of op() of a stored block.
  T element(std::ptrdiff_t position, int i, int j) const {
    // Transposing the whole matrix also transposes each block, so element (0, 1) of op() is stored
    // as (1, 0).
    if (operation != op::plain) std::swap(i, j);
    const T value = values[position * order * order + offset_in_block(block_layout, order, i, j)];
    return operation == op::conjugate_transposed ? conjugate(value) : value;
  }

  /// Takes the blocks beside the diagonal of a stored row out of the unknowns that are still open:
  /// those of this row or, if it is a column of op(M), those of the others.
  void eliminate(int row) const {
    for (int e = pattern.begin(row); e < pattern.end(row); ++e) {
      const int column = pattern.column(e);
      // `part` refers to the matrix as stored, not to op(M). The diagonal block is skipped in both
      // cases, since divide() deals with it.
      if (part == 'L' ? column >= row : column <= row) continue;
      // Under a transposition the stored block (row, column) couples unknown `row` into equation
      // `column`. With order 2, the block (1, 3) takes multiples of rows 2 and 3 of Y out of rows
      // 6 and 7.
      const int open = order * (operation == op::plain ? row : column);
      const int known = order * (operation == op::plain ? column : row);
      for (int i = 0; i < order; ++i) {
        for (int j = 0; j < order; ++j)
          subtract_row(y, open + i, element(e, i, j), known + j, columns);
      }
    }
  }

  /// False if the diagonal block is missing or singular.
  bool divide(int row, view<T> block) const {
    const share all{0, order};
    // The same room serves every row and the blocks are added to it, so it must be cleared first.
    // Adding lets duplicate diagonal blocks count as their sum.
    scale(T{0}, block, all, all);
    for (int e = pattern.begin(row); e < pattern.end(row); ++e) {
      if (pattern.column(e) != row) continue;
      for_each_element(block, all, all, [&](int i, int j) { block(i, j) += element(e, i, j); });
    }
    solve_with_block(order, block, y.from(row * order, 0), columns);
    // The diagonal is tested only after the solve, so Y is already partly overwritten when this
    // returns false.
    for (int i = 0; i < order; ++i) {
      if (block(i, i) == T{0}) return false;
    }
    return true;
  }

  /// `room` holds one block; without it the diagonal blocks are identities.
  bool run(int block_rows, T* room) const {
    const bool by_rows = operation == op::plain;
    // Lower plain and upper transposed run forward, the other two backward, so that each unknown
    // is found before another needs it. For 'D' the direction does not matter.
    const bool forward = (part == 'L') == by_rows;
    for (int step = 0; step < block_rows; ++step) {
      const int row = forward ? step : block_rows - 1 - step;
      // A plain row first sheds the unknowns already found and is then divided. A transposed one
      // must be divided first, since eliminate() then spreads its finished values to the open
      // rows.
      if (part != 'D' && by_rows) eliminate(row);
      if (room != nullptr && !divide(row, laid_out(true, room, order))) return false;
      if (part != 'D' && !by_rows) eliminate(row);
    }
    return true;
  }

  // `y` holds alpha X when run() starts and the solution when it succeeds. A `part` other than 'L'
  // or 'D' is taken as upper.
  row_pattern pattern;
  const T* values;
  int order;
  sparse_block_layout block_layout;
  char part;
  int operation;
  view<T> y;
  share columns;
};

template <class T>
int bsr_block_solve(ZEB_BSR_SOLVE_MATRIX(T), int operation, int layout, int columns, int ldx,
                    int ldy) {
  array<T> room;
  if (diag != diag_type::unit) {
    // The product is formed in std::size_t because int would overflow from a block size of 46341.
    // A refusal returns before Y is touched.
    room = array<T>::if_granted(std::size_t(block_size) * block_size);
    if (!room) return status::no_memory;
  }
  const bool row_major = layout == dense_layout::row_major;
  const block_substitution<T> substitution{.pattern = {index_base, rows_start, rows_end, col_indx},
                                           .values = values,
                                           .order = block_size,
                                           .block_layout = sparse_block_layout{block_layout},
                                           .part = upper_case(*part),
                                           .operation = operation,
                                           .y = laid_out(row_major, y, ldy),
                                           .columns = {0, columns}};
  copy_scaled(alpha, laid_out(row_major, x, ldx), substitution.y, {0, block_rows * block_size},
              substitution.columns);
  return substitution.run(block_rows, room.data()) ? status::ok : status::invalid;
}

// A vector is passed as a row-major matrix of one column with leading dimension 1, which places
// element i at x[i].
template <class T>
int bsr_nt_sv_noopt(ZEB_BSR_SOLVE_MATRIX(T)) {
  return bsr_block_solve(block_rows, block_size, block_layout, alpha, values, col_indx, rows_start,
                         rows_end, x, y, diag, index_base, part, op::plain, dense_layout::row_major,
                         1, 1, 1);
}

}  // namespace
}  // namespace zeb::sparse

using namespace zeb::sparse;

// The number is the parameter count of the kernel, so it must change with the signature:
// bsr_block_solve has the 13 of bsr_nt_sv_noopt and 5 more.
#define ZEB_EXPORT_SOLVES(p, T, R)                                            \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ntd_sv_ker_i4, 10, csr_td_sv_ker<T, false>) \
  ZEB_DEFINE(zeb_sparse_##p##_bsr_ntd_sm_ker_i4, 11, bsr_ntd_sm_ker<T>)       \
  ZEB_DEFINE(zeb_sparse_##p##_bsr_nt_sv_noopt_i4, 13, bsr_nt_sv_noopt<T>)     \
  ZEB_DEFINE(zeb_sparse_##p##_bsr_block_solve_i4, 18, bsr_block_solve<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SOLVES)

#define ZEB_EXPORT_CONJUGATING(p, T, R) \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ctd_sv_ker_i4, 10, csr_td_sv_ker<T, true>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_CONJUGATING)
