/// The serial matrix-matrix kernels: the core's own loops where they were measured to be faster,
/// OpenBLAS everywhere else. OpenBLAS also reports the options that are wrong.

#include <algorithm>
#include <utility>

#include "core/blas/small_blocks.hpp"
#include "core/blas/tiled_product.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// Up to this size OpenBLAS's preparations cost more than any product: the loops win by 1.1 to 2.
constexpr int tiny = 4;

bool has_avx512() { return zeb_serv_cpu_detect() == avx512; }

bool is_operation(char trans) { return trans == 'N' || trans == 'T' || trans == 'C'; }
bool is_triangle(char uplo) { return uplo == 'U' || uplo == 'L'; }
bool is_side(char side) { return side == 'L' || side == 'R'; }

/// The columns of A in a slice.
constexpr int slice_width = 32;

/// Whether B is so narrow that copying A would cost as much as the product, and a slice of A
/// escapes that while the whole does not. Slices then win by 1.1 to 3.
bool is_narrow(char transa, char transb, int m, int n, int k) {
  const double for_a_column = 1.0 * n * (transa == 'N' ? m : k);
  return n < 16 && transb == 'N' && is_operation(transa) && std::min(m, k) > slice_width &&
         1.0 * m * n * k > 1e6 && for_a_column * slice_width <= 1e6 && has_avx512();
}

template <class T>
void multiply_by_slices(char transa, int m, int n, int k, T alpha, const T* a, int lda, const T* b,
                        int ldb, T beta, T* c, int ldc) {
  for_each_block(transa == 'N' ? k : m, slice_width, [&](share part) {
    const T* const slice = at(a, lda, 0, part.first);
    if (transa == 'N') {
      openblas::gemm('N', 'N', m, n, part.count, alpha, slice, lda, b + part.first, ldb,
                     part.first == 0 ? beta : T{1}, c, ldc);
    } else {
      openblas::gemm('T', 'N', part.count, n, k, alpha, slice, lda, b, ldb, beta, c + part.first,
                     ldc);
    }
  });
}

