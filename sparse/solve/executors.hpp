/// What the inspectors install in the hints of trsv and trsm. An executor tests nothing: its hint
/// tells the triangle, the operation and the diagonal, and its inspector has prepared the rest.
#pragma once

#include "sparse/calls.hpp"
#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {

template <class T>
struct solve_executors {
  /// A parallel sweep over the analysis of the mirrored triangle.
  static executor_of<solve_call<T>> trsv_dag_exec;
  /// Substitution on the calling thread: with the own record, or for the transpose with the mirror.
  static executor_of<solve_call<T>> trsv_seq_exec;
  /// Divide by the diagonal, or by its conjugate.
  static executor_of<solve_call<T>> csr_ntd_trsv_exec, csr_ctd_trsv_exec;
  /// Solves with the factored diagonal blocks.
  static executor_of<solve_call<T>> bsr_ntd_trsm_exec;
};

/// y := inv(T) x for one triangle T of an analysed record, on the calling thread.
template <class T>
void trsv_sweep(const sparse_storage_record& record, direction way, const T* x, T* y);

}  // namespace zeb::sparse
