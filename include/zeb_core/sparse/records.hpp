/// The records behind a sparse handle. Each frees what it owns, so a handle that is half built is
/// destroyed like any other. Functions that make a record throw when they are refused its memory.
///
/// A "row" is a column in CSC and a block row in BSR; an "entry" is an element or a whole block; a
/// "position" counts entries from 0, whatever the index base.
#pragma once

#include <cstddef>
#include <shared_mutex>
#include <utility>

#include "zeb/sparse/handle.h"
#include "zeb_core/sparse/codes.hpp"
#include "zeb_core/sparse/ownership.hpp"

namespace zeb::sparse {

// Defined by the families that build them.
struct sparse_trsv_analysis;
struct sparse_dia_data;
struct sparse_esb_data;
struct sparse_qr_context;

/// The diagonal of a storage record, as the solves need it.
struct sparse_exec_record {
  ~sparse_exec_record() {
    if (!owns_diag_arrays) return;
    diag_values.free();
    diag_inverse.free();
    block_lu.free();
    zeb_serv_free(block_pivots);
  }

  /// Whether any preparation has succeeded; the arrays tell which.
  bool prepared = false;

  /// A position for each row; the last two only for a unit diagonal.
  array<int> diag_pos;     ///< The diagonal entry, or -1.
  array<int> lower_end;    ///< The first entry that is not left of the diagonal, or the row's end.
  array<int> upper_start;  ///< The first entry right of the diagonal, or the row's end.

  /// For a non-unit diagonal. A derived record may borrow these four.
  bool owns_diag_arrays = true;
  any_elements diag_values;     ///< The diagonal entries as they are stored.
  any_elements diag_inverse;    ///< The reciprocals of the diagonal elements.
  any_elements block_lu;        ///< For whole blocks: their LU factors, column-major,
  int* block_pivots = nullptr;  ///< and the pivots of each, from 1.
};

/// Part p of the rows reaches from bounds[p] to bounds[p + 1].
struct sparse_partition_block {
  int bounds[1023] = {};
  int count = 0;
};

/// What the inspectors have made of a storage record.
struct sparse_opt_data {
  attached<sparse_trsv_analysis> analysis;
  owned<sparse_partition_block> partition, lower_partition, upper_partition;
  attached<sparse_dia_data> dia;
  attached<sparse_esb_data> esb;
};

/// Where the entries of compressed rows lie, with the index base taken off. A loop keeps it by
/// value, where no store can change it.
struct row_pattern {
  int base;
  const int *starts, *ends, *indices;

  int begin(int row) const { return starts[row] - base; }
  int end(int row) const { return ends[row] - base; }
  int length(int row) const { return ends[row] - starts[row]; }
  int column(std::ptrdiff_t position) const { return indices[position] - base; }
};

/// A matrix in CSR, CSC or BSR.
struct sparse_storage_record {
  ~sparse_storage_record() { free_arrays(); }

  /// Whether the indices of every row are known not to fall.
  bool sorted = false;
  int rows = 0, cols = 0;  ///< Of the matrix, also in CSC; in blocks for BSR.
  int nnz = 0;             ///< The sum of the row lengths.
  int index_base = 0;
  int block_size = 1;
  sparse_block_layout block_layout = sparse_block_layout::row_major;
  /// In a transposed copy with blocks: what `bsr_mode` is in a handle.
  int layout_marker = 0;

  /// Whether the next four arrays go with the record. If so, they are in three-array form.
  bool owns_arrays = true;
  /// Whether `rows_end` is `rows_start + 1` and the first row starts at the index base.
  bool three_array = false;
  int *rows_start = nullptr, *rows_end = nullptr, *col_indx = nullptr;
  any_elements values;
  /// The conjugates of `values`, if they were asked for; always owned.
  any_elements values_conj;

  /// Null after a first preparation has failed: see `ensure_record`.
  owned<sparse_exec_record> exec_record;
  owned<sparse_opt_data> opt_data;

  row_pattern pattern() const { return {index_base, rows_start, rows_end, col_indx}; }
  std::ptrdiff_t block_area() const { return std::ptrdiff_t{block_size} * block_size; }

  /// The values that a transposed copy holds for this operation.
  template <class T>
  T* values_for(int operation) const {
    return conjugates_values<T>(operation) ? values_conj.as<T>() : values.as<T>();
  }

  /// Owns these arrays from now on, in place of the present ones. There is one pointer more than
  /// rows, and `new_values` may hold no block.
  template <class T>
  void adopt(array<int> pointers, array<int> indices, array<T> new_values) noexcept {
    free_arrays();
    nnz = pointers.back() - pointers[0];
    rows_start = pointers.release();
    rows_end = rows_start + 1;
    col_indx = indices.release();
    values = new_values.release();
    owns_arrays = three_array = true;
  }

