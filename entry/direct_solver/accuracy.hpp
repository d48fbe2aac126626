/// How good the solution of a call is: for each column the backward error |r| / (|x| + |b|), in the
/// maximum norm and against the values of this call. Each row of r and b counts in proportion to
/// the sum of the matrix's row, so that a large row hides no error in the others.
#pragma once

#include "entry/direct_solver/phases.hpp"

namespace zeb::direct_solver {

/// y := op(A) x for all columns of the call.
template <class T>
void multiply_by_matrix(solver_call<T>& call, const T* x, T* y);

template <class T>
class accuracy {
 public:
  /// Measures the call's x, and leaves the largest error in the report, as measure_again does. A
  /// caller that asks only for this relative error is held to no more.
  explicit accuracy(solver_call<T>& call, double tolerance = 0);

  /// Copies the columns of x that are better than ever to `best`, before they are corrected; and
  /// brings back those that were better then.
  void save_best(T* best) const;
  void restore_best(const T* best) const;

  /// Measures x after a correction. Returns whether a column is better than ever.
  bool measure_again();

  /// Whether another correction would help no column. One that is still inaccurate may have so many
  /// in a row that gain next to nothing, or lose.
  bool is_finished(int most_idle_steps) const;

  /// 0 or ZEB_KIV_INACCURATE, by the best of each column.
  int verdict() const;

  /// Whether that says anything of the factor: any factor solves for zeros.
  bool tests_factor() const;

  /// By what the rows of a residual are multiplied before they are compared.
  const array<double>& weights() const { return weights_; }

  /// N x nrhs values: op(A) x - b as it was measured last. The caller may overwrite them.
  T* residual() const { return residual_.data(); }

 private:
  /// Of the best x so far.
  struct column_record {
    double rhs = 0, residual = 0, error = 0;
    bool is_in_x = true;
    int idle_steps = 0;  ///< The last corrections, as far as they have not gained enough.
  };

  void form_residual();
  double size_of_residual(int column) const;
  void record(int column, double residual);
  void report() const;
  bool is_tolerable(const column_record& column) const;

  solver_call<T>& call_;
  double tolerance_;
  array<double> weights_;  ///< Of the rows of op(A).
  array<T> residual_;
  array<column_record> columns_;
};

}  // namespace zeb::direct_solver
