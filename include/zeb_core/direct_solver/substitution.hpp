/// The steps of a solve on one supernode. Every solve, in the layer and in the core, is made of
/// them:
///
///   forward    solve_block_forward, then update_rows_below
///   diagonal   solve_with_diagonal
///   backward   fold_rows_below, then solve_block_backward
///
/// The forward step leaves a supernode's interchanges applied, and the backward step undoes them.
/// No step writes to the factor, unless its name says that it conjugates or fills.
#pragma once

#include <climits>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "zeb_core/blas.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"
#include "zeb_core/direct_solver/solve_kind.hpp"
#include "zeb_core/direct_solver/supernode.hpp"
#include "zeb_core/lapack/auxiliary.hpp"

namespace zeb::direct_solver {

/// Right-hand sides in the factor's order.
template <class T>
struct vectors {
  T* data;
  int count;
  int ld;

  T* column(int j) const { return at(data, ld, 0, j); }
  vectors columns(share part) const { return {column(part.first), part.count, ld}; }
  vectors from_row(int row) const { return {data + row, count, ld}; }

  void conjugate_if(bool wanted, int rows) const {
    if (wanted) conjugate_in_place(rows, count, data, ld);
  }
};

/// Where a forward step puts its products for the rows that belong to somebody else: those from
/// `first_row` on are subtracted from `sums`, which begin with row `origin`. By default there are
/// none.
template <class T>
struct rows_beyond {
  int first_row = INT_MAX;
  vectors<T> sums = {};
  int origin = 0;