template <class T>
void gemm_kernel(char transa, char transb, int m, int n, int k, T alpha, const T* a, int lda,
                 const T* b, int ldb, T beta, T* c, int ldc) {
  if (m == 0 || n == 0) return;
  // OpenBLAS's kernels for small matrices would multiply a NaN in A or B by this zero.
  if (alpha == T{0}) k = 0;
  // With AVX-512 those kernels are twice as fast as our loops; they serve only real types.
  if (std::min({m, n, k}) > 0 && std::max({m, n, k}) <= tiny && is_operation(transa) &&
      is_operation(transb) && (is_complex<T> || !has_avx512())) {
    return small_blocks<T>::multiply('A', transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c,
                                     ldc);
  }
  if constexpr (std::is_same_v<T, double>) {
    if (tiles_pay(m, n, k) && is_operation(transa) && is_operation(transb)) {
      return multiply_by_tiles('A', m, n, k, alpha, factor::general(transa, a, lda),
                               factor::general(transb, b, ldb), beta, c, ldc);
    }
  }
  if (!is_complex<T> && is_narrow(transa, transb, m, n, k)) {
    return multiply_by_slices(transa, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
  openblas::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

template <class T>
void symm_kernel(char side, char uplo, int m, int n, T alpha, const T* a, int lda, const T* b,
                 int ldb, T beta, T* c, int ldc) {
  if constexpr (std::is_same_v<T, double>) {
    const int order = side == 'L' ? m : n;
    if (tiles_pay(m, n, order) && alpha != 0 && is_side(side) && is_triangle(uplo)) {
      factor left = factor::symmetric(uplo, a, lda), right = factor::general('N', b, ldb);
      if (side == 'R') std::swap(left, right);
      return multiply_by_tiles('A', m, n, order, alpha, left, right, beta, c, ldc);
    }
  }
  openblas::symm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

bool rank_update_is_large(char uplo, char trans, int n, int k, double alpha) {
  return tiles_pay_on_triangle(n, k) && alpha != 0 && is_triangle(uplo) && is_operation(trans);
}

/// One triangle of C := alpha op(A) op(B)' + beta C.
void update_large_triangle(char uplo, char trans, int n, int k, double alpha, const double* a,
                           int lda, const double* b, int ldb, double beta, double* c, int ldc) {
  multiply_by_tiles(uplo, n, n, k, alpha, factor::general(trans, a, lda),
                    factor::general(trans, b, ldb).transposed(), beta, c, ldc);
}

/// Beyond the tiny ones, double-precision updates from 16 to 128 gain a factor of 1.0 to 1.5.
template <class T>
bool rank_update_is_small(int n, int k) {
  const auto [least, most] = std::minmax(n, k);
  return (least > 0 && most <= tiny) ||
         (std::is_same_v<real_t<T>, double> && least >= 16 && most <= small_depth_limit);
}

/// syrk, or herk if the scalars are real and the elements are not.
template <class T, class Scalar>
void rank_update_kernel(char uplo, char trans, int n, int k, Scalar alpha, const T* a, int lda,
                        Scalar beta, T* c, int ldc) {
  constexpr bool hermitian = !std::is_same_v<T, Scalar>;
  constexpr char turned = hermitian ? 'C' : 'T';
  if (n == 0) return;
  if constexpr (std::is_same_v<T, double>) {
    if (rank_update_is_large(uplo, trans, n, k, alpha)) {
      return update_large_triangle(uplo, trans, n, k, alpha, a, lda, a, lda, beta, c, ldc);
    }
  }
  if (alpha == Scalar{0} || !rank_update_is_small<T>(n, k) || !is_triangle(uplo) ||
      (trans != 'N' && trans != turned)) {
    if constexpr (hermitian) {
      return openblas::herk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
    } else {
      return openblas::syrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
    }
  }
  // The imaginary parts of a Hermitian diagonal mean nothing before, and are 0 afterwards.
  const auto make_diagonal_real = [&] {
    for (int j = 0; hermitian && j < n; ++j) *at(c, ldc, j, j) = std::real(*at(c, ldc, j, j));
  };
  make_diagonal_real();
  small_blocks<T>::multiply(uplo, trans, trans == 'N' ? turned : 'N', n, n, k, alpha, a, lda, a,
                            lda, beta, c, ldc);
  make_diagonal_real();
}

template <class T>
void syr2k_kernel(char uplo, char trans, int n, int k, T alpha, const T* a, int lda, const T* b,
                  int ldb, T beta, T* c, int ldc) {
  if constexpr (std::is_same_v<T, double>) {
    if (rank_update_is_large(uplo, trans, n, k, alpha)) {
      update_large_triangle(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
      return update_large_triangle(uplo, trans, n, k, alpha, b, ldb, a, lda, 1, c, ldc);
    }
  }
  openblas::syr2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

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
      gemm_kernel<T>(transa, 'N', to.m, n, from.m, alpha,
                     at(transa, a, lda, second.first, first.first), lda, from.b, ldb, beta, to.b,
                     ldb);
    } else {
      gemm_kernel<T>('N', transa, m, to.n, from.n, alpha, from.b, ldb,
                     at(transa, a, lda, first.first, second.first), lda, beta, to.b, ldb);
    }
  }

  void by_loops(bool inverse, T alpha) const {
    small_blocks<T>::apply_triangle(inverse, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  }
};

/// Halves the triangle until the product of large blocks can work in place.
void multiply_by_halves(const triangular_call<double>& call, double alpha) {
  if (call.order() <= tiled_depth_limit) {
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
    // With AVX-512 the loops win on complex triangles of any size they can hold, by 1.1 to 1.9.
    if (std::max(m, n) <= tiny || (is_complex<T> && std::min(m, n) >= tiny &&
                                   call.order() <= small_depth_limit && has_avx512())) {
      return call.by_loops(false, alpha);
    }
    if constexpr (std::is_same_v<T, double>) {
      if (call.order() >= 96 && tiles_pay(m, n, call.order()))
        return multiply_by_halves(call, alpha);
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
  if (loops_win && alpha != T{0} && call.is_valid()) return solve_by_halves(call, alpha);
  openblas::trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KERNELS(p, T, R)                                        \
  ZEB_DEFINE(zeb_blas_x##p##gemm, 13, zeb::core::gemm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##syrk, 10, zeb::core::rank_update_kernel<T, T>) \
  ZEB_DEFINE(zeb_blas_x##p##trmm, 11, zeb::core::trmm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##trsm, 11, zeb::core::trsm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##symm, 12, zeb::core::symm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##syr2k, 12, zeb::core::syr2k_kernel<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_HERMITIAN_KERNELS(p, T, R)                              \
  ZEB_DEFINE(zeb_blas_x##p##herk, 10, zeb::core::rank_update_kernel<T, R>) \
  ZEB_DEFINE(zeb_blas_x##p##hemm, 12, zeb::openblas::p##hemm)              \
  ZEB_DEFINE(zeb_blas_x##p##her2k, 12, zeb::openblas::p##her2k)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN_KERNELS)
