/// Compressed sparse rows and columns; zeb/spblas.h tells the operations and their options.
///
/// `val` and `indx` begin with the first row's entries. Those of row i lie at the offsets from
/// pntrb[i] - pntrb[0] up to pntre[i] - pntrb[0]. A CSC matrix is stored likewise by columns. The
/// short forms take one array `ia` of m + 1 row pointers.
///
/// From 30,000 entries on, general and triangular products along the stored rows (CSR with N, CSC
/// with T or C) run in parallel. With several columns so do the other mm but the diagonal ones, and
/// every sm; a row-major sm along the stored rows only if a row of C has more than 64 bytes. No
/// result depends on the number of threads.
#pragma once

#include "zeb/types.h"

/// zeb_spblas_zeb_?csrmv, ?cscmv. An unknown type leaves y untouched.
#define ZEB_CSRMV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* k, const T* alpha, const char* matdescra, \
            const T* val, const int* indx, const int* pntrb, const int* pntre, const T* x,         \
            const T* beta, T* y)
ZEB_DECLARE_ALL(ZEB_CSRMV, zeb_spblas_zeb_, csrmv)
ZEB_DECLARE_ALL(ZEB_CSRMV, zeb_spblas_zeb_, cscmv)

/// zeb_spblas_zeb_?csrmm, ?cscmm. An unknown type leaves C untouched.
#define ZEB_CSRMM(name, T, R)                                                             \
  void name(const char* transa, const int* m, const int* n, const int* k, const T* alpha, \
            const char* matdescra, const T* val, const int* indx, const int* pntrb,       \
            const int* pntre, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_CSRMM, zeb_spblas_zeb_, csrmm)
ZEB_DECLARE_ALL(ZEB_CSRMM, zeb_spblas_zeb_, cscmm)

/// zeb_spblas_zeb_?csrsv, ?cscsv.
#define ZEB_CSRSV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const T* alpha, const char* matdescra, const T* val, \
            const int* indx, const int* pntrb, const int* pntre, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_CSRSV, zeb_spblas_zeb_, csrsv)
ZEB_DECLARE_ALL(ZEB_CSRSV, zeb_spblas_zeb_, cscsv)

/// zeb_spblas_zeb_?csrsm, ?cscsm.
#define ZEB_CSRSM(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* n, const T* alpha, const char* matdescra, \
            const T* val, const int* indx, const int* pntrb, const int* pntre, const T* b,         \
            const int* ldb, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_CSRSM, zeb_spblas_zeb_, csrsm)
ZEB_DECLARE_ALL(ZEB_CSRSM, zeb_spblas_zeb_, cscsm)

/// zeb_spblas_zeb_?csrgemv, cspblas_?csrgemv, whose `option` is transa, and ?csrsymv,
/// cspblas_?csrsymv, whose `option` is uplo.
#define ZEB_CSRGEMV(name, T, R)                                                         \
  void name(const char* option, const int* m, const T* a, const int* ia, const int* ja, \
            const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_CSRGEMV, zeb_spblas_zeb_, csrgemv)
ZEB_DECLARE_ALL(ZEB_CSRGEMV, zeb_spblas_zeb_cspblas_, csrgemv)
ZEB_DECLARE_ALL(ZEB_CSRGEMV, zeb_spblas_zeb_, csrsymv)
ZEB_DECLARE_ALL(ZEB_CSRGEMV, zeb_spblas_zeb_cspblas_, csrsymv)

/// zeb_spblas_zeb_?csrtrsv, cspblas_?csrtrsv.
#define ZEB_CSRTRSV(name, T, R)                                                               \
  void name(const char* uplo, const char* transa, const char* diag, const int* m, const T* a, \
            const int* ia, const int* ja, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_CSRTRSV, zeb_spblas_zeb_, csrtrsv)
ZEB_DECLARE_ALL(ZEB_CSRTRSV, zeb_spblas_zeb_cspblas_, csrtrsv)
