/// The serial matrix-matrix kernels: the core's own loops where they were measured to be faster,
/// OpenBLAS everywhere else. OpenBLAS also reports the options that are wrong.

#include <algorithm>

#include "core/blas/small_blocks.hpp"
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
  openblas::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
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

bool is_triangular_call(char side, char uplo, char transa, char diag) {
  return (side == 'L' || side == 'R') && is_triangle(uplo) && is_operation(transa) &&
         (diag == 'N' || diag == 'U');
}

template <class T>
void trmm_kernel(char side, char uplo, char transa, char diag, int m, int n, T alpha, const T* a,
                 int lda, T* b, int ldb) {
  if (m == 0 || n == 0) return;
  // With AVX-512 the loops win on complex triangles of any size they can hold, by 1.1 to 1.9.
  const bool loops_win =
      std::max(m, n) <= tiny || (is_complex<T> && std::min(m, n) >= tiny &&
                                 (side == 'L' ? m : n) <= small_depth_limit && has_avx512());
  if (loops_win && std::min(m, n) > 0 && alpha != T{0} &&
      is_triangular_call(side, uplo, transa, diag)) {
    return small_blocks<T>::apply_triangle(false, side, uplo, transa, diag, m, n, alpha, a, lda, b,
                                           ldb);
  }
  openblas::trmm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

/// Halves the triangle until the loops can hold it; most of the work is then done by gemm.
template <class T>
void solve_by_halves(char side, char uplo, char transa, char diag, int m, int n, T alpha,
                     const T* a, int lda, T* b, int ldb) {
  const bool left = side == 'L';
  const int order = left ? m : n;
  if (order <= small_depth_limit) {
    return small_blocks<T>::apply_triangle(true, side, uplo, transa, diag, m, n, alpha, a, lda, b,
                                           ldb);
  }
  const int half = round_up(order / 2, 16);
  share first{0, half}, second{half, order - half};
  const bool lower = (uplo == 'L') == (transa == 'N');
  if (lower != left) std::swap(first, second);

  const auto part_of_b = [&](share part) {
    return left ? b + part.first : at(b, ldb, 0, part.first);
  };
  const auto solve = [&](share part, T factor) {
    solve_by_halves(side, uplo, transa, diag, left ? part.count : m, left ? n : part.count, factor,
                    at(a, lda, part.first, part.first), lda, part_of_b(part), ldb);
  };
  solve(first, alpha);
  if (left) {
    openblas::gemm(transa, 'N', second.count, n, first.count, T{-1},
                   at(transa, a, lda, second.first, first.first), lda, part_of_b(first), ldb, alpha,
                   part_of_b(second), ldb);
  } else {
    openblas::gemm('N', transa, m, second.count, first.count, T{-1}, part_of_b(first), ldb,
                   at(transa, a, lda, first.first, second.first), lda, alpha, part_of_b(second),
                   ldb);
  }
  solve(second, T{1});
}

template <class T>
void trsm_kernel(char side, char uplo, char transa, char diag, int m, int n, T alpha, const T* a,
                 int lda, T* b, int ldb) {
  if (m == 0 || n == 0) return;
  // One column would fill only one lane of the loops below.
  if (side == 'L' && n == 1 && m > 0 && alpha == T{1} &&
      is_triangular_call(side, uplo, transa, diag)) {
    const triangle shape{uplo == 'U', transa != 'N', transa == 'C', diag == 'U'};
    return column_loops<T>::solve(shape, m, a, lda, b);
  }
  // The loops win by 2 to 4 with AVX-512, and by 1.1 to 3 with AVX2 for every type but float.
  const bool loops_win = !std::is_same_v<T, float> || std::max(m, n) <= tiny || has_avx512();
  if (loops_win && std::min(m, n) > 0 && alpha != T{0} &&
      is_triangular_call(side, uplo, transa, diag)) {
    return solve_by_halves(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  }
  openblas::trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KERNELS(p, T, R)                                        \
  ZEB_DEFINE(zeb_blas_x##p##gemm, 13, zeb::core::gemm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##syrk, 10, zeb::core::rank_update_kernel<T, T>) \
  ZEB_DEFINE(zeb_blas_x##p##trmm, 11, zeb::core::trmm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##trsm, 11, zeb::core::trsm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##symm, 12, zeb::openblas::p##symm)              \
  ZEB_DEFINE(zeb_blas_x##p##syr2k, 12, zeb::openblas::p##syr2k)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_HERMITIAN_KERNELS(p, T, R)                              \
  ZEB_DEFINE(zeb_blas_x##p##herk, 10, zeb::core::rank_update_kernel<T, R>) \
  ZEB_DEFINE(zeb_blas_x##p##hemm, 12, zeb::openblas::p##hemm)              \
  ZEB_DEFINE(zeb_blas_x##p##her2k, 12, zeb::openblas::p##her2k)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN_KERNELS)
