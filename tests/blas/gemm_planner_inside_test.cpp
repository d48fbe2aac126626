#include "blas/gemm_planner.hpp"

#include <climits>

#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

constexpr gemm_extents granule{8, 4, 1}, proposed{384, 4096, 256};

struct plan {
  gemm_thread_map map;
  gemm_extents block;

  plan(decltype(blas::gemm_plan_blocking) planner, int threads, gemm_extents sizes,
       gemm_extents granules = granule) {
    map.threads = threads;
    block = planner(sizes, granules, proposed, map);
  }
};

TEST(gemm_planner, evens_out_the_blocks_of_one_thread) {
  const plan alone(blas::gemm_plan_blocking, 1, {1000, 10, 257});
  EXPECT_EQ(alone.block, (gemm_extents{336, 12, 132}));
  EXPECT_EQ(alone.map.part_extents, (gemm_extents{1008, 12, 264}));
  EXPECT_EQ(alone.map.parts, 1);
}

TEST(gemm_planner, chooses_the_grid_by_shape) {
  const struct {
    int threads;
    gemm_extents sizes, grid;
  } cases[] = {
      {8, {2048, 2048, 100}, {2, 4, 1}},   // Alternating, columns first.
      {29, {4000, 4000, 100}, {5, 5, 1}},  // A large prime gives way to a square.
      {16, {100, 100, 1000}, {2, 2, 4}},   // A small C shares the depth.
      {16, {100, 100, 500}, {4, 2, 2}},    // But not in parts of 256 or less.
      {16, {100, 100, 256}, {7, 2, 1}},    // Eight parts of 16 rows leave one empty.
      {8, {15, 100, 9}, {1, 4, 1}},        // One granule of rows.
      {8, {30, 63, 9}, {4, 1, 1}},         // One unit of columns.
      {8, {127, 512, 9}, {1, 8, 1}},       // Thin, either way.
      {8, {512, 127, 9}, {8, 1, 1}},
      {4, {16, 200, 9}, {2, 2, 1}},  // Too few tiles: by granules.
      {49, {16, 64, 9}, {1, 1, 1}},  // Neither side bears a cut in seven.
  };
  for (const auto& [threads, sizes, grid] : cases) {
    const gemm_thread_map map = plan(blas::gemm_plan_blocking, threads, sizes).map;
    EXPECT_EQ(map.grid, grid) << describe(threads, "on", sizes.rows, sizes.columns, sizes.depth,
                                          "got", map.grid.rows, map.grid.columns, map.grid.depth);
    EXPECT_EQ(map.parts, grid.rows * grid.columns * grid.depth);
  }
}

TEST(gemm_planner, cuts_an_integer_depth_later_and_reuses_idle_threads) {
  const auto grid = [](auto planner, int threads, gemm_extents sizes, gemm_extents granules) {
    return plan(planner, threads, sizes, granules).map.grid;
  };
  EXPECT_EQ(grid(blas::gemm_int_plan_blocking, 4, {100, 100, 3072}, granule).depth, 1);
  EXPECT_EQ(grid(blas::gemm_int_plan_blocking, 4, {100, 100, 3073}, granule).depth, 2);

  // Wide granules leave half of the planned 2 x 4, or 4 x 4, idle.
  EXPECT_EQ(grid(blas::gemm_plan_blocking, 8, {512, 512, 9}, {8, 256, 1}), (gemm_extents{2, 2, 1}));
  EXPECT_EQ(grid(blas::gemm_int_plan_blocking, 8, {512, 512, 9}, {8, 256, 1}),
            (gemm_extents{3, 2, 1}));
  EXPECT_EQ(grid(blas::gemm_int_plan_blocking, 16, {512, 512, 9}, {256, 4, 1}),
            (gemm_extents{2, 5, 1}));
}

TEST(gemm_planner, covers_empty_and_huge_products_with_at_most_its_threads) {
  for (const auto planner : {blas::gemm_plan_blocking, blas::gemm_int_plan_blocking}) {
    for (const int threads : {1, 2, 7, 12, 58, 1024}) {
      for (const int m : {0, 1, 100, 5000, INT_MAX}) {
        for (const int n : {0, 33, 700, INT_MAX}) {
          for (const int k : {0, 300, 100000}) {
            SCOPED_TRACE(describe(threads, "on", m, n, k));
            const auto [map, block] = plan(planner, threads, {m, n, k});
            EXPECT_GE(std::min({block.rows, block.columns, block.depth, map.parts}), 1);
            EXPECT_LE(map.parts, threads);
            EXPECT_GE(1.0 * map.grid.rows * map.part_extents.rows, m);
            EXPECT_GE(1.0 * map.grid.columns * map.part_extents.columns, n);
            EXPECT_GE(1.0 * map.grid.depth * map.part_extents.depth, k);
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace zeb::test
