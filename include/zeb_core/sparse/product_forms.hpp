/// The two forms into which the inspector of mv may convert a general CSR record.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Part p of the slices reaches from bounds[p] to bounds[p + 1].
struct sparse_slice_partition {
  int bounds[255] = {};
  int count = 0;
};

/// Slices of rows, each padded to its longest row with zeros in column 0. Entry k of row i of a
/// slice lies at `k * slice_height + i` from its start.
struct sparse_esb_data {
  ~sparse_esb_data() {
    slice_values.free();
    slice_values_conj.free();
  }

  template <class T>
  T* values_for(int operation) const {
    return (conjugates_values<T>(operation) ? slice_values_conj : slice_values).template as<T>();
  }

  int slice_count = 0, slice_height = 0;
  /// Null for one part, which is all that the conversion makes.
  owned<sparse_slice_partition> slice_partition;
  array<int> slice_start;  ///< One more than there are slices.
  array<int> slice_cols;   ///< Zero-based.
  /// A complex form has at least one of these.
  any_elements slice_values, slice_values_conj;
};

/// Part p of the blocks reaches from first_block[p] to first_block[p + 1].
struct sparse_dia_partition {
  static constexpr int most_parts = 126;

  int first_block[most_parts + 1];
  int part_count;
};

/// Blocks of 8 rows, each with the list of the diagonals that it uses and 8 values for each.
struct sparse_dia_data {
  ~sparse_dia_data() {
    diag_values.free();
    diag_values_conj.free();
  }

  template <class T>
  T* values_for(int operation) const {
    return (conjugates_values<T>(operation) ? diag_values_conj : diag_values).template as<T>();
  }

  int num_blocks = 0;
  int tail_rows = 0;  ///< Of the last block, or 0 if that is whole.
  /// By which the conversion shared out the blocks.
  owned<sparse_dia_partition> partition;
  array<int> block_diag_start;  ///< One more than there are blocks.
  /// The column, from -7 on, in which a diagonal crosses its block's first row; ascending.
  array<int> diag_offset;
  /// A complex form has at least one of these.
  any_elements diag_values, diag_values_conj;
};

}  // namespace zeb::sparse
