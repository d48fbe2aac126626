/// Factorizations of many small matrices in the compact format of zeb/blas/compact.h.
///
/// They run on the calling thread, take their integers by value and check none. info is one int:
/// 0, or the number (from 1) of the first matrix that has a zero pivot or is not positive definite.
/// Such a matrix holds nothing of use afterwards; the others are not affected by it.
#pragma once

#include "zeb/blas/compact.h"
#include "zeb/types.h"

/// zeb_lapack_?getrfnp_compact: A = L U without interchanges, for each of nm m x n matrices.
#define ZEB_GETRFNP_COMPACT_WITH(name, Integer, R)                                              \
  void name(Integer layout, Integer m, Integer n, R* a, Integer lda, int* info, Integer format, \
            Integer nm)
#define ZEB_GETRFNP_COMPACT(name, T, R) ZEB_GETRFNP_COMPACT_WITH(name, int, R)
ZEB_DECLARE_ALL(ZEB_GETRFNP_COMPACT, zeb_lapack_, getrfnp_compact)

/// zeb_lapack_?getrinp_compact: replaces the factors of ?getrfnp_compact by the inverse of their
/// matrix. It needs no workspace; the query lwork = -1 only stores 1 in work[0].
#define ZEB_GETRINP_COMPACT_WITH(name, Integer, R)                                           \
  void name(Integer layout, Integer n, R* a, Integer lda, R* work, Integer lwork, int* info, \
            Integer format, Integer nm)
#define ZEB_GETRINP_COMPACT(name, T, R) ZEB_GETRINP_COMPACT_WITH(name, int, R)
ZEB_DECLARE_ALL(ZEB_GETRINP_COMPACT, zeb_lapack_, getrinp_compact)

/// zeb_lapack_?potrf_compact: ?potrf for each of nm matrices; uplo is ZEB_UPPER or ZEB_LOWER.
#define ZEB_POTRF_COMPACT_WITH(name, Integer, R)                                                   \
  void name(Integer layout, Integer uplo, Integer n, R* a, Integer lda, int* info, Integer format, \
            Integer nm)
#define ZEB_POTRF_COMPACT(name, T, R) ZEB_POTRF_COMPACT_WITH(name, int, R)
ZEB_DECLARE_ALL(ZEB_POTRF_COMPACT, zeb_lapack_, potrf_compact)
