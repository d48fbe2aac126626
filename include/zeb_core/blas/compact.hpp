/// The kernels on compact matrices. All scalars come by value, the complex ones too.
#pragma once

#include "zeb/blas/compact.h"
#include "zeb/overloads.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/split.hpp"

ZEB_DECLARE_ALL(ZEB_GEPACK_COMPACT, zeb_blas_x, gepack_compact)
ZEB_DECLARE_ALL(ZEB_GEUNPACK_COMPACT, zeb_blas_x, geunpack_compact)
ZEB_DECLARE_ALL(ZEB_GEMM_COMPACT, zeb_blas_x, gemm_compact)
ZEB_DECLARE_ALL(ZEB_TRSM_COMPACT, zeb_blas_x, trsm_compact)

namespace zeb {

/// The number of matrices in one pack.
template <class T>
constexpr int pack_width(int format) {
  if (format < ZEB_COMPACT_128_BITS || format > ZEB_COMPACT_512_BITS) return 1;
  return (16 << (format - ZEB_COMPACT_128_BITS)) / sizeof(real_t<T>);
}

/// The number of matrices that the packs of `nm` matrices have room for.
template <class T>
constexpr int in_whole_packs(int nm, int format) {
  return round_up(nm, pack_width<T>(format));
}

namespace core {

inline constexpr overloads<ZEB_ALL(zeb_blas_x, gemm_compact)> gemm_compact;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, trsm_compact)> trsm_compact;

}  // namespace core
}  // namespace zeb
