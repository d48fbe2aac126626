/// The work on one front: its assembly, its dense QR, and the two stores of what comes out.
#pragma once

#include "sparse/qr/noise.hpp"
#include "zeb_core/sparse/qr.hpp"

namespace zeb::sparse::qr {

/// What assembly knows of rows and columns, whatever their precision.
struct front_indices {
  // Shared by all workers.
  int* owner;  ///< For each row of A, the front that has handed it on, or -1.
  int* done;   ///< For each front: not 0 once its contribution rows are stored.
  // The worker's own.
  int* row_keys;
  int* child_cursors;  ///< For each child, the next of its rows among all that are handed on.
  int* column_map;     ///< From position to local column.
};

template <class T>
struct front_worker {
  /// Waits for the front's children, which running threads must have taken, and factorizes it.
  void process(int f) const;

  const sparse_qr_context& context;
  front_indices indices;
  const T* values;
  T* cb_store;         ///< Shared: the contribution rows on their way, each in its slot.
  noise<T>* cb_noise;  ///< Shared: that of the columns which fronts hand on, front after front.
  T* dense;            ///< The front, with `row_count` as its leading dimension.
  /// That of the front's columns; live pivots leave theirs by row. Both are kept only under
  /// `rank_detect`.
  noise<T>* column_noise;
  T* work;
};

}  // namespace zeb::sparse::qr