 private:
  void free_arrays() noexcept {
    values_conj.free();
    if (!owns_arrays) return;
    zeb_serv_free(rows_start);
    zeb_serv_free(col_indx);
    values.free();
  }
};

/// A record without arrays, with its empty execution record and optimization data.
inline owned<sparse_storage_record> storage_record_create() {
  auto record = make_record<sparse_storage_record>();
  record->exec_record = make_record<sparse_exec_record>();
  record->opt_data = make_record<sparse_opt_data>();
  return record;
}

/// A matrix in COO; the arrays are always the caller's.
struct sparse_coo_record {
  int rows = 0, cols = 0, nnz = 0, index_base = 0;
  const int *row_indx = nullptr, *col_indx = nullptr;
  any_elements values;
};

/// The matrices that are derived from one triangle. Each kind has a slot of its own, so that no
/// user takes another's matrix for the one it would have built.
enum class derived_kind {
  product,         ///< The symmetric matrix in full, for mv and mm.
  solve,           ///< The triangle with its mirror image, never conjugated, for trsv and symgs.
  hermitian,       ///< The Hermitian matrix in full, for sypr,
  unit_hermitian,  ///< and the same with a unit diagonal.
  count
};

enum class product_kind { none, spmm, sypr, syrk };

/// The product that has counted the rows of a result. A later stage that fills them without a new
/// count must be of the same product, or it would write beyond them.
struct counted_product {
  bool operator==(const counted_product&) const = default;

  product_kind kind = product_kind::none;
  bool plain = true;         ///< Whether the operation is.
  int fill = 0;              ///< The triangle that defines B, for sypr.
  int nnz_a = 0, nnz_b = 0;  ///< The entries of the operands.
};

enum class hint_list { trsv, trsm, mv, dotmv, mm, symgs };

}  // namespace zeb::sparse

struct sparse_hint_record {
  int operation = 0;
  sparse_matrix_descr descr = {};
  int expected_calls = 0;
  int layout = 0;  ///< Of the dense operands, for mm and trsm.
  /// Whether optimize has yet to take it.
  bool pending = false;

  /// What the inspector has installed; the second one is that of symgs_mv.
  zeb::sparse::any_function executor, second_executor;
  /// What the executor of mm calls, by the layout of the dense operands.
  zeb::sparse::any_function row_major_kernel, column_major_kernel;

  zeb::owned<sparse_hint_record> next;
};

struct sparse_matrix_handle {
  /// The eigensolvers share it while they multiply; one that has to prepare the handle first takes
  /// it alone.
  std::shared_mutex eigensolvers;

  using storage_slot = zeb::owned<zeb::sparse::sparse_storage_record>;
  using hint_slot = zeb::owned<sparse_hint_record>;
  static constexpr int derived_kinds = static_cast<int>(zeb::sparse::derived_kind::count);

  zeb::sparse::sparse_value_type value_type = {};
  zeb::sparse::sparse_format format = {};
  int indexing = 0;
  int memory_hint = ZEB_SPARSE_MEMORY_AGGRESSIVE;
  /// The family of the processor; it chooses among the kernels of the solves.
  int cpu_code = 0;
  /// Whether an analysis in real doubles is laid out by chunks for this family, not by rows.
  bool prefers_chunk_layout() const { return cpu_code == 3 || cpu_code == 4; }
  int rows = 0, cols = 0;  ///< In blocks for BSR.
  /// The rows that a solve takes at once.
  int chunk_length = 8;
  /// 1 for blocks that are row-major and one-based, or column-major and zero-based.
  int bsr_mode = 0;

  /// The matrix is in one of these, unless it is a result that has only been counted.
  storage_slot own_record;
  zeb::owned<zeb::sparse::sparse_coo_record> coo_record;
  /// The row pointers of such a result, until its product is finished.
  zeb::array<int> counted_rows;
  /// Of the result of a staged product.
  zeb::sparse::counted_product counted_by;

  storage_slot transposed_record;
  storage_slot lower_record[derived_kinds], upper_record[derived_kinds];
  hint_slot trsv_hints, trsm_hints, mv_hints, dotmv_hints, mm_hints, symgs_hints;
  zeb::sparse::attached<zeb::sparse::sparse_qr_context> qr_context;
};

