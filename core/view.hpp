#pragma once

#include <cstddef>

namespace zeb::core {

/// A matrix with any steps, so that transposing or reversing it costs nothing.
template <class T>
struct view {
  T& operator()(std::ptrdiff_t i, std::ptrdiff_t j) const {
    return data[i * row_step + j * column_step];
  }

  view from(std::ptrdiff_t i, std::ptrdiff_t j) const {
    return {data + i * row_step + j * column_step, row_step, column_step};
  }
  view transposed() const { return {data, column_step, row_step}; }
  view columns_reversed(int n) const { return {&(*this)(0, n - 1), row_step, -column_step}; }
  view rows_reversed(int m) const { return transposed().columns_reversed(m).transposed(); }

  T* data;
  std::ptrdiff_t row_step, column_step;
};

template <class T>
view<T> view_of(char trans, T* a, int ld) {
  const view<T> plain{a, 1, ld};
  return trans == 'N' ? plain : plain.transposed();
}

/// A matrix in either layout.
template <class T>
view<T> laid_out(bool row_major, T* a, int ld) {
  return view_of(row_major ? 'T' : 'N', a, ld);
}

/// A vector as the one column of a matrix.
template <class T>
view<T> as_column(T* x) {
  return {x, 1, 1};
}

}  // namespace zeb::core
