/// Coordinate storage; zeb/spblas.h tells the operations and their options.
///
/// Entry e of `nnz` has the value val[e] and lies in row rowind[e] and column colind[e]. All
/// routines run on the calling thread.
#pragma once

#include "zeb/types.h"

/// zeb_spblas_zeb_?coomv. An unknown type leaves beta y.
#define ZEB_COOMV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* k, const T* alpha, const char* matdescra, \
            const T* val, const int* rowind, const int* colind, const int* nnz, const T* x,        \
            const T* beta, T* y)
ZEB_DECLARE_ALL(ZEB_COOMV, zeb_spblas_zeb_, coomv)

/// zeb_spblas_zeb_?coomm. An unknown type leaves C untouched.
#define ZEB_COOMM(name, T, R)                                                             \
  void name(const char* transa, const int* m, const int* n, const int* k, const T* alpha, \
            const char* matdescra, const T* val, const int* rowind, const int* colind,    \
            const int* nnz, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_COOMM, zeb_spblas_zeb_, coomm)

/// zeb_spblas_zeb_?coosv.
#define ZEB_COOSV(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const T* alpha, const char* matdescra, const T* val, \
            const int* rowind, const int* colind, const int* nnz, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_COOSV, zeb_spblas_zeb_, coosv)

/// zeb_spblas_zeb_?coosm.
#define ZEB_COOSM(name, T, R)                                                                      \
  void name(const char* transa, const int* m, const int* n, const T* alpha, const char* matdescra, \
            const T* val, const int* rowind, const int* colind, const int* nnz, const T* b,        \
            const int* ldb, T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_COOSM, zeb_spblas_zeb_, coosm)

/// zeb_spblas_zeb_?coogemv, cspblas_?coogemv, whose `option` is transa, and ?coosymv,
/// cspblas_?coosymv, whose `option` is uplo.
#define ZEB_COOGEMV(name, T, R)                                                                   \
  void name(const char* option, const int* m, const T* val, const int* rowind, const int* colind, \
            const int* nnz, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_COOGEMV, zeb_spblas_zeb_, coogemv)
ZEB_DECLARE_ALL(ZEB_COOGEMV, zeb_spblas_zeb_cspblas_, coogemv)
ZEB_DECLARE_ALL(ZEB_COOGEMV, zeb_spblas_zeb_, coosymv)
ZEB_DECLARE_ALL(ZEB_COOGEMV, zeb_spblas_zeb_cspblas_, coosymv)

/// zeb_spblas_zeb_?cootrsv, cspblas_?cootrsv.
#define ZEB_COOTRSV(name, T, R)                                                                 \
  void name(const char* uplo, const char* transa, const char* diag, const int* m, const T* val, \
            const int* rowind, const int* colind, const int* nnz, const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_COOTRSV, zeb_spblas_zeb_, cootrsv)
ZEB_DECLARE_ALL(ZEB_COOTRSV, zeb_spblas_zeb_cspblas_, cootrsv)
