/// The schedule and the slices that the sweeps run on.

#include "sparse/solve/block_graph.hpp"
#include "sparse/solve/kernel_calls.hpp"
#include "tests/sparse/sweep_problems.hpp"

namespace zeb::test {
namespace {

using zeb::sparse::sparse_trsv_analysis;
using ints = std::vector<int>;

// Compares only the front of an array and makes no claim about what follows it.
ints first(int count, const array<int>& all) { return {all.begin(), all.begin() + count}; }
ints whole(const array<int>& all) { return {all.begin(), all.end()}; }
array<int> array_of(const ints& values) { return array<int>(std::span(values)); }

// Only places above the diagonal: band(4, 1) is {0, 1}, {1, 2}, {2, 3}.
links band(int order, int width) {
  links places;
  for (int i = 0; i < order; ++i) {
    for (int j = i + 1; j < std::min(order, i + width + 1); ++j) places.insert({i, j});
  }
  return places;
}

TEST(analysis, a_block_ends_where_the_chain_of_rows_breaks) {
  // Forty rows form a chain in which each is linked to the next. The link after row `after` is cut
  // and, if `next` is positive, replaced by one to row `next`. The result is the list of first
  // rows of the blocks, closed by the order.
  const auto starts = [](int threads, int after, int next) {
    links places = band(40, 1);
    places.erase({after, after + 1});
    if (next > 0) places.insert({after, next});
    inspected a(with_integers<double>(40, places));
    a.inspect_symgs(as_stored, threads);
    return whole(a.analysis(42)->block_start);
  };
  // With 2 threads a jump from row 9 to 15 keeps the block, while one to 16, or no link at all,
  // ends it after row 9. One thread never needs a second block.
  EXPECT_EQ(starts(2, 9, 15), (ints{0, 40}));
  EXPECT_EQ(starts(2, 9, 16), (ints{0, 10, 40}));
  EXPECT_EQ(starts(2, 9, 0), (ints{0, 10, 40}));
  EXPECT_EQ(starts(1, 9, 16), (ints{0, 40}));
  // Here the length of the block decides: with 16 threads eight rows may be closed off but seven
  // may not, and with 17 threads a single row is enough.
  EXPECT_EQ(starts(16, 7, 30), (ints{0, 8, 40}));
  EXPECT_EQ(starts(16, 6, 30), (ints{0, 40}));
  EXPECT_EQ(starts(17, 0, 30), (ints{0, 1, 40}));
  // A row without dependents ends no block that has had none before it.
  EXPECT_EQ(starts(17, 0, 0), (ints{0, 40}));
}

TEST(analysis, levels_follow_the_order_in_which_blocks_become_ready) {
  sparse_trsv_analysis graph;
  graph.nblocks = 5;
  // Blocks 1 and 2 wait for block 0, block 4 waits for block 2, and block 3 waits for none. The
  // successor and predecessor lists describe the same links from both ends.
  graph.succ_ptr = array_of({0, 2, 2, 3, 3, 3});
  graph.succ_list = array_of({2, 1, 4});
  graph.pred_ptr = array_of({0, 0, 1, 2, 2, 3});
  graph.pred_list = array_of({0, 0, 2});
  assign_levels(graph);
  EXPECT_EQ(graph.nlevels, 4);
  // Levels are stored one place further on, after a leading -1, so block 2 has level 2 at index 3.
  // Block 1 shares level 0 with block 0 although it depends on it, since blocks within a level run
  // in order. Block 3 is ready from the start and comes before block 2, which has to wait for
  // block 0.
  EXPECT_EQ(whole(graph.block_level), (ints{-1, 0, 0, 2, 1, 3}));
  EXPECT_EQ(whole(graph.level_start), (ints{0, 2, 3, 4, 5}));
  EXPECT_EQ(whole(graph.block_order), (ints{0, 1, 3, 2, 4}));
}

TEST(analysis, slices_of_a_tridiagonal_matrix) {
  inspected a(with_integers<double>(4, band(4, 1), 1));
  // The settings must be in place before the inspection, which builds the slices from them.
  a->chunk_length = 2;
  a->cpu_code = 4;
  a.inspect_symgs(as_stored);
  const sparse_trsv_analysis& slices = *a.analysis(42);
  EXPECT_EQ(whole(slices.lo_slice_ptr), (ints{0, 1, 3}));
  // Each slice has one column for each of the two rows of a chunk, and 0 fills the place of a row
  // without an entry. Rows 0 and 1 give {0, 0}, where only the second counts; rows 2 and 3 have
  // their columns 1 and 2 in separate slices, {1, 0} and {0, 2}.
  EXPECT_EQ(first(6, slices.lo_slice_col), (ints{0, 0, 1, 0, 0, 2}));
  EXPECT_EQ(whole(slices.up_slice_ptr), (ints{0, 1, 2}));
  EXPECT_EQ(first(4, slices.up_slice_col), (ints{1, 2, 3, 0}));
  EXPECT_EQ(whole(slices.up_ext_ptr), (ints{0, 0, 1}));
  EXPECT_EQ(first(2, slices.up_ext_col), (ints{0, 2}));
  // A mask has one bit per row of the chunk. The 2 stands for the second row, whose lower
  // neighbour lies in the same chunk; in the upper part the 1 stands for the first row in the same
  // way.
  EXPECT_EQ(whole(slices.lo_masks), (ints{2, 0, 2, 0}));
  EXPECT_EQ(whole(slices.up_masks), (ints{0, 1, 0, 1}));
  EXPECT_EQ(whole(slices.lo_in_ptr), (ints{0, 1, 2}));
  EXPECT_TRUE(slices.high_opt);
}

TEST(analysis, a_kernel_finds_a_slice_beyond_32_bits) {
  sparse_trsv_analysis a;
  a.chunk = 8;
  a.lo_slice_col = array<int>(1);
  a.lo_slice_val.allocate<float>(1);
  // A slice number is scaled by the chunk: 2^29 * 8 = 2^32, which does not fit an int, so the
  // product has to be formed in 64 bits.
  const int pointer = 1 << 29;
  std::ptrdiff_t columns = 0, values = 0;
  const auto kernel = [&](int, int, int, const int* col, const float* val, const int*) {
    // The kernel only measures how far the pointers have moved and reads nothing through them, so
    // arrays of one element are enough.
    columns = col - a.lo_slice_col.data();
    values = val - a.lo_slice_val.as<float>();
  };
  zeb::sparse::call_with_slices<float>(kernel, a, {}, &pointer, a.lo_slice_col, a.lo_slice_val);
  EXPECT_EQ(columns, std::ptrdiff_t{1} << 32);
  EXPECT_EQ(values, columns);
}

/// For each block, the blocks that are certainly done before it starts in a forward sweep. A
/// backward sweep has the same links reversed.
std::vector<std::vector<bool>> done_before(const sparse_trsv_analysis& a) {
  // Walks the blocks in the order of their levels, so the row of each awaited block is complete
  // when it is merged. That makes the result transitive: what an awaited block had to wait for is
  // done as well.
  std::vector done(a.nblocks, std::vector<bool>(a.nblocks));
  for (const int block : a.block_order) {
    ints awaited(&a.pred_list[a.pred_ptr[block]], &a.pred_list[a.pred_ptr[block + 1]]);
    // Levels are stored one place on, so this asks whether the block before has the same level.
    // The leading -1 keeps block 0 from looking for a block -1.
    if (a.block_level[block] == a.block_level[block + 1]) awaited.push_back(block - 1);
    for (const int earlier : awaited) {
      done[block][earlier] = true;
      for (int k = 0; k < a.nblocks; ++k) done[block][k] = done[block][k] || done[earlier][k];
    }
  }
  return done;
}

void expect_pruned_and_mirrored(const sparse_trsv_analysis& a) {
  links forward, backward;
  for (int block = 0; block < a.nblocks; ++block) {
    std::set<int> levels;
    for (int e = a.pred_ptr[block]; e < a.pred_ptr[block + 1]; ++e) {
      const int level = a.block_level[a.pred_list[e] + 1];
      EXPECT_LT(level, a.block_level[block + 1]);
      // Two predecessors in one level would be one too many, because the order within the level
      // already makes the later one wait for the earlier.
      EXPECT_TRUE(levels.insert(level).second);
      forward.insert({a.pred_list[e], block});
    }
    for (int e = a.succ_ptr[block]; e < a.succ_ptr[block + 1]; ++e) {
      backward.insert({block, a.succ_list[e]});
    }
  }
  // Both lists must describe the same links, or a backward sweep would wait for other blocks than
  // a forward one.
  EXPECT_EQ(forward, backward);
}

TEST(analysis, pruned_links_and_the_order_in_levels_imply_every_dependency) {
  for (const int threads : {2, 8, 17, 30}) {
    for (const auto& stored :
         {random_pattern<float>(900, 1), random_pattern<float>(500, 3), integer_cube<float>(9)}) {
      SCOPED_TRACE(describe(threads, "threads, order", stored.rows));
      inspected a(stored);
      a.inspect_symgs(as_stored, threads);
      const sparse_trsv_analysis& graph = *a.analysis(42);
      // With a single level nothing would be left to check below.
      ASSERT_GT(graph.nlevels, 1);
      EXPECT_LE(graph.nparts, std::min({threads, 24, graph.nlevels}));
      expect_pruned_and_mirrored(graph);

      const auto done = done_before(graph);
      const auto block_of = [&](int row) {
        // Finds the first block that starts after the row and steps back one. With starts 0, 10,
        // 40, row 10 belongs to block 1.
        return std::ranges::upper_bound(graph.block_start, row) - graph.block_start.begin() - 1;
      };
      for (int i = 0; i < stored.rows; ++i) {
        stored.for_each_in_row(i, [&](int j, float) {
          // Only an entry in an earlier block is a dependency of the forward sweep, and that block
          // must be certain to be done, directly or through others.
          EXPECT_TRUE(block_of(j) >= block_of(i) || done[block_of(i)][block_of(j)]);
        });
      }
    }
  }
}

}  // namespace
}  // namespace zeb::test
