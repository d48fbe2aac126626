/// How good the solution of a call is: for each column the backward error |r| / (|A| |x| + |b|), in
/// the maximum norm and against the values of this call.
#pragma once

#include "core/direct_solver/entry/phases.hpp"

namespace zeb::direct_solver {

/// y := op(A) x for all columns of the call.
template <class T>
void multiply_by_matrix(solver_call<T>& call, const T* x, T* y);

template <class T>
class accuracy {
 public:
  /// Measures the call's x. Like all that follows, it leaves the largest error in the report.
  explicit accuracy(solver_call<T>& call);

  /// Measures the call's x again, and leaves op(A) x - b in block().
  void measure();

  /// The same from a residual that somebody else has formed.
  void measure(const T* residual, const T* x);

  /// Whether the column is good enough, or its residual has not halved since the measurement
  /// before.
  bool is_finished(int column) const { return columns_[column].is_finished; }
  bool is_finished() const;

  /// Forgets the history, for a caller that is about to measure the same x again.
  void start_over();

  /// 0, or ZEB_KIV_INACCURATE. A caller that has asked for a relative error of only `tolerance` is
  /// held to no more.
  int verdict(double tolerance = 0) const;

  /// N x nrhs values; the caller may use them between measurements.
  T* block() const { return block_.data(); }

 private:
  struct column_record {
    double rhs = 0, residual = 0, error = 0;
    bool is_finished = false;
  };

  solver_call<T>& call_;
  double matrix_norm_;
  array<T> block_;
  array<column_record> columns_;
};

}  // namespace zeb::direct_solver
