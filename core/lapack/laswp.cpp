/// Row interchanges. The rows of the pivots are scattered and seldom in the cache, so they are
/// fetched a column ahead.

#include <algorithm>
#include <utility>

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"

ZEB_OPENBLAS_ALL(ZEB_LASWP, laswp)

namespace zeb::core {
namespace {

template <class T>
void exchange_rows(int n, T* a, int lda, int k1, int k2, const int* ipiv, int incx) {
  if (incx != 1) return openblas::laswp(n, a, lda, k1, k2, ipiv, incx);
  for (int j = 0; j < n; ++j) {
    T* const column = at(a, lda, 0, j);
    const T* const next = at(a, lda, 0, std::min(j + 1, n - 1));
    for (int i = k1 - 1; i < k2; ++i) {
      const int row = ipiv[i] - 1;
      __builtin_prefetch(next + row, 1);
      std::swap(column[i], column[row]);
    }
  }
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_LASWP(p, T, R) ZEB_DEFINE(zeb_lapack_x##p##laswp, 7, zeb::core::exchange_rows<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_LASWP)
