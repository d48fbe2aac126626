/// The classic sparse BLAS as overloads by element type.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/spblas.h"

namespace zeb::layer {

// Binds each family of C routines to one constant callable, so that templates can call a product
// or solve without spelling out the element type. The constants hold no matrix and need no order
// of calls. Scalars go by pointer like the arrays, so alpha and beta must have exactly the element
// type of the matrix.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrmv)> csrmv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrmm)> csrmm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrsv)> csrsv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrsm)> csrsm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrgemv)> csrgemv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrsymv)> csrsymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrtrsv)> csrtrsv;
// The prefix has to stay in the name: both index bases share one signature, so overloading cannot
// tell them apart.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, csrgemv)> cspblas_csrgemv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, csrsymv)> cspblas_csrsymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, csrtrsv)> cspblas_csrtrsv;

// CSC has no short forms, but the CSC arrays of a square A are the CSR arrays of its transpose, so
// csrgemv with T gives A x.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, cscmv)> cscmv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, cscmm)> cscmm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, cscsv)> cscsv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, cscsm)> cscsm;

inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, coomv)> coomv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, coomm)> coomm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, coosv)> coosv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, coosm)> coosm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, coogemv)> coogemv;
// Takes the same argument types as coogemv, so a mix-up compiles: coogemv reads U as the conjugate
// transpose.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, coosymv)> coosymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, cootrsv)> cootrsv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, coogemv)> cspblas_coogemv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, coosymv)> cspblas_coosymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, cootrsv)> cspblas_cootrsv;

// Diagonals are given by distance, which is the same in either index base, hence no cspblas_
// forms.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diamv)> diamv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diamm)> diamm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diasv)> diasv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diasm)> diasm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diagemv)> diagemv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diasymv)> diasymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, diatrsv)> diatrsv;

// Sizes count blocks: m = 3 with lb = 2 means vectors of 6 elements.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrmv)> bsrmv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrmm)> bsrmm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrsv)> bsrsv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrsm)> bsrsm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrgemv)> bsrgemv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrsymv)> bsrsymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, bsrtrsv)> bsrtrsv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, bsrgemv)> cspblas_bsrgemv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, bsrsymv)> cspblas_bsrsymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_cspblas_, bsrtrsv)> cspblas_bsrtrsv;

inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, skymv)> skymv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, skymm)> skymm;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, skysv)> skysv;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, skysm)> skysm;

// Call with request 1, allocate ic[m] - 1 entries, then call with request 2.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csradd)> csradd;
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrmultcsr)> csrmultcsr;
// With a transposed A, C has n rows rather than m, and ldc must allow for that.
inline constexpr overloads<ZEB_ALL(zeb_spblas_zeb_, csrmultd)> csrmultd;

}  // namespace zeb::layer
