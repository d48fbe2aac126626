/// A panel of the Bunch-Kaufman factorization.

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/linear_systems.hpp"

#define ZEB_SYTF2(name, T, R) \
  void name(const char* uplo, const int* n, T* a, const int* lda, int* ipiv, int* info)
ZEB_OPENBLAS_ALL(ZEB_LASYF, lasyf)
ZEB_OPENBLAS_ALL(ZEB_SYTF2, sytf2)
ZEB_OPENBLAS_COMPLEX(ZEB_LASYF, lahef)
ZEB_OPENBLAS_COMPLEX(ZEB_SYTF2, hetf2)

namespace zeb::core {
namespace {

/// In the last column of a matrix LAPACK's panel takes a NaN, such as a zero pivot leaves behind
/// it, for half a pivot of order 2, and writes outside A. So where the panel is the whole matrix,
/// the last one or two columns go to the routine for whole matrices, as in ?sytrf.
template <auto panel, auto whole, class T>
void factor_panel(char uplo, int n, int nb, int* kb, T* a, int lda, int* ipiv, T* w, int ldw,
                  int* info) {
  if (nb < n) return panel(uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);
  *kb = *info = 0;
  if (n > 2) panel(uplo, n, n - 1, kb, a, lda, ipiv, w, ldw, info);

  const bool is_upper = uplo == 'U';
  const int first = is_upper ? 0 : *kb, rest = n - *kb;
  int info_of_rest = 0;
  whole(is_upper ? 'U' : 'L', rest, at(a, lda, first, first), lda, ipiv + first, &info_of_rest);
  for (int i = first; i < first + rest; ++i) ipiv[i] += ipiv[i] > 0 ? first : -first;
  if (*info == 0 && info_of_rest > 0) *info = first + info_of_rest;
  *kb = n;
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_LASYF(p, T, R)        \
  ZEB_DEFINE(zeb_lapack_x##p##lasyf, 10, \
             zeb::core::factor_panel<zeb::openblas::lasyf, zeb::openblas::sytf2, T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_LASYF)

#define ZEB_EXPORT_LAHEF(p, T, R)        \
  ZEB_DEFINE(zeb_lapack_x##p##lahef, 10, \
             zeb::core::factor_panel<zeb::openblas::lahef, zeb::openblas::hetf2, T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_LAHEF)
