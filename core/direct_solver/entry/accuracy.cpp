#include "core/direct_solver/entry/accuracy.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// Backward errors, in roundings: one that needs no refinement, and one that is an error.
constexpr double good_enough = 8, intolerable = 1000;

/// Refinement goes on while it halves the residual. Where that is still intolerable, it may gain
/// less and may even lose at first, for so many corrections in a row.
constexpr double least_gain = 0.9;
constexpr int most_idle_steps = 3;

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
double maximum_norm(const T* x, const array<double>& units) {
  return largest_of(units.size(), [&](int i) { return modulus(x[i]) / units[i]; });
}

/// Calls body(row, column, value) for the entries that count, with indices from 0.
template <class T, class Body>
void for_each_entry(const solver_state<T>& state, const T* values, Body body) {
  const matrix_pattern& pattern = state.pattern;
  const int size = state.block_size;
  const bool is_triangle = !is_unsymmetric(state.type);
  for (int i = 0; i < state.nrows / size; ++i) {
    for (int e = pattern.ia[i] - 1; e < pattern.ia[i + 1] - 1; ++e) {
      if (size == 1) {
        body(i, pattern.ja[e] - 1, *values++);
        continue;
      }
      for (int place = 0; place < size * size; ++place, ++values) {
        const int fast = place % size, slow = place / size;
        const int row = i * size + (state.block_orientation == 1 ? slow : fast);
        const int column =
            (pattern.ja[e] - 1) * size + (state.block_orientation == 1 ? fast : slow);
        if (!is_triangle || row <= column) body(row, column, *values);
      }
    }
  }
}

/// The sum of each row of op(A). The rounding of a residual grows with the entries of its row, so a
/// very long one gets a larger unit. A row of zeros has that of the largest.
template <class T>
array<double> units_of_rows(solver_call<T>& call) {
  const solver_state<T>& state = call.state;
  const bool is_triangle = !is_unsymmetric(state.type), transposed = call.solving.system != 0;
  array<double> units(state.nrows, 0);
  const array<int> entries(state.nrows, 0);
  const auto add = [&](int row, double size) {
    units[row] += size;
    ++entries[row];
  };
  for_each_entry(state, call.values(), [&](int row, int column, T value) {
    const double size = modulus(value);
    add(transposed ? column : row, size);
    if (is_triangle && row != column) add(transposed ? row : column, size);
  });
  const double largest = maximum_norm(units.data(), state.nrows);
  for (int i = 0; i < state.nrows; ++i) {
    units[i] *= std::max(1.0, entries[i] / intolerable);
    if (units[i] == 0) units[i] = largest > 0 ? largest : 1;
  }
  return units;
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
      row_units_(units_of_rows(call)),
      residual_(elements(call.state.nrows, call.nrhs)),
      columns_(call.nrhs) {
  form_residual();
  for (int j = 0; j < call.nrhs; ++j) {
    columns_[j].rhs = maximum_norm(at(call.b, call.state.nrows, 0, j), row_units_);
    record(j, size_of_residual(j));
  }
  report();
}

template <class T>
bool accuracy<T>::measure_correction(T* best) {
  const int n = call_.state.nrows;
  bool has_gained = false;
  form_residual();
  for (int j = 0; j < call_.nrhs; ++j) {
    column_record& column = columns_[j];
    const double residual = size_of_residual(j);
    const double enough = is_tolerable(column) ? 0.5 : least_gain;
    column.idle_steps = residual <= enough * column.residual ? 0 : column.idle_steps + 1;
    if (!(residual < column.residual)) continue;
    std::copy_n(at(call_.x, n, 0, j), n, at(best, n, 0, j));
    record(j, residual);
    has_gained = true;
  }
  report();
  return has_gained;
}

template <class T>
void accuracy<T>::form_residual() {
  multiply_by_matrix(call_, call_.x, residual_.data());
  for (std::size_t i = 0; i < residual_.size(); ++i) residual_[i] -= call_.b[i];
}

template <class T>
double accuracy<T>::size_of_residual(int column) const {
  return maximum_norm(at(residual_.data(), call_.state.nrows, 0, column), row_units_);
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
bool accuracy<T>::is_finished() const {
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

#define ZEB_INSTANTIATE(p, T, R) \
  template class accuracy<T>;    \
  template void multiply_by_matrix(solver_call<T>&, const T*, T*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
