/// What one part of the threaded solve does in one phase, for one column.
#pragma once

#include "direct_solver/threaded_solve/record.hpp"
#include "zeb_core/direct_solver/tree_levels.hpp"

namespace zeb::direct_solver {

/// A part writes only the rows and marks of its own supernodes, its slice of `work1` and the slice
/// of `work2` of its first leaf; so the parts of a level may run side by side.
template <class T>
struct sssslv_sweep {
  const sssslv_record<T>& record;
  /// Null in the plain schedule, whose one part has the record's range.
  const tree_levels* tree;
  int partial_kind;
  vectors<T> x;
  T* work1;
  part_vectors<T> work2;

  void forward(int level, int part) const;
  void diagonal() const;
  void backward(int level, int part) const;

 private:
  supernode_range range_of(int level, int part, int widening_kind) const;
  T* slice_of(int part) const { return at(work1, record.work1_len, 0, part); }
};

}  // namespace zeb::direct_solver
