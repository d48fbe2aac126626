/*
 * Copies the matrix into slices, in which a chunk of neighbouring rows is stored slice column by
 * slice column, with one cell per row. Three passes run over the levels in parallel tasks. The
 * first numbers the chunks, the second measures each chunk and leaves lengths that are summed into
 * pointers, and the third writes the cells. Each pass needs the finished pointers of the one
 * before, and memory for cells is taken only once the totals are known. Tasks need no locks
 * because every chunk writes only its own slots. In-chunk data of the right side is numbered in
 * reverse chunk order.
 */
#include "sparse/solve/chunks.hpp"

#include <algorithm>
#include <atomic>
#include <bit>

#include "common/region.hpp"
#include "sparse/row_pointers.hpp"
#include "sparse/solve/split_rows.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

/// Beyond the last slice, for kernels that read ahead.
constexpr std::size_t spare_cells = 64;

/// Calls body(level) in tasks of some 10000 of the `items` that all levels hold together.
template <class Body>
void for_each_level(const sparse_trsv_analysis& analysis, int items, Body body) {
  // The grain is a number of levels, not of items. With 500 levels and 1000000 items, a level has
  // 0.0005 / 1 of an item's share, so a task gets 0.0005 * 10000 = 5 levels. The two calls of
  // std::max keep an empty matrix from dividing by zero and the grain from falling to 0.
  const double levels_per_item = static_cast<double>(analysis.nlevels) / std::max(items, 1);
  const int grain = std::max(1, static_cast<int>(levels_per_item * 10000.0));
  run_loop(analysis.nlevels, grain, [&](int begin, int end) {
    for (int level = begin; level < end; ++level) body(level);
  });
}

/// Calls body(number, rows) for the chunks of a level.
template <class Body>
void for_each_chunk(const sparse_trsv_analysis& analysis, int level, Body body) {
  analysis.for_each_block_of(level, direction::forward, [&](const row_block& block) {
    for (int k = 0; k < block.chunks.count; ++k) {
      // The share counts from the start of its block, so the block's first row is added below.
      // Chunks never cross a block border, and the last one of a block may be short.
      const share rows = nth_block(k, analysis.chunk, block.rows.count);
      body(block.chunks.first + k, share{block.rows.first + rows.first, rows.count});
    }
  });
}

/// Numbers the chunks. Returns whether none is short.
bool count_chunks(sparse_trsv_analysis& analysis) {
  // Level l leaves its count in slot l + 1, so that the sum in place gives starts. Counts of 3, 2
  // and 4 become 0, 3, 5, 9, and the last value is the number of chunks.
  analysis.level_chunk_start = zeroed_pointers(analysis.nlevels);
  std::atomic<bool> all_full = true;
  for_each_level(analysis, analysis.cols, [&](int level) {
    const share positions = analysis.positions_of(level);
    int chunks = 0;
    bool full = true;
    for (int position = positions.first; position < positions.end(); ++position) {
      const int rows = analysis.rows_of(analysis.block_order[position]).count;
      chunks += blocks_for(rows, analysis.chunk);
      // With chunks of 8, a block of 20 rows makes three chunks. The remainder 4 shows that the
      // last one is short, which clears the flag for the whole analysis.
      full = full && rows % analysis.chunk == 0;
    }
    analysis.level_chunk_start[level + 1] = chunks;
    // Tasks only ever store false here, so the order of their stores does not matter.
    if (!full) all_full.store(false, std::memory_order_relaxed);
  });
  lengths_to_pointers(analysis.level_chunk_start, 0);
  analysis.nchunks = analysis.level_chunk_start.back();
  return all_full;
}

/// One side of the diagonal in one chunk: its entries, and where the in-chunk ones are noted.
struct chunk_side {
  share entries_of(int row) const { return left ? matrix.left_of(row) : matrix.right_of(row); }
  // An entry in the chunk names an unknown that is solved together with the row, so it cannot be
  // treated like the entries whose unknowns are known beforehand.
  bool is_in_chunk(int column) const { return column >= rows.first && column < rows.end(); }

