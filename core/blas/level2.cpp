/// The serial matrix-vector kernels.

#include "core/openblas.hpp"
#include "core/simd.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// y := alpha A x + beta y, reading each stored element of A once for both of its places.
template <class T>
ZEB_CLONED void small_hemv(bool upper, int n, T alpha, const T* a, int lda, const T* x, T beta,
                           T* __restrict y) {
  for (int i = 0; i < n; ++i) y[i] = beta == T{0} ? T{0} : beta * y[i];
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

template <class T>
void hemv_kernel(char uplo, int n, T alpha, const T* a, int lda, const T* x, int incx, T beta, T* y,
                 int incy) {
  // The loop wins by 1.1 to 2.7 up to these orders.
  constexpr int largest_small_order = is_complex<T> ? 4 : 12;
  if (n > 0 && n <= largest_small_order && incx == 1 && incy == 1 && alpha != T{0} &&
      (uplo == 'U' || uplo == 'L')) {
    return small_hemv(uplo == 'U', n, alpha, a, lda, x, beta, y);
  }
  openblas::hemv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KERNELS(p, T, R)                           \
  ZEB_DEFINE(zeb_blas_x##p##gemv, 11, zeb::openblas::p##gemv) \
  ZEB_DEFINE(zeb_blas_x##p##trmv, 8, zeb::openblas::p##trmv)  \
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
