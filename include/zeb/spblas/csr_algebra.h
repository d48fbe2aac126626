/// Sums and products of two one-based CSR matrices, each given by its values, their columns and its
/// row pointers (a, ja, ia). `trans` is N for the matrix itself, C for its conjugate transpose, and
/// any other letter for its transpose. All routines run on the calling thread.
///
/// A sparse result is built as `request` says:
///
///   0  all of it, in arrays c and jc of `nzmax` entries
///   1  only its row pointers ic; the last one, less 1, is the number of entries
///   2  only c and jc, along the row pointers of an earlier call
///
/// `info` is then 0; or the first row (from 1) that did not fit the arrays or a 32-bit row pointer;
/// or -1 when work memory was refused. Requests 0 and 1 leave the rows that were not built empty.
#pragma once

#include "zeb/types.h"

/// zeb_spblas_zeb_?csradd: C := A + beta op(B), with A and C m x n. Whatever `sort` says, the rows
/// of A and B may be in any order and those of C are sorted by column.
#define ZEB_CSRADD(name, T, R)                                                                  \
  void name(const char* trans, const int* request, const int* sort, const int* m, const int* n, \
            const T* a, const int* ja, const int* ia, const T* beta, const T* b, const int* jb, \
            const int* ib, T* c, int* jc, int* ic, const int* nzmax, int* info)
ZEB_DECLARE_ALL(ZEB_CSRADD, zeb_spblas_zeb_, csradd)

/// zeb_spblas_zeb_?csrmultcsr: C := op(A) B, with A m x n and k columns in B. The product needs no
/// order in the rows; `sort` asks for these to be sorted by column, A and B in place:
///
///   1  A, C      2  B, C      3  A, B, C      7  none
///   4  A         5  B         6  A, B         any other value: C
///
/// The rows of a transposed product are always sorted.
#define ZEB_CSRMULTCSR(name, T, R)                                                              \
  void name(const char* trans, const int* request, const int* sort, const int* m, const int* n, \
            const int* k, T* a, int* ja, const int* ia, T* b, int* jb, const int* ib, T* c,     \
            int* jc, int* ic, const int* nzmax, int* info)
ZEB_DECLARE_ALL(ZEB_CSRMULTCSR, zeb_spblas_zeb_, csrmultcsr)

/// zeb_spblas_zeb_?csrmultd: the same product into a dense column-major C.
#define ZEB_CSRMULTD(name, T, R)                                                          \
  void name(const char* trans, const int* m, const int* n, const int* k, const T* a,      \
            const int* ja, const int* ia, const T* b, const int* jb, const int* ib, T* c, \
            const int* ldc)
ZEB_DECLARE_ALL(ZEB_CSRMULTD, zeb_spblas_zeb_, csrmultd)
