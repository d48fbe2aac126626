/// The two ways in which a handle comes to own its arrays. Both leave the record as it was when
/// they fail, and give `unsupported` for COO.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Brings `own_record` into three-array form by a packed copy, unless it has that form.
int convert_4arrays_format(sparse_matrix_handle& a) noexcept;

/// Gives `own_record` arrays of its own, in three-array form, unless it has them.
int copy_storage_arrays(sparse_matrix_handle& a) noexcept;

}  // namespace zeb::sparse
