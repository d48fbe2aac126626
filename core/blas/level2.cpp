/// The serial matrix-vector kernels.

#include <algorithm>

#include "core/blas/hermitian_product.hpp"
#include "core/blas/strided.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace {

/// On the panels of a sparse factor the core's loops run 1.2 to 1.8 times as fast as OpenBLAS in
/// double precision; for other types they gain only on small ones.
template <class T>
bool loops_win(int m, int n) {
  return std::is_same_v<T, double> ? n <= 256 : std::max(m, n) <= 64;
}

template <class T>
void gemv_kernel(char trans, int m, int n, T alpha, const T* a, int lda, const T* x, int incx,
                 T beta, T* y, int incy) {
  if (std::min(m, n) > 0 && lda >= m && incx == 1 && incy == 1 && alpha != T{0} &&
      loops_win<T>(m, n)) {
    if (trans == 'N' && (beta == T{0} || beta == T{1})) {
      return column_loops<T>::multiply(alpha, {a, m, n, lda}, x, y, beta == T{1});
    }
    if ((trans == 'T' || trans == 'C') && beta == T{1}) {
      return column_loops<T>::add_transposed_product(alpha, {a, m, n, lda, trans == 'C'}, x, y);
    }
  }
  openblas::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}

/// y := alpha A x + y for any increments.
template <class T>
void add_strided_product(bool upper, int n, T alpha, const T* a, int lda, strided<const T> x,
                         strided<T> y) {
  for (int j = 0; j < n; ++j) {
    const T* const column = at(a, lda, 0, j);
    const T weight = alpha * x[j];
    T mirrored = std::real(column[j]) * x[j];
    for (int i = upper ? 0 : j + 1; i < (upper ? j : n); ++i) {
      y[i] += column[i] * weight;
      mirrored += conjugate(column[i]) * x[i];
    }
    y[j] += alpha * mirrored;
  }
}

/// y := alpha A x + beta y. Many kernels of OpenBLAS read beyond the end of x or y, and on adjacent
/// elements the core's loop runs 0.8 to 3.3 times as fast as any of them, mostly about 1.6.
template <class T>
void hemv_kernel(char uplo, int n, T alpha, const T* a, int lda, const T* x, int incx, T beta, T* y,
                 int incy) {
  const strided result(n, y, incy);
  if (beta != T{1}) {
    for (int i = 0; i < n; ++i) result[i] = beta == T{0} ? T{0} : beta * result[i];
  }
  if (n <= 0 || alpha == T{0}) return;
  const bool upper = uplo == 'U';
  if (incx != 1 || incy != 1) {
    return add_strided_product(upper, n, alpha, a, lda, {n, x, incx}, result);
  }
  with_widest_vectors([&](auto bytes) {
    add_hermitian_product<bytes>(upper, n, a, lda, {0, n}, x, y, alpha);
  });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KERNELS(p, T, R)                              \
  ZEB_DEFINE(zeb_blas_x##p##gemv, 11, zeb::core::gemv_kernel<T>) \
  ZEB_DEFINE(zeb_blas_x##p##trmv, 8, zeb::openblas::p##trmv)     \
  ZEB_DEFINE(zeb_blas_x##p##trsv, 8, zeb::openblas::p##trsv)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)

#define ZEB_EXPORT_REAL_KERNELS(p, T, R)                         \
  ZEB_DEFINE(zeb_blas_x##p##ger, 9, zeb::openblas::p##ger)       \
  ZEB_DEFINE(zeb_blas_x##p##symv, 10, zeb::core::hemv_kernel<T>) \
  ZEB_DEFINE(zeb_blas_x##p##syr2, 9, zeb::openblas::p##syr2)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_KERNELS)

#define ZEB_EXPORT_COMPLEX_KERNELS(p, T, R)                     \
  ZEB_DEFINE(zeb_blas_x##p##geru, 9, zeb::openblas::p##geru)    \
  ZEB_DEFINE(zeb_blas_x##p##gerc, 9, zeb::openblas::p##gerc)    \
  ZEB_DEFINE(zeb_blas_##p##hemv, 10, zeb::core::hemv_kernel<T>) \
  ZEB_DEFINE(zeb_blas_##p##her2, 9, zeb::openblas::p##her2)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_KERNELS)
