/// The relatives of gemm that open no region: each hands its call to a kernel or to the driver.

#include "zeb_core/blas/gemm_variants.hpp"

#include <algorithm>

#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

template <class T>
void gemmt(char uplo, char transa, char transb, int n, int k, T alpha, const T* a, int lda,
           const T* b, int ldb, T beta, T* c, int ldc) {
  // With alpha = 0 or k = 0 but beta = 0.5, the call must go on, since C still has to be scaled.
  const bool changes_nothing = n <= 0 || (beta == T{1} && (alpha == T{0} || k <= 0));
  if (changes_nothing) return;
  core::gemmt(uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// The panel rule admits some products with a side of 35 or more: 60 by 10 with k = 10 counts as
// small, with k = 11 it does not.
bool is_too_small_for_threads(int m, int n, int k) {
  const bool is_short_panel = m >= 2 && m <= 60 && n >= 2 && n <= 10 && k <= 10;
  return std::max({m, n, k}) < 35 || is_short_panel;
}

template <class T>
void gemm_direct_jit(char transa, char transb, int m, int n, int k, T alpha, const T* a, int lda,
                     const T* b, int ldb, T beta, T* c, int ldc, const int* flag) {
  constexpr int largest_tiny = 16, serial_wanted = 1;
  // Size is tested before the flag, so a product with no side above 16 goes to the JIT kernel even
  // if serial work is wanted; that kernel receives the flag itself. From 17 on, a flag of 1 or a
  // small size selects the serial kernel, and the rest go to the driver.
  if (std::max({m, n, k}) <= largest_tiny) {
    core::gemm_jit(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, flag);
  } else if (*flag == serial_wanted || is_too_small_for_threads(m, n, k)) {
    core::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  } else {
    layer::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
}

}  // namespace
}  // namespace zeb::blas

// gemmt passes through the early return above, whereas gemm_direct is bound straight to its
// target, with no check in between. Both take the 13 arguments of gemm or gemmt.
#define ZEB_EXPORT_VARIANTS(p, T, R)                       \
  ZEB_DEFINE(zeb_blas_##p##gemmt, 13, zeb::blas::gemmt<T>) \
  ZEB_DEFINE(zeb_blas_##p##gemm_direct, 13, zeb_blas_x##p##gemm)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_VARIANTS)

#define ZEB_EXPORT_JIT(p, T, R) \
  ZEB_DEFINE(zeb_blas_zeb_##p##gemm_direct_jit, 14, zeb::blas::gemm_direct_jit<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_JIT)

#define ZEB_EXPORT_3M(p, T, R)                                \
  ZEB_DEFINE(zeb_blas_##p##gemm3m, 13, zeb_blas_x##p##gemm3m) \
  ZEB_DEFINE(zeb_blas_##p##gemm3m_direct, 13, zeb_blas_x##p##gemm3m)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_3M)

ZEB_DEFINE(zeb_blas_scgemm, 13, zeb_blas_xscgemm)
ZEB_DEFINE(zeb_blas_dzgemm, 13, zeb_blas_xdzgemm)
