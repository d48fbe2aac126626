/// Eigenvalues and eigenvectors of a real symmetric tridiagonal matrix with the diagonal d and the
/// off-diagonal e, on the calling thread.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?stein (real): the eigenvectors of m given eigenvalues, by inverse iteration. The
/// matrix falls into blocks, of which block k ends with row isplit(k); w(j) belongs to block
/// iblock(j), and w is sorted by blocks and ascends within each. Column j of Z gets norm 1 and a
/// positive largest element. work holds 5 n elements and iwork n. A positive info counts the
/// vectors that did not converge, and ifail(1) to ifail(info) name them.
#define ZEB_STEIN(name, T, R)                                                                  \
  void name(const int* n, const T* d, const T* e, const int* m, const T* w, const int* iblock, \
            const int* isplit, T* z, const int* ldz, T* work, int* iwork, int* ifail, int* info)
ZEB_DECLARE_REAL(ZEB_STEIN, zeb_lapack_, stein)

/// zeb_lapack_?laed0: all eigenvalues, into d, by divide and conquer. By icompq, Q is not used (0),
/// is the qsiz x n matrix that reduced a full matrix and becomes its eigenvectors (1), or is the
/// identity and becomes those of the tridiagonal one (2). The complex members do what 1 does.
/// e is destroyed, and qstore is work of n columns for icompq 1. ldqs >= n in any case.
///
/// With lg the least integer for which 2^lg >= n, work (or rwork) holds 1 + 3 n + 2 n lg + n^2 +
/// 2 n max(n, qsiz) elements and iwork 7 + 6 n + 5 n lg; for icompq 2, 4 n + n^2 and 3 + 5 n will
/// do. A positive info says that an eigenvalue did not converge.
#define ZEB_LAED0_REAL(name, T, R)                                                              \
  void name(const int* icompq, const int* qsiz, const int* n, R* d, R* e, T* q, const int* ldq, \
            T* qstore, const int* ldqs, R* work, int* iwork, int* info)
#define ZEB_LAED0_COMPLEX(name, T, R)                                                   \
  void name(const int* qsiz, const int* n, R* d, R* e, T* q, const int* ldq, T* qstore, \
            const int* ldqs, R* rwork, int* iwork, int* info)
ZEB_DECLARE_REAL(ZEB_LAED0_REAL, zeb_lapack_, laed0)
ZEB_DECLARE_COMPLEX(ZEB_LAED0_COMPLEX, zeb_lapack_, laed0)

/// zeb_lapack_?laed2 (real): merges the eigenvalues of two halves, the first of order n1, that the
/// update rho z z' couples, and deflates; k of them are left for ?laed3.
#define ZEB_LAED2(name, T, R)                                                                    \
  void name(int* k, const int* n, const int* n1, T* d, T* q, const int* ldq, int* indxq, T* rho, \
            T* z, T* dlamda, T* w, T* q2, int* indx, int* indxc, int* indxp, int* coltyp,        \
            int* info)
ZEB_DECLARE_REAL(ZEB_LAED2, zeb_lapack_, laed2)

/// zeb_lapack_?laed3 (real): finds those k roots of the secular equation and their eigenvectors.
#define ZEB_LAED3(name, T, R)                                                                    \
  void name(const int* k, const int* n, const int* n1, T* d, T* q, const int* ldq, const T* rho, \
            T* dlamda, const T* q2, const int* indx, const int* ctot, T* w, T* s, int* info)
ZEB_DECLARE_REAL(ZEB_LAED3, zeb_lapack_, laed3)
