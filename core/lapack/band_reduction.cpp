/// The serial reduction of a band matrix to tridiagonal form, which can also form Q.

#include <algorithm>

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/serv.hpp"

ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_HBTRD, sbtrd, hbtrd)

namespace zeb::core {
namespace {

template <class T>
void hbrdb(char vect, char uplo, int n, int kd, T* ab, int ldab, real_t<T>* d, real_t<T>* e, T* q,
           int ldq, T* work, int lwork, int& info) {
  // At least 1, so n = 0 still asks for one element.
  const int needed = std::max(1, n);
  // The query must be tested first: -1 is also below `needed` and would otherwise be reported as
  // an error.
  if (lwork == -1) {
    work[0] = whole_number<T>(needed);
    info = 0;
  } else if (lwork < needed) {
    // 12 is the position of lwork in the argument list, counted from 1.
    info = bad_argument(routine_name<T>("SBRDB", "HBRDB"), 12);
  } else {
    // The other arguments go on unchecked, and info is whatever this call reports.
    openblas::hbtrd(vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, &info);
  }
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_SBRDB(p, T, R) ZEB_DEFINE(zeb_lapack_##p##sbrdb, 13, zeb::core::hbrdb<T>)
#define ZEB_EXPORT_HBRDB(p, T, R) ZEB_DEFINE(zeb_lapack_##p##hbrdb, 13, zeb::core::hbrdb<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_SBRDB)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HBRDB)
