/// The LAPACK entries that only hand their call to the core, a few of them behind a guard.

#include <algorithm>

#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/lapack/linear_systems.hpp"
#include "zeb_core/lapack/norms.hpp"
#include "zeb_core/lapack/reductions.hpp"
#include "zeb_core/lapack/reserved.hpp"
#include "zeb_core/lapack/tridiagonal_eigen.hpp"

namespace zeb::lapack {
namespace {

/// ?lasyf and ?lahef: a panel must have room for a pivot block of order 2.
template <auto routine, class T>
void lasyf(const char* uplo, const int* n, const int* nb, int* kb, T* a, const int* lda, int* ipiv,
           T* w, const int* ldw, int* info) {
  *info = 0;
  // A panel that is too narrow or empty still reports success: with nb = 1, info comes back as 0
  // and kb keeps whatever the caller had in it. Past the guard, the routine gets the same info
  // pointer and can put its own result there.
  if (*n > 0 && *nb >= 2) routine(uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);
}

/// ?laspf and ?lahpf.
template <auto routine>
void laspf(const char* option, void* a2, void* a3, void* a4, void* a5, void* a6, void* a7, void* a8,
           int* info) {
  *info = upper_case(*option) == 'T' ? 1 : 0;
  // For 'T' the caller gets info = 1 and none of the arrays is touched. Any other letter goes on
  // to the routine unchecked, with info already 0.
  if (*info == 0) routine(option, a2, a3, a4, a5, a6, a7, a8, info);
}

// Only the four sizes have a real type, since they alone are read here; the rest pass through as
// untyped pointers. The routine is a template argument, so each instance is bound to its target at
// compile time.
template <auto routine>
void lasinc(void* a1, void* a2, const int* size3, const int* size4, const int* size5,
            const int* size6, void* a7, void* a8, void* a9, void* a10, void* a11, void* a12,
            void* /*a13*/, void* a14, void* a15, void* a16, void* a17) {
  // One size of zero or less is enough to end the call with nothing written: 5, 3, 0 and 4 have
  // the minimum 0. All four pointers are read first, so each must be valid even when there is no
  // work.
  if (std::min({*size3, *size4, *size5, *size6}) <= 0) return;
  // The target takes 16 arguments, not 17: a13 is dropped, so everything from a14 on moves up one
  // place.
  routine(a1, a2, size3, size4, size5, size6, a7, a8, a9, a10, a11, a12, a14, a15, a16, a17);
}

}  // namespace
}  // namespace zeb::lapack

// The count is the number of arguments of the routine and must agree with its target. With p as d,
// the entry zeb_lapack_dgbtrs leads to zeb_lapack_xdgbtrs.
#define ZEB_FORWARD(name, count) ZEB_DEFINE(zeb_lapack_##name, count, zeb_lapack_x##name)
// The norms differ in the prefix of their target, ps_x in place of x, and share one count of 6.
#define ZEB_FORWARD_NORM(name) ZEB_DEFINE(zeb_lapack_##name, 6, zeb_lapack_ps_x##name)
// These take no arguments and return nothing. An exception from the target would end the program
// at the noexcept.
#define ZEB_FORWARD_RESERVED(name) \
  void zeb_lapack_##name() noexcept { zeb_lapack_x##name(); }

// T serves only lasyf, whose a and w are typed pointers.
#define ZEB_EXPORT_FORWARDERS(p, T, R)                                                 \
  ZEB_FORWARD(p##gbtrs, 11)                                                            \
  ZEB_FORWARD(p##gttrs, 11)                                                            \
  ZEB_FORWARD(p##labrd, 13)                                                            \
  ZEB_FORWARD(p##lacpy, 7)                                                             \
  ZEB_FORWARD(p##laset, 7)                                                             \
  ZEB_FORWARD(p##laswp, 7)                                                             \
  ZEB_FORWARD(p##pbtrs, 9)                                                             \
  ZEB_FORWARD(p##sptrs, 8)                                                             \
  ZEB_FORWARD(p##sytrs, 9)                                                             \
  ZEB_FORWARD(p##tbtrs, 11)                                                            \
  ZEB_FORWARD(p##tptrs, 9)                                                             \
  ZEB_FORWARD_NORM(p##lange)                                                           \
  ZEB_FORWARD_NORM(p##lansy)                                                           \
  ZEB_DEFINE(zeb_lapack_##p##lasyf, 10, zeb::lapack::lasyf<zeb_lapack_x##p##lasyf, T>) \
  ZEB_DEFINE(zeb_lapack_##p##laspf, 9, zeb::lapack::laspf<zeb_lapack_x##p##laspf>)     \
  ZEB_FORWARD_RESERVED(p##laeh2)                                                       \
  ZEB_FORWARD_RESERVED(p##spffrt2)                                                     \
  ZEB_FORWARD_RESERVED(p##spffrtx)
// A routine belongs in this list only if its argument count is the same for real and complex
// types. The one for pttrs is not: the complex form also takes uplo, which makes 8 arguments
// against 7, so it stands in the two lists below instead.
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_FORWARDERS)

#define ZEB_EXPORT_REAL_FORWARDERS(p, T, R) \
  ZEB_FORWARD(p##laed2, 17)                 \
  ZEB_FORWARD(p##laed3, 14)                 \
  ZEB_FORWARD(p##pttrs, 7)                  \
  ZEB_FORWARD(p##sytrd, 10)                 \
  ZEB_DEFINE(zeb_lapack_##p##lasinc, 17, zeb::lapack::lasinc<zeb_lapack_x##p##lasinc>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_FORWARDERS)

#define ZEB_EXPORT_COMPLEX_FORWARDERS(p, T, R)                                         \
  ZEB_FORWARD(p##gghrd, 14)                                                            \
  ZEB_FORWARD(p##hetrd, 10)                                                            \
  ZEB_FORWARD(p##hetrs, 9)                                                             \
  ZEB_FORWARD(p##hgeqz, 20)                                                            \
  ZEB_FORWARD(p##hptrs, 8)                                                             \
  ZEB_FORWARD(p##laed0, 11)                                                            \
  ZEB_FORWARD(p##pttrs, 8)                                                             \
  ZEB_FORWARD_NORM(p##lanhe)                                                           \
  ZEB_DEFINE(zeb_lapack_##p##lahef, 10, zeb::lapack::lasyf<zeb_lapack_x##p##lahef, T>) \
  ZEB_DEFINE(zeb_lapack_##p##lahpf, 9, zeb::lapack::laspf<zeb_lapack_x##p##lahpf>)     \
  ZEB_FORWARD_RESERVED(p##gghrd_applycr)                                               \
  ZEB_FORWARD_RESERVED(p##hgeqz_applycr)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_FORWARDERS)
