/// A sparse matrix times a vector or a dense matrix.
///
/// - Every call works on a handle as it was created. One that is repeated gains from a hint and
///   zeb_sparse_optimize_i4: a general CSR matrix may then be kept in slices or diagonals, a
///   transposed one as a copy, a symmetric one in full.
/// - The calls only read the handle, so any number of them may overlap. x may be y, which costs
///   a copy of it; otherwise the two must not overlap.
/// - If beta is 0, y is not read. After a failure it is untouched.
/// - The imaginary part of a Hermitian diagonal is ignored. In slices and diagonals a stored zero
///   is no entry: it does not pass on a NaN of x.
/// - COO runs on the calling thread. The last bits of a symmetric, Hermitian or transposed product
///   that has no executor depend on the number of threads.
#pragma once

#include "zeb/sparse/codes.h"

/// zeb_sparse_?_mv_i4: y := alpha op(A) x + beta y.
///
/// COO knows no blocks and takes BLOCK_DIAGONAL as GENERAL. If A is not square, SYMMETRIC and
/// HERMITIAN are INVALID; so are, except in COO, a unit diagonal, and a diagonal type unless y goes
/// with the stored rows (in CSC: with the stored columns).
///
/// A SYMMETRIC matrix with the fill FULL is its upper triangle. But once symgs is prepared for that
/// descriptor, PLAIN calls without a hint of their own multiply by both triangles as they are
/// stored.
#define ZEB_SPARSE_MV(name, T, R)                                                            \
  int name(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr, \
           const T* x, T beta, T* y)
ZEB_DECLARE_ALL(ZEB_SPARSE_MV, zeb_sparse_, _mv_i4)

/// zeb_sparse_?_dotmv_i4: the same, and d := the sum of conj(x) y over the length of the new y. So
/// x must be at least as long as y. BSR must be zero-based with row-major blocks, or one-based with
/// column-major ones.
#define ZEB_SPARSE_DOTMV(name, T, R)                                                         \
  int name(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr, \
           const T* x, T beta, T* y, T* d)
ZEB_DECLARE_ALL(ZEB_SPARSE_DOTMV, zeb_sparse_, _dotmv_i4)

/// zeb_sparse_?_dot_i4: d := the sum of conj(x) y, on the calling thread.
#define ZEB_SPARSE_DOT(name, T, R) void name(int n, const T* x, const T* y, T* d)
ZEB_DECLARE_ALL(ZEB_SPARSE_DOT, zeb_sparse_, _dot_i4)

/// zeb_sparse_?_mm_i4: Y := alpha op(A) X + beta Y, where X and Y have `layout` and at least one
/// column. Leading dimensions are only tested for their sign.
///
/// CSR serves every call; zeb_sparse_convert_csr_i4 leads there from the other formats. These want
/// ROW_MAJOR if they are zero-based and COLUMN_MAJOR if one-based, or the call is UNSUPPORTED:
///
/// - COO and CSC always. They know no blocks and take both block types as GENERAL.
/// - BSR unless the call was optimized, or is PLAIN and GENERAL over one array of pointers. Its
///   blocks must be as for dotmv, and a complex TRIANGULAR one has no CONJUGATE_TRANSPOSED.
///
/// A BSR matrix that is not square has its diagonal and mirror image within its shorter side. In
/// the other formats SYMMETRIC and HERMITIAN are then INVALID, a diagonal type unless Y goes with
/// the stored rows (in CSC: with the stored columns), and in COO a transposed triangle.
#define ZEB_SPARSE_MM(name, T, R)                                                            \
  int name(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr, \
           int layout, const T* x, int columns, int ldx, T beta, T* y, int ldy)
ZEB_DECLARE_ALL(ZEB_SPARSE_MM, zeb_sparse_, _mm_i4)

/// The inspectors that zeb_sparse_optimize_i4 calls for these products. They use a transposed copy
/// that the handle has, but make none. The last argument is not read.
#define ZEB_SPARSE_PRODUCT_INSPECTOR(name) \
  int name(sparse_matrix_handle* a, sparse_hint_record* hint, int unused)
ZEB_DECLARE(ZEB_SPARSE_PRODUCT_INSPECTOR(zeb_sparse_optimize_csr_mv_i4))
ZEB_DECLARE(ZEB_SPARSE_PRODUCT_INSPECTOR(zeb_sparse_optimize_csr_dotmv_i4))
ZEB_DECLARE(ZEB_SPARSE_PRODUCT_INSPECTOR(zeb_sparse_optimize_csr_mm_i4))
ZEB_DECLARE(ZEB_SPARSE_PRODUCT_INSPECTOR(zeb_sparse_optimize_bsr_mv_i4))
ZEB_DECLARE(ZEB_SPARSE_PRODUCT_INSPECTOR(zeb_sparse_optimize_bsr_mm_i4))
