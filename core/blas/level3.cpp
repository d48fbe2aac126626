/// The serial kernels for general and symmetric products, and for rank updates.

#include <algorithm>
#include <utility>

#include "core/blas/level3.hpp"
#include "core/blas/small_blocks.hpp"
#include "core/blas/tiled_product.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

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

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KERNELS(p, T, R)                                        \
  ZEB_DEFINE(zeb_blas_x##p##gemm, 13, zeb::core::gemm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##syrk, 10, zeb::core::rank_update_kernel<T, T>) \
  ZEB_DEFINE(zeb_blas_x##p##symm, 12, zeb::core::symm_kernel<T>)           \
  ZEB_DEFINE(zeb_blas_x##p##syr2k, 12, zeb::core::syr2k_kernel<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_HERMITIAN_KERNELS(p, T, R)                              \
  ZEB_DEFINE(zeb_blas_x##p##herk, 10, zeb::core::rank_update_kernel<T, R>) \
  ZEB_DEFINE(zeb_blas_x##p##hemm, 12, zeb::openblas::p##hemm)              \
  ZEB_DEFINE(zeb_blas_x##p##her2k, 12, zeb::openblas::p##her2k)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN_KERNELS)
