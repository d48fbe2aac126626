/// Cuts a block of C that the diagonal crosses into the pieces that BLAS routines can update.
#pragma once

#include <algorithm>

#include "zeb_core/blas/kernel_interface.hpp"
#include "zeb_core/split.hpp"

namespace zeb {

/// A square on the diagonal or a rectangle inside the triangle, with the factors of its product.
struct triangle_piece {
  bool on_diagonal;
  gemm_operand_desc a, b, c;
};

/// Calls visit(piece) for the rectangle beside the square, the square, and the rectangle above or
/// below both, as far as they exist. The diagonal runs through the elements (i, i + d) of C, with
/// d >= 0 for the lower triangle and d <= 0 for the upper one.
template <class Visit>
void for_each_triangle_piece(triangle_code uplo, const gemm_operand_desc& a,
                             const gemm_operand_desc& b, const gemm_operand_desc& c, int d,
                             Visit visit) {
  const int k = a.columns;
  const auto piece = [&](bool on_diagonal, share rows, share columns) {
    if (rows.empty() || columns.empty()) return;
    visit(triangle_piece{on_diagonal, a.block(rows.first, 0, rows.count, k),
                         b.block(0, columns.first, k, columns.count),
                         c.block(rows.first, columns.first, rows.count, columns.count)});
  };
  if (uplo == triangle_code::lower) {
    const int order = std::max(0, c.columns - d);
    piece(false, {0, order}, {0, d});
    piece(true, {0, order}, {d, order});
    piece(false, {order, c.rows - order}, {0, c.columns});
  } else {
    const int order = std::max(0, std::min(c.rows + d, c.columns));
    piece(false, {-d, order}, {order, c.columns - order});
    piece(true, {-d, order}, {0, order});
    piece(false, {0, std::min(-d, c.rows)}, {0, c.columns});
  }
}

}  // namespace zeb
