/// The preparation of the diagonal of a CSR or BSR record, into its execution record.
///
/// A preparation adds the arrays that its case lacks, and returns at once if there are none. Arrays
/// that were there keep their addresses. After a failure the execution record is as the last
/// success left it, or gone if there was none.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// For a unit diagonal `diag_pos`, `lower_end` and `upper_start`, which mean little in unsorted
/// rows. Otherwise `diag_pos`, `diag_values`, and `diag_inverse` or, for the two block types with
/// blocks above 1, `block_lu` and `block_pivots`.
///
/// Returns `unsupported` for a general matrix or missing values, `no_memory` (also for a refused
/// execution record), and `invalid` if a non-unit diagonal is missing, zero or singular somewhere.
template <class T>
int diag_prepare(sparse_storage_record& a, sparse_matrix_descr descr) noexcept;

/// The same without reading a value: a non-unit diagonal gets `diag_pos` alone. Its missing entries
/// are counted anew on every call, and any of them gives `invalid`.
int diag_prepare_positions(sparse_storage_record& a, sparse_matrix_descr descr) noexcept;

/// Whether a row stores its diagonal entry more than once; a preparation sees only the first.
bool has_repeated_diagonal(const sparse_storage_record& a) noexcept;

/// Whether the reciprocals of a prepared diagonal can take the place of its elements. That of a
/// tiny element is infinite, and that of a huge one has lost bits.
template <class T>
bool has_accurate_reciprocals(const sparse_storage_record& a) noexcept;

/// Whether every entry can be multiplied by the reciprocal that goes with its row.
template <class T>
bool has_scalable_rows(const sparse_storage_record& a) noexcept;

/// Fills again those of the three position arrays that the record has, after its entries moved.
void refresh_diagonal_positions(sparse_storage_record& a) noexcept;

}  // namespace zeb::sparse
