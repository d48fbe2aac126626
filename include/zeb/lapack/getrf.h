/// LU factorizations. L has a unit diagonal, which is not stored; L and U overwrite A.
#pragma once

#include "zeb/types.h"

/// The `info` of a factorization that a kernel broke off for want of memory. The matrix is then
/// partly factored and of no use.
#define ZEB_INFO_KERNEL_FAILED (-1002)

/// zeb_lapack_?getrf: A = P L U with partial pivoting, for an m x n matrix, in parallel. Row i was
/// exchanged with row ipiv(i), for i = 1 to min(m, n). A positive info is the first column whose
/// pivot is exactly zero; the factorization is complete all the same. The only negative info is
/// ZEB_INFO_KERNEL_FAILED: no argument is checked, and m or n below 1 only sets info to 0.
#define ZEB_GETRF(name, T, R) \
  void name(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info)
ZEB_DECLARE_ALL(ZEB_GETRF, zeb_lapack_, getrf)

/// zeb_lapack_?getrfnpi: eliminates the first nfact <= min(m, n) columns without interchanges, on
/// the calling thread, and leaves their Schur complement in the rest of A. A positive info is the
/// first column whose pivot is zero, a negative one the position of a wrong argument.
#define ZEB_GETRFNPI(name, T, R) \
  void name(const int* m, const int* n, const int* nfact, T* a, const int* lda, int* info)
ZEB_DECLARE_ALL(ZEB_GETRFNPI, zeb_lapack_, getrfnpi)
