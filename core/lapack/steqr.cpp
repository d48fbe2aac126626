/// The eigenvalues and vectors of a symmetric tridiagonal matrix.

#include <bit>
#include <climits>
#include <cstdint>

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/small_eigen.hpp"
#include "zeb_core/scratch.hpp"

// Answers calls to steqr with the divide-and-conquer routine stedc when vectors are wanted and the
// order is at least 26, and with the library's steqr otherwise. The larger workspace is obtained
// here, so callers provide only what steqr needs.
#define ZEB_STEDC(name, T, R)                                                           \
  void name(const char* compz, const int* n, T* d, T* e, T* z, const int* ldz, T* work, \
            const int* lwork, int* iwork, const int* liwork, int* info)
ZEB_OPENBLAS_REAL(ZEB_STEDC, stedc)
ZEB_OPENBLAS_REAL(ZEB_STEQR, steqr)

namespace zeb::core {
namespace {

/// Up to an order of 25 the other routine would only call this one.
constexpr int least_order_to_divide = 26;

template <class T>
void steqr_or_stedc(char compz, int n, T* d, T* e, T* z, int ldz, T* work, int* info) {
  if (compz != 'N' && n >= least_order_to_divide) {
    const double levels = std::bit_width(static_cast<unsigned>(n));
    // Computed in double so that nothing overflows before the test. For n = 100 there are 7
    // levels, giving 41701 reals and 4106 integers. From an order of about 23,170 the reals exceed
    // an int; the integers are fewer, so one test covers both.
    const double reals = 1 + n * (3 + 2 * levels + 4.0 * n), integers = 6 + n * (6 + 5 * levels);
    if (reals <= INT_MAX) {
      const int lwork = static_cast<int>(reals), liwork = static_cast<int>(integers);
      const scratch<T> more_work(lwork);
      const scratch<int> iwork(liwork);
      if (more_work && iwork) {
        return openblas::stedc(compz, n, d, e, z, ldz, more_work.data(), lwork, iwork.data(),
                               liwork, info);
      }
    }
  }
  // Also the way out when the workspace is too large or cannot be had; that is not reported as an
  // error.
  openblas::steqr(compz, n, d, e, z, ldz, work, info);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_STEQR(p, T, R) ZEB_DEFINE(zeb_lapack_##p##steqr, 8, zeb::core::steqr_or_stedc<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_STEQR)