  const split_rows& matrix;
  bool left;
  share rows;
  int number;  ///< Of the chunk, in the order that this side is kept in.
  // These point into the arrays of the analysis. Masks are indexed by column. The other two are
  // indexed by chunk number in the chunk layout; otherwise in_ptr goes by row and in_col by entry.
  int *masks, *in_ptr, *in_col;
};

chunk_side left_side(const split_rows& matrix, const sparse_trsv_analysis& a, int number,
                     share rows) {
  return {matrix, true, rows, number, a.lo_masks.data(), a.lo_in_ptr.data(), a.lo_in_col.data()};
}

// The in-chunk arrays are kept in reverse here, while the masks stay indexed by column. Anything
// that needs the forward number must convert it back, as fill_right does.
chunk_side right_side(const split_rows& matrix, const sparse_trsv_analysis& a, int number,
                      share rows) {
  const int reverse = a.reverse_number(number);
  return {matrix, false, rows, reverse, a.up_masks.data(), a.up_in_ptr.data(), a.up_in_col.data()};
}

/// The most entries that a row of the chunk has.
struct side_shape {
  // The maxima may come from different rows. If one row has 3 external entries and another has 1
  // external and 2 in the chunk, then external is 3, in_chunk is 2 and together is 3, not 5.
  int external = 0, in_chunk = 0, together = 0;
  bool regular = true;  ///< In the chunk layout: all in-chunk entries have the offset 1.
};

/// Also leaves the lengths and, in the chunk layout, the masks and offsets of the in-chunk entries.
side_shape measure(const chunk_side& side, const sparse_trsv_analysis& analysis) {
  const bool by_chunk = analysis.has_chunk_layout();
  side_shape shape;
  unsigned offsets = 0;
  for (int row = side.rows.first; row < side.rows.end(); ++row) {
    const share entries = side.entries_of(row);
    int in_chunk = 0;
    side.matrix.walk(entries, [&](int column, int) {
      if (!side.is_in_chunk(column)) return;
      ++in_chunk;
      // One bit per distance from the diagonal. This and the mask below need chunks of at most 32
      // rows to fit an unsigned int.
      offsets |= 1u << std::abs(row - column);
      // The mask of a column tells which rows of the chunk use that unknown. In a chunk that
      // starts at row 40, an entry in row 43 and column 41 sets bit 3 of the mask of column 41,
      // and bit 2 of the offsets.
      if (by_chunk) side.masks[column] |= static_cast<int>(1u << (row - side.rows.first));
    });
    if (!by_chunk) side.in_ptr[row + 1] = in_chunk;
    shape.external = std::max(shape.external, entries.count - in_chunk);
    shape.in_chunk = std::max(shape.in_chunk, in_chunk);
    shape.together = std::max(shape.together, entries.count);
  }
  if (by_chunk) {
    const int distinct = std::popcount(offsets);
    // This is the number of slice columns for the in-chunk values: none without entries, one if
    // all share an offset, since the row then tells the column, and otherwise a full square of the
    // chunk.
    side.in_ptr[side.number + 1] = distinct < 2 ? distinct : analysis.chunk;
    side.in_col[side.number] = distinct == 0   ? 0
                               : distinct == 1 ? std::countr_zero(offsets)
                                               : several_offsets;
    // A chunk with no in-chunk entries has the code 0 and so is not regular either.
    shape.regular = side.in_col[side.number] == 1;
  }
  return shape;
}

// Masks must start at zero because measure only adds bits to them. In the chunk layout the offset
// codes get their arrays here, since measure writes them; in the other layout the columns must
// wait until the entries are counted.
void allocate_shapes(sparse_trsv_analysis& a) {
  a.lo_masks = filled_array(a.rows, 0);
  a.up_masks = filled_array(a.rows, 0);
  for (auto* widths : {&a.lo_slice_ptr, &a.up_slice_ptr, &a.lo_ext_width, &a.up_ext_ptr}) {
    *widths = zeroed_pointers(a.nchunks);
  }
  a.lo_in_ptr = zeroed_pointers(a.has_chunk_layout() ? a.nchunks : a.rows);
  a.up_in_ptr = zeroed_pointers(a.has_chunk_layout() ? a.nchunks : a.rows);
  if (!a.has_chunk_layout()) return;
  a.lo_in_col = record_array<int>(a.nchunks);
  a.up_in_col = record_array<int>(a.nchunks);
}

