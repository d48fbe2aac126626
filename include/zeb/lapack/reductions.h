/// Unitary reductions to condensed forms. All the work is the core's.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?labrd: reduces the first nb rows and columns of A to bidiagonal form, and returns
/// the X and Y with which the caller updates the rest: A := A - V Y' - X U'. X is m x nb and Y is
/// n x nb; d, e, tauq and taup get nb elements each.
#define ZEB_LABRD(name, T, R)                                                                     \
  void name(const int* m, const int* n, const int* nb, T* a, const int* lda, R* d, R* e, T* tauq, \
            T* taup, T* x, const int* ldx, T* y, const int* ldy)
ZEB_DECLARE_ALL(ZEB_LABRD, zeb_lapack_, labrd)

/// zeb_lapack_?sptrd (real), ?hptrd (complex): reduces a packed symmetric or Hermitian matrix to
/// the real tridiagonal matrix (d, e); the reflectors are left in AP and tau. d has n elements, e
/// and tau n - 1. A large matrix is reduced in a full copy and in parallel, if there is the memory.
#define ZEB_HPTRD(name, T, R) \
  void name(const char* uplo, const int* n, T* ap, R* d, R* e, T* tau, int* info)
ZEB_DECLARE_REAL(ZEB_HPTRD, zeb_lapack_, sptrd)
ZEB_DECLARE_COMPLEX(ZEB_HPTRD, zeb_lapack_, hptrd)

/// zeb_lapack_?gbbrdm: A = Q B P' for an m x n matrix with kl diagonals below and ku above the main
/// one. AB is a full array, of which only the band is read; it is overwritten with B, which is zero
/// but for a real upper bidiagonal block of order min(m, n). By vect, Q (m x m) is formed for Q or
/// B, P' (n x n) for P or B, and neither for N. The m x ncc matrix C becomes Q' C.
///
/// lwork is at least 2 (max(m, n) + kl + ku), or -1 to be told a length in work[0]. `reserved` is
/// not looked at, and is not counted in the position of a wrong argument.
#define ZEB_GBBRDM(name, T, R)                                                                  \
  void name(const char* vect, const void* reserved, const int* m, const int* n, const int* ncc, \
            const int* kl, const int* ku, T* ab, const int* ldab, T* q, const int* ldq, T* pt,  \
            const int* ldpt, T* c, const int* ldc, T* work, const int* lwork, int* info)
ZEB_DECLARE_ALL(ZEB_GBBRDM, zeb_lapack_, gbbrdm)

/// zeb_lapack_?gghrd (complex): reduces a pair with upper triangular B to Q' A Z upper Hessenberg
/// and Q' B Z upper triangular. Q and Z are left alone (N), formed (I) or multiplied on (V).
#define ZEB_GGHRD(name, T, R)                                                                   \
  void name(const char* compq, const char* compz, const int* n, const int* ilo, const int* ihi, \
            T* a, const int* lda, T* b, const int* ldb, T* q, const int* ldq, T* z,             \
            const int* ldz, int* info)
ZEB_DECLARE_COMPLEX(ZEB_GGHRD, zeb_lapack_, gghrd)

/// zeb_lapack_?hgeqz (complex): the eigenvalues alpha / beta of such a reduced pair by the QZ
/// iteration (job E), or its generalized Schur form as well (job S). lwork >= n, or -1 to be told a
/// length in work[0]; rwork holds n elements. A positive info says that it did not converge.
#define ZEB_HGEQZ(name, T, R)                                                                    \
  void name(const char* job, const char* compq, const char* compz, const int* n, const int* ilo, \
            const int* ihi, T* h, const int* ldh, T* t, const int* ldt, T* alpha, T* beta, T* q, \
            const int* ldq, T* z, const int* ldz, T* work, const int* lwork, R* rwork, int* info)
ZEB_DECLARE_COMPLEX(ZEB_HGEQZ, zeb_lapack_, hgeqz)
