#include "blas/gemm_planner.hpp"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>

#include "zeb_core/split.hpp"

namespace zeb::blas {
namespace {

/// The edge of a piece of C that is worth a thread, and the fewest columns that are worth a cut.
constexpr int tile_edge = 64;
constexpr int column_unit = 32;

/// How many times `unit` fits, but at least once.
int units_in(int length, int unit) { return std::max(1, length / unit); }

/// Threads that a small C cannot occupy share the depth, while the parts stay longer than
/// `shortest`.
int depth_parts_for(gemm_extents sizes, int threads, int shortest) {
  const bool small_c = sizes.rows / tile_edge + sizes.columns / tile_edge < threads;
  if (!small_c || sizes.depth <= shortest) return 1;
  int parts = 1;
  for (int divisor = 2; divisor <= threads; ++divisor) {
    if (threads % divisor == 0) parts = divisor;
    if (sizes.depth / divisor <= shortest || parts >= 4) break;
  }
  return parts;
}

struct c_grid {
  int row_parts, column_parts;

  int parts() const { return row_parts * column_parts; }
};

enum class cut { rows, columns, neither };

/// Which cut to make, given the rows or the columns that it would leave to a part.
cut cut_by_granules(int rows, int columns, int row_granule) {
  if (rows < row_granule) return columns >= column_unit ? cut::columns : cut::neither;
  if (columns < column_unit) return cut::rows;
  return columns / column_unit > rows / row_granule ? cut::rows : cut::columns;
}

/// The longer side, as long as it keeps a whole tile.
cut cut_by_tiles(int rows, int columns, int row_granule) {
  if (std::max(rows, columns) < tile_edge) return cut_by_granules(rows, columns, row_granule);
  return rows > columns ? cut::rows : cut::columns;
}

/// Deals the small prime factors of the thread count to the rows and the columns of C.
c_grid split_by_primes(int rows, int columns, int row_granule, int threads) {
  c_grid grid{1, 1};
  std::int64_t tiles = std::int64_t{units_in(rows, tile_edge)} * units_in(columns, tile_edge);
  int undealt = threads;
  for (const int prime : {2, 3, 5, 7, 11, 13, 17, 19, 23}) {
    for (; undealt % prime == 0; undealt /= prime) {
      cut choice = cut::neither;
      if (tiles < threads) {
        tiles *= prime;
        choice = cut_by_granules(rows / prime, columns / prime, row_granule);
      }
      if (choice == cut::neither) choice = cut_by_tiles(rows / prime, columns / prime, row_granule);
      if (choice == cut::neither) return grid;
      (choice == cut::rows ? grid.row_parts : grid.column_parts) *= prime;
      (choice == cut::rows ? rows : columns) /= prime;
    }
  }
  return grid;
}

/// A thin C is cut along its length alone.
c_grid split_by_shape(int rows, int columns, int row_granule, int threads) {
  const int row_tiles = units_in(rows, tile_edge), column_tiles = units_in(columns, tile_edge);
  if (row_tiles == 1 && column_tiles >= threads) return {1, threads};
  if (column_tiles == 1 && row_tiles >= threads) return {threads, 1};
  return split_by_primes(rows, columns, row_granule, threads);
}

c_grid c_grid_for(int rows, int columns, int row_granule, int threads) {
  const int row_units = units_in(rows, row_granule), column_units = units_in(columns, column_unit);
  if (row_units == 1) return {1, std::min(threads, blocks_for(columns, column_unit))};
  if (column_units == 1) return {std::min(threads, blocks_for(rows, row_granule)), 1};

  const c_grid grid = split_by_shape(rows, columns, row_granule, threads);
  const bool uses_the_threads = grid.parts() >= 0.95 * threads;
  if (uses_the_threads || std::int64_t{row_units} * column_units <= grid.parts()) return grid;

  // A count with a large prime factor splits badly; the square below it does not.
  const int root = static_cast<int>(std::sqrt(threads));
  return root * root == threads ? grid : split_by_shape(rows, columns, row_granule, root * root);
}

/// One dimension, cut into parts that are whole numbers of blocks.
struct dimension_plan {
  int length, granule;
  int parts, block;
  int extent = 0;  ///< Of one part.

  /// Evens the blocks out over a part, and drops the parts that their rounding leaves empty.
  void balance() {
    const int chunk = blocks_for(length, parts);
    const int blocks = blocks_for(chunk, block);
    block = round_up(blocks_for(chunk, blocks), granule);
    extent = static_cast<int>(std::min<std::int64_t>(std::int64_t{blocks} * block, INT_MAX));
    parts = std::min(parts, blocks_for(length, extent));
  }
};

struct product_plan {
  dimension_plan rows, columns, depth;

  void balance() {
    rows.balance();
    columns.balance();
    depth.balance();
  }

  int parts() const { return rows.parts * columns.parts * depth.parts; }

  /// Gives a dimension one more part, if there are threads for it.
  void widen(dimension_plan& dimension, int threads) const {
    if (parts() / dimension.parts > threads - parts()) return;
    ++dimension.parts;
    dimension.balance();
  }

  gemm_extents publish(gemm_thread_map& map) const {
    map.grid = {rows.parts, columns.parts, depth.parts};
    map.parts = parts();
    map.part_extents = {rows.extent, columns.extent, depth.extent};
    return {rows.block, columns.block, depth.block};
  }
};

product_plan plan_grid(gemm_extents sizes, gemm_extents granule, gemm_extents proposed, int threads,
                       int shortest_depth_part) {
  sizes = {std::max(1, sizes.rows), std::max(1, sizes.columns), std::max(1, sizes.depth)};
  const int depth_parts = depth_parts_for(sizes, threads, shortest_depth_part);
  const c_grid grid = c_grid_for(sizes.rows, sizes.columns, granule.rows, threads / depth_parts);
  return {{sizes.rows, granule.rows, grid.row_parts, proposed.rows},
          {sizes.columns, granule.columns, grid.column_parts, proposed.columns},
          {sizes.depth, std::max(4, granule.depth), depth_parts, proposed.depth}};
}

}  // namespace

gemm_extents gemm_plan_blocking(gemm_extents sizes, gemm_extents granule, gemm_extents proposed,
                                gemm_thread_map& map) {
  product_plan plan = plan_grid(sizes, granule, proposed, map.threads, 256);
  plan.balance();
  return plan.publish(map);
}

gemm_extents gemm_int_plan_blocking(gemm_extents sizes, gemm_extents granule, gemm_extents proposed,
                                    gemm_thread_map& map) {
  const product_plan first = plan_grid(sizes, granule, proposed, map.threads, 3072);
  product_plan plan = first;
  plan.balance();
  if (plan.columns.parts != first.columns.parts) plan.widen(plan.rows, map.threads);
  if (plan.rows.parts != first.rows.parts) plan.widen(plan.columns, map.threads);
  return plan.publish(map);
}

}  // namespace zeb::blas
