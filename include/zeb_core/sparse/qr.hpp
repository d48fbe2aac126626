/// What the sparse QR keeps on a handle. One record serves both precisions.
///
/// Here a "position" is the place of a column in the fill-reducing order; only the live columns,
/// those with entries, have one. A front is a dense matrix that eliminates a run of positions, its
/// pivots, and hands the rest of its rows on to its parent.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <span>

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Its pointers lead into the context's arrays.
struct sparse_qr_front {
  any_elements r_block, v_block;  ///< Laid out as sparse/qr/panels.hpp tells.
  const int* col_list = nullptr;  ///< The positions of its columns, ascending: the pivots first.
  int* cb_rows = nullptr;         ///< Contribution row t travels in the slot cb_rows[t].
  int* row_list = nullptr;        ///< For each of its rows, the row of A that it stands for.
  int* dead_pivot = nullptr;      ///< A flag for each pivot.
  int* col_row_count = nullptr;   ///< The staircase: the rows that begin in or before each column.
  int* children = nullptr;
  int child_count = 0;
  int pivots = 0, col_count = 0;
  int row_count = 0;     ///< The most that it can have, until it is assembled.
  int r_rows = 0;        ///< The pivots that are not dead.
  int pivots_below = 0;  ///< Those of all fronts below it.
  int source_rows = 0;   ///< The rows of A that begin in it or below it.
  std::int64_t v_size = 0;

  std::span<const int> child_fronts() const { return {children, children + child_count}; }
  std::int64_t r_size() const { return (col_count + std::int64_t{1}) * pivots; }
};

/// The step in progress, which tells the staged allocator what to provide.
enum class qr_stage { pattern, graph, fronts, column_lists, sizing, factorize, solve };

struct sparse_qr_context {
  int live_cols() const { return cols - empty_cols; }
  row_pattern pattern() const { return {one_based, row_start, row_end, col_index}; }
  sparse_qr_front& front(int index) const { return *front_ptrs[index]; }

  /// The index of the front that is taken k-th.
  int front_in_turn(int k) const { return std::abs(front_order[k]); }

  /// The rows of A whose leading position is this one.
  std::span<const int> rows_led_by(int position) const {
    return {row_order.data() + lead_row_ptr[position],
            row_order.data() + lead_row_ptr[position + 1]};
  }

  // The matrix. Its arrays are borrowed anew by each call: others may sort or replace them.
  int rows = 0, cols = 0, nnz = 0, one_based = 0;
  const int *row_start = nullptr, *row_end = nullptr, *col_index = nullptr;
  std::size_t value_size = 0;

  qr_stage stage = qr_stage::pattern;
  bool analysed = false, factorized = false;
  bool factor_memory_ready = false, solve_memory_ready = false;
  int rank_detect = 0;
  std::int64_t memory_kb = 0;  ///< What the staged allocator was asked for, without the records.
  array<int> scratch;

  // The ordering.
  int singleton_cols = 0, empty_cols = 0, empty_rows = 0, adjacency_size = 0;
  array<int> csc_col_ptr;
  array<int> graph_xadj, graph_adjncy;  ///< The pattern of A'A, until the columns are ordered.
  array<int> col_perm, col_iperm;       ///< From position to column, and back.
  array<int> row_order;                 ///< The rows by leading position, the empty ones last,
  array<int> lead_row_ptr;              ///< and where those of each position start.
  array<int> entry_order;               ///< The rows of each column.

  // The fronts; children come before their parents.
  int front_count = 0;
  int chain_start = 0;  ///< From here on, the parent of a front is the next one.
  int col_list_total = 0;
  array<sparse_qr_front> fronts;
  array<sparse_qr_front*> front_ptrs;
  array<int> front_first_col;
  array<int> front_parent;   ///< First of each position, then of each front; -1 for a root.
  array<int> front_col_ptr;  ///< First the row counts of R, from word 1; then the lists' starts.
  array<int> front_order;    ///< The leaves, negated; then each front after its last child.
  array<int> front_col_lists, child_lists, dead_pivot_flags;

  // The sizing.
  int max_front_pivots = 0, max_front_rows = 0, max_front_cols = 0, max_block_rows = 0;
  std::int64_t max_front_entries = 0, max_front_entries_below_chain = 0, max_front_work = 0;
  std::int64_t row_slot_total = 0, reflector_total = 0;
  std::int64_t r_storage_size = 0, v_storage_size = 0, cb_storage_size = 0;
  array<int> front_row_slots, front_row_lists, col_row_counts;
  array<std::int64_t> cb_row_offset;  ///< Where each slot starts in the contribution store.

  // The factors, and the vectors of the solves.
  double max_col_norm = 0;  ///< Rounded to the handle's precision.
  array<double> roundings;  ///< For each column of A, what rounding may leave of it in a step.
  int r_row_count = 0;
  /// The row of R that each row of A became; for the others at least the number of live columns.
  array<int> row_position;
  array<std::byte> r_storage, v_storage, work1, work2;

  /// Solves on one handle share the two work vectors, and take turns.
  std::mutex solving;
};

}  // namespace zeb::sparse
