/// How the kernels of the products sum in registers, and how a finished sum reaches y.
#pragma once

#include <type_traits>
#include <utility>

#include "zeb_core/pack.hpp"

namespace zeb::core::multiply {

/// A sum of packs of x, each times its factors. A complex one keeps the products with the real and
/// the imaginary parts of the factors apart, which leaves two fused multiply-adds for each term.
template <class T, int count = 1>
class weighted_sum {
 public:
  using term = pack<T, count>;

  weighted_sum() = default;
  explicit weighted_sum(term start) : by_real_(start) {}

  void add(term x, T factor) {
    by_real_.values += x.values * std::real(factor);
    if constexpr (is_complex<T>) by_imaginary_.values += x.values * factor.imag();
  }

  void add(const T* x, T factor) { add(term::load(x), factor); }

  /// Every element has a factor of its own.
  void add(term x, term factors) {
    if constexpr (is_complex<T>) {
      constexpr auto lanes = std::make_integer_sequence<int, term::lanes>{};
      by_real_.values += x.values * doubled<0>(factors.values, lanes);
      by_imaginary_.values += x.values * doubled<1>(factors.values, lanes);
    } else {
      by_real_.values += x.values * factors.values;
    }
  }

  weighted_sum& operator+=(const weighted_sum& other) {
    by_real_ += other.by_real_;
    if constexpr (is_complex<T>) by_imaginary_ += other.by_imaginary_;
    return *this;
  }

  term total() const {
    if constexpr (is_complex<T>) {
      return by_real_ + by_imaginary_.times_i();
    } else {
      return by_real_;
    }
  }

  /// The sum over the elements of the pack.
  weighted_sum<T> folded() const {
    static_assert(count == 1 || !is_complex<T>);
    if constexpr (count == 1) {
      return *this;
    } else {
      return weighted_sum<T>(pack<T, 1>{by_real_.sum_of_lanes()});
    }
  }

 private:
  /// One part of each complex number, in both of its lanes.
  template <int part, class Vector, int... lane>
  static Vector doubled(Vector z, std::integer_sequence<int, lane...>) {
    return __builtin_shufflevector(z, z, (lane / 2 * 2 + part)...);
  }

  term by_real_ = {}, by_imaginary_ = {};
};

/// y := alpha sum + beta y, where a beta of 0 does not read y.
template <class T>
struct scaling {
  template <int count>
  void store(pack<T, count> sum, T* y) const {
    (beta == T{0} ? sum * alpha : sum * alpha + pack<T, count>::load(y) * beta).store(y);
  }

  void store(T sum, T* y) const { store(pack<T, 1>::load(&sum), y); }

  T alpha, beta;
};

}  // namespace zeb::core::multiply
