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

/// After perturbed pivots, a residual must also be this much smaller than its right-hand side: a
/// singular matrix gives a huge x, and with it a small backward error.
constexpr double least_reduction = 1000;

constexpr double infinity = std::numeric_limits<double>::infinity();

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

template <class T>
double maximum_norm(const T* x, int n) {
  constexpr int lanes = 4;
  double largest[lanes] = {}, sum[lanes] = {};
  const auto take = [&](int lane, T entry) {
    const double size = modulus(entry);
    largest[lane] = std::max(largest[lane], size);
    sum[lane] += size;
  };
  int i = 0;
  for (; i + lanes <= n; i += lanes) {
    for (int lane = 0; lane < lanes; ++lane) take(lane, x[i + lane]);
  }
  for (; i < n; ++i) take(0, x[i]);
  // A NaN escapes the maxima but not the sums.
  const double total = sum[0] + sum[1] + sum[2] + sum[3];
  return std::isnan(total) ? total : *std::max_element(largest, largest + lanes);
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

/// The largest sum of a row of op(A).
template <class T>
double norm_of_matrix(solver_call<T>& call) {
  const solver_state<T>& state = call.state;
  const bool is_triangle = !is_unsymmetric(state.type), transposed = call.solving.system != 0;
  const array<double> sums(state.nrows, 0);
  for_each_entry(state, call.values(), [&](int row, int column, T value) {
    const double size = modulus(value);
    sums[transposed ? column : row] += size;
    if (is_triangle && row != column) sums[transposed ? row : column] += size;
  });
  return maximum_norm(sums.data(), state.nrows);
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
accuracy<T>::accuracy(solver_call<T>& call)
    : call_(call),
      matrix_norm_(norm_of_matrix(call)),
      block_(elements(call.state.nrows, call.nrhs)),
      columns_(call.nrhs) {
  const int n = call.state.nrows;
  for (int j = 0; j < call.nrhs; ++j) columns_[j].rhs = maximum_norm(at(call.b, n, 0, j), n);
  start_over();
  measure();
}

template <class T>
void accuracy<T>::start_over() {
  for (column_record& column : columns_) {
    column.residual = infinity;
    column.is_finished = false;
  }
}

template <class T>
void accuracy<T>::measure() {
  multiply_by_matrix(call_, call_.x, block_.data());
  for (std::size_t i = 0; i < block_.size(); ++i) block_[i] -= call_.b[i];
  measure(block_.data(), call_.x);
}

template <class T>
void accuracy<T>::measure(const T* residual, const T* x) {
  const int n = call_.state.nrows;
  double& worst = call_.state.report.backward_error = 0;
  for (int j = 0; j < call_.nrhs; ++j) {
    column_record& column = columns_[j];
    const double before = std::exchange(column.residual, maximum_norm(at(residual, n, 0, j), n));
    const double scale = matrix_norm_ * maximum_norm(at(x, n, 0, j), n) + column.rhs;
    column.error = column.residual == 0 ? 0 : column.residual / scale;
    const bool may_gain = column.error > good_enough * epsilon<T> && column.residual <= before / 2;
    column.is_finished = column.is_finished || !may_gain;
    worst = larger(worst, column.error);
  }
}

template <class T>
bool accuracy<T>::is_finished() const {
  return std::ranges::all_of(columns_, &column_record::is_finished);
}

template <class T>
int accuracy<T>::verdict(double tolerance) const {
  const bool is_perturbed = call_.factor().perturbed > 0;
  const auto is_tolerable = [&](const column_record& column) {
    return column.error <= std::max(intolerable * epsilon<T>, tolerance) &&
           (!is_perturbed ||
            column.residual <= column.rhs * std::max(1 / least_reduction, tolerance));
  };
  return std::ranges::all_of(columns_, is_tolerable) ? ZEB_KIV_SUCCESS : ZEB_KIV_INACCURATE;
}

#define ZEB_INSTANTIATE(p, T, R) \
  template class accuracy<T>;    \
  template void multiply_by_matrix(solver_call<T>&, const T*, T*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
