/// The solves with the Bunch-Kaufman factor of one diagonal block, and plain interchanges undone.
///
/// The interchanges reach the earlier columns of L, so a substitution is one permutation and one
/// triangular solve. Only the entry (j + 1, j) of a 2 x 2 pivot is in the way: it belongs to D.

#include <algorithm>

#include "core/reciprocal.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/substitution.hpp"

namespace zeb::direct_solver {
namespace {

/// The columns of L that are copied to the stack at once; one more if that would part a pivot.
constexpr int strip_width = 16;

template <class T>
struct bunch_kaufman_block {
  int order;
  const T* a;
  int lda;
  const int* pivots;

  /// Solves with L, or with its transpose or adjoint.
  void solve(triangle shape, vectors<T> x) const {
    if (std::all_of(pivots, pivots + order, [](int pivot) { return pivot > 0; })) {
      return solve_triangle(shape, order, a, lda, x, arithmetic_for(x));
    }
    for (int done = 0; done < order;) {
      const share strip = shape.transposed ? strip_before(order - done) : strip_from(done);
      if (shape.transposed) multiply_below(strip, shape, x);
      solve_strip(strip, shape, x);
      if (!shape.transposed) multiply_below(strip, shape, x);
      done += strip.count;
    }
  }

 private:
  int size_of_pivot(int column) const { return pivots[column] > 0 ? 1 : 2; }

  share strip_from(int first) const {
    int end = first;
    while (end < order && end - first < strip_width) end += size_of_pivot(end);
    return {first, end - first};
  }

  share strip_before(int end) const {
    int first = end;
    while (first > 0 && end - first < strip_width) first -= size_of_pivot(first - 1);
    return {first, end - first};
  }

  void solve_strip(share strip, triangle shape, vectors<T> x) const {
    constexpr int ld = strip_width + 1;
    real_t<T> parts[ld * ld * reals_in<T>];
    T* const l = reinterpret_cast<T*>(parts);
    for (int j = 0; j < strip.count; ++j) {
      std::copy_n(at(a, lda, strip.first + j, strip.first + j), strip.count - j, at(l, ld, j, j));
    }
    for (int j = 0; j < strip.count; j += size_of_pivot(strip.first + j)) {
      if (size_of_pivot(strip.first + j) == 2) *at(l, ld, j + 1, j) = T{0};
    }
    solve_triangle(shape, strip.count, l, ld, x.from_row(strip.first), arithmetic_for(x));
  }