  T& entry(int row, int column) const { return sums.column(column)[row - origin]; }
};

/// Who does the arithmetic of a step. The loops take one column after another.
enum class arithmetic { blas, loops };

/// The faster of the two, for a caller that is free to choose.
template <class T>
arithmetic arithmetic_for(vectors<T> x) {
  return x.count == 1 ? arithmetic::loops : arithmetic::blas;
}

/// Calls body(i, row) for the rows below the diagonal block: row i of the block below is row `row`
/// of a vector, both from 0.
template <class T, class Body>
void for_each_row_below(const factor_layout& layout, const supernode_view<T>& s, Body body) {
  const int* const blocks = s.rows_below();
  const int count = s.list_length - s.columns;
  if (layout.storage() == block_storage::point) {
    for (int i = 0; i < count; ++i) body(i, blocks[i] - 1);
    return;
  }
  for (int entry = 0, i = 0; entry < count; ++entry) {
    const int first = layout.first_row_of(blocks[entry]), size = layout.rows_in(blocks[entry]);
    for (int row = first; row < first + size; ++row) body(i++, row);
  }
}

/// Calls body(i, the entry from which row i of the product is subtracted), for one column.
template <class T, class Body>
void for_each_target_below(const factor_layout& layout, const supernode_view<T>& s, vectors<T> x,
                           const rows_beyond<T>& beyond, int column, Body body) {
  T* const own = x.column(column);
  if (layout.first_row_of(s.rows[s.list_length - 1]) < beyond.first_row) {
    for_each_row_below(layout, s, [&](int i, int row) { body(i, own[row]); });
  } else {
    for_each_row_below(layout, s, [&](int i, int row) {
      body(i, row < beyond.first_row ? own[row] : beyond.entry(row, column));
    });
  }
}

template <class T>
dense_block<T> l_block_below(const supernode_view<T>& s, bool conjugated = false) {
  return {s.l_below(), s.below(), s.width, s.height, conjugated};
}

template <class T>
dense_block<T> u_block_below(const supernode_view<T>& s, bool conjugated = false) {
  return {s.u, s.below(), s.width, s.below(), conjugated};
}

/// The block below the diagonal one that a forward step multiplies with, and that of a backward
/// step.
template <class T>
dense_block<T> forward_block(solve_kind kind, const supernode_view<T>& s) {
  return kind.transposed ? u_block_below(s, kind.conjugated) : l_block_below(s, kind.conjugated);
}

template <class T>
dense_block<T> backward_block(solve_kind kind, const supernode_view<T>& s) {
  const bool conjugated = kind.conjugates_backward();
  return kind.backward_triangle().upper ? u_block_below(s, conjugated)
                                        : l_block_below(s, conjugated);
}

/// Conjugates a block of the factor in place.
template <class T>
void conjugate_block(dense_block<T> block) {
  conjugate_in_place(block.rows, block.columns, block.a, block.ld);
}

/// Conjugates the lower triangle of the diagonal block in place.
template <class T>
void conjugate_diagonal_block(const supernode_view<T>& s) {
  for (int j = 0; j < s.width; ++j) conjugate_in_place(s.width - j, 1, &s.diagonal(j), s.height);
}

/// Writes the adjoint of the strictly lower triangle of the diagonal block over its upper one.
template <class T>
void fill_upper_triangle(const supernode_view<T>& s) {
  for (int j = 0; j < s.width; ++j) {
    for (int i = j + 1; i < s.width; ++i) {
      *at(s.l, s.height, j, i) = conjugate(*at(s.l, s.height, i, j));
    }
  }
}

/// Applies plain interchanges to the `width` rows at x. That of the last row never moves anything.
template <class T>
void apply_interchanges(int width, const int* pivots, vectors<T> x, arithmetic by) {
  for (int j = 0; j < x.count; ++j) {
    T* const column = x.column(j);
    if (by == arithmetic::blas) {
      core::laswp(1, column, width, 1, width - 1, pivots, 1);
    } else {
      for (int i = 0; i < width - 1; ++i) std::swap(column[i], column[pivots[i] - 1]);
    }
  }
}

template <class T>
void undo_interchanges(int width, const int* pivots, vectors<T> x, arithmetic by) {
  for (int j = 0; j < x.count; ++j) {
    T* const column = x.column(j);
    if (by == arithmetic::blas) {
      luspxm(1, width, column, width, pivots);
    } else {
      for (int i = width - 2; i >= 0; --i) std::swap(column[i], column[pivots[i] - 1]);
    }
  }
}

/// A 2 x 2 pivot has its partner's row, negated, in both entries, and moves only its second row.
template <class T>
void apply_bunch_kaufman_interchanges(int width, const int* pivots, vectors<T> x) {
  for (int i = 0; i < width; ++i) {
    const int partner = std::abs(pivots[i]) - 1;
    if (pivots[i] <= 0) ++i;
    for (int j = 0; j < x.count && partner != i; ++j)
      std::swap(x.column(j)[i], x.column(j)[partner]);
  }
}

template <class T>
void undo_bunch_kaufman_interchanges(int width, const int* pivots, vectors<T> x) {
  for (int i = width - 1; i >= 0; --i) {
    const int partner = std::abs(pivots[i]) - 1;
    for (int j = 0; j < x.count && partner != i; ++j)
      std::swap(x.column(j)[i], x.column(j)[partner]);
    if (pivots[i] <= 0) --i;
  }
}

/// Solves with a triangle of order `width` for the rows at x. A conjugate that the BLAS has no
/// option for is had by conjugating x before and after.
template <class T>
void solve_triangle(triangle shape, int width, const T* a, int lda, vectors<T> x, arithmetic by) {
  if (by == arithmetic::loops) {
    for (int j = 0; j < x.count; ++j) column_loops<T>::solve(shape, width, a, lda, x.column(j));
    return;
  }
  const bool mirrored = shape.conjugated && !shape.transposed;
  const char trans = !shape.transposed ? 'N' : shape.conjugated ? 'C' : 'T';
  x.conjugate_if(mirrored, width);
  core::trsm('L', shape.upper ? 'U' : 'L', trans, shape.unit ? 'U' : 'N', width, x.count, T{1}, a,
             lda, x.data, x.ld);
  x.conjugate_if(mirrored, width);
}

/// Runs one of the core's Bunch-Kaufman kernels on the supernode's rows of x and returns its
/// status. With `mirrored`, the effect is that of the conjugate block.
template <class T>
int run_bunch_kaufman(bunch_kaufman_step<T> step, bool hermitian, const supernode_view<T>& s,
                      vectors<T> x, bool mirrored = false) {
  const vectors<T> own = x.from_row(s.first_row);
  int status = 0;
  own.conjugate_if(mirrored, s.width);
  (hermitian ? step.hermitian : step.symmetric)("L", &s.width, &own.count, s.l, &s.height, s.pivots,
                                                own.data, &own.ld, &status);
  own.conjugate_if(mirrored, s.width);
  return status;
}

/// How a step takes the diagonal block of a conjugate system.
enum class diagonal_blocks {
  as_factorized,
  /// A driver has conjugated them if they are Bunch-Kaufman's; else they are as factorized.
  conjugated,
  /// The same, but the other symmetric blocks have their upper triangles filled.
  conjugated_or_filled
};

/// Who moves the rows of a diagonal block, and who solves with its triangle.
struct block_arithmetic {
  arithmetic for_interchanges, for_triangle;

