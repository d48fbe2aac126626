#include "entry/direct_solver/accuracy.hpp"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <limits>

#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// Backward errors, in roundings: one that needs no refinement, and one that is an error.
constexpr double good_enough = 8, intolerable = 1000;

/// Refinement goes on while it halves the residual. Where that is still intolerable, it may gain
/// less and may even lose at first.
constexpr double least_gain = 0.9;

/// After perturbed pivots, a residual must also be this much smaller than its right-hand side: a
/// singular matrix gives a huge x, and with it a small backward error.
constexpr double least_reduction = 1000;

template <class T>
constexpr double epsilon = std::numeric_limits<real_t<T>>::epsilon();

/// The careful modulus is ten times as slow, and needed only where the square leaves the range.
template <class T>
double modulus(T z) {
  if constexpr (is_complex<T>) {
    const double re = z.real(), im = z.imag(), square = re * re + im * im;
    return std::isnormal(square) ? std::sqrt(square) : std::hypot(re, im);
  } else {
    return std::abs(z);
  }
}

/// The largest of size_of(0) to size_of(n - 1), or NaN if one of them is.
template <class Size>
double largest_of(int n, Size size_of) {
  constexpr int lanes = 4;
  double largest[lanes] = {}, sum[lanes] = {};
  const auto take = [&](int lane, double size) {
    largest[lane] = std::max(largest[lane], size);
    sum[lane] += size;
  };
  int i = 0;
  for (; i + lanes <= n; i += lanes) {
    for (int lane = 0; lane < lanes; ++lane) take(lane, size_of(i + lane));
  }
  for (; i < n; ++i) take(0, size_of(i));
  // A NaN escapes the maxima but not the sums.
  const double total = sum[0] + sum[1] + sum[2] + sum[3];
  return std::isnan(total) ? total : *std::max_element(largest, largest + lanes);
}

template <class T>
double maximum_norm(const T* x, int n) {
  return largest_of(n, [=](int i) { return modulus(x[i]); });
}

template <class T>
double maximum_norm(const T* x, const array<double>& weights) {
  return largest_of(weights.size(), [&](int i) { return modulus(x[i]) * weights[i]; });
}

/// Calls body(column, value) for the entries of a row that count, with indices from 0.
template <class T, class Body>
void for_each_in_row(const solver_state<T>& state, const T* values, int row, Body body) {
  const matrix_pattern& pattern = state.pattern;
  const int size = state.block_size, in_block = row % size;
  const int first = pattern.ia[row / size] - 1, end = pattern.ia[row / size + 1] - 1;
  if (size == 1) {
    for (int e = first; e < end; ++e) body(pattern.ja[e] - 1, values[e]);
    return;
  }
  const int row_stride = state.block_orientation == 1 ? size : 1, column_stride = size / row_stride;
  for (int e = first; e < end; ++e) {
    const T* const block = values + offset{e} * size * size + offset{in_block} * row_stride;
    for (int j = 0; j < size; ++j) {
      const int column = (pattern.ja[e] - 1) * size + j;
      if (is_unsymmetric(state.type) || row <= column) body(column, block[j * column_stride]);
    }
  }
}

/// By what the rows of a residual are multiplied: one over the sum of the row of op(A). The
/// rounding grows with the entries of a row, so a long one weighs less. A row of zeros weighs as
/// much as that of the smallest sum: no x makes up for what b has there.
template <class T>
array<double> weights_of_rows(solver_call<T>& call) {
  constexpr int least_rows = 20000;
  const solver_state<T>& state = call.state;
  const T* const values = call.values();
  const bool is_triangle = !is_unsymmetric(state.type), transposed = call.solving.system != 0;
  const bool counts_for_row = is_triangle || !transposed,
             counts_for_column = is_triangle || transposed;
  array<double> sums(state.nrows, 0);
  bool& counts = call.state.may_have_long_rows[transposed];
  const array<int> entries(counts ? state.nrows : 0, 0);
  const auto add_rows = [&](share rows) {
    for (int i = rows.first; i < rows.end(); ++i) {
      double sum = 0;
      int count = 0;
      for_each_in_row(state, values, i, [&](int j, T value) {
        const double size = modulus(value);
        if (counts_for_column && !(is_triangle && i == j)) {
          sums[j] += size;
          if (counts) ++entries[j];
        }
        sum += size;
        ++count;
      });
      if (!counts_for_row) continue;
      sums[i] += sum;
      if (counts) entries[i] += count;
    }
  };
  // Columns get their entries from all rows, so these cannot be shared out.
  const int sections = counts_for_column ? 1 : std::min(call.threads, state.nrows / least_rows);
  if (sections <= 1) {
    add_rows({0, state.nrows});
  } else {
    core::run_sections(sections, [&](int index, int count) {
      add_rows(balanced_share(index, count, state.nrows));
    });
  }

  double smallest = maximum_norm(sums.data(), state.nrows);
  for (const double sum : sums) smallest = sum > 0 ? std::min(smallest, sum) : smallest;
  for (int i = 0; i < state.nrows; ++i) {
    const double length = counts ? std::max(1.0, entries[i] / intolerable) : 1;
    sums[i] = 1 / std::max(sums[i] > 0 ? sums[i] * length : smallest, DBL_MIN);
  }
  counts = std::ranges::any_of(entries, [](int count) { return count > intolerable; });
  return sums;
}

}  // namespace

