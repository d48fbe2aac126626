/// The conversion of a CSR record into blocks of rows, each stored by its own diagonals.
#pragma once

#include "sparse/part_slices.hpp"
#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// For each part of a pass, a marker for every diagonal that a block can have. Throws when it is
/// refused.
part_slices<int> diagonal_markers(const sparse_storage_record& a, int parts, int alignment);

/// Writes the number of diagonals of block b to counts[b + 1], for the blocks of one of the even
/// parts. The record is in three arrays.
void count_diagonals(const sparse_storage_record& a, const part_slices<int>& markers, int part,
                     int parts, int* counts);

/// Turns those counts into the starts of the blocks; false if the number of values leaves an int.
bool diagonals_to_starts(const array<int>& counts);

/// The first block of a part, when `blocks` are cut into parts of nearly equal cost. A block costs
/// one more than it has diagonals.
int dia_find_split(int part, int parts, const int* block_diag_start, int blocks);

/// Sees to it that the record of this operation, which is in three arrays, has a DIA form with the
/// values for the operation. Fewer than 8 rows or columns give `failed`. A failure leaves no form
/// half built.
template <class T>
int convert_to_dia(sparse_matrix_handle& a, int operation) noexcept;

}  // namespace zeb::sparse