  /// The product with the rows of L below a strip: from it to them, or transposed from them to it.
  void multiply_below(share strip, triangle shape, vectors<T> x) const {
    const dense_block<const T> block{at(a, lda, strip.end(), strip.first), order - strip.end(),
                                     strip.count, lda, shape.conjugated};
    T* const own = x.data + strip.first;
    T* const below = x.data + strip.end();
    if (block.rows == 0) return;
    if (x.count == 1 && shape.transposed) {
      column_loops<T>::add_transposed_product(T{-1}, block, below, own);
    } else if (x.count == 1) {
      column_loops<T>::multiply(T{-1}, block, own, below, true);
    } else if (shape.transposed) {
      core::gemm(shape.conjugated ? 'C' : 'T', 'N', strip.count, x.count, block.rows, T{-1},
                 block.a, lda, below, x.ld, T{1}, own, x.ld);
    } else {
      core::gemm('N', 'N', block.rows, x.count, strip.count, T{-1}, block.a, lda, own, x.ld, T{1},
                 below, x.ld);
    }
  }
};

template <class T>
void bklfw_noscal_kernel(char, int n, int nrhs, const T* a, int lda, const int* pivots, T* b,
                         int ldb, int& info) {
  const vectors<T> x{b, nrhs, ldb};
  apply_bunch_kaufman_interchanges(n, pivots, x);
  bunch_kaufman_block<T>{n, a, lda, pivots}.solve(
      {.upper = false, .transposed = false, .conjugated = false, .unit = true}, x);
  info = 0;
}

template <class T, bool hermitian>
void bklbw_kernel(char, int n, int nrhs, const T* a, int lda, const int* pivots, T* b, int ldb,
                  int& info) {
  const vectors<T> x{b, nrhs, ldb};
  bunch_kaufman_block<T>{n, a, lda, pivots}.solve(
      {.upper = false, .transposed = true, .conjugated = hermitian, .unit = true}, x);
  undo_bunch_kaufman_interchanges(n, pivots, x);
  info = 0;
}

/// Solves with a 2 x 2 pivot for the two rows at x. Each row is first divided by its off-diagonal
/// entry, the largest of the block, so that the determinant cannot overflow.
template <class T>
void solve_with_pair(T first, T lower, T upper, T second, vectors<T> x) {
  const T p = quotient(first, upper), q = quotient(second, lower);
  const T determinant = p * q - T{1};
  for (int k = 0; k < x.count; ++k) {
    T* const rows = x.column(k);
    const T u = quotient(rows[0], upper), v = quotient(rows[1], lower);
    rows[0] = quotient(q * u - v, determinant);
    rows[1] = quotient(p * v - u, determinant);
  }
}

/// Divides `count` rows of x by their pivots. The processor cannot follow many columns at once, so
/// each one asks for its rows further down. A complex division costs as much as many products.
template <class T>
void divide_rows(int count, const T* pivots, vectors<T> x) {
  constexpr int rows_ahead = 256 / sizeof(T);
  T reciprocals[strip_width];
  bool multiplies = is_complex<T>;
  for (int i = 0; multiplies && i < count; ++i) {
    reciprocals[i] = quotient(T{1}, pivots[i]);
    multiplies = core::is_usable_reciprocal(reciprocals[i]);
  }
  for (int k = 0; k < x.count; ++k) {
    T* const rows = x.column(k);
    fetch_line(rows + rows_ahead);
    fetch_line(rows + rows_ahead + count);
    for (int i = 0; i < count; ++i) {
      rows[i] = multiplies ? rows[i] * reciprocals[i] : quotient(rows[i], pivots[i]);
    }
  }
}

template <class T, bool hermitian>
void bkl_scal_kernel(char, int n, int nrhs, const T* a, int lda, const int* pivots, T* b, int ldb,
                     int& info) {
  const auto diagonal = [&](int j) {
    return hermitian ? T{std::real(*at(a, lda, j, j))} : *at(a, lda, j, j);
  };
  for (int j = 0; j < n;) {
    const vectors<T> x{b + j, nrhs, ldb};
    if (pivots[j] > 0 && nrhs == 1) {
      b[j] = quotient(b[j], diagonal(j));
      ++j;
    } else if (pivots[j] > 0) {
      T run[strip_width];
      int count = 0;
      while (j < n && pivots[j] > 0 && count < strip_width) run[count++] = diagonal(j++);
      divide_rows(count, run, x);
    } else {
      const T lower = *at(a, lda, j + 1, j);
      solve_with_pair(diagonal(j), lower, conjugate_if(hermitian, lower), diagonal(j + 1), x);
      j += 2;
    }
  }
  info = 0;
}

template <class T>
void luspxm_kernel(int nrhs, int n, T* b, int ldb, const int* pivots) {
  undo_interchanges(n, pivots, vectors<T>{b, nrhs, ldb}, arithmetic::loops);
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_FORWARD(name, T, hermitian) \
  ZEB_DEFINE(name, 9, zeb::direct_solver::bklfw_noscal_kernel<T>)
#define ZEB_EXPORT_DIAGONAL(name, T, hermitian) \
  ZEB_DEFINE(name, 9, zeb::direct_solver::bkl_scal_kernel<T, hermitian>)
#define ZEB_EXPORT_BACKWARD(name, T, hermitian) \
  ZEB_DEFINE(name, 9, zeb::direct_solver::bklbw_kernel<T, hermitian>)
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_EXPORT_FORWARD, bklfw_noscal)
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_EXPORT_DIAGONAL, bkl_scal)
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_EXPORT_BACKWARD, bklbw)

#define ZEB_EXPORT_LUSPXM(sp, c, T, R) \
  ZEB_DEFINE(zeb_kiv_##sp##c##luspxm_vortane, 5, zeb::direct_solver::luspxm_kernel<T>)
ZEB_KIV_FOR_ALL_PREFIXES(ZEB_EXPORT_LUSPXM)

ZEB_DEFINE_LONG(ZEB_KIV_FDB_PERMUTATIONS(zeb_kiv_fdb_permutations), void())
ZEB_DEFINE_LONG(ZEB_KIV_FDB_PERMUTATIONS(zeb_kiv_sp_fdb_permutations), void())
