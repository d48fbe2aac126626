/// A vector with an increment, for the tests of levels 1 and 2.
#pragma once

#include <cstdlib>

#include "tests/support/matrix.hpp"

namespace zeb::test {

/// Small integers, also in the gaps between the elements, so that `same` sees a stray write.
template <class T>
struct strided_vector : matrix<T> {
  strided_vector(int n, int step, int seed)
      : matrix<T>(integer_matrix<T>(n * std::abs(step), 1, seed)), length(n), increment(step) {}

  T& operator[](int i) { return (*this)(place_of(i), 0); }
  const T& operator[](int i) const { return (*this)(place_of(i), 0); }

  int place_of(int i) const { return (increment < 0 ? i + 1 - length : i) * increment; }

  int length, increment;
};

}  // namespace zeb::test
