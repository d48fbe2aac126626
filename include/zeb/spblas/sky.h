/// Skyline storage; zeb/spblas.h tells the operations and their options.
///
/// Profile i is row i of a lower triangle or column i of an upper one, without gaps from its first
/// entry to the diagonal. It lies in `val` at the offsets from pntr[i] - pntr[0] up to
/// pntr[i + 1] - pntr[0]. B and C are always column-major. The letters differ from the rule:
///
///   all       nothing is conjugated: every transa but N is T, and type H is S
///   products  only U means unit; type G and unknown types are the identity
///   solves    every type but D is triangular
///
/// In a product A may be rectangular. What a profile holds outside A is then ignored, and the types
/// S, H and A end at the shorter side.
///
/// A size of 0 leaves the output untouched, and with an alpha of 0 neither A nor the input is read.
/// All routines run on the calling thread.
#pragma once

#include "zeb/types.h"

/// zeb_spblas_zeb_?skymv.
#define ZEB_SKYMV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* k, const T* alpha, const char* matdescra, \
            const T* val, const int* pntr, const T* x, const T* beta, T* y)
ZEB_DECLARE_ALL(ZEB_SKYMV, zeb_spblas_zeb_, skymv)

/// zeb_spblas_zeb_?skymm.
#define ZEB_SKYMM(name, T, R)                                                                 \
  void name(const char* transa, const int* m, const int* n, const int* k, const T* alpha,     \
            const char* matdescra, const T* val, const int* pntr, const T* b, const int* ldb, \
            const T* beta, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_SKYMM, zeb_spblas_zeb_, skymm)

/// zeb_spblas_zeb_?skysv.
#define ZEB_SKYSV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const T* alpha, const char* matdescra, const T* val, \
            const int* pntr, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_SKYSV, zeb_spblas_zeb_, skysv)

/// zeb_spblas_zeb_?skysm.
#define ZEB_SKYSM(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* n, const T* alpha, const char* matdescra, \
            const T* val, const int* pntr, const T* b, const int* ldb, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_SKYSM, zeb_spblas_zeb_, skysm)