namespace zeb::sparse {

/// What a handle and its own record say of the matrix.
struct matrix_shape {
  sparse_format format = sparse_format::csr;
  int index_base = 0;
  int rows = 0, cols = 0;
  int block_size = 1;
  sparse_block_layout block_layout = sparse_block_layout::row_major;
};

inline int cpu_code_of(int detected) {
  constexpr std::pair<int, int> codes[] = {{6, 1}, {7, 2}, {8, 4}, {9, 3}, {11, 3}};
  for (const auto& [processor, code] : codes) {
    if (processor == detected) return code;
  }
  return 0;
}

inline int bsr_mode_of(sparse_block_layout layout, int index_base) {
  return static_cast<int>(layout) ^ index_base;
}

/// A record of this shape that has no arrays yet.
inline owned<sparse_storage_record> storage_record_create(const matrix_shape& shape) {
  auto record = storage_record_create();
  record->rows = shape.rows;
  record->cols = shape.cols;
  record->index_base = shape.index_base;
  record->block_size = shape.block_size;
  record->block_layout = shape.block_layout;
  return record;
}

/// The one constructor of handles. Unless the format is COO, `own_record` waits for its arrays.
inline owned<sparse_matrix_handle> handle_create(sparse_value_type value_type,
                                                 const matrix_shape& shape) {
  auto a = make_record<sparse_matrix_handle>();
  a->value_type = value_type;
  a->format = shape.format;
  a->indexing = shape.index_base;
  a->cpu_code = cpu_code_of(zeb_serv_cpu_detect());
  a->rows = shape.rows;
  a->cols = shape.cols;
  if (shape.format == sparse_format::bsr)
    a->bsr_mode = bsr_mode_of(shape.block_layout, shape.index_base);
  if (shape.format != sparse_format::coo) a->own_record = storage_record_create(shape);
  return a;
}

/// The shape of a record of this format.
inline matrix_shape shape_of(const sparse_storage_record& record, sparse_format format) {
  return {format,      record.index_base, record.rows,
          record.cols, record.block_size, record.block_layout};
}

/// The number of rows that the pointers of a record of this format run over.
inline int compressed_rows(const sparse_storage_record& record, sparse_format format) {
  return format == sparse_format::csc ? record.cols : record.rows;
}

/// Whether the handle has its record, of either kind.
inline bool has_record(const sparse_matrix_handle& a) { return a.own_record || a.coo_record; }

/// Whether that record has values.
inline bool has_values(const sparse_matrix_handle& a) {
  return (a.own_record && a.own_record->values) || (a.coo_record && a.coo_record->values);
}

/// The record that holds op(A), or null if it has not been made.
inline sparse_storage_record* record_for(const sparse_matrix_handle& a, int operation) {
  return (operation == op::plain ? a.own_record : a.transposed_record).get();
}

/// The slot of a derived record: that of the lower triangle, or for every other fill mode that of
/// the upper one. A record goes into it only when it is complete.
template <class Handle>
auto& derived_record(Handle& a, int fill, derived_kind kind) {
  return (fill == fill_mode::lower ? a.lower_record : a.upper_record)[static_cast<int>(kind)];
}

/// The slot of the first record of a list.
template <class Handle>
auto& hints_of(Handle& a, hint_list list) {
  switch (list) {
    case hint_list::trsv:
      return a.trsv_hints;
    case hint_list::trsm:
      return a.trsm_hints;
    case hint_list::mv:
      return a.mv_hints;
    case hint_list::dotmv:
      return a.dotmv_hints;
    case hint_list::mm:
      return a.mm_hints;
    default:
      return a.symgs_hints;
  }
}

/// Equal in all that a matrix of their type reads.
inline bool same_descriptor(sparse_matrix_descr a, sparse_matrix_descr b) {
  return a.type == b.type && (!reads_fill(a.type) || a.fill == b.fill) &&
         (a.type == matrix_type::general || a.diag == b.diag);
}

/// The slot of the hint that announces these calls, or the empty one at the end of the list.
inline auto& hint_slot(sparse_matrix_handle& a, hint_list list, int operation,
                       sparse_matrix_descr descr, int layout = 0) {
  const auto announces_them = [&](const sparse_hint_record& hint) {
    return hint.operation == operation && same_descriptor(hint.descr, descr) &&
           hint.layout == layout;
  };
  auto* slot = &hints_of(a, list);
  while (*slot && !announces_them(**slot)) slot = &(*slot)->next;
  return *slot;
}

/// The first hint of a list that has an executor and serves this call, or null. Only mm and trsm
/// have a `layout`.
inline const sparse_hint_record* find_hint(const sparse_matrix_handle& a, hint_list list,
                                           int operation, sparse_matrix_descr descr,
                                           int layout = 0) {
  const bool solves = list == hint_list::trsv || list == hint_list::trsm;
  const bool by_layout = list == hint_list::mm || list == hint_list::trsm;
  const bool by_fill = reads_fill(descr.type);
  const bool by_diag =
      solves || (descr.type >= matrix_type::symmetric && descr.type <= matrix_type::diagonal);
  if (list == hint_list::symgs && operation != op::plain) return nullptr;

  for (const auto* hint = hints_of(a, list).get(); hint != nullptr; hint = hint->next.get()) {
    if (!hint->executor || hint->operation != operation || hint->descr.type != descr.type) continue;
    if (by_fill && hint->descr.fill != descr.fill) continue;
    if (by_diag && hint->descr.diag != descr.diag) continue;
    if (!by_layout || hint->layout == layout) return hint;
  }
  return nullptr;
}

}  // namespace zeb::sparse
