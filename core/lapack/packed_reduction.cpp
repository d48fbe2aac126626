/// Reduction of a packed symmetric or Hermitian matrix to real tridiagonal form. Blocks need a
/// leading dimension, so the blocked routine reduces a full copy; the reflectors are the same.

#include <cstdint>

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/lapack/packed_triangle.hpp"
#include "zeb_core/lapack/reductions.hpp"
#include "zeb_core/scratch.hpp"

ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_HPTRD, sptrd, hptrd)

namespace zeb::core {
namespace {

template <class T>
void reduce_full_copy(char uplo, int n, T* ap, real_t<T>* d, real_t<T>* e, T* tau, int* info) {
  constexpr routine_name<T> name("SPTRD", "HPTRD");
  const char options[] = {uplo, '\0'};
  const int lwork = as_lwork(std::int64_t{n} * ilaenv(tuning_query::block_size, name, options, n));
  const scratch<T> full(elements(n, n) + lwork);
  if (!full.granted_or_warn(name)) return hptd2(uplo, n, ap, d, e, tau, info);

  ppunpack(uplo, ap, n, 1, 1, n, n, full.data(), n);
  hetrd(uplo, n, full.data(), n, d, e, tau, full.data() + elements(n, n), lwork, info);
  pppack(uplo, ap, n, 1, 1, n, n, full.data(), n);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_PACKED_REDUCTION(stem, T)                      \
  ZEB_DEFINE(zeb_lapack_##stem##td2, 7, zeb::openblas::stem##trd) \
  ZEB_DEFINE(zeb_lapack_x##stem##trd, 7, zeb::core::reduce_full_copy<T>)
ZEB_EXPORT_PACKED_REDUCTION(ssp, float)
ZEB_EXPORT_PACKED_REDUCTION(dsp, double)
ZEB_EXPORT_PACKED_REDUCTION(chp, zeb_complex_float)
ZEB_EXPORT_PACKED_REDUCTION(zhp, zeb_complex_double)
