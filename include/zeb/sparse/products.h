/// Sums and products of sparse matrices, with a new handle or a dense matrix as their result.
///
/// - Operands are CSR or BSR handles of one format, element type and block size. Their rows may be
///   unsorted and hold a column twice.
/// - A new C owns its arrays. It is one-based, or has column-major blocks, only if all operands do.
///   Entries that cancel stay stored.
/// - The columns in a row of a product come in no particular order, though in the same one on any
///   number of threads. Call zeb_sparse_order_i4 if you need them sorted.
/// - An entry that needs the transpose of an operand leaves a copy of it on that handle, and sypr
///   leaves the full form of B on B. The first such call changes the handle, so it must not overlap
///   with another call on it. These copies are never refreshed.
/// - A dense C is not read if beta is 0. Leading dimensions are only tested for their sign.
#pragma once

#include "zeb/sparse/codes.h"

/// zeb_sparse_?_add_i4: C := alpha op(A) + B. CSR rows that list the same columns are added entry
/// by entry; elsewhere an entry of B adds into the first one of op(A) in its place. No other
/// entries are merged. The rows of C are sorted if those of both operands are.
#define ZEB_SPARSE_ADD(name, T, R)                                                   \
  int name(int operation, sparse_matrix_handle* a, T alpha, sparse_matrix_handle* b, \
           sparse_matrix_handle** c)
ZEB_DECLARE_ALL(ZEB_SPARSE_ADD, zeb_sparse_, _add_i4)

/// How much of a sparse product one call forms.
///
/// FULL, COUNT and PATTERN make a new C, which serves no product but the one that made it. FINISH
/// and FINISH_PATTERN take the C of an earlier call, destroy it and return another handle. A wrong
/// argument leaves that C as it was; any other failure destroys it and leaves null.
///
/// The patterns of the operands must not change between the stages; with more or fewer entries the
/// later one is INVALID. FINISH may be repeated for new values, also after C was ordered. For sypr
/// and syrk new values need new operand handles, since these two work on copies.
enum zeb_sparse_stage_request {
  ZEB_SPARSE_STAGE_FULL = 90,
  ZEB_SPARSE_STAGE_COUNT = 91,          ///< Only the lengths of the rows.
  ZEB_SPARSE_STAGE_FINISH = 92,         ///< The values, and the columns if C has none yet.
  ZEB_SPARSE_STAGE_PATTERN = 93,        ///< FULL without values; the operands need none either.
  ZEB_SPARSE_STAGE_FINISH_PATTERN = 94  ///< The columns, after COUNT.
};

/// C := A B, all at once if `request` is ZEB_SPARSE_STAGE_FULL. Export reads the result.
ZEB_DECLARE(int zeb_sparse_spmm_i4(sparse_matrix_handle* a, sparse_matrix_handle* b, int request,
                                   sparse_matrix_handle** c))

/// The upper triangle of C := A B A^H, or of A^H B A for both other operations. In BSR the diagonal
/// blocks of C are whole.
///
/// B is the Hermitian matrix of its LOWER or UPPER triangle, whichever type but GENERAL `descr_b`
/// names. It needs its values for every request, and under NON_UNIT all its diagonal entries, which
/// must be real.
ZEB_DECLARE(int zeb_sparse_sypr_i4(int operation, sparse_matrix_handle* a, sparse_matrix_handle* b,
                                   sparse_matrix_descr descr_b, int request,
                                   sparse_matrix_handle** c))

/// The same for C := A A^H or A^H A. Every request but COUNT forms columns and values anew.
ZEB_DECLARE(int zeb_sparse_syrk_i4(int operation, sparse_matrix_handle* a, int request,
                                   sparse_matrix_handle** c))

/// zeb_sparse_?_sp2md_i4: the dense C := alpha op(A) op(B) + beta C, on the calling thread. Both
/// descriptors must be GENERAL and, unlike elsewhere, say NON_UNIT too. It also serves two CSC
/// handles. BSR operands must be zero-based with row-major blocks, or one-based with column-major
/// ones.
#define ZEB_SPARSE_SP2MD(name, T, R)                                                               \
  int name(int operation_a, sparse_matrix_descr descr_a, sparse_matrix_handle* a, int operation_b, \
           sparse_matrix_descr descr_b, sparse_matrix_handle* b, T alpha, T beta, T* c,            \
           int layout, int ldc)
ZEB_DECLARE_ALL(ZEB_SPARSE_SP2MD, zeb_sparse_, _sp2md_i4)

/// zeb_sparse_?_syprd_i4: the dense C := alpha M B M^H + beta C, where M is A, or A^H for both
/// other operations. A is CSR. All of the dense B is read and all of C is written. B may be C,
/// which costs a copy of it. Their layouts must be equal, and any but ROW_MAJOR means column-major.
#define ZEB_SPARSE_SYPRD(name, T, R)                                                           \
  int name(int operation, sparse_matrix_handle* a, const T* b, int layout_b, int ldb, T alpha, \
           T beta, T* c, int layout_c, int ldc)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYPRD, zeb_sparse_, _syprd_i4)

/// zeb_sparse_?_syrkd_i4: the upper triangle of the dense C := alpha M M^H + beta C, with M as
/// above. Any layout but COLUMN_MAJOR means row-major. With M = A^H the rest of C is undefined
/// afterwards, and the last bits of the result may differ from run to run.
#define ZEB_SPARSE_SYRKD(name, T, R) \
  int name(int operation, sparse_matrix_handle* a, T alpha, T beta, T* c, int layout, int ldc)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD, zeb_sparse_, _syrkd_i4)
