/// What symmetric eigensolvers and the SVD are made of: rotations, reductions and shifted solves.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?lasr3 (real): applies k sequences of plane rotations to the m x n matrix A, one
/// after the other and each as LAPACK's ?lasr would. Side L rotates rows, any other side columns.
/// Sequence j (from 1) has its cosines in column 2j - 1 of `cs` and its sines in column 2j, one row
/// for each of the m - 1 (side L) or n - 1 rotations. With pivot V, the only one that runs in
/// parallel, rotation i turns the rows or columns i and i + 1 from (x, y) into (c x + s y,
/// c y - s x). Direction F begins with rotation 1, and B with the last one.
///
/// `work` holds 4 k^2 + k n elements for side L, else 4 k^2 + k m. The last two arguments go to the
/// core's serial routine, and this core does not look at them.
///
/// zeb_lapack_?lasr3_csd: always the core's serial routine of that name.
#define ZEB_LASR3(name, T, R)                                                                    \
  void name(const char* side, const char* pivot, const char* direct, const int* m, const int* n, \
            const int* k, const T* cs, const int* ldcs, T* a, const int* lda, T* work,           \
            void* reserved1, void* reserved2)
ZEB_DECLARE_REAL(ZEB_LASR3, zeb_lapack_, lasr3)
ZEB_DECLARE_REAL(ZEB_LASR3, zeb_lapack_, lasr3_csd)

/// zeb_lapack_?sbrdbn (real), ?hbrdbn (complex): the diagonal d and the off-diagonal e of a real
/// tridiagonal matrix similar to a symmetric or Hermitian band matrix with kd off-diagonals. It
/// runs on all threads of the scheduler, and their number does not change the result.
///
/// `ab` is overwritten and has ldab >= 2 kd rows, kd - 1 of them as room for fill-in. Counted from
/// 1, A(i, j) lies in column j, in row 2 kd + i - j for uplo U and in row 1 + i - j for L; with
/// kd = 0 the diagonal is row 1.
///
/// work(1) receives the workspace size, about n^2 / kd bytes in elements of `work`, and lwork = -1
/// asks for nothing else. What does not fit into `work` comes from the heap. `info` is 0, -i for a
/// wrong argument i, or -100 when memory is refused; nothing is printed.
#define ZEB_HBRDBN(name, T, R)                                                                 \
  void name(const char* uplo, const int* n, const int* kd, T* ab, const int* ldab, R* d, R* e, \
            T* work, const int* lwork, int* info)
ZEB_DECLARE_REAL(ZEB_HBRDBN, zeb_lapack_, sbrdbn)
ZEB_DECLARE_COMPLEX(ZEB_HBRDBN, zeb_lapack_, hbrdbn)

/// zeb_lapack_?sbrdbm (real), ?hbrdbm (complex): the core's serial band reduction, which can also
/// form Q. With this core it is LAPACK's ?sbtrd or ?hbtrd, in LAPACK's band storage, and
/// lwork >= max(1, n) or the query -1.
#define ZEB_HBRDBM(name, T, R)                                                            \
  void name(const char* vect, const char* uplo, const int* n, const int* kd, T* ab,       \
            const int* ldab, R* d, R* e, T* q, const int* ldq, T* work, const int* lwork, \
            int* info)
ZEB_DECLARE_REAL(ZEB_HBRDBM, zeb_lapack_, sbrdbm)
ZEB_DECLARE_COMPLEX(ZEB_HBRDBM, zeb_lapack_, hbrdbm)

/// zeb_lapack_?latrd: reduces the last nb columns (uplo U) or the first nb (any other uplo) of a
/// symmetric or Hermitian matrix to tridiagonal form, and returns the n x nb matrix W with which
/// the rest is updated as A := A - V W' - W V'. As in LAPACK, the reflectors' vectors V replace the
/// reduced columns beside the diagonal, their leading 1 included. Column i (from 1) leaves its
/// off-diagonal entry and its reflector's factor in e and tau, at i - 1 for uplo U and else at i.
/// The caller keeps nb <= n; nothing is checked.
#define ZEB_LATRD(name, T, R)                                                                  \
  void name(const char* uplo, const int* n, const int* nb, T* a, const int* lda, R* e, T* tau, \
            T* w, const int* ldw)
ZEB_DECLARE_ALL(ZEB_LATRD, zeb_lapack_, latrd)

/// zeb_lapack_?sytrd (real), ?hetrd (complex): reduces a symmetric or Hermitian matrix to real
/// tridiagonal form T = Q' A Q, as LAPACK's routine of that name. d (n) and e (n - 1) receive the
/// diagonal and the off-diagonal; Q stays as reflectors in the triangle U or L and in tau (n - 1).
/// Any lwork >= 1 will do, and lwork = -1 only asks for the best size, in work(1). `info` is 0, or
/// -i for a wrong argument i.
#define ZEB_HETRD(name, T, R)                                                                  \
  void name(const char* uplo, const int* n, T* a, const int* lda, R* d, R* e, T* tau, T* work, \
            const int* lwork, int* info)
ZEB_DECLARE_REAL(ZEB_HETRD, zeb_lapack_, sytrd)
ZEB_DECLARE_COMPLEX(ZEB_HETRD, zeb_lapack_, hetrd)

/// zeb_lapack_?latrsm_uxny (complex): solves m shifted upper triangular systems of falling order,
/// as the eigenvectors of a Schur form ask for, on all threads of the scheduler. System c (from 1)
/// has the shift w(c) and its right-hand side b in column c of `x`, where the solution replaces it:
///
///   trans N   tscal (B - w(c) I) x = scale(c) b    B and x in rows 1 to n - m + c
///   else      (B - w(c) I)^H x = scale(c) b        B and x in rows c to n
///
/// B is that diagonal block of A. As in ?latrs, scale(c) keeps x from overflowing, cnorm(j) bounds
/// the norm of column j of tscal A above the diagonal, and `tscal` brings A into range. A shifted
/// diagonal entry smaller than max(smin, eps |w(c)|) counts as that number.
#define ZEB_LATRSM_UXNY(name, T, R)                                                          \
  void name(const char* trans, const int* n, const int* m, const T* a, const int* lda, T* x, \
            const int* ldx, R* scale, const R* cnorm, const T* w, const R* smin, const R* tscal)
ZEB_DECLARE_COMPLEX(ZEB_LATRSM_UXNY, zeb_lapack_, latrsm_uxny)
