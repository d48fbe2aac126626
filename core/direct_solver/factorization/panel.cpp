/*
 * Subtracts a descendant's contribution from a target panel, and factors a panel that has had all
 * its updates. The U panel is stored transposed, so its rows, like those of L, are solved from the
 * right by triangles of the diagonal block. `panel::factor` needs the block factored first, then
 * solves the rows below in strips that threads can share. `panel::divide_by_block` sends the
 * identity through the same row solve to get the inverse of the block.
 */
#include "core/direct_solver/factorization/panel.hpp"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/parallel.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// So many rows pass through interchanges, solve and division together, in the second cache.
constexpr int rows_at_a_time = 192;

/// Some rows of a panel that lie below its diagonal block.
template <class T>
struct panel_rows {
  T* values;
  int ld, count;

  T* column(int j) const { return at(values, ld, 0, j); }

  // Pivots count from 1, and a negative one opens a 2 x 2 pair. With -4, -4, 3, 4 the loop skips
  // to the second column, exchanges it with the fourth, and leaves the rest alone.
  void interchange_columns(int width, const int* pivots) const {
    for (int k = 0; k < width; ++k) {
      if (pivots[k] < 0) ++k;  // Of a pair only the second column has moved.
      swap_columns(k, std::abs(pivots[k]) - 1);
    }
  }

  // The same exchanges from last to first, since they may overlap. Going down, a pair is met at
  // its second column, the one that moved, and its first is stepped over.
  void undo_interchanges(int width, const int* pivots) const {
    for (int k = width - 1; k >= 0; k -= pivots[k] < 0 ? 2 : 1) {
      swap_columns(k, std::abs(pivots[k]) - 1);
    }
  }

  void swap_columns(int j, int k) const {
    if (j != k) std::swap_ranges(column(j), column(j) + count, column(k));
  }

  /// Multiplies by the inverse of a triangle of the block, from the right.
  void solve(const diagonal_block<T>& block, char uplo, char trans, char diag) const {
    core::trsm('R', uplo, trans, diag, count, block.order, T{1}, block.values, block.ld, values,
               ld);
  }
};

/// While it lives, the corners of D's 2 x 2 blocks lie above the diagonal, where nothing else is
/// kept, and leave L a plain triangle.
template <class T>
class corners_set_aside {
 public:
  explicit corners_set_aside(const diagonal_block<T>& block) : block_(block) {
    // The zero left below the diagonal is what the triangular solves read as L's entry. The old
    // value above the diagonal is lost.
    for_each_pair([&](int k) { block_(k, k + 1) = std::exchange(block_(k + 1, k), T{0}); });
  }

  ~corners_set_aside() {
    // The copies above the diagonal stay behind.
    for_each_pair([&](int k) { block_(k + 1, k) = block_(k, k + 1); });
  }

 private:
  void for_each_pair(auto visit) const {
    if (block_.method != factor_method::bunch_kaufman) return;
    for (int k = 0; k < block_.order; ++k) {
      if (block_.pivots[k] < 0) visit(k++);
    }
  }

  const diagonal_block<T>& block_;
};

/// The corners are set aside.
template <class T>
void divide_by_d(const diagonal_block<T>& block, panel_rows<T> rows) {
  core::with_widest_vectors([&](auto) {
    for (int k = 0; k < block.order; ++k) {
      T* const x = rows.column(k);
      if (block.pivots[k] > 0) {
        const T reciprocal = T{1} / block(k, k);
        for (int i = 0; i < rows.count; ++i) x[i] *= reciprocal;
        continue;
      }
      // The corner is read from above the diagonal, where `corners_set_aside` put it. Both columns
      // of the pair change together, so `k` moves on by two.
      const pair_inverse<T> inverse(block(k, k), block(k, k + 1), block(k + 1, k + 1),
                                    block.conjugating);
      T* const y = rows.column(++k);
      for (int i = 0; i < rows.count; ++i) inverse.multiply_row(x[i], y[i]);
    }
  });
}

/// Turns rows of A21 into those of L21.
template <class T>
void solve_l_rows(const diagonal_block<T>& block, panel_rows<T> l) {
  // The block's factors are taken off from the right: L21 is A21 times the inverse of the adjoint
  // of L11 for Cholesky, of U11 for LU, and of D times the transposed or adjoint L11 otherwise.
  // Interchanges of the block's columns come first, as the factors belong to the reordered block.
  if (block.method == factor_method::cholesky) {
    l.solve(block, 'L', adjoint<T>, 'N');
  } else if (is_lu(block.method)) {
    if (block.method == factor_method::complete_pivots) {
      l.interchange_columns(block.order, block.column_pivots);
    }
    l.solve(block, 'U', 'N', 'N');
  } else {
    l.interchange_columns(block.order, block.pivots);
    l.solve(block, 'L', block.conjugating ? adjoint<T> : 'T', 'U');
    divide_by_d(block, l);
  }
}

