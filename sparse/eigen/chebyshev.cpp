/*
 * Estimates Chebyshev moments of an operator from random probes, and builds a polynomial filter
 * that is close to 1 inside a window and close to 0 outside. The filter's coefficients are fixed
 * in its constructor; they can then be summed at a number or applied to a block of vectors.
 * Moments and application both step a recurrence through rising k.
 */
#include "sparse/eigen/chebyshev.hpp"

#include <cmath>

#include "zeb_core/blas.hpp"

namespace zeb::sparse::eigen {

template <class T>
std::span<const double> moment_estimate<T>::up_to(int degree) {
  // The probes are the same on every call, so they need no room in between.
  const array<T> z(recurrence_.size()), product(recurrence_.size());
  random_stream::normal().draw(z.data(), z.size());
  const auto dot_with_probes = [&](row_block rows, const T* term) {
    return core::dot(rows.count, &z[rows.first], 1, term, 1);
  };
  // May move the stored moments, so a span from an earlier call must not be used after a larger
  // request.
  moments_.reserve(degree);
  // Goes on where the last call stopped: 10 moments and then 15 cost only the steps 10 to 14.
  for (int k = static_cast<int>(moments_.size()); k < degree; ++k) {
    moments_.push_back(recurrence_.advance(k, z.data(), product.data(), dot_with_probes) / probes_);
  }
  return {moments_.data(), static_cast<std::size_t>(degree)};
}

window_filter::window_filter(interval window, chebyshev_map map, int terms)
    : map_(map), coefficients_(terms) {
  const double a = std::acos(map(window.low)), b = std::acos(map(window.high));
  // acos gives NaN for an end that maps outside [-1, 1].
  require(!std::isnan(a) && !std::isnan(b));
  coefficients_[0] = 2 * (a - b) / full_turn;
  for (int j = 1; j < terms; ++j) {
    // A window that maps to all of [-1, 1] has a = pi and b = 0: the sines vanish and only the
    // constant term stays.
    coefficients_[j] = 4 * (std::sin(j * a) - std::sin(j * b)) / (full_turn * j);
  }
}

double window_filter::operator()(double x) const {
  const double mapped = map_(x);
  // Starting `before` at the mapped x makes the first step 2x * 1 - x = x, so the first term needs
  // no special case.
  double sum = 0, term = 1, before = mapped;
  for (const double coefficient : coefficients_) {
    sum += coefficient * term;
    before = std::exchange(term, 2 * mapped * term - before);
  }
  return sum;
}

template <class T>
void window_filter::apply(linear_operator<T>& op, int columns, const T* w, T* x) const {
  chebyshev_recurrence<T> recurrence(op, columns, map_);
  const array<T> product(recurrence.size());
  // The terms are added up in x, so it must start at zero.
  std::fill_n(x, recurrence.size(), T{0});
  try {
    for (int k = 0; k < std::ssize(coefficients_); ++k) {
      recurrence.advance(k, w, product.data(), [&](row_block rows, const T* term) {
        core::axpy(rows.count, static_cast<T>(coefficients_[k]), term, 1, x + rows.first, 1);
        return 0;
      });
    }
  } catch (const failure&) {
    // A worse filter costs loops, but the residuals still decide.
  }
}

template class moment_estimate<float>;
template class moment_estimate<double>;
template void window_filter::apply(linear_operator<float>&, int, const float*, float*) const;
template void window_filter::apply(linear_operator<double>&, int, const double*, double*) const;

}  // namespace zeb::sparse::eigen