/// Makes the pointers of all slices and in-chunk entries. Returns whether all chunks are regular.
bool measure_chunks(const split_rows& matrix, sparse_trsv_analysis& a) {
  allocate_shapes(a);
  std::atomic<bool> all_regular = true;
  for_each_level(a, a.cols, [&](int level) {
    bool regular = true;
    for_each_chunk(a, level, [&](int number, share rows) {
      const side_shape left = measure(left_side(matrix, a, number, rows), a);
      const side_shape right = measure(right_side(matrix, a, number, rows), a);
      // The left slice gives in-chunk entries a fixed first column after the widest external part,
      // so its width is the sum of both maxima. The right slice packs each row and needs only the
      // longest row.
      a.lo_slice_ptr[number + 1] = left.external + left.in_chunk;
      a.lo_ext_width[number + 1] = left.external;
      a.up_slice_ptr[number + 1] = right.together;
      a.up_ext_ptr[a.reverse_number(number) + 1] = right.external;
      regular = regular && left.regular && right.regular;
    });
    if (!regular) all_regular.store(false, std::memory_order_relaxed);
  });
  // lo_ext_width is left out on purpose: fill_left reads it as a width, not as a pointer.
  for (auto* lengths :
       {&a.lo_in_ptr, &a.up_in_ptr, &a.lo_slice_ptr, &a.up_slice_ptr, &a.up_ext_ptr}) {
    lengths_to_pointers(*lengths, 0);
  }
  return all_regular;
}

template <class T>
void allocate_cells(sparse_trsv_analysis& a) {
  const auto slices = [&](const array<int>& ptr, array<int>& col, value_array& val) {
    // The last pointer counts slice columns, and cell() turns it into a number of cells.
    col = record_array<int>(a.cell(ptr.back()) + spare_cells);
    val.allocate<T>(col.size());
  };
  const auto in_chunk = [&](const array<int>& ptr, array<int>& col, value_array& val) {
    // In the chunk layout the column array already holds the offset codes, so only values are
    // allocated. Replacing it here would lose them.
    if (a.has_chunk_layout()) return val.allocate<T>(a.cell(ptr.back()) + spare_cells);
    // The extra cell keeps the array from being empty, and its type makes the sum wider than int.
    col = record_array<int>(ptr.back() + std::size_t{1});
    val.allocate<T>(col.size());
  };
  slices(a.lo_slice_ptr, a.lo_slice_col, a.lo_slice_val);
  slices(a.up_slice_ptr, a.up_slice_col, a.up_slice_val);
  slices(a.up_ext_ptr, a.up_ext_col, a.up_ext_val);
  in_chunk(a.lo_in_ptr, a.lo_in_col, a.lo_in_val);
  in_chunk(a.up_in_ptr, a.up_in_col, a.up_in_val);
}

/// A slice that starts as padding.
template <class T>
class slice_writer {
 public:
  // Here ptr addresses the pair of pointers of a single chunk, its start and its end. Padding has
  // column 0 and value 0, which also covers the missing rows of a short chunk.
  slice_writer(const sparse_trsv_analysis& a, const int* ptr, const array<int>& col,
               const value_array& val)
      : chunk_(a.chunk), col_(col.data() + a.cell(ptr[0])), val_(val.as<T>() + a.cell(ptr[0])) {
    std::fill_n(col_, a.cell(ptr[1] - ptr[0]), 0);
    std::fill_n(val_, a.cell(ptr[1] - ptr[0]), T{0});
  }

  void put(int slice_column, int t, int column, T value) const {
    col_[slice_column * chunk_ + t] = column;
    val_[slice_column * chunk_ + t] = value;
  }

 private:
  std::ptrdiff_t chunk_;
  int* col_;
  T* val_;
};

