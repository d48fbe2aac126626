/// The dense operands of the sparse kernels, taken a few columns at a time so that one walk over
/// the sparse matrix serves several columns.
#pragma once

#include <cstddef>
#include <type_traits>

#include "core/view.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core::spblas {

using core::as_column, core::laid_out, core::view;

inline constexpr share one_column{0, 1};

/// Calls visit(i, j) for every element of a block of C, in the order of its memory.
template <class T, class Visit>
void for_each_element(view<T> c, share rows, share columns, Visit visit) {
  if (c.row_step == 1) {
    for (int j = columns.first; j < columns.end(); ++j) {
      for (int i = rows.first; i < rows.end(); ++i) visit(i, j);
    }
  } else {
    for (int i = rows.first; i < rows.end(); ++i) {
      for (int j = columns.first; j < columns.end(); ++j) visit(i, j);
    }
  }
}

/// C := beta C on a block, which is not read if beta is 0.
template <class T>
void scale(T beta, view<T> c, share rows, share columns) {
  if (beta == T{0}) {
    for_each_element(c, rows, columns, [=](int i, int j) { c(i, j) = T{0}; });
  } else if (beta != T{1}) {
    for_each_element(c, rows, columns, [=](int i, int j) { c(i, j) *= beta; });
  }
}

template <class T>
void copy_block(view<T> source, view<T> target, share rows, share columns) {
  for_each_element(target, rows, columns, [=](int i, int j) { target(i, j) = source(i, j); });
}

/// One row of a panel. No lane's rounding depends on the width, so neither does a result depend on
/// how the columns were shared out.
template <class T, int width>
struct lanes {
  lanes& operator+=(const lanes& other) {
    for (int w = 0; w < width; ++w) lane[w] += other.lane[w];
    return *this;
  }
  lanes& operator-=(const lanes& other) {
    for (int w = 0; w < width; ++w) lane[w] -= other.lane[w];
    return *this;
  }
  friend lanes operator+(lanes x, const lanes& y) { return x += y; }
  friend lanes operator*(T factor, lanes x) {
    for (int w = 0; w < width; ++w) x.lane[w] *= factor;
    return x;
  }
  friend lanes operator/(lanes x, T divisor) {
    for (int w = 0; w < width; ++w) x.lane[w] /= divisor;
    return x;
  }

  T lane[width];
};

/// `width` columns of a dense operand; `adjacent` promises that they are neighbours in memory.
template <class T, int width, bool adjacent>
class panel {
 public:
  using row = lanes<std::remove_const_t<T>, width>;

  panel(view<T> matrix, int first_column) : matrix_(matrix.from(0, first_column)) {}

  row operator[](int i) const {
    row values;
    for (int w = 0; w < width; ++w) values.lane[w] = element(i, w);
    return values;
  }

  void set(int i, const row& values) const {
    for (int w = 0; w < width; ++w) element(i, w) = values.lane[w];
  }

  void add(int i, const row& values) const { set(i, (*this)[i] + values); }

 private:
  T& element(int i, int w) const {
    return adjacent ? matrix_.data[i * matrix_.row_step + w] : matrix_(i, w);
  }

  view<T> matrix_;
};

/// Calls body(panels...) for the same panels of all operands, until `columns` are covered.
template <class Body, class... T>
void in_panels(share columns, Body body, view<T>... operands) {
  int j = columns.first;
  if (((operands.column_step == 1) && ...)) {
    for (; columns.end() - j >= 8; j += 8) body(panel<T, 8, true>(operands, j)...);
  }
  for (; columns.end() - j >= 4; j += 4) body(panel<T, 4, false>(operands, j)...);
  // Two columns in one walk mostly took 0.5 to 0.7 of the time of two walks.
  for (; columns.end() - j >= 2; j += 2) body(panel<T, 2, false>(operands, j)...);
  for (; j < columns.end(); ++j) body(panel<T, 1, true>(operands, j)...);
}

}  // namespace zeb::core::spblas
