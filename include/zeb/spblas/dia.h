/// Storage by diagonals; zeb/spblas.h tells the operations and their options.
///
/// `val` is column-major, with leading dimension `lval` and one column for each of `ndiag`
/// diagonals: its element (i, d) is A(i, i + idiag[d]), and is not read where that lies outside A.
/// The descriptor's fourth letter is not read: B and C are always column-major. Type D may be
/// rectangular, and an unknown type leaves beta times the output. All routines run on the calling
/// thread.
#pragma once

#include "zeb/types.h"

/// zeb_spblas_zeb_?diamv.
#define ZEB_DIAMV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* k, const T* alpha, const char* matdescra, \
            const T* val, const int* lval, const int* idiag, const int* ndiag, const T* x,         \
            const T* beta, T* y)
ZEB_DECLARE_ALL(ZEB_DIAMV, zeb_spblas_zeb_, diamv)

/// zeb_spblas_zeb_?diamm.
#define ZEB_DIAMM(name, T, R)                                                             \
  void name(const char* transa, const int* m, const int* n, const int* k, const T* alpha, \
            const char* matdescra, const T* val, const int* lval, const int* idiag,       \
            const int* ndiag, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_DIAMM, zeb_spblas_zeb_, diamm)

/// zeb_spblas_zeb_?diasv.
#define ZEB_DIASV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const T* alpha, const char* matdescra, const T* val, \
            const int* lval, const int* idiag, const int* ndiag, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_DIASV, zeb_spblas_zeb_, diasv)

/// zeb_spblas_zeb_?diasm.
#define ZEB_DIASM(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* n, const T* alpha, const char* matdescra, \
            const T* val, const int* lval, const int* idiag, const int* ndiag, const T* b,         \
            const int* ldb, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_DIASM, zeb_spblas_zeb_, diasm)

/// zeb_spblas_zeb_?diagemv, whose `option` is transa, and ?diasymv, whose `option` is uplo.
#define ZEB_DIAGEMV(name, T, R)                                                                \
  void name(const char* option, const int* m, const T* val, const int* lval, const int* idiag, \
            const int* ndiag, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_DIAGEMV, zeb_spblas_zeb_, diagemv)
ZEB_DECLARE_ALL(ZEB_DIAGEMV, zeb_spblas_zeb_, diasymv)

/// zeb_spblas_zeb_?diatrsv.
#define ZEB_DIATRSV(name, T, R)                                                                 \
  void name(const char* uplo, const char* transa, const char* diag, const int* m, const T* val, \
            const int* lval, const int* idiag, const int* ndiag, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_DIATRSV, zeb_spblas_zeb_, diatrsv)
