#include "core/direct_solver/factorization/panel.hpp"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/parallel.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// So many rows pass through interchanges, solve and division together, in the second cache.
constexpr int rows_at_a_time = 192;

/// Some rows of a panel that lie below its diagonal block.
template <class T>
struct panel_rows {
  T* values;
  int ld, count;

  T* column(int j) const { return at(values, ld, 0, j); }

  void interchange_columns(int width, const int* pivots) const {
    for (int k = 0; k < width; ++k) {
      if (pivots[k] < 0) ++k;  // Of a pair only the second column has moved.
      const int other = std::abs(pivots[k]) - 1;
      if (other != k) std::swap_ranges(column(k), column(k) + count, column(other));
    }
  }

  /// Multiplies by the inverse of a triangle of the block, from the right.
  void solve(const diagonal_block<T>& block, char uplo, char trans, char diag) const {
    trsm('R', uplo, trans, diag, count, block.order, T{1}, block.values, block.ld, values, ld);
  }
};

/// While it lives, the corners of D's 2 x 2 blocks lie above the diagonal, where nothing else is
/// kept, and leave L a plain triangle.
template <class T>
class corners_set_aside {
 public:
  explicit corners_set_aside(const diagonal_block<T>& block) : block_(block) {
    for_each_pair([&](int k) { block_(k, k + 1) = std::exchange(block_(k + 1, k), T{0}); });
  }

  ~corners_set_aside() {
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
  with_widest_vectors([&](auto) {
    for (int k = 0; k < block.order; ++k) {
      T* const x = rows.column(k);
      if (block.pivots[k] > 0) {
        const T reciprocal = T{1} / block(k, k);
        for (int i = 0; i < rows.count; ++i) x[i] *= reciprocal;
        continue;
      }
      const pair_inverse<T> inverse(block(k, k), block(k, k + 1), block(k + 1, k + 1),
                                    block.conjugating);
      T* const y = rows.column(++k);
      for (int i = 0; i < rows.count; ++i) inverse.multiply_row(x[i], y[i]);
    }
  });
}

/// Turns these rows of A21, and of A12 transposed, into those of the factor.
template <class T>
void solve_rows(const panel<T>& p, share rows) {
  const diagonal_block<T>& block = p.block;
  const panel_rows<T> l{block.values + block.order + rows.first, block.ld, rows.count};
  if (block.method == factor_method::cholesky) {
    l.solve(block, 'L', adjoint<T>, 'N');
  } else if (is_lu(block.method)) {
    if (block.method == factor_method::complete_pivots) {
      l.interchange_columns(block.order, block.column_pivots);
    }
    l.solve(block, 'U', 'N', 'N');
    const panel_rows<T> u{p.u + rows.first, block.ld - block.order, rows.count};
    u.interchange_columns(block.order, block.pivots);
    u.solve(block, 'L', 'T', 'U');
  } else {
    l.interchange_columns(block.order, block.pivots);
    l.solve(block, 'L', block.conjugating ? adjoint<T> : 'T', 'U');
    divide_by_d(block, l);
  }
}

template <class T>
void solve_rows_below(const panel<T>& p, bool may_go_parallel) {
  const int width = p.block.order, below = p.block.ld - width;
  const auto solve_share = [&](int index, int sections) {
    const share rows = balanced_share(index, sections, below);
    for (int top = rows.first; top < rows.end(); top += rows_at_a_time) {
      solve_rows(p, {top, std::min(rows_at_a_time, rows.end() - top)});
    }
  };
  const corners_set_aside<T> plain_triangle(p.block);
  const int sections = may_go_parallel ? sections_for(below, 0.5 * below * width * width) : 1;
  sections == 1 ? solve_share(0, 1) : run_sections(sections, solve_share);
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
                               .c = target_l,
                               .ldc = target_height,
                               .row_places = places,
                               .column_places = places};
  if (!is_lu(method)) {
    product.lower_only = true;
    product.conjugating = conjugating || method == factor_method::cholesky;
    if (method != factor_method::cholesky) product.d = d;
    if (method == factor_method::bunch_kaufman) product.pivots = pivots;
    return product.subtract(buffer, may_go_parallel);
  }
  product.subtract(buffer, may_go_parallel);

  // L and U change parts for the U panel, which begins below the diagonal block.
  std::swap(product.a, product.b);
  std::swap(product.lda, product.ldb);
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
  if (status == 0) solve_rows_below(*this, may_go_parallel);
  return status;
}

#define ZEB_INSTANTIATE(p, T, R)   \
  template struct panel_update<T>; \
  template struct panel<T>;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::core
