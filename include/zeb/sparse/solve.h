/// Triangular and diagonal solves with a square matrix: y := alpha inv(op(A)) x, where x may be y.
///
/// They work on every format as it is. For many solves with a CSR matrix, announce each operation
/// and descriptor with zeb_sparse_set_sv_hint_i4 and optimize: trsv then runs on all threads where
/// the pattern allows, as that of a three-dimensional grid in its natural order does. That takes at
/// least 4 expected calls, a type other than GENERAL, the fill LOWER or UPPER, a memory hint other
/// than NONE, and no conjugate transpose. Both factors of an incomplete LU may lie in one handle,
/// with a hint each. After optimize
///
/// - the values must not change;
/// - parallel solves with the same triangle take turns when they overlap;
/// - the caller's thread count no longer counts: set it before, or limit the solves by an arena.
///
/// The types GENERAL to TRIANGULAR all mean the triangle that `fill` names. GENERAL takes a `fill`
/// of 0 for UPPER and a `diag` of 0 for UNIT. In BSR the triangle cuts through the diagonal blocks,
/// which the other types take whole; give BLOCK_TRIANGULAR a fill of LOWER or UPPER. A BSR matrix
/// must be zero-based with row-major blocks, or one-based with column-major.
///
/// A zero on the diagonal is reported by optimize after a hint for trsv on CSR or for trsm on BSR,
/// but not for GENERAL or the conjugate transpose. A solve may just divide by the zero.
#pragma once

#include "zeb/sparse/codes.h"

/// zeb_sparse_?_trsv_i4: for one vector.
#define ZEB_SPARSE_TRSV(name, T, R)                                                                \
  int name(int operation, T alpha, sparse_matrix_handle* a, sparse_matrix_descr descr, const T* x, \
           T* y)
ZEB_DECLARE_ALL(ZEB_SPARSE_TRSV, zeb_sparse_, _trsv_i4)

/// zeb_sparse_?_trsm_i4: for at least one column; with CSR and CSC the threads share the columns.
/// If x is y, ldx must be ldy. UNSUPPORTED are
///
/// - row-major operands with a one-based matrix, unless it is CSR;
/// - column-major operands with a zero-based BSR matrix;
/// - in BSR, the conjugate transpose of a triangle, which leaves alpha x in y;
/// - in BSR, BLOCK_DIAGONAL without an optimized hint. Such a hint is served for column-major
///   operands of either index base, and not for the conjugate transpose.
#define ZEB_SPARSE_TRSM(name, T, R)                                                                \
  int name(int operation, T alpha, sparse_matrix_handle* a, sparse_matrix_descr descr, int layout, \
           const T* x, int columns, int ldx, T* y, int ldy)
ZEB_DECLARE_ALL(ZEB_SPARSE_TRSM, zeb_sparse_, _trsm_i4)

/// The inspectors of trsv; that of BSR only sorts the rows. The last argument is not read.
ZEB_DECLARE(int zeb_sparse_optimize_csr_trsv_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                                int unused))
ZEB_DECLARE(int zeb_sparse_optimize_bsr_trsv_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                                int unused))
