/// The life of a handle: create, announce its use, optimize, destroy.
///
/// - A handle copies nothing when it is created: the arrays must outlive it. Only
///   zeb_sparse_order_i4 writes to them.
/// - Its integers are 32-bit, unlike NumPy's default. 64-bit pointers are refused as a rule, but
///   64-bit indices silently make another matrix.
/// - Copies that it makes later are never refreshed. Changed values need a new handle.
/// - Calls that only read a handle may overlap. These change it, and must not overlap with any
///   other call on it: the setters, optimize, order, export, convert_csr, the copies of
///   `convert.h`, and every sum or product of two matrices that transposes it.
/// - The eigensolvers optimize A at their first call, and later only for products that are new to
///   it. They may overlap with each other on one handle: such a call waits until it is alone.
#pragma once

#include "zeb/sparse/codes.h"

/// zeb_sparse_?_create_csr_i4: row i holds the entries from starts[i] up to ends[i], each a column
/// in `indices` and an element of `values`; all count from `indexing`. With one array of rows + 1
/// pointers pass `starts + 1` as `ends`, which is the fastest form. Otherwise the rows may lie
/// anywhere, as long as no two overlap.
///
/// Rows may be unsorted, and entries that share a place add up. Null `values` make a pattern, which
/// can be converted but not multiplied, unless there are no entries. Every pointer and index is
/// checked here, and nowhere else.
///
/// zeb_sparse_?_create_csc_i4: the same by columns; `indices` holds rows.
#define ZEB_SPARSE_CREATE(name, T, R)                                                          \
  int name(sparse_matrix_handle** a, int indexing, int rows, int cols, int* starts, int* ends, \
           int* indices, T* values)
ZEB_DECLARE_ALL(ZEB_SPARSE_CREATE, zeb_sparse_, _create_csr_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_CREATE, zeb_sparse_, _create_csc_i4)

/// zeb_sparse_?_create_bsr_i4: as CSR, where an entry is a square block whose elements follow each
/// other in `layout`. Some products and solves want row-major blocks zero-based and column-major
/// ones one-based.
#define ZEB_SPARSE_CREATE_BSR(name, T, R)                                                      \
  int name(sparse_matrix_handle** a, int indexing, int layout, int block_rows, int block_cols, \
           int block_size, int* starts, int* ends, int* indices, T* values)
ZEB_DECLARE_ALL(ZEB_SPARSE_CREATE_BSR, zeb_sparse_, _create_bsr_i4)

/// zeb_sparse_?_create_coo_i4: `nnz` entries in any order, each with its row and column.
#define ZEB_SPARSE_CREATE_COO(name, T, R)                                       \
  int name(sparse_matrix_handle** a, int indexing, int rows, int cols, int nnz, \
           const int* row_indx, const int* col_indx, const T* values)
ZEB_DECLARE_ALL(ZEB_SPARSE_CREATE_COO, zeb_sparse_, _create_coo_i4)

/// Frees the handle and all that it owns; never the caller's arrays.
ZEB_DECLARE(int zeb_sparse_destroy_i4(sparse_matrix_handle* a))

/// Whether optimize may turn a general matrix into slices or diagonals, which multiply faster, and
/// prepare trsv for threads. A new handle has AGGRESSIVE. With NONE, optimize still copies the
/// matrix for transposed and symmetric products, symgs, transposed trsv and trsv on unsorted rows,
/// and for every hint if `ends` is not `starts + 1`.
enum zeb_sparse_memory_hint { ZEB_SPARSE_MEMORY_NONE = 80, ZEB_SPARSE_MEMORY_AGGRESSIVE = 81 };
ZEB_DECLARE(int zeb_sparse_set_memory_hint_i4(sparse_matrix_handle* a, int memory_hint))

/// Two values of `expected_calls` choose that storage: slices of rows of equal length for mv and
/// dotmv, or diagonals for mv.
enum zeb_sparse_storage_request { ZEB_SPARSE_CALLS_FOR_ESB = 199, ZEB_SPARSE_CALLS_FOR_DIA = 299 };

/// Announce calls with this operation and descriptor: of mv, of dotmv, of trsv, and of symgs or
/// symgs_mv. A hint does nothing until optimize, and one that is set again replaces the earlier.
/// `expected_calls` may be a rough guess, but trsv is prepared for threads only from 4 on.
#define ZEB_SPARSE_SET_HINT(name) \
  int name(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr, int expected_calls)
ZEB_DECLARE(ZEB_SPARSE_SET_HINT(zeb_sparse_set_mv_hint_i4))
ZEB_DECLARE(ZEB_SPARSE_SET_HINT(zeb_sparse_set_dotmv_hint_i4))
ZEB_DECLARE(ZEB_SPARSE_SET_HINT(zeb_sparse_set_sv_hint_i4))
ZEB_DECLARE(ZEB_SPARSE_SET_HINT(zeb_sparse_set_symgs_hint_i4))

/// The same for mm and for trsm, whose dense operands have `layout` and at least one column.
#define ZEB_SPARSE_SET_MATRIX_HINT(name)                                                  \
  int name(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr, int layout, \
           int columns, int expected_calls)
ZEB_DECLARE(ZEB_SPARSE_SET_MATRIX_HINT(zeb_sparse_set_mm_hint_i4))
ZEB_DECLARE(ZEB_SPARSE_SET_MATRIX_HINT(zeb_sparse_set_sm_hint_i4))

/// Prepares a CSR or BSR handle for the hints that were set since the last call; it does nothing
/// for COO and CSC. A hint that cannot be served is no error, since every call also works
/// unprepared. All hints are tried and the first failure is returned: INVALID for a missing or
/// singular diagonal; NO_MEMORY or FAILED for want of memory, and the next optimize tries again.
ZEB_DECLARE(int zeb_sparse_optimize_i4(sparse_matrix_handle* a))

/// The inspector of trsm on BSR: prepares the diagonal blocks of op(A), and for a conjugating
/// operation only sorts the rows. The last argument is not read.
ZEB_DECLARE(int zeb_sparse_optimize_bsr_trsm_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                                int unused))
