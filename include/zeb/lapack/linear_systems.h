/// Band, tridiagonal, packed and indefinite systems, on the calling thread. A solve overwrites the
/// nrhs columns of B with the X of op(A) X = B. A negative info is the position of a wrong
/// argument.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?gbtrf: A = P L U for a band matrix, whose diagonals lie in the rows of AB below kl
/// spare ones. A positive info is the first column whose pivot is zero.
#define ZEB_GBTRF(name, T, R)                                                                 \
  void name(const int* m, const int* n, const int* kl, const int* ku, T* ab, const int* ldab, \
            int* ipiv, int* info)
ZEB_DECLARE_ALL(ZEB_GBTRF, zeb_lapack_, gbtrf)

/// zeb_lapack_?gbtrs: solves with the factors of ?gbtrf.
#define ZEB_GBTRS(name, T, R)                                                               \
  void name(const char* trans, const int* n, const int* kl, const int* ku, const int* nrhs, \
            const T* ab, const int* ldab, const int* ipiv, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_GBTRS, zeb_lapack_, gbtrs)

/// zeb_lapack_?pbtrs: solves with the Cholesky factor of a band matrix.
#define ZEB_PBTRS(name, T, R)                                                            \
  void name(const char* uplo, const int* n, const int* kd, const int* nrhs, const T* ab, \
            const int* ldab, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_PBTRS, zeb_lapack_, pbtrs)

/// zeb_lapack_?tbtrs: solves with a triangular band matrix. A positive info is the first diagonal
/// element that is zero.
#define ZEB_TBTRS(name, T, R)                                                                   \
  void name(const char* uplo, const char* trans, const char* diag, const int* n, const int* kd, \
            const int* nrhs, const T* ab, const int* ldab, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_TBTRS, zeb_lapack_, tbtrs)

/// zeb_lapack_?gttrs: solves with the pivoted LU factors of a tridiagonal matrix.
#define ZEB_GTTRS(name, T, R)                                                          \
  void name(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d, \
            const T* du, const T* du2, const int* ipiv, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_GTTRS, zeb_lapack_, gttrs)

/// zeb_lapack_?dttrsb: solves with a diagonally dominant tridiagonal A = L U, factored without
/// interchanges. L has ones on its diagonal and the n - 1 multipliers dl below it; U has the n
/// pivots d on its diagonal and the n - 1 elements du above it.
#define ZEB_DTTRSB(name, T, R)                                                         \
  void name(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d, \
            const T* du, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_DTTRSB, zeb_lapack_, dttrsb)

/// zeb_lapack_?pttrs: solves with a positive definite tridiagonal A = L D L'; e lies below the unit
/// diagonal of L. The complex members also take A = U' D U (uplo U), with e above that of U.
#define ZEB_PTTRS_REAL(name, T, R) \
  void name(const int* n, const int* nrhs, const R* d, const T* e, T* b, const int* ldb, int* info)
#define ZEB_PTTRS_COMPLEX(name, T, R)                                                      \
  void name(const char* uplo, const int* n, const int* nrhs, const R* d, const T* e, T* b, \
            const int* ldb, int* info)
ZEB_DECLARE_REAL(ZEB_PTTRS_REAL, zeb_lapack_, pttrs)
ZEB_DECLARE_COMPLEX(ZEB_PTTRS_COMPLEX, zeb_lapack_, pttrs)

/// zeb_lapack_?pptrf: the Cholesky factorization of a packed triangle, in place. A positive info is
/// the order of the first leading minor that is not positive definite.
#define ZEB_PPTRF(name, T, R) void name(const char* uplo, const int* n, T* ap, int* info)
ZEB_DECLARE_ALL(ZEB_PPTRF, zeb_lapack_, pptrf)

/// zeb_lapack_?pptrs: solves with the factor of ?pptrf.
#define ZEB_PPTRS(name, T, R)                                                                   \
  void name(const char* uplo, const int* n, const int* nrhs, const T* ap, T* b, const int* ldb, \
            int* info)
ZEB_DECLARE_ALL(ZEB_PPTRS, zeb_lapack_, pptrs)

/// zeb_lapack_?tptrs: solves with a packed triangular matrix. A positive info is the first diagonal
/// element that is zero.
#define ZEB_TPTRS(name, T, R)                                                                     \
  void name(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs, \
            const T* ap, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_TPTRS, zeb_lapack_, tptrs)

/// zeb_lapack_?lasyf, ?lahef: a panel of the Bunch-Kaufman factorization of a symmetric or
/// Hermitian matrix, with W n x nb for work. kb is the number of columns done: nb - 1 or nb, or n
/// if that is less. With n < 1 or nb < 2 nothing happens but that info is set to 0.
#define ZEB_LASYF(name, T, R)                                                             \
  void name(const char* uplo, const int* n, const int* nb, int* kb, T* a, const int* lda, \
            int* ipiv, T* w, const int* ldw, int* info)
ZEB_DECLARE_ALL(ZEB_LASYF, zeb_lapack_, lasyf)
ZEB_DECLARE_COMPLEX(ZEB_LASYF, zeb_lapack_, lahef)

/// zeb_lapack_?sytrs, ?hetrs: solves with the Bunch-Kaufman factors of such a matrix.
#define ZEB_SYTRS(name, T, R)                                                            \
  void name(const char* uplo, const int* n, const int* nrhs, const T* a, const int* lda, \
            const int* ipiv, T* b, const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_SYTRS, zeb_lapack_, sytrs)
ZEB_DECLARE_COMPLEX(ZEB_SYTRS, zeb_lapack_, hetrs)

/// zeb_lapack_?sptrs, ?hptrs: the same with packed factors.
#define ZEB_SPTRS(name, T, R)                                                                    \
  void name(const char* uplo, const int* n, const int* nrhs, const T* ap, const int* ipiv, T* b, \
            const int* ldb, int* info)
ZEB_DECLARE_ALL(ZEB_SPTRS, zeb_lapack_, sptrs)
ZEB_DECLARE_COMPLEX(ZEB_SPTRS, zeb_lapack_, hptrs)
