/*
 * Forwards the copying, setting and machine-constant routines straight to OpenBLAS, while
 * reflector generation first tries a kernel of its own.
 */
#include "zeb_core/lapack/auxiliary.hpp"

#include "core/lapack/qr/small_reflectors.hpp"
#include "core/openblas.hpp"
#include "zeb_core/define.hpp"

ZEB_OPENBLAS_ALL(ZEB_LACPY, lacpy)
ZEB_OPENBLAS_ALL(ZEB_LASET, laset)
ZEB_OPENBLAS_ALL(ZEB_LARFG, larfg)
ZEB_OPENBLAS_REAL_MEMBERS(ZEB_LAMCH, lamch)

namespace zeb::core {
namespace {

template <class T>
void generate_reflector(int n, T* alpha, T* x, int incx, T* tau) {
  // The small kernel takes only real, contiguous vectors and may decline by returning false. It
  // must then leave alpha and x as they were, since larfg starts over from them.
  if constexpr (!is_complex<T>) {
    if (incx == 1 && small_reflectors<T>::generate(n, *alpha, x, *tau)) return;
  }
  openblas::larfg(n, alpha, x, incx, tau);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_AUXILIARIES(p, T, R)                          \
  ZEB_DEFINE(zeb_lapack_x##p##lacpy, 7, zeb::openblas::p##lacpy) \
  ZEB_DEFINE(zeb_lapack_x##p##laset, 7, zeb::openblas::p##laset) \
  ZEB_DEFINE(zeb_lapack_##p##larfg, 5, zeb::core::generate_reflector<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_AUXILIARIES)

ZEB_DEFINE(zeb_lapack_slamch, 1, zeb::openblas::slamch)
ZEB_DEFINE(zeb_lapack_dlamch, 1, zeb::openblas::dlamch)
