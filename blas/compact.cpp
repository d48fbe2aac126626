/// The entries for compact matrices. The computing kernels are given whole packs.

#include "zeb_core/blas/compact.hpp"

#include "zeb_core/define.hpp"
#include "zeb_core/serv.hpp"

namespace zeb::blas {
namespace {

template <class T>
void gemm_compact(int layout, int transa, int transb, int m, int n, int k, T alpha,
                  const real_t<T>* a, int lda, const real_t<T>* b, int ldb, T beta, real_t<T>* c,
                  int ldc, int format, int nm) {
  // Of all the arguments only nm is altered on the way.
  core::gemm_compact(layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format,
                     in_whole_packs<T>(nm, format));
}

template <class T>
void trsm_compact(int layout, int side, int uplo, int transa, int diag, int m, int n, T alpha,
                  const real_t<T>* a, int lda, real_t<T>* b, int ldb, int format, int nm) {
  core::trsm_compact(layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format,
                     in_whole_packs<T>(nm, format));
}

}  // namespace
}  // namespace zeb::blas

int zeb_blas_get_format_compact() noexcept {
  // Codes 6 and 7 give 256 bits, 8 to 11 give 512. Any other code, such as 5 or 12, falls through
  // to 128, so a new wide processor has to be added here.
  const int processor = zeb_serv_cpu_detect();
  if (processor == 6 || processor == 7) return ZEB_COMPACT_256_BITS;
  if (processor >= 8 && processor <= 11) return ZEB_COMPACT_512_BITS;
  return ZEB_COMPACT_128_BITS;
}

// The numbers are argument counts and must follow the signatures: gemm_compact takes 16,
// trsm_compact 14. Packing and unpacking have no wrapper above, so they receive nm as the caller
// gave it, not in whole packs.
#define ZEB_EXPORT_COMPACT(p, T, R)                                              \
  ZEB_DEFINE(zeb_blas_##p##gepack_compact, 9, zeb_blas_x##p##gepack_compact)     \
  ZEB_DEFINE(zeb_blas_##p##geunpack_compact, 9, zeb_blas_x##p##geunpack_compact) \
  ZEB_DEFINE(zeb_blas_##p##gemm_compact, 16, zeb::blas::gemm_compact<T>)         \
  ZEB_DEFINE(zeb_blas_##p##trsm_compact, 14, zeb::blas::trsm_compact<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COMPACT)
