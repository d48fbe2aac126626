/// Block sparse rows; zeb/spblas.h tells the operations and their options.
///
/// A is a CSR matrix of m x k blocks, each of lb x lb values: column-major when one-based,
/// row-major when zero-based. A triangle cuts through the diagonal blocks, but type D means these
/// blocks whole and is never transposed. In a product A may be rectangular; the types S, H and A
/// then end at the shorter side. The letters differ from the rule:
///
///   products  only U means upper and only U means unit; an unknown type is S, lower, non-unit;
///             only a transa of C conjugates, and only with the types G, S and H of mv and mm;
///             with S and H, a transa that is none of N, T and C leaves the matrix as it is
///   solves    every type but D is triangular; nothing is conjugated
///
/// A size of 0 leaves the output untouched. All routines run on the calling thread. Only a solve of
/// type D with blocks beyond 64 KiB needs work memory; without it, it warns and leaves NaN.
#pragma once

#include "zeb/types.h"

/// zeb_spblas_zeb_?bsrmv.
#define ZEB_BSRMV(name, T, R)                                                              \
  void name(const char* transa, const int* m, const int* k, const int* lb, const T* alpha, \
            const char* matdescra, const T* val, const int* indx, const int* pntrb,        \
            const int* pntre, const T* x, const T* beta, T* y)
ZEB_DECLARE_ALL(ZEB_BSRMV, zeb_spblas_zeb_, bsrmv)

/// zeb_spblas_zeb_?bsrmm.
#define ZEB_BSRMM(name, T, R)                                                                    \
  void name(const char* transa, const int* m, const int* n, const int* k, const int* lb,         \
            const T* alpha, const char* matdescra, const T* val, const int* indx,                \
            const int* pntrb, const int* pntre, const T* b, const int* ldb, const T* beta, T* c, \
            const int* ldc)
ZEB_DECLARE_ALL(ZEB_BSRMM, zeb_spblas_zeb_, bsrmm)

/// zeb_spblas_zeb_?bsrsv. An alpha of 0 clears y and reads neither A nor x.
#define ZEB_BSRSV(name, T, R)                                                       \
  void name(const char* transa, const int* m, const int* lb, const T* alpha,        \
            const char* matdescra, const T* val, const int* indx, const int* pntrb, \
            const int* pntre, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_BSRSV, zeb_spblas_zeb_, bsrsv)

/// zeb_spblas_zeb_?bsrsm.
#define ZEB_BSRSM(name, T, R)                                                              \
  void name(const char* transa, const int* m, const int* n, const int* lb, const T* alpha, \
            const char* matdescra, const T* val, const int* indx, const int* pntrb,        \
            const int* pntre, const T* b, const int* ldb, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_BSRSM, zeb_spblas_zeb_, bsrsm)

/// zeb_spblas_zeb_?bsrgemv, cspblas_?bsrgemv, whose `option` is transa, and ?bsrsymv,
/// cspblas_?bsrsymv, whose `option` is uplo.
#define ZEB_BSRGEMV(name, T, R)                                                         \
  void name(const char* option, const int* m, const int* lb, const T* a, const int* ia, \
            const int* ja, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_BSRGEMV, zeb_spblas_zeb_, bsrgemv)
ZEB_DECLARE_ALL(ZEB_BSRGEMV, zeb_spblas_zeb_cspblas_, bsrgemv)
ZEB_DECLARE_ALL(ZEB_BSRGEMV, zeb_spblas_zeb_, bsrsymv)
ZEB_DECLARE_ALL(ZEB_BSRGEMV, zeb_spblas_zeb_cspblas_, bsrsymv)

/// zeb_spblas_zeb_?bsrtrsv, cspblas_?bsrtrsv.
#define ZEB_BSRTRSV(name, T, R)                                                                  \
  void name(const char* uplo, const char* transa, const char* diag, const int* m, const int* lb, \
            const T* a, const int* ia, const int* ja, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_BSRTRSV, zeb_spblas_zeb_, bsrtrsv)
ZEB_DECLARE_ALL(ZEB_BSRTRSV, zeb_spblas_zeb_cspblas_, bsrtrsv)
