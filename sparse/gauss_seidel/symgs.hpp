/// What the inspector installs in a Gauss-Seidel hint.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Both run the step on the analysis that goes with the fill mode.
template <class T>
struct symgs_executors {
  static int symgs_exec_fill(int operation, const sparse_matrix_handle& a,
                             sparse_matrix_descr descr, T alpha, const T* b, T* x);
  static int symgs_mv_exec_fill(int operation, const sparse_matrix_handle& a,
                                sparse_matrix_descr descr, T alpha, const T* b, T* x, T* y);
};

/// Whether every column has its entry of x and, if a triangle is mirrored, its row.
bool has_shape_for_symgs(const sparse_storage_record& a, sparse_matrix_descr descr);

}  // namespace zeb::sparse
