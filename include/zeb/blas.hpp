/// The threaded BLAS as overloads by element type. A Hermitian routine on real data is the
/// symmetric one.
#pragma once

#include "zeb/blas.h"
#include "zeb/overloads.hpp"

namespace zeb::layer {

// The element type of the arguments selects the routine, so a template can use one name for real
// and complex data.
inline constexpr overloads<ZEB_ALL(zeb_blas_, axpy)> axpy;
inline constexpr overloads<ZEB_ALL(zeb_blas_, copy)> copy;
inline constexpr overloads<ZEB_ALL(zeb_blas_, swap)> swap;
inline constexpr overloads<ZEB_ALL(zeb_blas_, scal)> scal;
// These scale a complex vector by a real number, which scal would take as a complex one.
inline constexpr overloads<zeb_blas_csscal, zeb_blas_zdscal> scal_by_real;
inline constexpr overloads<ZEB_ALL(zeb_blas_, rot)> rot;
inline constexpr overloads<ZEB_REAL(zeb_blas_, dot)> dot;
// The norm of a complex vector is real, and the names carry both types, so they are listed by
// hand.
inline constexpr overloads<ZEB_REAL(zeb_blas_, nrm2), zeb_blas_scnrm2, zeb_blas_dznrm2> nrm2;
// The i stands before the type letter, so it belongs to the prefix.
inline constexpr overloads<ZEB_ALL(zeb_blas_i, amax)> iamax;

inline constexpr overloads<ZEB_ALL(zeb_blas_, gemv)> gemv;
inline constexpr overloads<ZEB_ALL(zeb_blas_, trmv)> trmv;
inline constexpr overloads<ZEB_ALL(zeb_blas_, trsv)> trsv;
// Real data has one rank-one update, so geru and gerc both lead to ger. For complex data only gerc
// conjugates the second vector.
inline constexpr overloads<ZEB_REAL(zeb_blas_, ger), ZEB_COMPLEX(zeb_blas_, geru)> geru;
inline constexpr overloads<ZEB_REAL(zeb_blas_, ger), ZEB_COMPLEX(zeb_blas_, gerc)> gerc;

inline constexpr overloads<ZEB_ALL(zeb_blas_, gemm)> gemm;
// On complex data this is symmetric without conjugation; hemm is the Hermitian product.
inline constexpr overloads<ZEB_ALL(zeb_blas_, symm)> symm;
inline constexpr overloads<ZEB_REAL(zeb_blas_, symm), ZEB_COMPLEX(zeb_blas_, hemm)> hemm;
inline constexpr overloads<ZEB_ALL(zeb_blas_, syrk)> syrk;
// For complex matrices herk takes both scalars as real numbers, unlike syrk.
inline constexpr overloads<ZEB_REAL(zeb_blas_, syrk), ZEB_COMPLEX(zeb_blas_, herk)> herk;
inline constexpr overloads<ZEB_ALL(zeb_blas_, syr2k)> syr2k;
// Here only beta is real for complex matrices; alpha stays complex.
inline constexpr overloads<ZEB_REAL(zeb_blas_, syr2k), ZEB_COMPLEX(zeb_blas_, her2k)> her2k;
inline constexpr overloads<ZEB_ALL(zeb_blas_, trmm)> trmm;
inline constexpr overloads<ZEB_ALL(zeb_blas_, trsm)> trsm;

inline constexpr overloads<ZEB_REAL(zeb_blas_, gemm_pack)> gemm_pack;
// This multiplies with operands that gemm_pack has prepared.
inline constexpr overloads<ZEB_REAL(zeb_blas_, gemm_compute)> gemm_compute;
// The integer types of the operands decide: two of 16 bits, or a signed and an unsigned one of 8
// bits. Both add up in 32 bits.
inline constexpr overloads<zeb_blas_gemm_s16s16s32, zeb_blas_gemm_s8u8s32> integer_gemm;
inline constexpr overloads<zeb_blas_gemm_s16s16s32_compute, zeb_blas_gemm_s8u8s32_compute>
    integer_gemm_compute;

}  // namespace zeb::layer
