/// The inner loop of the narrow factorizations, which bring one column at a time up to date.
#pragma once

#include <cstddef>
#include <utility>

#include "core/simd.hpp"
#include "zeb_core/scalar.hpp"

namespace zeb::core {
namespace detail {

/// y := y - A x for the rows that fill `count` vectors of `lanes` reals.
template <int lanes, int count, class T>
void subtract_columns_from_strip(int k, const T* a, int lda, const T* x, T* y) {
  using vector = core::vector_of<real_t<T>, lanes>;
  vector by_real[count] = {}, by_imaginary[count] = {};
  for (int j = 0; j < k; ++j) {
    const vector* const column = reinterpret_cast<const vector*>(at(a, lda, 0, j));
    for (int v = 0; v < count; ++v) {
      by_real[v] += column[v] * std::real(x[j]);
      if constexpr (is_complex<T>) by_imaginary[v] += column[v] * x[j].imag();
    }
  }
  for (int v = 0; v < count; ++v) {
    if constexpr (is_complex<T>) {
      by_real[v] += times_i(by_imaginary[v], std::make_integer_sequence<int, lanes>{});
    }
    reinterpret_cast<vector*>(y)[v] -= by_real[v];
  }
}

/// Takes strips of the given size while they fit, and leaves the other rows to smaller ones.
template <int lanes, int count, class T>
void subtract_columns_by_strips(int m, int k, const T* a, int lda, const T* x, T* y) {
  constexpr int rows = lanes * count / reals_in<T>;
  int i = 0;
  for (; m - i >= rows; i += rows)
    subtract_columns_from_strip<lanes, count>(k, a + i, lda, x, y + i);
  if constexpr (count > 1) {
    subtract_columns_by_strips<lanes, count / 2>(m - i, k, a + i, lda, x, y + i);
  } else if constexpr (rows > 1) {
    subtract_columns_by_strips<lanes / 2, 1>(m - i, k, a + i, lda, x, y + i);
  }
}

}  // namespace detail

/// y := y - A x, with A m x k. For a kernel under with_widest_vectors.
template <int bytes, class T>
void subtract_columns(vector_bytes<bytes>, int m, int k, const T* a, int lda, const T* x, T* y) {
  if (k == 0) return;
  detail::subtract_columns_by_strips<bytes / sizeof(real_t<T>), 4>(m, k, a, lda, x, y);
}

}  // namespace zeb::core