  block_arithmetic(arithmetic both) : block_arithmetic(both, both) {}
  block_arithmetic(arithmetic interchanges, arithmetic triangle)
      : for_interchanges(interchanges), for_triangle(triangle) {}
};

/// The interchanges and the triangle of the forward step. Returns the status of a kernel, or 0.
template <class T>
int solve_block_forward(solve_kind kind, const supernode_view<T>& s, vectors<T> x,
                        block_arithmetic by,
                        diagonal_blocks blocks = diagonal_blocks::as_factorized) {
  if (kind.is_bunch_kaufman()) {
    return run_bunch_kaufman(bklfw_noscal<T>, kind.hermitian, s, x,
                             kind.conjugated && blocks == diagonal_blocks::as_factorized);
  }
  const vectors<T> own = x.from_row(s.first_row);
  if (kind.form != factor_form::cholesky) {
    apply_interchanges(s.width, kind.transposed ? s.column_pivots : s.pivots, own,
                       by.for_interchanges);
  }
  triangle shape = kind.forward_triangle();
  if (kind.conjugated && !kind.is_lu() && blocks == diagonal_blocks::conjugated_or_filled) {
    shape = {.upper = true, .transposed = true, .conjugated = false, .unit = shape.unit};
  }
  solve_triangle(shape, s.width, s.l, s.height, own, by.for_triangle);
  return 0;
}

/// The triangle of the backward step, and the interchanges undone. Returns as the forward one does.
template <class T>
int solve_block_backward(solve_kind kind, const supernode_view<T>& s, vectors<T> x,
                         block_arithmetic by,
                         diagonal_blocks blocks = diagonal_blocks::as_factorized) {
  if (kind.is_bunch_kaufman()) {
    return run_bunch_kaufman(bklbw<T>, kind.hermitian, s, x,
                             kind.conjugated && blocks == diagonal_blocks::as_factorized);
  }
  const vectors<T> own = x.from_row(s.first_row);
  const triangle shape = kind.backward_triangle();
  solve_triangle(shape, s.width, s.l, s.height, own, by.for_triangle);
  if (kind.form != factor_form::cholesky) {
    undo_interchanges(s.width, shape.upper ? s.column_pivots : s.pivots, own, by.for_interchanges);
  }
  return 0;
}

/// Divides the supernode's rows by the diagonal of its panel, or by the conjugate of that.
template <class T>
void divide_by_diagonal(const supernode_view<T>& s, vectors<T> x, bool conjugated) {
  for (int k = 0; k < x.count; ++k) {
    T* const own = x.column(k) + s.first_row;
    for (int j = 0; j < s.width; ++j)
      own[j] = quotient(own[j], conjugate_if(conjugated, s.diagonal(j)));
  }
}

/// Starts to bring a line into the second cache. The compiler would drop the call of a function
/// that does nothing but __builtin_prefetch.
inline void fetch_line(const void* address) { asm volatile("prefetcht1 (%0)" : : "r"(address)); }

/// Every entry of D lies in a cache line of its own. A loop over the supernodes up to `last` calls
/// this at each one, and finds its entries waiting a few supernodes later.
template <class T>
void fetch_diagonal_ahead(const factor_view<T>& factor, int supernode, int last) {
  constexpr int distance = 8;
  if (supernode > last - distance) return;
  const supernode_shape s = factor.layout.shape_of(supernode + distance);
  for (int j = 0; j < s.width; ++j) {
    fetch_line(at(factor.factor_values + s.l_start, s.height, j, j));
  }
}

/// The step with the D of an indefinite factor. Returns the status of a kernel, or 0.
template <class T>
int solve_with_diagonal(solve_kind kind, const supernode_view<T>& s, vectors<T> x,
                        diagonal_blocks blocks = diagonal_blocks::as_factorized) {
  if (kind.is_bunch_kaufman()) {
    return run_bunch_kaufman(bkl_scal<T>, kind.hermitian, s, x,
                             kind.conjugated && blocks == diagonal_blocks::as_factorized);
  }
  divide_by_diagonal(s, x, kind.conjugated && !kind.hermitian);
  return 0;
}

/// A sweep reads panel after panel, but small ones in an order that the processor cannot foresee.
/// So each step asks for as much memory as it reads, some way further on (+1) or back (-1).
template <class T>
void fetch_ahead(dense_block<T> block, int direction) {
  constexpr std::intptr_t line = 64, distance = 8192;
  const std::intptr_t bytes = std::intptr_t{block.ld} * block.columns * sizeof(T);
  const std::intptr_t start = reinterpret_cast<std::intptr_t>(block.a) + direction * distance;
  for (std::intptr_t done = 0; bytes <= 2 * distance && done < bytes; done += line) {
    fetch_line(reinterpret_cast<const void*>(start + done));
  }
}

/// Up to this width the loops go straight through the row list, without a dense copy of the rows.
constexpr int widest_without_work = 2;

/// Subtracts block x(own rows) from the rows below. `work` holds below() values for each column
/// that is taken at once.
template <class T>
void update_rows_below(const factor_layout& layout, const supernode_view<T>& s,
                       dense_block<T> block, vectors<T> x, T* work, arithmetic by,
                       const rows_beyond<T>& beyond = {}) {
  fetch_ahead(block, 1);
  const vectors<T> own = x.from_row(s.first_row);
  const auto subtract = [&](int column, auto product_of_row) {
    for_each_target_below(layout, s, x, beyond, column,
                          [&](int i, T& target) { target -= product_of_row(i); });
  };

  if (by == arithmetic::loops) {
    for (int j = 0; j < x.count; ++j) {
      const T* const solved = own.column(j);
      if (s.width <= widest_without_work) {
        for (int c = 0; c < s.width; ++c) {
          subtract(j, [&, factor = solved[c]](int i) {
            return conjugate_if(block.conjugated, *at(block.a, block.ld, i, c)) * factor;
          });
        }
      } else {
        column_loops<T>::multiply(T{1}, block, solved, work, false);
        subtract(j, [&](int i) { return work[i]; });
      }
    }
    return;
  }

  const vectors<T> products{work, x.count, std::max(1, block.rows)};
  own.conjugate_if(block.conjugated, s.width);
  if (x.count == 1) {
    core::gemv('N', block.rows, s.width, T{1}, block.a, block.ld, own.data, 1, T{0}, work, 1);
  } else {
    core::gemm('N', 'N', block.rows, x.count, s.width, T{1}, block.a, block.ld, own.data, x.ld,
               T{0}, work, products.ld);
  }
  own.conjugate_if(block.conjugated, s.width);
  products.conjugate_if(block.conjugated, block.rows);
  for (int j = 0; j < x.count; ++j) {
    subtract(j, [product = products.column(j)](int i) { return product[i]; });
  }
}

/// Subtracts transpose(block) x(rows below) from the supernode's own rows. `work` is as above.
template <class T>
void fold_rows_below(const factor_layout& layout, const supernode_view<T>& s, dense_block<T> block,
                     vectors<T> x, T* work, arithmetic by) {
  if (block.rows == 0) return;
  fetch_ahead(block, -1);
  const vectors<T> own = x.from_row(s.first_row);
  const auto gather = [&](const T* column, T* target) {
    for_each_row_below(layout, s, [&](int i, int row) { target[i] = column[row]; });
  };

  if (by == arithmetic::loops) {
    for (int j = 0; j < x.count; ++j) {
      const T* const column = x.column(j);
      if (s.width <= widest_without_work) {
        for (int c = 0; c < s.width; ++c) {
          T sum{0};
          for_each_row_below(layout, s, [&](int i, int row) {
            sum += conjugate_if(block.conjugated, *at(block.a, block.ld, i, c)) * column[row];
          });
          own.column(j)[c] -= sum;
        }
      } else {
        gather(column, work);
        column_loops<T>::add_transposed_product(T{-1}, block, work, own.column(j));
      }
    }
    return;
  }

  for (int j = 0; j < x.count; ++j) gather(x.column(j), at(work, block.rows, 0, j));
  const char trans = block.conjugated ? 'C' : 'T';
  if (x.count == 1) {
    core::gemv(trans, block.rows, s.width, T{-1}, block.a, block.ld, work, 1, T{1}, own.data, 1);
  } else {
    core::gemm(trans, 'N', s.width, x.count, block.rows, T{-1}, block.a, block.ld, work, block.rows,
               T{1}, own.data, x.ld);
  }
}

}  // namespace zeb::direct_solver