/// Takes the in-chunk entries of one side of a chunk, in the order of the matrix.
template <class T>
class in_chunk_writer {
 public:
  in_chunk_writer(const sparse_trsv_analysis& a, const chunk_side& side, const value_array& val)
      : side_(side), chunk_(a.chunk), by_chunk_(a.has_chunk_layout()) {
    if (by_chunk_) {
      val_ = val.as<T>() + a.cell(side.in_ptr[side.number]);
      std::fill(val_, val.as<T>() + a.cell(side.in_ptr[side.number + 1]), T{0});
    } else {
      // Rows of a chunk follow each other in these arrays, so one running position serves them
      // all. It stays right only if put is called row by row, for exactly the entries that measure
      // counted.
      col_ = side.in_col + side.in_ptr[side.rows.first];
      val_ = val.as<T>() + side.in_ptr[side.rows.first];
    }
  }

  void put(int t, int column, T value) {
    if (by_chunk_) {
      const bool square = side_.in_col[side_.number] == several_offsets;
      // Entries that share a place share a cell too.
      val_[(square ? (column - side_.rows.first) * chunk_ : 0) + t] += value;
    } else {
      *col_++ = column;
      *val_++ = value;
    }
  }

 private:
  const chunk_side& side_;
  int chunk_;
  bool by_chunk_;
  int* col_ = nullptr;
  T* val_;
};

template <class T>
void fill_left(const chunk_side& side, const T* values, const sparse_trsv_analysis& a) {
  const slice_writer<T> all(a, &a.lo_slice_ptr[side.number], a.lo_slice_col, a.lo_slice_val);
  in_chunk_writer<T> in_chunk(a, side, a.lo_in_val);
  for (int t = 0; t < side.rows.count; ++t) {
    // With an external width of 3, a row with two external entries and one in the chunk fills
    // slice columns 0, 1 and 3, and column 2 stays padding.
    int next_external = 0, next_in_chunk = a.lo_ext_width[side.number + 1];
    side.matrix.walk(side.entries_of(side.rows.first + t), [&](int column, int e) {
      if (!side.is_in_chunk(column)) return all.put(next_external++, t, column, values[e]);
      all.put(next_in_chunk++, t, column, values[e]);
      in_chunk.put(t, column, values[e]);
    });
  }
}

template <class T>
void fill_right(const chunk_side& side, const T* values, const sparse_trsv_analysis& a) {
  // The side carries the reverse number. The slice of whole rows is kept in forward order, while
  // the external slice and the in-chunk entries are kept in reverse.
  const int forward_number = a.reverse_number(side.number);
  const slice_writer<T> all(a, &a.up_slice_ptr[forward_number], a.up_slice_col, a.up_slice_val);
  const slice_writer<T> external(a, &a.up_ext_ptr[side.number], a.up_ext_col, a.up_ext_val);
  in_chunk_writer<T> in_chunk(a, side, a.up_in_val);
  for (int t = 0; t < side.rows.count; ++t) {
    int next = 0, next_external = 0;
    side.matrix.walk(side.entries_of(side.rows.first + t), [&](int column, int e) {
      all.put(next++, t, column, values[e]);
      if (side.is_in_chunk(column)) return in_chunk.put(t, column, values[e]);
      external.put(next_external++, t, column, values[e]);
    });
  }
}

}  // namespace

// Blocks and levels must be assigned before this runs, and T must be the value type of the matrix.
template <class T>
void trsv_chunks(const sparse_storage_record& matrix, sparse_trsv_analysis& analysis) {
  const split_rows pattern(matrix);
  const bool all_full = count_chunks(analysis);
  const bool all_regular = measure_chunks(pattern, analysis);
  analysis.high_opt = all_full && all_regular;

  allocate_cells<T>(analysis);
  const T* const values = matrix.values.as<T>();
  // The grain follows the number of entries here, because the work of filling grows with them
  // rather than with the rows.
  for_each_level(analysis, matrix.nnz, [&](int level) {
    for_each_chunk(analysis, level, [&](int number, share rows) {
      fill_left(left_side(pattern, analysis, number, rows), values, analysis);
      fill_right(right_side(pattern, analysis, number, rows), values, analysis);
    });
  });
}

#define ZEB_INSTANTIATE(p, T, R) \
  template void trsv_chunks<T>(const sparse_storage_record&, sparse_trsv_analysis&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::sparse
