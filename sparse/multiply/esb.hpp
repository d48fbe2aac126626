/// The conversion of a CSR record into slices of rows of equal length.
#pragma once

#include "common/region.hpp"
#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

constexpr int esb_slice_height = 8;

/// The length of the longest row of slice s, at index s + 1; index 0 holds 0. The record is in
/// three arrays. Throws when memory is refused.
array<int> slice_widths(const sparse_storage_record& a,
                        region_affinity_partitioner* partitioner = nullptr);

/// Sees to it that the record of this operation, which is in three arrays and has its optimization
/// data, has an ESB form with the values for the operation. A failure changes nothing.
template <class T>
int esb_convert_run(sparse_matrix_handle& a, int operation) noexcept;

}  // namespace zeb::sparse
