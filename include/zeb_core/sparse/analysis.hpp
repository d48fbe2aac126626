/// What the inspectors of trsv and symgs make of a matrix: an order in which threads may solve its
/// rows, and a copy of its entries for kernels that take several rows at once.
///
///   block   consecutive rows, solved by one kernel call; on a cube, a grid line
///   level   consecutive blocks that one thread claims and solves in order; on a cube, a plane. No
///           block depends on a later level, so the threads form a pipeline
///   chunk   `chunk` consecutive rows of a block, or the fewer that end it. Chunks are numbered
///           level by level; what only backward sweeps read is kept by the reverse number
///   slice   one kind of entries of a chunk, in columns of `chunk` cells. Cell t of a column
///           belongs to row t; a cell without an entry holds column 0 and value 0
///
/// An entry is "in-chunk" if its column is a row of its own chunk, and else "external".
#pragma once

#include <cstddef>
#include <mutex>

#include "zeb_core/sparse/records.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {

/// Owns elements whose type only the handle knows.
class value_array {
 public:
  template <class T>
  void allocate(std::size_t count) {
    bytes_ = record_array<std::byte>(count * sizeof(T));
  }

  template <class T>
  T* as() const {
    return reinterpret_cast<T*>(bytes_.data());
  }

 private:
  array<std::byte> bytes_;
};

/// How the in-chunk entries are kept.
enum class in_chunk_layout {
  /// As compressed rows: a pointer for each row, a column and a value for each entry.
  rows,
  /// As vectors of `chunk` values. A chunk has a pointer, which counts vectors, and in place of
  /// columns the distance of its entries from the diagonal: 0 and no vector if it has none, one
  /// vector if all share a distance, or `several_offsets` and a vector for each of its columns.
  chunks
};

constexpr int several_offsets = -1;

/// A mask has a bit for each row of a chunk.
constexpr int longest_chunk = 32;

enum class direction { forward, backward };

/// A block as a kernel is told of it.
struct row_block {
  int index;
  share rows;
  share chunks;
};

struct sparse_trsv_analysis {
  int cols = 0, rows = 0, nnz = 0;
  int nparts = 0;  ///< Into how many tasks the passes over the graph are cut.
  int chunk = 0;
  int nblocks = 0, nlevels = 0, nchunks = 0;

  array<int> block_start;        ///< The first row of each block, and `rows`.
  array<int> block_level;        ///< -1, and then the level of each block.
  array<int> block_order;        ///< The blocks, level by level.
  array<int> level_start;        ///< Where each level starts in that order, and `nblocks`.
  array<int> level_chunk_start;  ///< The first chunk of each level, and `nchunks`.

  /// The blocks that wait for a block in a forward sweep, and those that it waits for. After the
  /// pruning they name only what the order within the levels does not imply.
  array<int> succ_ptr, succ_list, pred_ptr, pred_list;
  array<int> part_marks;  ///< `nblocks` marks for each part, until the pruning is done.

  /// Held for the length of a call that writes the arrays below: calls that overlap take turns. No
  /// task of a sweep asks for it, and a region takes up no foreign task that might.
  mutable std::mutex in_use;
  array<int> dep_count;         ///< How many blocks each block still waits for.
  array<int> block_order_copy;  ///< The same, for a walk on one thread.
  value_array work_array;

  in_chunk_layout kernel_variant = in_chunk_layout::rows;
  /// No chunk is short and, in the chunk layout, each has just the offset 1 on either side.
  bool high_opt = false;

  /// All entries left of the diagonal. The first lo_ext_width[b + 1] columns of slice b hold the
  /// external ones.
  array<int> lo_slice_ptr, lo_slice_col, lo_ext_width;
  value_array lo_slice_val;
  /// All entries right of the diagonal.
  array<int> up_slice_ptr, up_slice_col;
  value_array up_slice_val;
  /// The external ones among those, by reverse chunk number.
  array<int> up_ext_ptr, up_ext_col;
  value_array up_ext_val;

  /// The in-chunk entries of either side; in the chunk layout the upper ones by reverse number.
  array<int> lo_in_ptr, lo_in_col, up_in_ptr, up_in_col;
  value_array lo_in_val, up_in_val;
  /// In the chunk layout, the rows of its chunk that have an entry in each column; else all 0.
  array<int> lo_masks, up_masks;

  /// Two vectors of `rows` elements.
  template <class T>
  T* work() const {
    return work_array.as<T>();
  }
  template <class T>
  T* work_hi() const {
    return work<T>() + rows;
  }

  bool has_chunk_layout() const { return kernel_variant == in_chunk_layout::chunks; }
  bool has_regular_chunks() const { return has_chunk_layout() && high_opt; }

  int reverse_number(int chunk_number) const { return nchunks - 1 - chunk_number; }

  /// The first cell of a slice or vector; it may lie beyond 32 bits while the entries fit.
  std::ptrdiff_t cell(int pointer) const { return std::ptrdiff_t{pointer} * chunk; }

  share rows_of(int block) const {
    return {block_start[block], block_start[block + 1] - block_start[block]};
  }

  share positions_of(int level) const {
    return {level_start[level], level_start[level + 1] - level_start[level]};
  }

  /// Calls body(row_block) for the blocks of a level, in the order of a sweep.
  template <class Body>
  void for_each_block_of(int level, direction way, Body body) const {
    const bool forward = way == direction::forward;
    const share positions = positions_of(level);
    int cursor = level_chunk_start[forward ? level : level + 1];
    for (int step = 0; step < positions.count; ++step) {
      const int block = block_order[forward ? positions.first + step : positions.end() - 1 - step];
      const share block_rows = rows_of(block);
      const int count = blocks_for(block_rows.count, chunk);
      body(row_block{block, block_rows, {forward ? cursor : cursor - count, count}});
      cursor += forward ? count : -count;
    }
  }
};

/// Null if the record is null or has not been analysed.
inline sparse_trsv_analysis* analysis_of(const sparse_storage_record* record) {
  return record != nullptr && record->opt_data ? record->opt_data->analysis.get() : nullptr;
}

constexpr bool is_one_triangle(int fill) {
  return fill == fill_mode::lower || fill == fill_mode::upper;
}

/// The record that the sweeps of a fill mode run on, or null: a triangle with its mirror image, or
/// for every other mode the matrix as stored.
inline sparse_storage_record* swept_record(const sparse_matrix_handle& a, int fill) {
  return (is_one_triangle(fill) ? derived_record(a, fill, derived_kind::solve) : a.own_record)
      .get();
}

/// A served Gauss-Seidel hint for the matrix as stored, or null. Its analysis is that of the own
/// record, and can serve some products and solves too.
inline const sparse_hint_record* full_symgs_hint(const sparse_matrix_handle& a, int operation) {
  return find_hint(a, hint_list::symgs, operation,
                   {matrix_type::symmetric, fill_mode::full, diag_type::non_unit});
}

}  // namespace zeb::sparse
