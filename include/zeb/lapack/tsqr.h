/// The QR factorization of a matrix with far more rows than columns, and the product with its Q.
///
/// The m rows are dealt into P leaves of consecutive rows, m / P each and one more for the first
/// m % P. A leaf is factored as a chain of blocks: its first MB rows, then chunks of MB - n rows,
/// each stacked under the triangle that the chain has so far. The top QR joins the P triangles:
///
///   Q = diag(Q_0, ..., Q_P-1) Q_top,   Q_j = (first block) (chunk 1) (chunk 2) ...
///
/// where Q_top acts on the first n rows of all leaves. Every block, and the top QR, is a product of
/// n reflectors I - tau v v'. In A, column i holds the v of reflector i
///
///   of a first block   below the block's diagonal, with its 1 implied on it, as ?geqrf stores it
///   of a chunk         in the chunk's rows, with its 1 implied in row i of the leaf
///   of the top QR      in rows 0 to i of all leaves but the first, with its 1 implied in row i
///
/// and R lies in the upper triangle of the first leaf. The array T, counted from 0, holds
///
///   T[0] ... T[4]      its own length, the tag 2, n, MB and P, in the real parts
///   from T[5]          the n tau of the top QR
///   from T[5 + n]      for each leaf (m / P / (MB - n) + 1) n elements: n tau for each block
///
/// MB and P depend on the threads at the time of the factorization; any number may apply it.
///
/// work[0] receives the length of workspace that a call needs, cut at what an int can say. With a
/// shorter one the routine takes memory of its own. Errors only set `info` and print nothing.
#pragma once

#include "zeb/types.h"

/// zeb_lapack_?getsqr: A = Q R, with A m x n and m >= n. Every call writes T[0] to T[4] and
/// work[0]; with tsize = -1 or lwork = -1 it does nothing else. A is untouched if info is
///
///   -2  0 < m < n
///   -4  lda < m
///   -6  tsize is below T[0]
///   -8  lwork is too short and memory is refused
#define ZEB_GETSQR(name, T, R)                                                                 \
  void name(const int* m, const int* n, T* a, const int* lda, T* t, const int* tsize, T* work, \
            const int* lwork, int* info)
ZEB_DECLARE_ALL(ZEB_GETSQR, zeb_lapack_, getsqr)

/// zeb_lapack_?gemtsqr: C := op(Q) C for side L, C op(Q) for side R, with C m x n. op(Q) is Q for
/// trans N and its adjoint for trans T (real) or C (complex); other letters leave C as it is. A and
/// T are what ?getsqr made of a matrix of k columns and m (side L) or n rows; they are only read,
/// and tsize not at all. lwork = -1 only asks for work[0], and needs T but neither A nor C. C is
/// untouched if info is
///
///    -7  lda is below the number of rows of A
///    -8  the header of T cannot stem from a matrix of this size; work[0] is not set
///   -11  ldc < m
///   -13  lwork is too short and memory is refused
///
/// The header does not record the number of rows, so a factor of another height may pass: the
/// product is then meaningless, but stays within the arrays.
#define ZEB_GEMTSQR(name, T, R)                                                             \
  void name(const char* side, const char* trans, const int* m, const int* n, const int* k,  \
            const T* a, const int* lda, const T* t, const int* tsize, T* c, const int* ldc, \
            T* work, const int* lwork, int* info)
ZEB_DECLARE_ALL(ZEB_GEMTSQR, zeb_lapack_, gemtsqr)
