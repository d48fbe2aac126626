/// What the inspector installs in a Gauss-Seidel hint.
#pragma once

#include "sparse/calls.hpp"

namespace zeb::sparse {

/// Both run the step on the analysis that goes with the fill mode.
template <class T>
struct symgs_executors {
  static executor_of<symgs_call<T>> symgs_exec_fill;
  static executor_of<symgs_mv_call<T>> symgs_mv_exec_fill;
};

/// Whether every column has its entry of x and, if a triangle is mirrored, its row.
bool has_shape_for_symgs(const sparse_storage_record& a, sparse_matrix_descr descr);

}  // namespace zeb::sparse
