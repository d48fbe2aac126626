/// The arrangement in which integer operands are multiplied, and the kernels that do it.
///
/// The instructions multiply two 16-bit or four 8-bit neighbours along the depth and add them up in
/// 32 bits; such a group is a cell. A strip holds 48 lines: the first cell of each, then the second
/// of each, and so on. Spare lines and the rest of the last cell are 0.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zeb::core {

inline constexpr int strip_lines = 48;
inline constexpr int cell_bytes = 4;

template <class E>
inline constexpr int cell_depth = cell_bytes / sizeof(E);

/// The rows of op(A) or the columns of op(B).
template <class E>
struct line_view {
  const E* data;
  std::ptrdiff_t line_step, depth_step;
  bool in_strips = false;  ///< The steps then hold from strip to strip and from cell to cell only.

  const E* at(std::ptrdiff_t line, std::ptrdiff_t depth) const {
    return data + line * line_step + depth * depth_step;
  }

  line_view from(int line, int depth) const {
    return {at(line, depth), line_step, depth_step, in_strips};
  }
};

/// Arranges at most one strip's lines of an ordinary matrix.
template <class E>
void pack_strip(line_view<E> source, int lines, int depth, E* strip);

/// Adds the sum of each line of an ordinary matrix to `sums`, modulo 2^32.
template <class E>
void add_line_sums(line_view<E> source, int lines, int depth, std::int32_t* sums);

/// Adds the product of two strips of `cells` to a block of sums, modulo 2^32. The block has room
/// for whole strips; what lies beyond `rows` and `columns` may be updated or not.
using strip_product_fn = void (*)(int rows, int columns, int cells, const void* a, const void* b,
                                  std::int32_t* sums, int ld);

/// The fastest one on this processor, for the family whose A has this element type.
template <class A>
strip_product_fn choose_strip_product();

}  // namespace zeb::core
