/// The solves on a handle that has not been prepared for them, by its format.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// The arguments of trsm; a vector is one row-major column.
template <class T>
struct solve_call {
  int operation;
  T alpha;
  sparse_matrix_descr descr;
  const T* x;
  T* y;
  int layout = dense_layout::row_major;
  int columns = 1, ldx = 1, ldy = 1;
};

/// Both take a call that has passed the checks of its entry.
template <class T>
int trsv_by_format(const sparse_matrix_handle& a, const solve_call<T>& call);
template <class T>
int trsm_by_format(const sparse_matrix_handle& a, const solve_call<T>& call);

}  // namespace zeb::sparse
