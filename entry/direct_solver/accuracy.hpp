/// How good the solution of a call is: for each column the backward error, which is the largest |r|
/// over the largest |A| |x| + |b|, with the values of this call. Each row counts in proportion to
/// the sum of the matrix's row, so that neither a large row nor a large element of x hides an error
/// in the others. Refinement goes by the same error of each row for itself, so that the small
/// elements of x get their digits too.
#pragma once

#include "entry/direct_solver/phases.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {

/// y := op(A) x for all columns of the call.
template <class T>
void multiply_by_matrix(solver_call<T>& call, const T* x, T* y);

/// |op(A)| |x| for one column.
template <class T>
array<double> sizes_of_terms(solver_call<T>& call, const T* x);

/// Who allows fewer refinement steps gets no GMRES either.
constexpr int least_steps_for_gmres = 3;

/// Of corrections, and of those in a row that a column may get in vain while later ones may gain.
/// For an inexact one they are in vain if they leave more than the share `most_left` of its error.
struct correction_limits {
  int steps, idle_steps;
  double most_left;
  bool are_joint = false;  ///< Each goes on from those before it.
};

template <class T>
class accuracy {
 public:
  /// Measures the call's x, and leaves the largest error in the report, as measure_gain does. A
  /// caller that asks only for this relative error is held to no more.
  explicit accuracy(solver_call<T>& call, double tolerance = 0);

  /// Takes from `whole` what it knows of these columns, which are those of the call.
  accuracy(solver_call<T>& call, const accuracy& whole, const array<int>& columns);

  /// Copies the columns of x that are better than ever to `best`, before they are corrected; and
  /// brings back those that were better then.
  void save_best(T* best) const;
  void restore_best(const T* best) const;

  /// Measures x after a correction. Returns whether a column is better than ever. The correction
  /// was in vain for one that keeps more than half of its error, or if it is still inexact, more
  /// than the limits allow, in its worst row too. A column that was finished stays as it was, as it
  /// would alone.
  bool measure_gain(const correction_limits& most);

  /// Measures x after CGS, and forgets what is known of an earlier one, even if that was better.
  void measure_and_forget();

  /// How large a column's residual is beside b; measured only for CGS.
  double left_of_b(int column) const { return columns_[column].left_of_b; }

  /// Takes note of how far x seems to be off in a column, as a share. Once that is tolerable, the
  /// column is held to no more than the digits that CGS is asked for. Returns whether CGS is done
  /// with it: x is right to rounding, or off by no more than `enough`, and each row has its digits.
  bool note_deviation(int column, double deviation, double enough);

  /// The columns that another correction may help.
  array<int> unfinished_columns(const correction_limits& most) const;

  /// The inexact ones: those that are still inaccurate or, after a perturbed pivot, less accurate
  /// than they could be. The factor is then that of another matrix.
  array<int> inexact_columns() const;

  /// Replaces what is known of these columns by what a call with them alone has measured.
  void take_over(const accuracy& part, const array<int>& columns);

  /// 0 or ZEB_KIV_INACCURATE, by the best of each column.
  int verdict() const;

  /// Whether replaced pivots have left a row all wrong that is small beside the others. The verdict
  /// does not count it, since GMRES goes by that and may still mend the row.
  bool has_wrong_row() const;

  /// Where values have outgrown the scale factors or pivots were replaced: the columns whose
  /// product with the matrix rounds so much that they may be nothing but rounding.
  array<int> drowned_columns() const;

  /// Whether that says anything of the factor: any factor solves for zeros.
  bool tests_factor() const;

  /// By what the rows of a residual are multiplied before they are compared.
  const array<double>& weights() const { return weights_; }

  /// The 2-norm of |op(A)| |x| for one column, weighted. A product with x is known to so many times
  /// the precision.
  double size_of_terms(const T* x) const;

  /// N x nrhs values: op(A) x - b as it was measured last. The caller may overwrite them.
  T* residual() const { return residual_.data(); }

 private:
  /// Of the best x so far.
  struct column_record {
    double rhs = 0, residual = 0, error = 0;
    double error_by_rows = 0;  ///< The same with each row's own part of x in place of the largest.
    double left_of_b = 0;
    bool is_in_x = true;
    int idle_steps = 0;       ///< The last corrections, as far as they have not gained enough.
    bool has_digits = false;  ///< Those that CGS is asked for.
    bool drowns_b = false;    ///< See drowned_columns.
  };

  array<column_record> measure();
  template <int width>
  void measure_columns(share columns, column_record* records);
  template <class Sum>
  void weigh_rows(Sum sum_of, const array<int>& lengths);
  void report() const;
  bool is_right_to_rounding(const column_record& column) const;
  bool is_finished(const column_record& column, const correction_limits& most) const;
  bool is_tolerable(const column_record& column) const;
  bool may_be_unsolvable(const column_record& column) const;
  bool is_inexact(const column_record& column) const;
  /// After corrections in vain.
  bool may_gain_later(const column_record& column, const correction_limits& most) const;
  template <class Predicate>
  array<int> columns_where(Predicate holds) const;

  solver_call<T>& call_;
  double tolerance_;
  bool looks_at_rows_;     ///< There are steps that may mend the small elements of x.
  array<double> weights_;  ///< Of the rows of op(A).
  array<T> residual_;
  array<column_record> columns_;
};

}  // namespace zeb::direct_solver
