/*
 * Cuts the rows of a triangular solve into blocks, links blocks that must wait for one another,
 * and gathers them into levels. block_graph makes the blocks, the successor and predecessor lists,
 * and then the levels through assign_levels. prune_links may follow, since it needs both lists and
 * levels, and it rebuilds the lists with fewer links. Both builds go through build_lists, which
 * walks the links twice, to count and to fill, and shares dep_count and part_marks between its
 * parallel parts. Links lead from lower to higher blocks, so the graph has no cycle.
 */
#include "sparse/solve/block_graph.hpp"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <span>

#include "common/region.hpp"
#include "sparse/solve/split_rows.hpp"
#include "zeb/serv.h"

namespace zeb::sparse {
namespace {

constexpr int most_parts = 24;
constexpr int no_level = -1;

std::span<const int> list_of(int block, const array<int>& pointers, const array<int>& lists) {
  return {lists.data() + pointers[block], lists.data() + pointers[block + 1]};
}

/// The block of each row. A block ends where the chain from one row to the next breaks: after a row
/// whose nearest dependent is far away, or that has none although earlier rows of the block had.
array<int> cut_into_blocks(const split_rows& matrix, int rows, int chunk, int nthr) {
  // With fewer than 17 threads a block must reach 8 rows before it can end, though the last one
  // may be shorter.
  const int least_rows = nthr < 17 ? 8 : 0;
  const int farthest_near = chunk / 2 + 1;
  auto block_of = record_array<int>(rows);
  int block = 0, run = 0;
  bool chained = false;
  for (int row = 0; row < rows; ++row) {
    block_of[row] = block;
    ++run;
    const share dependents = matrix.right_of(row);
    // With chunk 16 the limit is 9: for row 10, a nearest dependent in column 20 keeps the block
    // going, and one in column 21 breaks it.
    const bool breaks = dependents.empty()
                            ? chained
                            : matrix.pattern.column(dependents.first) - (row + 1) > farthest_near;
    if (breaks && nthr != 1 && run >= least_rows) {
      ++block;
      run = 0;
      chained = false;
    } else if (!dependents.empty()) {
      chained = true;
    }
  }
  return block_of;
}

array<int> first_rows(const array<int>& block_of, int nblocks) {
  const int rows = static_cast<int>(block_of.size());
  auto starts = record_array<int>(nblocks + 1);
  // Going backwards, the lowest row of a block is written last and stays.
  for (int row = rows - 1; row >= 0; --row) starts[block_of[row]] = row;
  starts[nblocks] = rows;
  return starts;
}

/// The blocks or levels of one task.
share nth_part(int part, int parts, int total) {
  // A part ends where the same formula starts the next, so there are no gaps or overlaps: 10 items
  // in 3 parts start at 0, 3 and 6.
  const auto start = [&](int p) {
    return static_cast<int>(static_cast<double>(p) / parts * total);
  };
  return {start(part), start(part + 1) - start(part)};
}

/// Pointers that have served as cursors stand one list too far.
void rewind(array<int>& pointers, int lists) {
  // Lists that start at 0, 2, 3 leave cursors 2, 3, 3 once filled; moving them up one place and
  // restoring the 0 gives the starts back.
  std::shift_right(pointers.begin(), pointers.begin() + lists + 1, 1);
  pointers[0] = 0;
}

/// Replaces the lists of the analysis. walk(part, marks, link) calls link(from, to) for the links
/// of a part, the same ones each time; all links from one block belong to one part. Its `marks`
/// start as -1, one for each block.
template <class Walk>
void build_lists(sparse_trsv_analysis& analysis, int move_grain, Walk walk) {
  const int nblocks = analysis.nblocks;
  const auto for_each_link = [&](auto link) {
    run_region(analysis.nparts, [&](int part, int) {
      int* const marks = analysis.part_marks.data() + std::ptrdiff_t{part} * nblocks;
      // The marks are cleared before both passes, or the second would take the links for repeats
      // and skip them.
      std::fill_n(marks, nblocks, -1);
      walk(part, marks, link);
    });
  };

  // The new lists stay local until the end, because the walk of prune_links still reads the old
  // ones from the analysis.
  auto succ_ptr = filled_array(nblocks + 1, 0);
  auto pred_ptr = record_array<int>(nblocks + 1);
  for_each_link([&](int from, int to) {
    // One part owns all links from a block, so this count needs no atomic. Different parts may
    // reach the same target, so the next one does.
    ++succ_ptr[from + 1];
    std::atomic_ref(analysis.dep_count[to + 1]).fetch_add(1, std::memory_order_relaxed);
  });
  run_loop(nblocks + 1, move_grain, [&](int begin, int end) {
    // Takes the counts and leaves zeros, which the next call of build_lists relies on.
    for (int i = begin; i < end; ++i) pred_ptr[i] = std::exchange(analysis.dep_count[i], 0);
  });
  std::partial_sum(succ_ptr.begin(), succ_ptr.end(), succ_ptr.begin());
  std::partial_sum(pred_ptr.begin(), pred_ptr.end(), pred_ptr.begin());

  auto succ_list = record_array<int>(succ_ptr.back());
  auto pred_list = record_array<int>(pred_ptr.back());
  for_each_link([&](int from, int to) { succ_list[succ_ptr[from]++] = to; });
  rewind(succ_ptr, nblocks);
  for (int from = 0; from < nblocks; ++from) {
    // Filled serially with `from` ascending, so each predecessor list is in ascending order.
    for (const int to : list_of(from, succ_ptr, succ_list)) pred_list[pred_ptr[to]++] = from;
  }
  rewind(pred_ptr, nblocks);

  analysis.succ_ptr = std::move(succ_ptr);
  analysis.succ_list = std::move(succ_list);
  analysis.pred_ptr = std::move(pred_ptr);
  analysis.pred_list = std::move(pred_list);
}

void link_blocks(const split_rows& matrix, const array<int>& block_of,
                 sparse_trsv_analysis& analysis) {
  build_lists(analysis, 1, [&](int part, int* last_linked_from, auto link) {
    const share blocks = nth_part(part, analysis.nparts, analysis.nblocks);
    for (int from = blocks.first; from < blocks.end(); ++from) {
      const share rows = analysis.rows_of(from);
      for (int row = rows.first; row < rows.end(); ++row) {
        matrix.walk(matrix.right_of(row), [&](int column, int) {
          // Columns inside the block are settled by its own row order, and columns past the last
          // row have no row that could wait.
          if (column < rows.end() || column >= analysis.rows) return;
          const int to = block_of[column];
          // The mark keeps one link for each pair of blocks, however many entries join them.
          if (std::exchange(last_linked_from[to], from) != from) link(from, to);
        });
      }
    }
  });
}

/// The blocks in waves: first those that wait for none, then those that they release, and so on.
void place_in_waves(const sparse_trsv_analysis& analysis, int* open_links, int* order) {
  int placed = 0;
  for (int block = 0; block < analysis.nblocks; ++block) {
    open_links[block] = analysis.pred_ptr[block + 1] - analysis.pred_ptr[block];
    if (open_links[block] == 0) order[placed++] = block;
  }
  // The order doubles as the queue: blocks placed here are visited later in the same loop.
  for (int next = 0; next < placed; ++next) {
    for (const int waiting : list_of(order[next], analysis.succ_ptr, analysis.succ_list)) {
      if (--open_links[waiting] == 0) order[placed++] = waiting;
    }
  }
}

/// A block continues the level of the block before it, if that has one yet and the block waits for
/// no later level. Else it opens a level.
int level_for(int block, sparse_trsv_analysis& analysis) {
  // The extra element in front holds no_level, so block 0 finds no level before it and opens one.
  const int* const level_of = analysis.block_level.data() + 1;
  const int level = level_of[block - 1];
  const bool continues =
      level != no_level &&
      std::ranges::none_of(list_of(block, analysis.pred_ptr, analysis.pred_list),
                           [&](int awaited) { return level_of[awaited] > level; });
  // If 1 waits for 0, 2 for none and 3 for 1, the waves are 0, 2, 1, 3. Block 2 opens level 1, as
  // block 1 has no level yet; then 1 joins level 0 and 3 joins level 1. A level is thus a run of
  // consecutive blocks.
  return continues ? level : analysis.nlevels++;
}

}  // namespace

void block_graph(const sparse_storage_record& matrix, sparse_trsv_analysis& analysis) {
  const int nthr = zeb_serv_get_max_threads();
  const split_rows rows(matrix);
  const array<int> block_of = cut_into_blocks(rows, matrix.rows, analysis.chunk, nthr);
  analysis.rows = matrix.rows;
  analysis.cols = matrix.cols;
  analysis.nnz = matrix.nnz;
  analysis.nblocks = block_of.empty() ? 0 : block_of.back() + 1;
  // With no blocks there are no parts either, and the steps below handle empty arrays.
  analysis.nparts = std::min({analysis.nblocks, nthr, most_parts});
  analysis.block_start = first_rows(block_of, analysis.nblocks);
  analysis.dep_count = filled_array(analysis.nblocks + 1, 0);
  analysis.part_marks = record_array<int>(std::size_t(analysis.nparts) * analysis.nblocks);
  link_blocks(rows, block_of, analysis);
  assign_levels(analysis);
}

void assign_levels(sparse_trsv_analysis& analysis) {
  const int nblocks = analysis.nblocks;
  analysis.block_level = filled_array(nblocks + 1, no_level);
  analysis.level_start = filled_array(nblocks + 1, 0);
  analysis.block_order = record_array<int>(nblocks);
  analysis.block_order_copy = record_array<int>(nblocks);
  // block_order_copy serves as the counters of open links here, and as the target of the sort by
  // level below.
  place_in_waves(analysis, analysis.block_order_copy.data(), analysis.block_order.data());

  int* const level_of = analysis.block_level.data() + 1;
  array<int>& starts = analysis.level_start;
  // Wave order ensures that the blocks awaited have their levels before level_for looks at them.
  for (const int block : analysis.block_order) {
    level_of[block] = level_for(block, analysis);
    ++starts[level_of[block] + 1];
  }
  starts.resize(analysis.nlevels + 1);
  std::partial_sum(starts.begin(), starts.end(), starts.begin());
  for (const int block : analysis.block_order) {
    // A stable counting sort: blocks of one level keep their wave order, so a block still comes
    // after those it waits for.
    analysis.block_order_copy[starts[level_of[block]]++] = block;
  }
  rewind(starts, analysis.nlevels);
  std::ranges::copy(analysis.block_order_copy, analysis.block_order.begin());
}

void prune_links(sparse_trsv_analysis& analysis) {
  // Parts now share out levels, so more parts than levels would be idle. The number can only fall,
  // so part_marks remains large enough.
  analysis.nparts = std::min(analysis.nparts, analysis.nlevels);
  const int* const level_of = analysis.block_level.data() + 1;
  build_lists(analysis, 5000, [&](int part, int* last_linked_from, auto link) {
    const share levels = nth_part(part, analysis.nparts, analysis.nlevels);
    for (int level = levels.first; level < levels.end(); ++level) {
      const share positions = analysis.positions_of(level);
      // Going backwards finds the last block of the level that links to a target. If blocks 0 and
      // 1 of one level both lead to block 2 of another, only the link from 1 stays. This relies on
      // the blocks of a level being finished in order, as does dropping the links within it.
      for (int position = positions.end() - 1; position >= positions.first; --position) {
        const int from = analysis.block_order[position];
        for (const int to : list_of(from, analysis.succ_ptr, analysis.succ_list)) {
          if (level_of[to] == level) continue;
          if (std::exchange(last_linked_from[to], level) != level) link(from, to);
        }
      }
    }
  });
  analysis.part_marks.reset();
}

}  // namespace zeb::sparse
