/// Chebyshev polynomials of an operator, applied to a block of vectors: for the moments of its
/// spectrum, and as a filter.
#pragma once

#include <span>

#include "sparse/eigen/operator.hpp"
#include "sparse/eigen/vectors.hpp"

namespace zeb::sparse::eigen {

/// Takes [centre - half_width, centre + half_width] to [-1, 1].
struct chebyshev_map {
  /// The spectrum fills one half of that range, and its wanted end lies in the middle.
  static chebyshev_map around(interval spectrum, spectrum_end end) {
    return {end == spectrum_end::largest ? spectrum.high : spectrum.low, spectrum.width()};
  }

  double operator()(double x) const { return (x - centre) / half_width; }

  double centre, half_width;
};

/// The blocks T_k(Op) Z, one after the other.
template <class T>
class chebyshev_recurrence {
 public:
  chebyshev_recurrence(linear_operator<T>& op, int columns, chebyshev_map map)
      : op_(op),
        columns_(columns),
        map_(map),
        vectors_(elements(op.length(), columns)),
        terms_{array<T>(size()), array<T>(size())} {}

  /// The elements of a block.
  std::size_t size() const { return vectors_.length(); }

  /// Forms term k from the two before it, with `product` as work space. Returns the sum of
  /// use(rows, term) over its pieces, each taken while it is in the cache.
  template <class Use>
  double advance(int k, const T* z, T* product, Use use) {
    T* const next = terms_[k % 2].data();
    const T* const last = terms_[1 - k % 2].data();
    if (k > 0) op_.apply_block(columns_, last, product);
    const T centre = static_cast<T>(map_.centre), scale = static_cast<T>(1 / map_.half_width);
    return vectors_.sum(
        4,
        [=](row_block rows) {
          const std::ptrdiff_t first = rows.first, end = first + rows.count;
          if (k == 0) {
            std::copy(z + first, z + end, next + first);
          } else if (k == 1) {
            for (auto i = first; i < end; ++i) next[i] = (product[i] - centre * last[i]) * scale;
          } else {
            for (auto i = first; i < end; ++i)
              next[i] = (product[i] - centre * last[i]) * (2 * scale) - next[i];
          }
          return use(rows, next + first);
        },
        sweep::backward);
  }

 private:
  linear_operator<T>& op_;
  int columns_;
  chebyshev_map map_;
  long_vectors<T> vectors_;
  /// The latest even and the latest odd term.
  array<T> terms_[2];
};

/// Estimates of the traces of T_k(Op), from random probes.
template <class T>
class moment_estimate {
 public:
  moment_estimate(linear_operator<T>& op, int probes, chebyshev_map map)
      : probes_(probes), recurrence_(op, probes, map) {}

  /// The first `degree` moments; only those that no earlier call has found cost products.
  std::span<const double> up_to(int degree);

 private:
  int probes_;
  chebyshev_recurrence<T> recurrence_;
  array<double> moments_;
};

/// The series of the function that is 1 on an interval and 0 elsewhere, undamped.
class window_filter {
 public:
  /// Fails if the map takes an end of the window out of [-1, 1].
  window_filter(interval window, chebyshev_map map, int terms);

  double operator()(double x) const;

  /// X := p(Op) W. A product that fails only cuts the series short.
  template <class T>
  void apply(linear_operator<T>& op, int columns, const T* w, T* x) const;

 private:
  chebyshev_map map_;
  array<double> coefficients_;
};

/// Of the angles in all series; ten digits are plenty for a filter or an estimated count.
constexpr double quarter_turn = 1.57079632675, half_turn = 3.1415926535, full_turn = 6.283185307;

}  // namespace zeb::sparse::eigen
