/// The size of an element where a modulus would cost too much, and what NaN does to a maximum.
#pragma once

#include <cmath>

#include "zeb_core/scalar.hpp"

namespace zeb {

/// |re| + |im|, by which BLAS and LAPACK compare elements.
template <class T>
real_t<T> cabs1(T x) {
  if constexpr (is_complex<T>) {
    return std::abs(x.real()) + std::abs(x.imag());
  } else {
    return std::abs(x);
  }
}

template <class T>
bool is_finite(T x) {
  return std::isfinite(std::real(x)) && std::isfinite(std::imag(x));
}

/// Unlike std::max, it keeps a NaN of either side.
inline double larger(double x, double y) { return x < y || std::isnan(y) ? y : x; }

}  // namespace zeb
