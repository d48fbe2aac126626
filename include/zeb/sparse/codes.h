/// The handle of a sparse matrix, its descriptor, and the codes that all sparse entries share.
#pragma once

#include "zeb/types.h"

/// A sparse matrix with all that was prepared for it.
typedef struct sparse_matrix_handle sparse_matrix_handle;

/// One announced use of a handle. Only the inspectors take it; zeb_sparse_optimize_i4 calls them.
typedef struct sparse_hint_record sparse_hint_record;

/// What an entry returns. After a failure a new handle is null and the operands hold their
/// matrices.
enum zeb_sparse_status {
  ZEB_SPARSE_OK = 0,
  ZEB_SPARSE_NULL_ARGUMENT = 1,  ///< A handle, an output address or a needed array is null.
  ZEB_SPARSE_NO_MEMORY = 2,      ///< Memory was refused, or a count does not fit an int.
  ZEB_SPARSE_INVALID = 3,        ///< A size, an index or a code lies outside its range.
  ZEB_SPARSE_FAILED = 5,         ///< A step inside failed, or the handle holds no matrix yet.
  ZEB_SPARSE_UNSUPPORTED = 6     ///< Not for this format or element type, or without values.
};

/// op(A).
enum zeb_sparse_operation {
  ZEB_SPARSE_PLAIN = 10,
  ZEB_SPARSE_TRANSPOSED = 11,
  ZEB_SPARSE_CONJUGATE_TRANSPOSED = 12
};

/// What is made of the stored entries; those outside the part that a type names are ignored. In BSR
/// a triangular matrix cuts through its diagonal blocks, while the last three types take them
/// whole. In the other formats a block is one element.
enum zeb_sparse_matrix_type {
  ZEB_SPARSE_GENERAL = 20,
  ZEB_SPARSE_SYMMETRIC = 21,
  ZEB_SPARSE_HERMITIAN = 22,
  ZEB_SPARSE_TRIANGULAR = 23,
  ZEB_SPARSE_DIAGONAL = 24,
  ZEB_SPARSE_BLOCK_TRIANGULAR = 25,
  ZEB_SPARSE_BLOCK_DIAGONAL = 26
};

/// The triangle that defines the matrix. Entries that need one take FULL for the upper.
enum zeb_sparse_fill { ZEB_SPARSE_LOWER = 40, ZEB_SPARSE_UPPER = 41, ZEB_SPARSE_FULL = 42 };

/// Whether the stored diagonal counts, or is taken as all ones.
enum zeb_sparse_diag { ZEB_SPARSE_NON_UNIT = 50, ZEB_SPARSE_UNIT = 51 };

/// Of a dense operand, or of the elements in a block.
enum zeb_sparse_layout { ZEB_SPARSE_ROW_MAJOR = 101, ZEB_SPARSE_COLUMN_MAJOR = 102 };

/// The number of the first row, column and entry.
enum zeb_sparse_indexing { ZEB_SPARSE_ZERO_BASED = 0, ZEB_SPARSE_ONE_BASED = 1 };

/// How one call reads a matrix. A general one needs only `type`, but a triangular solve takes one
/// triangle of it: see zeb/sparse/solve.h. A diagonal or block-diagonal one needs no `fill`. A
/// member that is needed and left 0 is INVALID. Nothing holds the descriptor against the entries: a
/// stored upper triangle that is read as LOWER is a diagonal matrix.
typedef struct sparse_matrix_descr {
  int type;  ///< A zeb_sparse_matrix_type.
  int fill;  ///< A zeb_sparse_fill.
  int diag;  ///< A zeb_sparse_diag.
} sparse_matrix_descr;
