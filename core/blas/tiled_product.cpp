/// A block of A stays in the second-level cache and a sliver of B in the first, while the registers
/// sum up one tile of C after the other.

#include "core/blas/tiled_product.hpp"

#include <algorithm>

#include "core/blas/slivers.hpp"
#include "core/work_buffer.hpp"
#include "zeb_core/pack.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// A tile takes 24 of the 32 registers.
constexpr int lanes = 8, tile_height = 3 * lanes, tile_width = 8;

/// 576 KiB of A at the full depth; taller or shallower blocks were up to a tenth slower.
constexpr int block_height = 6 * tile_height;
constexpr int block_width = 1024;

/// What one block of the inner dimension does to C: C := alpha A B + beta C.
struct update {
  char shape;
  double alpha, beta;
  double* c;
  int ldc;

  /// Those of the rows that the shape has in at least one of the columns.
  share rows_within_shape(share rows, share columns) const {
    if (shape == 'U') return overlap(rows, {0, columns.end()});
    return shape == 'L' ? overlap(rows, {columns.first, rows.end() - columns.first}) : rows;
  }
};

/// For a tile that C, or its shape, does not fill.
void update_part_of_tile(const update& to, share rows, share columns, const double* product,
                         int ld) {
  for (int j = columns.first; j < columns.end(); ++j, product += ld) {
    const share own = to.rows_within_shape(rows, {j, 1});
    double* const __restrict column = at(to.c, to.ldc, 0, j);
    for (int i = own.first; i < own.end(); ++i) {
      column[i] = product[i - rows.first] + (to.beta == 0 ? 0 : to.beta * column[i]);
    }
  }
}

/// Multiplies a sliver of A by one of B, and meanwhile fetches `depth` elements from `upcoming`.
template <int packs>
void update_tile(const update to, share rows, share columns, int depth, const double* a,
                 const double* b, const double* upcoming) {
  using column_pack = pack<double, lanes>;
  constexpr int height = packs * lanes;
  column_pack sums[tile_width][packs];
  const auto for_each_sum = [](auto visit) {
#pragma GCC unroll 24
    for (int s = 0; s < tile_width * packs; ++s) visit(s / packs, s % packs);
  };
  double* const corner = at(to.c, to.ldc, rows.first, columns.first);
  for_each_sum([&](int j, int p) {
    sums[j][p] = column_pack{};
    __builtin_prefetch(at(corner, to.ldc, p * lanes, j), 1);
    if (p == 0) __builtin_prefetch(at(corner, to.ldc, height - 1, j), 1);
  });

#pragma GCC unroll 4
  for (int l = 0; l < depth; ++l, a += tile_height, b += tile_width) {
    __builtin_prefetch(upcoming + l, 0, 2);
    for_each_sum([&](int j, int p) { sums[j][p] += column_pack::load(a + p * lanes) * b[j]; });
  }

  const auto is_whole = [&](int j) { return to.rows_within_shape(rows, {j, 1}).count == height; };
  if (columns.count == tile_width && is_whole(columns.first) && is_whole(columns.end() - 1)) {
    return for_each_sum([&](int j, int p) {
      double* const target = at(corner, to.ldc, p * lanes, j);
      const column_pack product = sums[j][p] * to.alpha;
      (to.beta == 0 ? product : product + column_pack::load(target) * to.beta).store(target);
    });
  }
  double product[tile_width][height];
  for_each_sum([&](int j, int p) { (sums[j][p] * to.alpha).store(product[j] + p * lanes); });
  update_part_of_tile(to, rows, columns, product[0], height);
}

/// The tiles of C that a block of A gives with one sliver of B, of which only `depth` counts.
void update_tiles(const update& to, const factor& a, const slivers<tile_height>& of_a,
                  const slivers<tile_width>& of_b, share depth) {
  const double* upcoming = of_b.data + tile_width * of_b.columns.count;
  for_each_block_of(of_a.rows, tile_height, [&](share rows) {
    if (to.rows_within_shape(rows, of_b.rows).empty()) return;
    const share inner = nonzero_columns(a, rows, depth);
    const auto multiply = [&](auto packs) {
      update_tile<packs>(to, rows, of_b.rows, inner.count, of_a.at(rows.first, inner.first),
                         of_b.at(of_b.rows.first, inner.first), upcoming);
    };
    if (rows.count > 2 * lanes) {
      multiply(std::integral_constant<int, 3>{});
    } else if (rows.count > lanes) {
      multiply(std::integral_constant<int, 2>{});
    } else {
      multiply(std::integral_constant<int, 1>{});
    }
    upcoming += of_b.columns.count;
  });
}

/// Blocks of about equal size, no larger than `largest`, which is a multiple of `granule`.
int even_block_size(int length, int largest, int granule) {
  return round_up(blocks_for(length, blocks_for(length, largest)), granule);
}

/// B arrives transposed. A sliver of it is copied just before its first use, and then kept.
void update_columns(const update& to, share rows, share columns, share depth, const factor& a,
                    const factor& b, double* work) {
  const int height = even_block_size(rows.count, block_height, tile_height);
  const bool keeps_b = rows.count > height;
  for_each_block_of(rows, height, [&](share block) {
    const slivers<tile_height> of_a{work, block, depth};
    of_a.fill(a);
    double* place = work + height * depth.count;
    for_each_block_of(columns, tile_width, [&](share sliver) {
      const slivers<tile_width> of_b{place, sliver, depth};
      if (block.first == rows.first) of_b.fill(b);
      with_vectors_of<64>(
          [&] { update_tiles(to, a, of_a, of_b, nonzero_columns(b, sliver, depth)); });
      if (keeps_b) place += tile_width * depth.count;
    });
  });
}

}  // namespace

void multiply_by_tiles(char shape, int m, int n, int k, double alpha, const factor& a,
                       const factor& b, double beta, double* c, int ldc) {
  static_assert((block_height + block_width + tile_width) * tiled_depth_limit * sizeof(double) <=
                work_buffer::bytes);
  const work_buffer work;
  for_each_block(n, even_block_size(n, block_width, tile_width), [&](share columns) {
    for_each_block(k, even_block_size(k, tiled_depth_limit, 8), [&](share depth) {
      const update to{shape, alpha, depth.first == 0 ? beta : 1, c, ldc};
      update_columns(to, to.rows_within_shape({0, m}, columns), columns, depth, a, b.transposed(),
                     work.as<double>());
    });
  });
}

}  // namespace zeb::core
