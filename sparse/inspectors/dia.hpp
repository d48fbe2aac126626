/// The conversion of a CSR record into blocks of rows, each stored by its own diagonals.
#pragma once

#include <cstddef>
#include <span>

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// An array of integers for each part of a pass.
class part_markers {
 public:
  /// Throws when it is refused.
  part_markers(int parts, std::size_t length, int alignment)
      : parts_(parts), length_(length), markers_(array<int>::aligned(parts * length, alignment)) {}

  int parts() const { return parts_; }
  std::span<int> of(int part) const { return {markers_.data() + part * length_, length_}; }

 private:
  int parts_;
  std::size_t length_;
  array<int> markers_;
};

/// Writes the number of diagonals of block b to counts[b + 1], for the blocks of one of the even
/// parts. The record is in three arrays; a part has a marker for each column and row of a block.
void count_diagonals(const sparse_storage_record& a, const part_markers& markers, int part,
                     int* counts);

/// The first block of a part, when `blocks` are cut into parts of nearly equal cost. A block costs
/// one more than it has diagonals.
int dia_find_split(int part, int parts, const int* block_diag_start, int blocks);

/// Sees to it that the record of this operation, which is in three arrays, has a DIA form with the
/// values for the operation. Fewer than 8 rows or columns give `failed`. A failure leaves no form
/// half built.
template <class T>
int convert_to_dia(sparse_matrix_handle& a, int operation) noexcept;

}  // namespace zeb::sparse
