/// How good the solution of a call is: for each column the backward error |r| / (|x| + |b|), in the
/// maximum norm and against the values of this call. Each row of r and b counts in a unit of its
/// own, the sum of the matrix's row, so that a large row hides no error in the others.
#pragma once

#include "core/direct_solver/entry/phases.hpp"

namespace zeb::direct_solver {

/// y := op(A) x for all columns of the call.
template <class T>
void multiply_by_matrix(solver_call<T>& call, const T* x, T* y);

template <class T>
class accuracy {
 public:
  /// Measures the call's x, and leaves the largest error in the report, as the next one does. A
  /// caller that asks only for this relative error is held to no more.
  explicit accuracy(solver_call<T>& call, double tolerance = 0);

  /// Measures x again after a correction, and copies each column that is better than ever to
  /// `best`. Returns whether there is one.
  bool measure_correction(T* best);

  /// Whether another correction would help no column.
  bool is_finished() const;

  /// 0 or ZEB_KIV_INACCURATE, by the best of each column.
  int verdict() const;

  /// N x nrhs values: op(A) x - b as it was measured last. The caller may overwrite them.
  T* residual() const { return residual_.data(); }

 private:
  /// Of the best x so far.
  struct column_record {
    double rhs = 0, residual = 0, error = 0;
    int idle_steps = 0;  ///< The last corrections, as far as they have not gained enough.
  };

  void form_residual();
  double size_of_residual(int column) const;
  void record(int column, double residual);
  void report() const;
  bool is_tolerable(const column_record& column) const;

  solver_call<T>& call_;
  double tolerance_;
  array<double> row_units_;  ///< Of op(A).
  array<T> residual_;
  array<column_record> columns_;
};

}  // namespace zeb::direct_solver
