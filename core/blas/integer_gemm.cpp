/// The core's side of the integer products: the whole product, and the kernel interface.
///
/// Both cut C into tiles, which the threads claim one by one. A tile is summed over the whole depth
/// on the stack, where an operand that is not packed is also arranged in strips, piece by piece; so
/// no memory can be refused.

#include "zeb_core/blas/integer_gemm.hpp"

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/blas/integer_strips.hpp"
#include "core/blas/packed_gemm.hpp"
#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace {

/// Tiles of two strips, or pieces of half the depth, would save stack but were up to 20 % slower.
constexpr int tile_strips = 3;
constexpr int tile_edge = tile_strips * strip_lines;

/// The depth that is multiplied at a time.
template <class E>
constexpr int piece_depth = 512 / sizeof(E);

template <class E>
constexpr gemm_kernel_blocking integer_blocking{
    .granule = {strip_lines, strip_lines, cell_depth<E>},
    .row_rounding = strip_lines,
    .column_rounding = strip_lines};

template <class E>
line_view<E> lines_of(gemm_side side, const gemm_operand_desc& x) {
  const E* const data = x.at<E>(0, 0);
  if (x.flags & operand_packed) return {data, round_up(x.rows, cell_depth<E>), strip_lines, true};
  const bool lines_are_columns = (side == gemm_side::b) == (x.trans() == 'N');
  return lines_are_columns ? line_view<E>{data, x.ld, 1} : line_view<E>{data, 1, x.ld};
}

/// Room for one strip of a piece.
template <class E>
class strip_room {
 public:
  /// The strip that begins with the first of these lines; it is made here unless it exists.
  const E* strip_of(line_view<E> source, int lines, int depth) {
    if (source.in_strips) return source.data;
    pack_strip(source, std::min(lines, strip_lines), depth, elements_);
    return elements_;
  }

 private:
  alignas(64) E elements_[strip_lines * piece_depth<E>];
};

/// Adds the products of one line with each of several to `sums`.
template <class E, class F>
void multiply_line(line_view<E> line, line_view<F> others, int count, int depth,
                   std::int32_t* __restrict sums) {
  // The instructions like 16 bits. The line is widened to them, and a product of bytes fits them.
  using product = std::conditional_t<sizeof(E) == 1, std::int16_t, std::int32_t>;
  std::int16_t elements[piece_depth<E>];
  for (int p = 0; p < depth; ++p) elements[p] = *line.at(0, p);
  if (others.depth_step == 1) {
    for (int i = 0; i < count; ++i) {
      const F* const other = others.at(i, 0);
      std::uint32_t sum = 0;
      for (int p = 0; p < depth; ++p) sum += wrapping(elements[p] * other[p]);
      sums[i] += sum;
    }
  } else {
    for (int p = 0; p < depth; ++p) {
      const F* const neighbours = others.at(0, p);
      for (int i = 0; i < count; ++i) {
        sums[i] += wrapping(static_cast<product>(elements[p] * neighbours[i]));
      }
    }
  }
}

/// Adds the product over one piece of the depth to a single row or column. To arrange a matrix in
/// strips for one vector took up to ten times as long.
template <class A, class B>
void multiply_vector(line_view<A> a, line_view<B> b, gemm_extents sizes, std::int32_t* sums) {
  const auto multiply = [=] {
    if (sizes.rows == 1) return multiply_line(a, b, sizes.columns, sizes.depth, sums);
    multiply_line(b, a, sizes.rows, sizes.depth, sums);
  };
  // For registers of 64 bytes, the compiler does up to half of one element by element. A column of
  // 1000 bytes took nearly twice as long.
  zeb_serv_cpu_detect() == baseline ? with_vectors_of<16>(multiply) : with_vectors_of<32>(multiply);
}