template <class T>
void multiply_by_matrix(solver_call<T>& call, const T* x, T* y) {
  const solver_state<T>& state = call.state;
  const int options[3] = {};
  amuxy(state.control[control_entry::transpose], state.nrows / state.block_size, call.nrhs,
        state.type, state.block_orientation, options, state.pattern.ia.data(),
        state.pattern.ja.data(), call.values(), x, y, nullptr, state.block_size);
}

template <class T>
accuracy<T>::accuracy(solver_call<T>& call, double tolerance)
    : call_(call),
      tolerance_(tolerance),
      weights_(weights_of_rows(call)),
      residual_(elements(call.state.nrows, call.nrhs)),
      columns_(call.nrhs) {
  form_residual();
  for (int j = 0; j < call.nrhs; ++j) {
    columns_[j].rhs = maximum_norm(at(call.b, call.state.nrows, 0, j), weights_);
    record(j, size_of_residual(j));
  }
  report();
}

template <class T>
void accuracy<T>::save_best(T* best) const {
  const int n = call_.state.nrows;
  for (int j = 0; j < call_.nrhs; ++j) {
    if (columns_[j].is_in_x) std::copy_n(at(call_.x, n, 0, j), n, at(best, n, 0, j));
  }
}

template <class T>
void accuracy<T>::restore_best(const T* best) const {
  const int n = call_.state.nrows;
  for (int j = 0; j < call_.nrhs; ++j) {
    if (!columns_[j].is_in_x) std::copy_n(at(best, n, 0, j), n, at(call_.x, n, 0, j));
  }
}

template <class T>
bool accuracy<T>::measure_again() {
  form_residual();
  for (int j = 0; j < call_.nrhs; ++j) {
    column_record& column = columns_[j];
    const double residual = size_of_residual(j);
    const double enough = is_tolerable(column) ? 0.5 : least_gain;
    column.idle_steps = residual <= enough * column.residual ? 0 : column.idle_steps + 1;
    column.is_in_x = residual < column.residual;
    if (column.is_in_x) record(j, residual);
  }
  report();
  return std::ranges::any_of(columns_, &column_record::is_in_x);
}

template <class T>
void accuracy<T>::form_residual() {
  multiply_by_matrix(call_, call_.x, residual_.data());
  for (std::size_t i = 0; i < residual_.size(); ++i) residual_[i] -= call_.b[i];
}

template <class T>
double accuracy<T>::size_of_residual(int column) const {
  return maximum_norm(at(residual_.data(), call_.state.nrows, 0, column), weights_);
}

template <class T>
void accuracy<T>::record(int index, double residual) {
  column_record& column = columns_[index];
  const int n = call_.state.nrows;
  const double scale = maximum_norm(at(call_.x, n, 0, index), n) + column.rhs;
  column.residual = residual;
  column.error = residual == 0 ? 0 : residual / scale;
}

template <class T>
void accuracy<T>::report() const {
  double& worst = call_.state.report.backward_error = 0;
  for (const column_record& column : columns_) worst = larger(worst, column.error);
}

template <class T>
bool accuracy<T>::is_finished(int most_idle_steps) const {
  const double goal = std::max(good_enough * epsilon<T>, tolerance_);
  return std::ranges::all_of(columns_, [&](const column_record& column) {
    return !(column.error > goal) ||
           column.idle_steps >= (is_tolerable(column) ? 1 : most_idle_steps);
  });
}

template <class T>
bool accuracy<T>::is_tolerable(const column_record& column) const {
  const bool is_perturbed = call_.factor().perturbed > 0;
  return column.error <= std::max(intolerable * epsilon<T>, tolerance_) &&
         (!is_perturbed ||
          column.residual <= column.rhs * std::max(1 / least_reduction, tolerance_));
}

template <class T>
int accuracy<T>::verdict() const {
  const bool is_good = std::ranges::all_of(
      columns_, [&](const column_record& column) { return is_tolerable(column); });
  return is_good ? ZEB_KIV_SUCCESS : ZEB_KIV_INACCURATE;
}

template <class T>
bool accuracy<T>::tests_factor() const {
  return std::ranges::any_of(columns_, [](const column_record& column) { return column.rhs > 0; });
}

#define ZEB_INSTANTIATE(p, T, R) \
  template class accuracy<T>;    \
  template void multiply_by_matrix(solver_call<T>&, const T*, T*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
