/// One symmetric Gauss-Seidel step for A x = b, as a smoother or preconditioner. With the parts L,
/// D and U of a CSR matrix it solves
///
///   (L + D) x' = b - U alpha x,   then   (D + U) x = b - L x'.
///
/// So alpha is 1 to go on from x, as a smoother does, and 0 to start afresh whatever x holds, as a
/// preconditioner does. The operation must be PLAIN. b may be x, which costs a copy of it; y may
/// not. A missing or zero diagonal element gives INVALID. A GENERAL matrix stays on the calling
/// thread.
///
/// A symmetric or Hermitian matrix is one triangle with its mirror image or, with the fill FULL,
/// the matrix as stored. Except with a mirror image it may have more columns than rows: x is then
/// as long as a row, and the further entries count as alpha times their value.
///
/// After zeb_sparse_set_symgs_hint_i4 and optimize, steps with a SYMMETRIC, NON_UNIT descriptor run
/// on all threads where the pattern allows. Nothing is reordered, so the thread count changes only
/// the rounding. FULL takes least memory; it needs a symmetric pattern, but no symmetric values.
/// Such a step also scales the further entries of x. Steps and parallel triangular solves on one
/// handle may overlap: they take turns. The values must not change after optimize.
#pragma once

#include "zeb/sparse/codes.h"

/// zeb_sparse_?_symgs_i4.
#define ZEB_SPARSE_SYMGS(name, T, R)                                                               \
  int name(int operation, sparse_matrix_handle* a, sparse_matrix_descr descr, T alpha, const T* b, \
           T* x)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYMGS, zeb_sparse_, _symgs_i4)

/// zeb_sparse_?_symgs_mv_i4: also y := A x for the new x, at half the cost of a product. In y too
/// the further entries of x count as alpha times their old value.
#define ZEB_SPARSE_SYMGS_MV(name, T, R)                                                            \
  int name(int operation, sparse_matrix_handle* a, sparse_matrix_descr descr, T alpha, const T* b, \
           T* x, T* y)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYMGS_MV, zeb_sparse_, _symgs_mv_i4)

/// The inspector of both entries, under the name of either. The last argument is not read.
ZEB_DECLARE(int zeb_sparse_optimize_csr_symgs_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                                 int unused))
ZEB_DECLARE(int zeb_sparse_optimize_csr_symgs_mv_i4(sparse_matrix_handle* a,
                                                    sparse_hint_record* hint, int unused))
