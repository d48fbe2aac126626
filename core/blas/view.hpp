#pragma once

#include <cstddef>

namespace zeb::core {

/// A matrix with any steps, so that transposing or reversing it costs nothing.
template <class T>
struct view {
  T* origin;
  std::ptrdiff_t row_step, column_step;

  T& operator()(int i, int j) const { return origin[i * row_step + j * column_step]; }
  view from(int i, int j) const { return {&(*this)(i, j), row_step, column_step}; }
  view transposed() const { return {origin, column_step, row_step}; }
  view columns_reversed(int n) const { return {&(*this)(0, n - 1), row_step, -column_step}; }
  view rows_reversed(int m) const { return transposed().columns_reversed(m).transposed(); }
};

template <class T>
view<T> view_of(char trans, T* a, int ld) {
  const view<T> plain{a, 1, ld};
  return trans == 'N' ? plain : plain.transposed();
}

}  // namespace zeb::core
