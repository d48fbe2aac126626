/// The order of the entries within the rows of a storage record.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Whether the indices of none of the first `rows` rows fall; `sorted` is neither read nor set.
bool rows_are_sorted(const sparse_storage_record& a, int rows) noexcept;

/// Sees to it that the rows of `own_record` are sorted, and sets its `sorted`. The caller's arrays
/// are copied first, so the record's pointers may change; if that is refused, nothing is sorted.
/// It does nothing for COO.
int ensure_sorted(sparse_matrix_handle& a) noexcept;

}  // namespace zeb::sparse
