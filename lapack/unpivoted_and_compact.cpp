/// The factorizations that run no region of their own and hand their call to the core.

#include "zeb_core/define.hpp"
#include "zeb_core/lapack/compact.hpp"
#include "zeb_core/lapack/getrf.hpp"

namespace zeb::lapack {
namespace {

// Clears info before anything else, so a call that never reaches the core still reports success.
// lda stays a pointer and is handed on unread.
template <class T>
void getrfnpi(int m, int n, int nfact, T* a, const int* lda, int* info) {
  *info = 0;
  // Only exact zeros end the call here: m = 5, n = 3, nfact = 0 leaves the matrix untouched and
  // info at 0, while a negative size still goes to the core.
  if (m != 0 && n != 0 && nfact != 0) core::getrfnpi(m, n, nfact, a, lda, info);
}

}  // namespace
}  // namespace zeb::lapack

// The 6 matches the parameter count of getrfnpi, as the 9 does for getsqr, so the two must change
// together.
#define ZEB_EXPORT_UNPIVOTED(p, T, R) \
  ZEB_DEFINE(zeb_lapack_##p##getrfnpi, 6, zeb::lapack::getrfnpi<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_UNPIVOTED)

#define ZEB_EXPORT_COMPACT(p, T, R)                                                                \
  ZEB_GETRFNP_COMPACT(zeb_lapack_##p##getrfnp_compact, T, R) noexcept {                            \
    zeb_lapack_ps_##p##getrfnp_compact_ps(&layout, &m, &n, a, &lda, info, &format, &nm);           \
  }                                                                                                \
  ZEB_GETRINP_COMPACT(zeb_lapack_##p##getrinp_compact, T, R) noexcept {                            \
    zeb_lapack_ps_##p##getrinp_compact_ps(&layout, &n, a, &lda, work, &lwork, info, &format, &nm); \
  }                                                                                                \
  ZEB_POTRF_COMPACT(zeb_lapack_##p##potrf_compact, T, R) noexcept {                                \
    zeb_lapack_ps_##p##potrf_compact_ps(&layout, &uplo, &n, a, &lda, info, &format, &nm);          \
  }
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COMPACT)
