/*
 * Packs lines of a matrix into zero-padded strips and multiplies two such strips into a block of
 * 32-bit sums. pack_strip clears what may stay empty, lets weave_cells or transpose_cells fill a
 * corner with 16-byte shuffles, and copies the remaining elements singly. choose_strip_product
 * picks a method for the processor, and multiply_strips walks the block in parts that fit the
 * registers. The packing and the offsets in multiply_in_registers rely on the same layout, so a
 * change to in_strip must reach both.
 */
#include "core/blas/integer_strips.hpp"

#include <immintrin.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "zeb_core/blas/integer_gemm.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace {

/// Packing works on 16 bytes at a time, which every processor can shuffle freely.
template <class E>
constexpr int shuffle_lanes = 16 / sizeof(E);

/// The lanes of x and y in turn, from lane `first` on.
template <int first, class Vector, int... lane>
Vector zip(Vector x, Vector y, std::integer_sequence<int, lane...>) {
  // With four lanes, first = 0 picks 0, 4, 1, 5 and first = 2 picks 2, 6, 3, 7, where indices from
  // 4 on mean y.
  return __builtin_shufflevector(x, y, (first + lane / 2 + lane % 2 * sizeof...(lane))...);
}

/// Reads `count` vectors of E and writes as many: the first lane of each, the second of each, and
/// so on. The steps from vector to vector are in bytes.
template <class E, int count>
void interleave(const void* from, std::ptrdiff_t from_step, void* to, std::ptrdiff_t to_step) {
  constexpr int lanes = shuffle_lanes<E>;
  constexpr std::make_integer_sequence<int, lanes> each_lane;
  vector_of<E, lanes> vectors[count], zipped[count];
  for (int v = 0; v < count; ++v) {
    std::memcpy(&vectors[v], static_cast<const std::byte*>(from) + v * from_step, 16);
  }
  // Each round shuffles all lanes perfectly, and log2(count) rounds transpose them, so count must
  // be a power of two. With four vectors, the first round zips 0 with 2 and 1 with 3, and the
  // second zips those results with each other.
  for (int joined = 1; joined < count; joined *= 2) {
    for (int v = 0; v < count / 2; ++v) {
      zipped[2 * v] = zip<0>(vectors[v], vectors[v + count / 2], each_lane);
      zipped[2 * v + 1] = zip<lanes / 2>(vectors[v], vectors[v + count / 2], each_lane);
    }
    for (int v = 0; v < count; ++v) vectors[v] = zipped[v];
  }
  for (int v = 0; v < count; ++v) {
    std::memcpy(static_cast<std::byte*>(to) + v * to_step, &vectors[v], 16);
  }
}

template <class E>
E* in_strip(E* strip, int line, int depth) {
  return strip + (depth / cell_depth<E> * strip_lines + line) * cell_depth<E> +
         depth % cell_depth<E>;
}

/// The corner of a strip that whole vectors have filled.
struct packed_corner {
  int lines, depth;
};

/// Neighbouring lines lie side by side: their cells are woven from successive depths.
template <class E>
packed_corner weave_cells(line_view<E> source, int lines, int depth, E* strip) {
  // Both sizes are rounded down because interleave reads and writes full 16-byte vectors. For 21
  // lines of bytes at depth 10, the corner is 16 by 8.
  const packed_corner corner{lines - lines % shuffle_lanes<E>, depth - depth % cell_depth<E>};
  for (int p = 0; p < corner.depth; p += cell_depth<E>) {
    for (int line = 0; line < corner.lines; line += shuffle_lanes<E>) {
      // For bytes, four successive depths of 16 lines become 16 cells, which fill 64 adjacent
      // bytes of the strip. This needs a line_step of 1.
      interleave<E, cell_depth<E>>(source.at(line, p), source.depth_step * sizeof(E),
                                   in_strip(strip, line, p), 16);
    }
  }
  return corner;
}

/// Each line is contiguous: its cells exist, and are transposed four by four.
template <class E>
packed_corner transpose_cells(line_view<E> source, int lines, int depth, E* strip) {
  constexpr int square = shuffle_lanes<std::uint32_t>;
  const packed_corner corner{lines - lines % square, depth - depth % shuffle_lanes<E>};
  for (int line = 0; line < corner.lines; line += square) {
    for (int p = 0; p < corner.depth; p += shuffle_lanes<E>) {
      // A cell moves as one 32-bit lane, so its elements keep their order. Each vector written
      // holds the same cell of four lines, and the next cell belongs 48 * 4 = 192 bytes further
      // on.
      interleave<std::uint32_t, square>(source.at(line, p), source.line_step * sizeof(E),
                                        in_strip(strip, line, p), strip_lines * cell_bytes);
    }
  }
  return corner;
}