template <class T>
void solve_rows(const panel<T>& p, share rows) {
  const diagonal_block<T>& block = p.block;
  solve_l_rows<T>(block, {block.values + block.order + rows.first, block.ld, rows.count});
  if (!is_lu(block.method)) return;
  const panel_rows<T> u{p.u + rows.first, block.ld - block.order, rows.count};
  // Row interchanges of the block move columns here, because the panel holds U transposed.
  u.interchange_columns(block.order, block.pivots);
  u.solve(block, 'L', 'T', 'U');
}

template <class T>
void solve_rows_below(const panel<T>& p, bool may_go_parallel) {
  const int width = p.block.order, below = p.block.ld - width;
  const auto solve_share = [&](int index, int sections) {
    const share rows = balanced_share(index, sections, below);
    // A share of 500 rows goes in strips of 192, 192 and 116.
    for (int top = rows.first; top < rows.end(); top += rows_at_a_time) {
      solve_rows(p, {top, std::min(rows_at_a_time, rows.end() - top)});
    }
  };
  // Set up before the sections start and undone after they end, because all of them read the same
  // block.
  const corners_set_aside<T> plain_triangle(p.block);
  const int sections = may_go_parallel ? sections_for(below, 0.5 * below * width * width) : 1;
  core::run_sections(sections, solve_share);
}

}  // namespace

template <class T>
void panel_update<T>::apply(T* buffer, bool may_go_parallel) const {
  scattered_product<T> product{.rows = rows,
                               .columns = columns,
                               .depth = depth,
                               .a = l,
                               .lda = ldl,
                               .b = is_lu(method) ? u : l,
                               .ldb = is_lu(method) ? ldu : ldl,
                               .ldd = ldd,
                               .c = target_l,
                               .ldc = target_height,
                               .row_places = places,
                               .column_places = places};
  if (!is_lu(method)) {
    product.lower_only = true;
    // Cholesky conjugates even if the caller has not set the flag; for real types that changes
    // nothing.
    product.conjugating = conjugating || method == factor_method::cholesky;
    if (method != factor_method::cholesky) product.d = d;
    if (method == factor_method::bunch_kaufman) product.pivots = pivots;
    return product.subtract(buffer, may_go_parallel);
  }
  product.subtract(buffer, may_go_parallel);

  // L and U change parts for the U panel, which begins below the diagonal block.
  std::swap(product.a, product.b);
  std::swap(product.lda, product.ldb);
  // The first `columns` rows fall into the target's diagonal block, which the first product has
  // covered. With 10 rows, 3 columns and a target of width 5, this one takes the last 7 rows, and
  // a row at place 8 of the L panel lands at 3 of the U panel.
  product.a += columns;
  product.rows -= columns;
  product.c = target_u;
  product.ldc -= target_width;
  product.row_places = places.from(columns).shifted_by(-target_width);
  product.subtract(buffer, may_go_parallel);
}

template <class T>
int panel<T>::factor(pivot_counts& counts, bool may_go_parallel) const {
  const int status = block.factor(counts);
  // After a failed block the rows below keep their unsolved values.
  if (status == 0) solve_rows_below(*this, may_go_parallel);
  return status;
}

// Rows of the identity, treated as rows of A21, get the first half of the inverse as those did.
template <class T>
void panel<T>::divide_by_block(T* l_result, T* u_result, T* scratch) const {
  const int width = block.order, height = block.ld, below = height - width;
  // The corners are moved about in this copy, so the factored panel itself is only read.
  diagonal_block<T> copy = block;
  copy.values = scratch;
  copy.ld = width;
  for (int j = 0; j < width; ++j) {
    std::copy_n(&block(0, j), width, &copy(0, j));
    T* const column = at(l_result, height, 0, j);
    std::fill_n(column, width, T{0});
    column[j] = 1;
    std::copy_n(&block(0, j) + width, below, column + width);
  }
  const corners_set_aside<T> plain_triangle(copy);
  // Only the identity's rows need this half; those below are copied from L21, which has been
  // through it. With A11 = 4 and A21 = 6, Cholesky has left 2 and 3. The column starts as 1 and 3,
  // becomes 1/2 and 3 here, and 1/4 and 3/2 after the next solve.
  solve_l_rows<T>(copy, {l_result, height, width});

  const panel_rows<T> l{l_result, height, height};
  const bool is_cholesky = block.method == factor_method::cholesky;
  l.solve(copy, 'L', 'N', is_cholesky ? 'N' : 'U');
  if (!is_cholesky) l.undo_interchanges(width, block.pivots);
  if (!is_lu(block.method)) return;

  std::copy_n(u, offset{below} * width, u_result);
  const panel_rows<T> u_rows{u_result, below, below};
  u_rows.solve(copy, 'U', 'T', 'N');
  // The column pivots are read for every LU method, so without column interchanges they must say
  // "none".
  u_rows.undo_interchanges(width, block.column_pivots);
}

#define ZEB_INSTANTIATE(p, T, R)   \
  template struct panel_update<T>; \
  template struct panel<T>;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