/// Adds the product over one piece of the depth to a tile.
template <class A, class B>
void multiply_piece(line_view<A> a, line_view<B> b, gemm_extents sizes, std::int32_t* tile) {
  const strip_product_fn multiply_strips = choose_strip_product<A>();
  strip_room<A> a_rooms[tile_strips];
  strip_room<B> b_room;
  const A* a_strips[tile_strips];
  for (int s = 0, i = 0; i < sizes.rows; ++s, i += strip_lines) {
    a_strips[s] = a_rooms[s].strip_of(a.from(i, 0), sizes.rows - i, sizes.depth);
  }
  for (int j = 0; j < sizes.columns; j += strip_lines) {
    const B* const b_strip = b_room.strip_of(b.from(j, 0), sizes.columns - j, sizes.depth);
    for (int s = 0, i = 0; i < sizes.rows; ++s, i += strip_lines) {
      multiply_strips(std::min(strip_lines, sizes.rows - i),
                      std::min(strip_lines, sizes.columns - j),
                      blocks_for(sizes.depth, cell_depth<A>), a_strips[s], b_strip,
                      at(tile, tile_edge, i, j), tile_edge);
    }
  }
}

/// As many threads as get some ten microseconds of work each.
int threads_for(gemm_extents sizes, std::int64_t tiles) {
  constexpr double products_for_a_thread = 1 << 22;
  const double shares = 1.0 * sizes.rows * sizes.columns * sizes.depth / products_for_a_thread;
  if (tiles < 2 || shares < 2) return 1;
  return static_cast<int>(
      std::min<double>({shares, 1.0 * tiles, 1.0 * zeb_serv_get_max_threads()}));
}

/// Calls finish(rows, columns, tile, ld) with the bare product of every tile, on several threads.
template <class A, class B, class Finish>
void multiply_by_tiles(line_view<A> a, line_view<B> b, gemm_extents sizes, Finish finish) {
  const int row_tiles = blocks_for(sizes.rows, tile_edge);
  const std::int64_t tiles = std::int64_t{row_tiles} * blocks_for(sizes.columns, tile_edge);
  std::atomic<std::int64_t> next_tile = 0;
  run_sections(threads_for(sizes, tiles), [&](int, int) {
    alignas(64) std::int32_t tile[tile_edge * tile_edge];
    for (std::int64_t index; (index = next_tile++) < tiles;) {
      const share rows = nth_block(static_cast<int>(index % row_tiles), tile_edge, sizes.rows);
      const share columns =
          nth_block(static_cast<int>(index / row_tiles), tile_edge, sizes.columns);
      const bool is_vector =
          std::min(rows.count, columns.count) == 1 && !a.in_strips && !b.in_strips;
      const auto multiply = is_vector ? multiply_vector<A, B> : multiply_piece<A, B>;
      const int ld = is_vector ? rows.count : tile_edge;
      std::fill_n(tile, ld * round_up(columns.count, strip_lines), 0);
      for_each_block(sizes.depth, piece_depth<A>, [&](share depth) {
        multiply(a.from(rows.first, depth.first), b.from(columns.first, depth.first),
                 {rows.count, columns.count, depth.count}, tile);
      });
      finish(rows, columns, tile, ld);
    }
  });
}

template <class A, class B>
void multiply_blocks(const gemm_int_operand_desc& a, const gemm_int_operand_desc& b, bool add_to_c,
                     const gemm_int_operand_desc& c) {
  const auto store = [&](share rows, share columns, const std::int32_t* tile, int ld) {
    for (int j = 0; j < columns.count; ++j) {
      const std::int32_t* const sums = at(tile, ld, 0, j);
      std::int32_t* const column = c.at<std::int32_t>(rows.first, columns.first + j);
      for (int i = 0; i < rows.count; ++i) {
        column[i] =
            static_cast<std::int32_t>(wrapping(sums[i]) + wrapping(add_to_c ? column[i] : 0));
      }
    }
  };
  multiply_by_tiles(lines_of<A>(gemm_side::a, a), lines_of<B>(gemm_side::b, b),
                    {c.rows, c.columns, b.rows}, store);
}

ZEB_CLONED void finish_tile(integer_scaling scaling, block_sums sums,
                            const gemm_int_operand_desc& c) {
  finish_block(scaling, sums, c);
}