/// The instruction sets. Each has the shape of the sums that fit its registers, repeats a cell in
/// every lane, and adds the products of pairs of 16 bits to each lane of a sum.
struct baseline_method {
  // The rows (row_vectors * lanes) and the columns must divide strip_lines, or the last step would
  // leave the strip. They are 8 by 4 here, 16 by 4 for AVX2 and 48 by 8 for VNNI.
  static constexpr int lanes = 4, row_vectors = 2, columns = 4;
  using cells = vector_of<std::uint32_t, lanes>;

  static void repeat(cells& all, int cell) { all = cells(_mm_set1_epi32(cell)); }

  static void add_pairs(cells& sum, const cells& a, const cells& b) {
    // Two products of -32768 by -32768 make 2^31, which wraps in a signed lane; adding as unsigned
    // keeps the total right modulo 2^32.
    sum += cells(_mm_madd_epi16(__m128i(a), __m128i(b)));
  }
};

struct avx2_method {
  static constexpr int lanes = 8, row_vectors = 2, columns = 4;
  using cells = vector_of<std::uint32_t, lanes>;

  [[gnu::target("avx2")]] static void repeat(cells& all, int cell) {
    all = cells(_mm256_set1_epi32(cell));
  }

  [[gnu::target("avx2")]] static void add_pairs(cells& sum, const cells& a, const cells& b) {
    sum += cells(_mm256_madd_epi16(__m256i(a), __m256i(b)));
  }
};

struct vnni_method {
  static constexpr int lanes = 16, row_vectors = 3, columns = 8;
  using cells = vector_of<std::uint32_t, lanes>;

  [[gnu::target("avx512vnni")]] static void repeat(cells& all, int cell) {
    all = cells(_mm512_set1_epi32(cell));
  }

  [[gnu::target("avx512vnni")]] static void add_pairs(cells& sum, const cells& a, const cells& b) {
    sum = cells(_mm512_dpwssd_epi32(__m512i(sum), __m512i(a), __m512i(b)));
  }

  /// The same for four signed bytes of a and four unsigned ones of b.
  [[gnu::target("avx512vnni")]] static void add_bytes(cells& sum, const cells& a, const cells& b) {
    // The instruction takes its unsigned operand before the signed one, so b precedes a.
    sum = cells(_mm512_dpbusd_epi32(__m512i(sum), __m512i(b), __m512i(a)));
  }
};

/// Adds the product of two cells in every lane.
template <class Method, class A>
void add_products(typename Method::cells& sum, const typename Method::cells& a,
                  const typename Method::cells& b) {
  if constexpr (sizeof(A) == 2) {
    Method::add_pairs(sum, a, b);
  } else if constexpr (std::is_same_v<Method, vnni_method>) {
    Method::add_bytes(sum, a, b);
  } else {
    // The older instruction for bytes saturates at 16 bits; so even and odd bytes are widened.
    using cells = typename Method::cells;
    using signed_halves = vector_of<std::int16_t, 2 * Method::lanes>;
    using unsigned_halves = vector_of<std::uint16_t, 2 * Method::lanes>;
    // The left shift drops the odd byte and the arithmetic right shift extends the sign: 0x05FE
    // becomes 0xFE00, then -2. The bytes of b are unsigned, so a mask and a logical shift do for
    // them.
    const auto even_a = signed_halves(unsigned_halves(a) << 8) >> 8;
    Method::add_pairs(sum, cells(even_a), cells(unsigned_halves(b) & 0xff));
    Method::add_pairs(sum, cells(signed_halves(a) >> 8), cells(unsigned_halves(b) >> 8));
  }
}

/// As much of a strip product as fits the registers.
template <class Method, class A>
void multiply_in_registers(int cell_count, const std::byte* a, const std::byte* b,
                           std::int32_t* sums, int ld) {
  using cells = typename Method::cells;
  constexpr int lanes = Method::lanes, row_vectors = Method::row_vectors, columns = Method::columns;
  // These begin at zero and are added to the block after the last cell, which preserves the sums
  // of earlier pieces of the depth.
  cells held[columns][row_vectors] = {};
  for (int cell = 0; cell < cell_count; ++cell) {
    const std::ptrdiff_t place = std::ptrdiff_t{cell} * strip_lines * cell_bytes;
#pragma GCC unroll 8
    for (int j = 0; j < columns; ++j) {
      int b_cell;
      // One cell of b meets a different row of a in each lane, so a vector of a advances that many
      // sums of column j at once.
      std::memcpy(&b_cell, b + place + j * cell_bytes, cell_bytes);
      cells b_cells;
      Method::repeat(b_cells, b_cell);
#pragma GCC unroll 3
      for (int v = 0; v < row_vectors; ++v) {
        add_products<Method, A>(held[j][v], reinterpret_cast<const cells*>(a + place)[v], b_cells);
      }
    }
  }
#pragma GCC unroll 8
  for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 3
    for (int v = 0; v < row_vectors; ++v) {
      *reinterpret_cast<cells*>(at(sums, ld, v * lanes, j)) += held[j][v];
    }
  }
}

