/// The Householder entries that leave all the arithmetic to one call of the core.

#include <algorithm>
#include <cstdint>

#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"

namespace zeb::lapack {
namespace {

/// Sets info, and says whether the panel has any elements to factor.
bool is_proper_panel(int m, int n, int lda, int& info) {
  info = m < 0 ? -1 : n < 0 ? -2 : lda < std::max(1, m) ? -4 : 0;
  return info == 0 && m > 0 && n > 0;
}

std::int64_t for_each_thread(std::int64_t length) {
  return length * std::max(1, zeb_serv_get_max_threads());
}

template <class T>
void gelqf_pf(int m, int n, T* a, int lda, T* tau, T* t, const int* ldt, T* work, int lwork,
              int& info) {
  if (!is_proper_panel(m, n, lda, info)) return;
  if (lwork == -1) return core::report_lwork(work, for_each_thread(m) + (is_complex<T> ? n : 0));
  core::gelqf_pf(m, n, a, lda, tau, t, ldt, work, lwork, &info);
}

template <class T>
void geqlf_pf(int m, int n, T* a, int lda, T* tau, T* t, const int* ldt, T* work, int lwork,
              int& info) {
  if (!is_proper_panel(m, n, lda, info)) return;
  if (lwork == -1) return core::report_lwork(work, for_each_thread(n));
  core::geqlf_pf(m, n, a, lda, tau, t, ldt, work, lwork, &info);
}

/// An array of reals does not tell the element type, so the core's routine is named.
template <auto routine, class R>
void geqrf_compact(int layout, int m, int n, R* a, int lda, R* tau, R* work, int lwork, int* info,
                   int format, int nm) {
  routine(&layout, &m, &n, a, &lda, tau, work, &lwork, info, &format, &nm);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_PANEL_ENTRIES(p, T, R)                            \
  ZEB_DEFINE(zeb_lapack_##p##gelqf_pf, 10, zeb::lapack::gelqf_pf<T>) \
  ZEB_DEFINE(zeb_lapack_##p##geqlf_pf, 10, zeb::lapack::geqlf_pf<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_PANEL_ENTRIES)

#define ZEB_EXPORT_COMPACT_ENTRY(p, T, R)       \
  ZEB_DEFINE(zeb_lapack_##p##geqrf_compact, 11, \
             zeb::lapack::geqrf_compact<zeb_lapack_ps_##p##geqrf_compact_ps, R>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COMPACT_ENTRY)

#define ZEB_EXPORT_SERIAL_GENERATION(stem, T)                    \
  ZEB_DEFINE(zeb_lapack_##stem##glq, 9, zeb_lapack_x##stem##glq) \
  ZEB_DEFINE(zeb_lapack_##stem##gql, 9, zeb_lapack_x##stem##gql) \
  ZEB_DEFINE(zeb_lapack_##stem##grq, 9, zeb_lapack_x##stem##grq)
ZEB_FOR_UNITARY_STEMS(ZEB_EXPORT_SERIAL_GENERATION)