template <class A, class B>
void integer_gemm(char transa, char transb, const char* offsetc, int m, int n, int k, float alpha,
                  const A* a, int lda, A ao, const B* b, int ldb, A bo, float beta, std::int32_t* c,
                  int ldc, const std::int32_t* co) {
  if (m <= 0 || n <= 0) return;
  k = std::max(0, k);
  const offset_code code = offset_code_of(offsetc);
  const gemm_int_operand_desc left{describe_operand(transa, m, k, a, lda)};
  const gemm_int_operand_desc right{describe_operand(transb, k, n, b, ldb)};
  const gemm_int_operand_desc result = with_offset(describe_operand('N', m, n, c, ldc), co, code);
  const integer_scaling scaling{alpha, beta, ao, bo, k};
  if (scaling.is_direct(code, result)) return multiply_blocks<A, B>(left, right, beta == 1, result);

  const line_view<A> a_rows = lines_of<A>(gemm_side::a, left);
  const line_view<B> b_columns = lines_of<B>(gemm_side::b, right);
  multiply_by_tiles(
      a_rows, b_columns, {m, n, k},
      [&](share rows, share columns, const std::int32_t* tile, int ld) {
        std::int32_t row_sums[tile_edge] = {}, column_sums[tile_edge] = {};
        if (bo != 0) add_line_sums(a_rows.from(rows.first, 0), rows.count, k, row_sums);
        if (ao != 0) add_line_sums(b_columns.from(columns.first, 0), columns.count, k, column_sums);
        finish_tile(scaling, {tile, ld, row_sums, column_sums},
                    result.block(rows.first, columns.first, rows.count, columns.count));
      });
}

template <class E, gemm_side side>
void pack_block(const gemm_int_operand_desc& source, gemm_int_operand_desc& destination,
                gemm_scalar) {
  const line_view<E> view = lines_of<E>(side, source);
  const int lines = destination.columns, depth = destination.rows;
  if (destination.sums != nullptr) add_line_sums(view, lines, depth, destination.sums);
  if (!(destination.flags & operand_packed)) {
    static_cast<gemm_operand_desc&>(destination) = source;
    return;
  }
  for_each_block(lines, strip_lines, [&](share strip) {
    pack_strip(view.from(strip.first, 0), strip.count, depth,
               at(destination.at<E>(0, 0), round_up(depth, cell_depth<E>), 0, strip.first));
  });
}

template <class A>
void choose_integer_blocking(const gemm_thread_map*, gemm_kernel_blocking* blocking) {
  *blocking = integer_blocking<A>;
}

template <class A, class B>
void choose_integer_functions(const gemm_int_call_record*, const gemm_int_operand_desc*,
                              const gemm_int_operand_desc*, const gemm_int_operand_desc*,
                              gemm_kernel_blocking blocking, gemm_int_kernel_info* info) {
  *info = {.pack_a = pack_block<A, gemm_side::a>,
           .pack_b = pack_block<B, gemm_side::b>,
           .block_product = multiply_blocks<A, B>,
           .blocking = blocking};
}

template <class E>
void pack_plain(char identifier, char trans, int m, int n, int k, const float*, const E* src,
                int ld, E* data, int data_ld) {
  const packed_shape shape(identifier, m, n, k);
  for (int j = 0; j < shape.columns; ++j) {
    for (int i = 0; i < shape.rows; ++i) *at(data, data_ld, i, j) = *at(trans, src, ld, i, j);
  }
}

template <class E>
std::size_t pack_size(char identifier, int m, int n, int k) {
  const packed_shape shape(identifier, m, n, k);
  const std::size_t up_to_sums =
      packed_sums_distance(shape.lines, shape.depth, sizeof(E), integer_blocking<E>) + page_bytes;
  return shape.buffer_bytes(sizeof(E), up_to_sums + shape.lines * sizeof(std::int32_t));
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_INTEGER_KERNELS(family, A, B)                                 \
  ZEB_DEFINE(zeb_blas_xgemm_##family, 17, zeb::core::integer_gemm<A, B>)         \
  ZEB_DEFINE(zeb_blas_xgemm_##family##_pack, 10, zeb::core::pack_plain<A>)       \
  ZEB_DEFINE(zeb_blas_gemm_##family##_pack_get_size, 4, zeb::core::pack_size<A>) \
  ZEB_DEFINE(zeb_blas_gemm_##family##_map_thread_to_kernel, 2,                   \
             zeb::core::choose_integer_blocking<A>)                              \
  ZEB_DEFINE(zeb_blas_gemm_##family##_initialize_kernel_info, 6,                 \
             zeb::core::choose_integer_functions<A, B>)                          \
  ZEB_DEFINE(zeb_blas_gemm_##family##_initialize_buffers, 4,                     \
             zeb::core::prepare_buffers<zeb::gemm_int_operand_desc>)
ZEB_FOR_INTEGER_FAMILIES(ZEB_EXPORT_INTEGER_KERNELS)
