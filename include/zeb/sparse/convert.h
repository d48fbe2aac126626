/// Reading a handle back, and bringing its matrix into another form. Every result keeps the index
/// base of its source, and has no values if the source has none.
#pragma once

#include "zeb/sparse/codes.h"

/// Frees an array that an entry gave away; null does nothing.
ZEB_DECLARE(void zeb_serv_free(void* block))

/// zeb_sparse_?_export_csr_data_i4: op(A) as CSR arrays, for every format. `rows` and `cols` are
/// those of A itself, in elements. `rows_start` has one pointer more than op(A) has rows, and the
/// first of them is the index base.
///
/// `handle_arrays` is 1 for CSR and CSC: the arrays are the handle's, and good until it is
/// optimized, copied or destroyed. For COO and BSR it is 0, and the three are the caller's to free.
#define ZEB_SPARSE_EXPORT_CSR_DATA(name, T, R)                                             \
  int name(sparse_matrix_handle* a, int operation, int* rows, int* cols, int** rows_start, \
           int** col_indx, T** values, int* handle_arrays)
ZEB_DECLARE_ALL(ZEB_SPARSE_EXPORT_CSR_DATA, zeb_sparse_, _export_csr_data_i4)

/// A new CSR handle of op(A), with arrays of its own.
ZEB_DECLARE(int zeb_sparse_convert_csr_i4(sparse_matrix_handle* a, int operation,
                                          sparse_matrix_handle** c))

/// zeb_sparse_?_convert_coo_to_csr_i4: the CSR arrays of a COO handle, for the caller to free. The
/// rows are sorted, and entries that shared a place are one. It needs values, as export does here.
#define ZEB_SPARSE_CONVERT_COO_TO_CSR(name, T, R) \
  int name(sparse_matrix_handle* a, int** rows_start, int** col_indx, T** values)
ZEB_DECLARE_ALL(ZEB_SPARSE_CONVERT_COO_TO_CSR, zeb_sparse_, _convert_coo_to_csr_i4)

/// Sorts every row (CSC: column) by its indices, in place: unless the handle has a copy by now, it
/// reorders the caller's own arrays. FAILED for COO.
ZEB_DECLARE(int zeb_sparse_order_i4(sparse_matrix_handle* a))

/// Three copies that other entries make when they need them, each once; not for COO. The first is
/// the transposed copy for one of the two transposing operations. The second gives the handle
/// arrays of its own, so that the caller's may go; the third does so only if the handle was not
/// made from one array of pointers.
ZEB_DECLARE(int zeb_sparse_transposeMatrix_i4(sparse_matrix_handle* a, int operation))
ZEB_DECLARE(int zeb_sparse_copy_sparse_matrix_i4(sparse_matrix_handle* a))
#define ZEB_SPARSE_CONVERT_4ARRAYS_FORMAT(name, T, R) int name(sparse_matrix_handle* a)
ZEB_DECLARE_ALL(ZEB_SPARSE_CONVERT_4ARRAYS_FORMAT, zeb_sparse_, _convert_4arrays_format_i4)

/// Two conversions of a BSR handle into a new one with sorted rows, on the calling thread.
///
/// zeb_sparse_?_convert_bsr_transpose_i4: the transpose, conjugated if `operation` asks for that.
/// `block_size` and `layout` are not read.
///
/// zeb_sparse_?_bsrbsr_i4: the same matrix in blocks of `block_size` and `layout`; `operation` is
/// not read. Blocks that are cut keep their parts that are all zero. It has statuses of its own.
#define ZEB_SPARSE_CONVERT_BSR(name, T, R)                                     \
  int name(sparse_matrix_handle* a, int block_size, int layout, int operation, \
           sparse_matrix_handle** c)
ZEB_DECLARE_ALL(ZEB_SPARSE_CONVERT_BSR, zeb_sparse_, _convert_bsr_transpose_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_CONVERT_BSR, zeb_sparse_, _bsrbsr_i4)

enum zeb_sparse_bsrbsr_status {
  ZEB_SPARSE_BSRBSR_NO_WORKING_COPY = -2,  ///< Memory for the sorted copy was refused.
  ZEB_SPARSE_BSRBSR_BAD_BLOCK_SIZE = -9,   ///< Neither a multiple nor a divisor of the old size.
  ZEB_SPARSE_BSRBSR_NOT_TILED = -10,       ///< The larger blocks do not tile the matrix.
  ZEB_SPARSE_BSRBSR_FAILED =
      -20  ///< No memory for the result, or a block to merge is stored twice.
};

/// zeb_sparse_?_csrbsr_i4: between the CSR arrays of a square matrix and its BSR arrays, whose
/// blocks lie `block_stride` elements apart. It runs on the calling thread, as `job` says:
///
///   job[0]  0: CSR of m rows to BSR; else BSR of m block rows to CSR
///   job[1]  the index base of both
///   job[2]  0: row-major blocks; else column-major
///   job[3]  to CSR: 1 leaves out the elements that are zero
///   job[5]  to CSR: 0 writes no values. To BSR: -1 counts, above 0 fills, else fills no values
///
/// To BSR takes two calls. The count writes `bsr_row_ptr`, with the number of blocks in place of
/// its first pointer; the fill takes that array back. Of two entries in one place the later wins.
#define ZEB_SPARSE_CSRBSR(name, T, R)                                                    \
  int name(const int* job, const int* m, const int* block_dim, const int* block_stride,  \
           T* csr_values, int* csr_cols, int* csr_row_ptr, T* bsr_values, int* bsr_cols, \
           int* bsr_row_ptr)
ZEB_DECLARE_ALL(ZEB_SPARSE_CSRBSR, zeb_sparse_, _csrbsr_i4)
