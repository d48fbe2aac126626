/// The classic sparse BLAS: products and triangular solves with a sparse matrix A in one of six
/// storage formats, and sums and products of two CSR matrices. No argument is checked, and
/// no solve looks for a zero pivot.
///
/// Every format has four routines that take a descriptor, with A m x k (m x m in a solve):
///
///   mv  y := alpha op(A) x + beta y        sv  y := alpha inv(op(A)) x
///   mm  C := alpha op(A) B + beta C        sm  C := alpha inv(op(A)) B
///
/// B and C have n columns. Where beta is 0 the output is not read, and a solve may be given its
/// right-hand side as its output. All formats but skyline also have short forms for a square
/// matrix, without scalars and descriptor; those with `cspblas_` in their name are zero-based:
///
///   gemv  y := op(A) x      symv  y := A x, A symmetric      trsv  y := inv(op(A)) x, A triangular
///
/// `transa` is N for A, T for its transpose; any other letter asks for the conjugate transpose.
/// Of the descriptor `matdescra` four letters count:
///
///   type      G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal
///   triangle  L: the lower one defines the matrix; otherwise the upper one
///   diagonal  N: the stored one counts; otherwise it is all ones
///   indexing  C: zero-based, with B and C row-major; otherwise one-based and column-major
///
/// `uplo` and `diag` of the short forms are read like the second and third. Entries outside the
/// part that these letters name are ignored, as are the imaginary parts on a Hermitian diagonal.
/// Entries may come in any order, and those that share a place add up. All types but G are square
/// unless a format says more. A product with an unknown type adds nothing, and a solve takes every
/// type but T as D. The BSR and skyline headers tell where those formats read a letter otherwise.
#pragma once

#include "zeb/spblas/bsr.h"
#include "zeb/spblas/coo.h"
#include "zeb/spblas/csr.h"
#include "zeb/spblas/csr_algebra.h"
#include "zeb/spblas/dia.h"
#include "zeb/spblas/sky.h"
