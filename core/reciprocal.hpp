#pragma once

#include <cmath>
#include <complex>

namespace zeb::core {

/// Whether a product with it can stand in for a division: at the ends of the range a reciprocal
/// overflows or loses digits.
template <class T>
bool is_usable_reciprocal(T reciprocal) {
  return std::isnormal(std::abs(std::real(reciprocal)) + std::abs(std::imag(reciprocal)));
}

}  // namespace zeb::core
