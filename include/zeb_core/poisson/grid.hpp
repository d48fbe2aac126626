/// The lines of a grid whose x index runs fastest.
#pragma once

#include "zeb_core/poisson/sweeps.hpp"

namespace zeb::poisson {

/// The points 0 to n of one line.
template <class T>
struct grid_line {
  T* first;
  std::ptrdiff_t step;
  int n;

  T& operator[](int point) const { return first[point * step]; }
};

/// The line along an axis at the given indices of the other two, the lower axis first.
template <class T>
grid_line<T> line_of(const pl_params& block, axis along, int inner, int outer = 0) {
  const std::ptrdiff_t row = block.nx + std::ptrdiff_t{1},
                       plane = row * (block.ny + std::ptrdiff_t{1});
  T* const grid = block.grid.of<T>();
  switch (along) {
    case x_axis:
      return {grid + inner * row + outer * plane, 1, block.nx};
    case y_axis:
      return {grid + inner + outer * plane, row, block.ny};
    default:
      return {grid + inner + outer * row, plane, block.nz};
  }
}

/// The other two axes.
constexpr axis inner_axis(axis along) { return along == x_axis ? y_axis : x_axis; }
constexpr axis outer_axis(axis along) { return along == z_axis ? y_axis : z_axis; }

}  // namespace zeb::poisson
