/// The arguments of one call, as they travel from its entry to an executor or the default path, and
/// the checks of products that the entries and the inspectors share.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// y := alpha op(A) x + beta y.
template <class T>
struct mv_call {
  int operation;
  T alpha;
  const sparse_matrix_handle& a;
  sparse_matrix_descr descr;
  const T* x;
  T beta;
  T* y;
};

/// The same, and the dot product of x and y.
template <class T>
struct dotmv_call : mv_call<T> {
  T* d;
};

/// y := alpha op(A) x + beta y with dense matrices.
template <class T>
struct mm_call : mv_call<T> {
  bool row_major() const { return layout == dense_layout::row_major; }

  int layout, columns, ldx, ldy;
};

/// y := alpha inverse(op(A)) x, also with dense matrices; a vector is one row-major column.
template <class T>
struct solve_call {
  int operation;
  T alpha;
  const sparse_matrix_handle& a;
  sparse_matrix_descr descr;
  const T* x;
  T* y;
  int layout = dense_layout::row_major;
  int columns = 1, ldx = 1, ldy = 1;
};

/// A Gauss-Seidel step for A x = b from the start alpha x.
template <class T>
struct symgs_call {
  const sparse_matrix_handle& a;
  sparse_matrix_descr descr;
  T alpha;
  const T* b;
  T* x;
};

/// The same, and then y := A x.
template <class T>
struct symgs_mv_call : symgs_call<T> {
  T* y;
};

/// What a hint holds. Each list has one kind of call, and only its driver runs its executors.
template <class Call>
using executor_of = int(const sparse_hint_record& hint, const Call& call);

template <class Call>
int run_executor(any_function executor, const sparse_hint_record& hint, const Call& call) {
  return executor.as<executor_of<Call>*>()(hint, call);
}

/// Whether the handle holds a matrix with values of this type.
inline int check_values(const sparse_matrix_handle& a, sparse_value_type value_type) {
  if (a.value_type != value_type) return status::unsupported;
  if (!has_record(a)) return status::failed;
  return has_values(a) ? status::ok : status::unsupported;
}

inline int block_size_of(const sparse_matrix_handle& a) {
  return a.own_record ? a.own_record->block_size : 1;
}

/// Whether each stored row is a row of op(A), and so gives one element of y.
inline bool rows_as_stored(sparse_format format, int operation) {
  return (operation == op::plain) != (format == sparse_format::csc);
}

/// The kernels of mv know only the number of stored rows. Whether that keeps them inside x and y.
inline bool mv_fits_shape(const sparse_matrix_handle& a, int operation, sparse_matrix_descr descr) {
  if (a.rows == a.cols || descr.type == matrix_type::general) return true;
  if (is_mirrored(descr.type)) return false;
  if (a.format == sparse_format::coo) return true;
  if (descr.diag == diag_type::unit) return false;
  return !is_diagonal(descr.type) || rows_as_stored(a.format, operation);
}

/// The same for the classic kernels of mm.
inline bool mm_fits_shape(const sparse_matrix_handle& a, int operation, sparse_matrix_descr descr) {
  if (a.rows == a.cols || a.format == sparse_format::bsr) return true;
  if (is_mirrored(descr.type)) return false;
  const bool sized_by_stored_rows =
      descr.type == matrix_type::diagonal ||
      (descr.type == matrix_type::block_diagonal && a.format == sparse_format::csr) ||
      (descr.type == matrix_type::triangular && a.format == sparse_format::coo);
  return !sized_by_stored_rows || rows_as_stored(a.format, operation);
}

}  // namespace zeb::sparse
