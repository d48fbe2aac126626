/// The threaded BLAS. Every argument is passed by address unless a routine says otherwise, and
/// none is checked.
///
/// The options are single letters, in either case:
///
///   trans, transa, transb   op(A) is  N: A   T: its transpose   C: its conjugate transpose
///   uplo                    U: the upper triangle is given or wanted   L: the lower one
///   side                    L: A stands on the left of the product   R: on the right
///   diag                    N: the diagonal is read   U: it is not, and counts as ones
///
/// A matrix comes with its leading dimension (lda for A), the distance between its columns; a
/// vector with its increment (incx for x), the distance between its elements. A negative increment
/// walks backwards: the address given is the lowest, that of the last element. Such a vector must
/// span fewer than 2^30 elements.
///
/// Products and triangular solves are shared among threads from order 8 on, and up to order 50 that
/// takes several times as long as on one. Before a loop over small problems, call
/// zeb_serv_set_num_threads_local(1).
#pragma once

#include "zeb/blas/batch.h"
#include "zeb/blas/compact.h"
#include "zeb/blas/gemm_variants.h"
#include "zeb/blas/integer.h"
#include "zeb/blas/level1.h"
#include "zeb/blas/level2.h"
#include "zeb/blas/level3.h"
#include "zeb/blas/packed.h"
