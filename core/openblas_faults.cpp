/// The routines of OpenBLAS that stray outside their arrays, or lose a NaN or a norm, mended for
/// every caller inside the core, LAPACK among them. The linker sends the calls of a `__wrap_` name
/// and of the scaling kernels here (cmake/openblas.cmake); the other definitions take the place of
/// the archive's own.

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <span>

#include "core/blas/small_blocks.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

extern "C" ZEB_GEMM(__real_sgemm_, float, float) noexcept;

namespace zeb::core {
namespace {

/// For two rows left over from groups of four, the complex kernels read one step beyond the end of
/// x, where there may be no memory. The last row is then computed by itself.
template <class T, auto faulty_gemv>
void gemv_within_x(char trans, int m, int n, T alpha, const T* a, int lda, const T* x, int incx,
                   T beta, T* y, int incy) {
  constexpr overloads<faulty_gemv> gemv;
  if (trans != 'N' || m % 4 != 2) return gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  T* const leading = incy < 0 ? y - incy : y;
  T* const last = incy < 0 ? y : y + std::ptrdiff_t{m - 1} * incy;
  gemv(trans, m - 1, n, alpha, a, lda, x, incx, beta, leading, incy);
  gemv(trans, 1, n, alpha, a + m - 1, lda, x, incx, beta, last, incy);
}

/// The solve with an upper triangle hands the end of x to those same kernels. With the last unknown
/// taken out beforehand, they never have two rows left over.
template <class T, auto faulty_trsv>
void trsv_within_x(char uplo, char trans, char diag, int n, const T* a, int lda, T* x, int incx) {
  if (uplo == 'U' && trans == 'N' && incx == 1 && n % 4 == 2) {
    const int last = --n;
    if (diag != 'U') x[last] /= *at(a, lda, last, last);
    axpy(n, -x[last], at(a, lda, 0, last), 1, x, 1);
  }
  overloads<faulty_trsv>{}(uplo, trans, diag, n, a, lda, x, incx);
}

/// The AVX-512 kernels for small single-precision products reach 16 columns at a time by 32-bit
/// offsets. Columns too far apart for that go through the core's own loops.
void gemm_within_reach(char transa, char transb, int m, int n, int k, float alpha, const float* a,
                       int lda, const float* b, int ldb, float beta, float* c, int ldc) {
  constexpr int widest_spacing = INT_MAX / 16;
  if (std::max({lda, ldb, ldc}) <= widest_spacing || m <= 0 || n <= 0) {
    return overloads<__real_sgemm_>{}(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
  if (k <= 0 || alpha == 0) {
    for (int j = 0; j < n; ++j) {
      for (float& element : std::span(at(c, ldc, 0, j), m))
        element = beta == 0 ? 0 : beta * element;
    }
    return;
  }
  for_each_block(k, small_depth_limit, [&](share depth) {
    small_blocks<float>::multiply(
        'A', transa, transb, m, n, depth.count, alpha, at(transa, a, lda, 0, depth.first), lda,
        at(transb, b, ldb, depth.first, 0), ldb, depth.first == 0 ? beta : 1, c, ldc);
  });
}

template <class T, class Factor>
ZEB_CLONED void multiply_each(std::ptrdiff_t n, Factor alpha, T* x, std::ptrdiff_t incx) {
  if (incx == 1) {
    for (std::ptrdiff_t i = 0; i < n; ++i) x[i] *= alpha;
  } else {
    for (std::ptrdiff_t i = 0; i < n; ++i) x[i * incx] *= alpha;
  }
}

/// Adds the squares of x to scale^2 sumsq. LAPACK's own takes scale^2 by itself, and forgets what
/// came before where that underflows. Zeros make it raise a scale of 0 to 1, which hides what is
/// small.
template <class T>
void add_squares(int n, const T* x, int incx, real_t<T>& scale, real_t<T>& sumsq) {
  const auto norm = nrm2(n, x, std::abs(incx)), larger = std::max(norm, scale);
  if (norm == 0) return;
  const auto square = [larger](auto part) {
    const auto ratio = part == larger ? 1 : part / larger;  // Infinities have no quotient.
    return ratio * ratio;
  };
  sumsq = square(norm) + square(scale) * sumsq;
  scale = larger;
}

/// x := alpha x. Only a true 0 clears what x holds; most kernels of OpenBLAS take a NaN for one.
template <class T>
void scale(std::ptrdiff_t n, T alpha, T* x, std::ptrdiff_t incx) {
  if (alpha == T{0}) {
    for (std::ptrdiff_t i = 0; i < n; ++i) x[i * incx] = 0;
  } else if (std::imag(alpha) == 0) {
    multiply_each(n, std::real(alpha), x, incx);
  } else {
    multiply_each(n, alpha, x, incx);
  }
}

}  // namespace
}  // namespace zeb::core

// Their callers also pass a second vector, as all kernels of level 1 get one.
#define ZEB_DEFINE_SCALING(name, T, alpha, ...)                                            \
  extern "C" int name(std::ptrdiff_t n, std::ptrdiff_t, std::ptrdiff_t, __VA_ARGS__, T* x, \
                      std::ptrdiff_t incx) {                                               \
    zeb::core::scale(n, T alpha, x, incx);                                                 \
    return 0;                                                                              \
  }
#define ZEB_SCALE_BY_REAL(p, T, R) ZEB_DEFINE_SCALING(zeb_scale_##p, T, {alpha}, R alpha)
#define ZEB_SCALE_BY_COMPLEX(p, T, R) ZEB_DEFINE_SCALING(zeb_scale_##p, T, (re, im), R re, R im)
ZEB_FOR_REAL_TYPES(ZEB_SCALE_BY_REAL)
ZEB_FOR_COMPLEX_TYPES(ZEB_SCALE_BY_COMPLEX)

extern "C" ZEB_GEMM(__wrap_sgemm_, float, float) noexcept {
  zeb::detail::hand_on<zeb::core::gemm_within_reach>(transa, transb, m, n, k, alpha, a, lda, b, ldb,
                                                     beta, c, ldc);
}

#define ZEB_MEND_KERNELS(p, T, R)                                                                 \
  extern "C" ZEB_GEMV(__real_##p##gemv_, T, R) noexcept;                                          \
  extern "C" ZEB_GEMV(__wrap_##p##gemv_, T, R) noexcept {                                         \
    zeb::detail::hand_on<zeb::core::gemv_within_x<T, __real_##p##gemv_>>(                         \
        trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                                      \
  }                                                                                               \
  extern "C" ZEB_TRMV(__real_##p##trsv_, T, R) noexcept;                                          \
  extern "C" ZEB_TRMV(__wrap_##p##trsv_, T, R) noexcept {                                         \
    zeb::detail::hand_on<zeb::core::trsv_within_x<T, __real_##p##trsv_>>(uplo, trans, diag, n, a, \
                                                                         lda, x, incx);           \
  }
ZEB_FOR_COMPLEX_TYPES(ZEB_MEND_KERNELS)

// Of these the core has sound kernels of its own.
#define ZEB_REPLACE_DOT(name, T)                    \
  extern "C" ZEB_DOT(name##_, T, ) noexcept {       \
    T result;                                       \
    zeb_blas_x##name(&result, n, x, incx, y, incy); \
    return result;                                  \
  }
#define ZEB_REPLACE_KERNELS(p, T, R)                                    \
  ZEB_REPLACE_DOT(p##dotc, T)                                           \
  ZEB_REPLACE_DOT(p##dotu, T)                                           \
  extern "C" ZEB_SYMV(p##hemv_, T, R) noexcept {                        \
    zeb_blas_##p##hemv(uplo, n, alpha, a, lda, x, incx, beta, y, incy); \
  }
ZEB_FOR_COMPLEX_TYPES(ZEB_REPLACE_KERNELS)

#define ZEB_REPLACE_LASSQ(p, T, R)                                                           \
  extern "C" void p##lassq_(const int* n, const T* x, const int* incx, R* scale, R* sumsq) { \
    zeb::core::add_squares(*n, x, *incx, *scale, *sumsq);                                    \
  }
ZEB_FOR_ALL_TYPES(ZEB_REPLACE_LASSQ)

#define ZEB_REPLACE_SYMV(p, T, R)                                        \
  extern "C" ZEB_SYMV(p##symv_, T, R) noexcept {                         \
    zeb_blas_x##p##symv(uplo, n, alpha, a, lda, x, incx, beta, y, incy); \
  }
ZEB_FOR_REAL_TYPES(ZEB_REPLACE_SYMV)
