/// The serial panel of the reduction to tridiagonal form, and the parts in which the layer's panel
/// forms its Hermitian product.

#include <algorithm>

#include "core/blas/hermitian_product.hpp"
#include "core/lapack/tridiagonal_parts.hpp"
#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/eigen.hpp"

// Serial panels go straight to OpenBLAS; for a parallel one, each call computes one part of the
// product and leaves it in a column of its own, so parts never write to the same memory.
ZEB_OPENBLAS_ALL(ZEB_LATRD, latrd)

namespace zeb::core {
namespace {

template <class T>
void compute_w(char uplo, int n, const T* a, int lda, T* w, int ldw, T* scratch, int i, int iw,
               int k, int nparts) {
  const bool upper = uplo == 'U';
  // i counts from 1: with n = 10 and i = 4, the upper case takes rows 0 to 2 and the lower one
  // rows 4 to 9.
  const share rows = upper ? share{0, i - 1} : share{i, n - i};
  T* const result = k == 0 ? at(w, ldw, 0, (upper ? iw : i) - 1) : at(scratch, n, 0, k);
  T* const y = result + rows.first;
  const share columns = columns_of_part(k, nparts, rows.count, upper);
  // The update that follows the panel starts its search for a part here, to meet columns this
  // thread has just read.
  part_in_cache = k;

  // The product is added to y, so old contents of W or scratch must go first.
  std::fill_n(y, rows.count, T{0});
  with_widest_vectors([&](auto bytes) {
    add_hermitian_product<bytes>(upper, rows.count, at(a, lda, rows.first, rows.first), lda,
                                 columns, at(a, lda, rows.first, i - 1), y);
  });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_PANEL(p, T, R)                                \
  ZEB_DEFINE(zeb_lapack_x##p##latrd, 9, zeb::openblas::p##latrd) \
  ZEB_DEFINE(zeb_lapack_##p##latrd_compute_w, 11, zeb::core::compute_w<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_PANEL)