template <class Method, class A>
[[gnu::flatten]] void multiply_strips(int rows, int columns, int cells, const void* a,
                                      const void* b, std::int32_t* sums, int ld) {
  // Remainders are rounded up to a whole step: with AVX2, 20 rows and 5 columns update 32 by 8
  // sums.
  for (int j = 0; j < columns; j += Method::columns) {
    for (int i = 0; i < rows; i += Method::row_vectors * Method::lanes) {
      multiply_in_registers<Method, A>(cells, static_cast<const std::byte*>(a) + i * cell_bytes,
                                       static_cast<const std::byte*>(b) + j * cell_bytes,
                                       at(sums, ld, i, j), ld);
    }
  }
}

// The target attribute with flatten compiles the whole loop nest for AVX2, with the method's
// functions inlined. Arguments are deduced from strip_product_fn where choose_strip_product
// returns the address.
template <class A, class... Arguments>
[[gnu::target("avx2"), gnu::flatten]] void multiply_with_avx2(Arguments... arguments) {
  multiply_strips<avx2_method, A>(arguments...);
}

template <class A, class... Arguments>
[[gnu::target("avx512vnni"), gnu::flatten]] void multiply_with_vnni(Arguments... arguments) {
  multiply_strips<vnni_method, A>(arguments...);
}

template <class E>
ZEB_CLONED void add_sums(line_view<E> source, int lines, int depth,
                         std::uint32_t* __restrict sums) {
  // The step that is 1 decides the order of the loops, so the inner one reads neighbours. The
  // second form does not use line_step and needs it to be 1.
  if (source.depth_step == 1) {
    for (int line = 0; line < lines; ++line) {
      const E* const elements = source.at(line, 0);
      for (int p = 0; p < depth; ++p) sums[line] += wrapping(elements[p]);
    }
  } else {
    for (int p = 0; p < depth; ++p) {
      const E* const elements = source.at(0, p);
      for (int line = 0; line < lines; ++line) sums[line] += wrapping(elements[line]);
    }
  }
}

}  // namespace

template <class E>
void pack_strip(line_view<E> source, int lines, int depth, E* strip) {
  // Clearing must precede the copying, which overwrites part of the range. A short strip is
  // cleared entirely; a full one only in its last, partial cell. For 48 lines of bytes at depth
  // 10, that is from depth 8 up to 12, and at depth 8 nothing.
  const int first_incomplete = lines < strip_lines ? 0 : depth - depth % cell_depth<E>;
  std::fill(in_strip(strip, 0, first_incomplete),
            in_strip(strip, 0, round_up(depth, cell_depth<E>)), E{0});
  const packed_corner corner = source.depth_step == 1 ? transpose_cells(source, lines, depth, strip)
                                                      : weave_cells(source, lines, depth, strip);
  // Lines within the corner lack only their last depths, while lines beyond it are copied from
  // depth 0.
  for (int line = 0; line < lines; ++line) {
    for (int p = line < corner.lines ? corner.depth : 0; p < depth; ++p) {
      *in_strip(strip, line, p) = *source.at(line, p);
    }
  }
}

template <class E>
void add_line_sums(line_view<E> source, int lines, int depth, std::int32_t* sums) {
  add_sums(source, lines, depth, reinterpret_cast<std::uint32_t*>(sums));
}

template <class A>
strip_product_fn choose_strip_product() {
  const int processor = zeb_serv_cpu_detect();
  // The detected level alone does not promise VNNI, hence the second test; without it, an AVX-512
  // processor gets the AVX2 kernel. Any other level falls through to the baseline.
  if (processor == avx512 && __builtin_cpu_supports("avx512vnni")) return multiply_with_vnni<A>;
  if (processor == avx512 || processor == avx2) return multiply_with_avx2<A>;
  return multiply_strips<baseline_method, A>;
}

// The templates are defined in this source file, so an element type used elsewhere must be
// instantiated here to link.
#define ZEB_INSTANTIATE_FOR_ELEMENT(E)                  \
  template void pack_strip(line_view<E>, int, int, E*); \
  template void add_line_sums(line_view<E>, int, int, std::int32_t*);
ZEB_INSTANTIATE_FOR_ELEMENT(std::int8_t)
ZEB_INSTANTIATE_FOR_ELEMENT(std::uint8_t)
ZEB_INSTANTIATE_FOR_ELEMENT(std::int16_t)

template strip_product_fn choose_strip_product<std::int8_t>();
// Only the element types of A appear here. std::uint8_t is absent because add_products takes the
// bytes of A as signed.
template strip_product_fn choose_strip_product<std::int16_t>();

}  // namespace zeb::core
