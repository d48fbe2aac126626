/// Least squares by sparse QR: A P = Q R for a real, general CSR matrix with at least as many rows
/// as columns. For one right-hand side b this does everything:
///
///   zeb_sparse_d_qr_i4(ZEB_SPARSE_PLAIN, a, general, ZEB_SPARSE_ROW_MAJOR, 1, x, 1, b, 1);
///
/// A well-conditioned fit is several times as fast by the normal equations A'A x = A'b: syrk with
/// ZEB_SPARSE_TRANSPOSED makes the upper triangle of A'A, and the direct solver takes its arrays,
/// which export lends.
///
/// Step by step, a program calls
///
///   1. reorder, once for a pattern,
///   2. set_qr_hint, if columns may depend on each other,
///   3. factorize, for each set of values,
///   4. solve, or qmult and then rsolve, for each right-hand side.
///
/// - The factors hang on the handle until it is destroyed. Solves on one handle may overlap, and
///   then take turns; the other calls change the handle, and must not overlap with any.
/// - The factorization runs on all threads, and its result does not depend on their number. One
///   full row of A makes R full.
/// - Dependent columns are not reported: without the hint x is then huge and no minimum, or holds
///   infinities or NaN. A small multiple of the identity, as further rows of A, makes the columns
///   independent.
/// - A row with a large weight, as for a constraint, may cost the fit of the other rows as many
///   digits as the weight has. With 1e8, single precision has none left.
/// - Refused memory is FAILED, but NO_MEMORY for the first arrays of reorder and of the solves.
///   After any failure the handle can be reordered again, and x is as it was.
/// - A step that comes before the one it needs, or after that one has failed, is NULL_ARGUMENT.
#pragma once

#include "zeb/sparse/codes.h"

/// Orders the columns and analyses the pattern; it forgets the hint and all earlier factors.
///
/// More columns than rows are INVALID; other formats and matrix types UNSUPPORTED. A complex
/// matrix, one without values, and one whose A'A has more entries than an int counts are FAILED.
ZEB_DECLARE(int zeb_sparse_qr_reorder_i4(sparse_matrix_handle* a, sparse_matrix_descr descr))

/// Has the factorizations until the next reorder detect dead columns, which get 0 in x. Reorder
/// chooses this itself where it finds a group of columns with too few rows.
///
/// A column is dead if those before it make it up to within rounding. With m rows and n columns,
/// less than 4.5e-15 sqrt(n + m / 4) of it is then its own, or in single precision less than
/// 2.4e-7 sqrt(n + m / 4). Where others make it up by large factors, as in a network of distances
/// without a datum, it can be as many times more, but never more than a 100,000th of the column, or
/// in single precision a 200th.
///
/// - Single precision needs care: with 10,000 rows and a few columns, the first bound is an
///   80,000th. Subtract the mean from dates and the like, and keep the weights of rows within 1e5
///   of each other.
/// - The hint can cost the fit of exact data where columns depend on each other to within rounding.
///   In single precision the powers of t up to 12 do if t runs from 0 to 1, but not from -1 to 1.
/// - A dependent column can still live, and x be huge, in a wide network in single precision and
///   where the factors are beyond 1e9. Hold enough points there.
ZEB_DECLARE(int zeb_sparse_set_qr_hint_i4(sparse_matrix_handle* a))

/// zeb_sparse_?_qr_factorize_i4: factorizes the handle's values or, unless null, `alt_values`.
/// These follow the handle's present order of entries, which export shows, and which order and
/// optimize may change.
#define ZEB_SPARSE_QR_FACTORIZE(name, T, R) int name(sparse_matrix_handle* a, const T* alt_values)
ZEB_DECLARE_REAL(ZEB_SPARSE_QR_FACTORIZE, zeb_sparse_, _qr_factorize_i4)

/// zeb_sparse_?_qr_solve_i4: the x that minimizes |b - A x|. Its elements for columns without
/// entries are not written, and `alt_values` is not read.
///
/// The operation must be PLAIN, and x and b are one contiguous vector each: COLUMN_MAJOR with more
/// than one column and ROW_MAJOR with `ldx` above 1 are UNSUPPORTED. Beyond that, `columns` must
/// be positive and the leading dimensions not negative, and they are ignored.
#define ZEB_SPARSE_QR_SOLVE(name, T, R)                                                          \
  int name(int operation, sparse_matrix_handle* a, const T* alt_values, int layout, int columns, \
           T* x, int ldx, const T* b, int ldb)
ZEB_DECLARE_REAL(ZEB_SPARSE_QR_SOLVE, zeb_sparse_, _qr_solve_i4)

/// The two halves of a solve. The vector between them has an element for each row of A: some rows
/// stand for those of R, and the others hold 0.
///
///   zeb_sparse_?_qr_qmult_i4   x := the part of Q'b that belongs to R
///   zeb_sparse_?_qr_rsolve_i4  x := P inv(R) b
#define ZEB_SPARSE_QR_HALF(name, T, R)                                                     \
  int name(int operation, sparse_matrix_handle* a, int layout, int columns, T* x, int ldx, \
           const T* b, int ldb)
ZEB_DECLARE_REAL(ZEB_SPARSE_QR_HALF, zeb_sparse_, _qr_qmult_i4)
ZEB_DECLARE_REAL(ZEB_SPARSE_QR_HALF, zeb_sparse_, _qr_rsolve_i4)

/// zeb_sparse_?_qr_i4: reorder, factorize and solve. More solves may follow.
#define ZEB_SPARSE_QR(name, T, R)                                                         \
  int name(int operation, sparse_matrix_handle* a, sparse_matrix_descr descr, int layout, \
           int columns, T* x, int ldx, const T* b, int ldb)
ZEB_DECLARE_REAL(ZEB_SPARSE_QR, zeb_sparse_, _qr_i4)
