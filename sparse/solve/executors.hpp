/// What the inspectors install in the hints of trsv and trsm. An executor tests nothing: its hint
/// tells the triangle, the operation and the diagonal, and its inspector has prepared the rest.
#pragma once

#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {

template <class T>
using trsv_executor = int(const sparse_hint_record& hint, int operation, T alpha,
                          const sparse_matrix_handle& a, sparse_matrix_descr descr, const T* x,
                          T* y);

template <class T>
using trsm_executor = int(const sparse_hint_record& hint, int operation, T alpha,
                          const sparse_matrix_handle& a, sparse_matrix_descr descr, int layout,
                          const T* x, int columns, int ldx, T* y, int ldy);

template <class T>
struct solve_executors {
  /// A parallel sweep over the analysis of the mirrored triangle.
  static trsv_executor<T> trsv_dag_exec;
  /// Substitution on the calling thread: with the own record, or for the transpose with the mirror.
  static trsv_executor<T> trsv_seq_exec;
  /// Divide by the diagonal, or by its conjugate.
  static trsv_executor<T> csr_ntd_trsv_exec, csr_ctd_trsv_exec;
  /// Solves with the factored diagonal blocks.
  static trsm_executor<T> bsr_ntd_trsm_exec;
};

/// y := inv(T) x for one triangle T of an analysed record, on the calling thread.
template <class T>
void trsv_sweep(const sparse_storage_record& record, direction way, const T* x, T* y);

}  // namespace zeb::sparse
