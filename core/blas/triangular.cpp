/// The serial kernels for products and solves with a triangular matrix.

#include <algorithm>
#include <utility>

#include "core/blas/level3.hpp"
#include "core/blas/small_blocks.hpp"
#include "core/blas/tiled_product.hpp"
#include "core/openblas.hpp"
#include "core/reciprocal.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// The arguments of trmm or trsm, but for alpha.
template <class T>
struct triangular_call {
  char side, uplo, transa, diag;
  int m, n;
  const T* a;
  int lda;
  T* b;
  int ldb;

  bool is_left() const { return side == 'L'; }
  int order() const { return is_left() ? m : n; }

  bool is_valid() const {
    return std::min(m, n) > 0 && is_side(side) && is_triangle(uplo) && is_operation(transa) &&
           (diag == 'N' || diag == 'U');
  }

  /// OpenBLAS multiplies by the reciprocals of the diagonal, come what may.
  bool has_usable_reciprocals() const {
    bool usable = true;
    for (int j = 0; j < order() && diag == 'N'; ++j) {
      usable = usable && is_usable_reciprocal(T{1} / *at(a, lda, j, j));
    }
    return usable;
  }

  /// The halves of the triangle: first the one whose part of B does not depend on the other's.
  std::pair<share, share> halves() const {
    const share leading{0, round_up(order() / 2, 16)},
        trailing{leading.count, order() - leading.count};
    const bool lower = (uplo == 'L') == (transa == 'N');
    return lower == is_left() ? std::pair{leading, trailing} : std::pair{trailing, leading};
  }

  /// A diagonal block of the triangle with the part of B that it meets.
  triangular_call on(share block) const {
    triangular_call part = *this;
    (is_left() ? part.m : part.n) = block.count;
    part.a = at(a, lda, block.first, block.first);
    part.b = is_left() ? b + block.first : at(b, ldb, 0, block.first);
    return part;
  }

  /// The second part of B := beta times itself + alpha times what the first part gives to it.
  void couple(share first, share second, T alpha, T beta) const {
    const triangular_call from = on(first), to = on(second);
    if (is_left()) {
      gemm(transa, 'N', to.m, n, from.m, alpha, at(transa, a, lda, second.first, first.first), lda,
           from.b, ldb, beta, to.b, ldb);
    } else {
      gemm('N', transa, m, to.n, from.n, alpha, from.b, ldb,
           at(transa, a, lda, first.first, second.first), lda, beta, to.b, ldb);
    }
  }

  void by_loops(bool inverse, T alpha) const {
    small_blocks<T>::apply_triangle(inverse, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  }
};

/// Halves the triangle until the loops, or the tiled product of doubles, can work in place.
template <class T>
void multiply_by_halves(const triangular_call<T>& call, T alpha) {
  if constexpr (is_complex<T>) {
    if (call.order() <= small_depth_limit) return call.by_loops(false, alpha);
  } else if (call.order() <= tiled_depth_limit) {
    factor left = factor::triangular(call.uplo, call.transa, call.diag, call.a, call.lda),
           right = factor::general('N', call.b, call.ldb);
    if (!call.is_left()) std::swap(left, right);
    return multiply_by_tiles('A', call.m, call.n, call.order(), alpha, left, right, 0, call.b,
                             call.ldb);
  }
  const auto [first, second] = call.halves();
  multiply_by_halves(call.on(second), alpha);
  call.couple(first, second, alpha, 1);
  multiply_by_halves(call.on(first), alpha);
}

template <class T>
void trmm_kernel(char side, char uplo, char transa, char diag, int m, int n, T alpha, const T* a,
                 int lda, T* b, int ldb) {
  if (m == 0 || n == 0) return;
  const triangular_call<T> call{side, uplo, transa, diag, m, n, a, lda, b, ldb};
  if (alpha != T{0} && call.is_valid()) {
    if (std::max(m, n) <= tiny) return call.by_loops(false, alpha);
    if constexpr (!std::is_same_v<T, float>) {
      // With AVX-512 the loops win on complex triangles, by 1.1 to 2.
      const bool pays = is_complex<T> ? std::min(m, n) >= tiny && has_avx512()
                                      : call.order() >= 96 && tiles_pay(m, n, call.order());
      if (pays) return multiply_by_halves(call, alpha);
    }
  }
  openblas::trmm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

/// Halves the triangle until the loops can hold it; most of the work is then done by gemm.
template <class T>
void solve_by_halves(const triangular_call<T>& call, T alpha) {
  if (call.order() <= small_depth_limit) return call.by_loops(true, alpha);
  const auto [first, second] = call.halves();
  solve_by_halves(call.on(first), alpha);
  call.couple(first, second, T{-1}, alpha);
  solve_by_halves(call.on(second), T{1});
}

template <class T>
void trsm_kernel(char side, char uplo, char transa, char diag, int m, int n, T alpha, const T* a,
                 int lda, T* b, int ldb) {
  if (m == 0 || n == 0) return;
  const triangular_call<T> call{side, uplo, transa, diag, m, n, a, lda, b, ldb};
  // One column would fill only one lane of the loops below.
  if (side == 'L' && n == 1 && alpha == T{1} && call.is_valid()) {
    const triangle shape{uplo == 'U', transa != 'N', transa == 'C', diag == 'U'};
    return column_loops<T>::solve(shape, m, a, lda, b);
  }
  // The loops win by 2 to 4 with AVX-512, and by 1.1 to 3 with AVX2 for every type but float.
  const bool loops_win = !std::is_same_v<T, float> || std::max(m, n) <= tiny || has_avx512();
  if (alpha != T{0} && call.is_valid() && (loops_win || !call.has_usable_reciprocals())) {
    return solve_by_halves(call, alpha);
  }
  openblas::trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KERNELS(p, T, R)                              \
  ZEB_DEFINE(zeb_blas_x##p##trmm, 11, zeb::core::trmm_kernel<T>) \
  ZEB_DEFINE(zeb_blas_x##p##trsm, 11, zeb::core::trsm_kernel<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)
