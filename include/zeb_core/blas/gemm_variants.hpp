/// The serial kernels behind the relatives of gemm.
#pragma once

#include "zeb/blas/gemm_variants.h"
#include "zeb/overloads.hpp"

ZEB_DECLARE_COMPLEX(ZEB_GEMM, zeb_blas_x, gemm3m)
ZEB_DECLARE_ALL(ZEB_GEMMT, zeb_blas_x, gemmt)
ZEB_DECLARE(ZEB_MIXED_GEMM(zeb_blas_xscgemm, zeb_complex_float, float))
ZEB_DECLARE(ZEB_MIXED_GEMM(zeb_blas_xdzgemm, zeb_complex_double, double))

/// The product of tiny matrices. The flag is not read.
ZEB_DECLARE_REAL(ZEB_GEMM_JIT, zeb_blas_zeb_, gemm_jit)

namespace zeb::core {

inline constexpr overloads<ZEB_COMPLEX(zeb_blas_x, gemm3m)> gemm3m;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, gemmt)> gemmt;
inline constexpr overloads<ZEB_REAL(zeb_blas_zeb_, gemm_jit)> gemm_jit;

}  // namespace zeb::core
