/// Sparse matrices of the kinds that users have, for tests, measurements and the tour.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "tests/support/matrix.hpp"

namespace zeb::test {

/// Three arrays with sorted rows. With blocks, `rows` and `columns` count blocks.
template <class T = double>
struct csr_matrix {
  int entries() const { return static_cast<int>(ja.size()); }

  /// Adds an entry to the row that is being written; the column counts from 0.
  void append(int column, T value) {
    ja.push_back(column + base);
    a.push_back(value);
  }

  void end_row() { ia.push_back(entries() + base); }

  /// Calls body(column, value) for the entries of a row; both indices count from 0.
  template <class Body>
  void for_each_in_row(int row, Body body) const {
    for (int e = ia[row] - base; e < ia[row + 1] - base; ++e) body(ja[e] - base, a[e]);
  }

  int rows = 0, columns = 0;
  int base = 0;
  std::vector<int> ia = {base}, ja = {};
  std::vector<T> a = {};
};

/// A difference operator on a line, a rectangle or a box with zeros around it: -1 to each
/// neighbour, and on the diagonal the number of neighbours that an inner point has.
struct grid {
  int nx, ny = 1, nz = 1;
  /// The neighbours across edges and corners count too: 9 or 27 points in place of 5 or 7.
  bool with_corners = false;
  /// Subtracted from the diagonal; enough of it makes the matrix indefinite.
  double shift = 0;
  /// The imaginary part of the diagonal.
  double damping = 0;
  /// The strength of an upwind flow along every axis, which makes the values unsymmetric.
  double convection = 0;
  /// The unknowns of a point; two points are coupled by a full, positive definite block.
  int unknowns = 1;
};

namespace detail {

struct neighbour {
  int dx, dy, dz;
  double weight;
};

/// The stencil in the order of the columns, its centre included.
inline std::vector<neighbour> stencil_of(const grid& g) {
  std::vector<neighbour> stencil;
  double centre = -g.shift;
  for (int step = 0; step < 27; ++step) {
    const int dx = step % 3 - 1, dy = step / 3 % 3 - 1, dz = step / 9 - 1;
    const int distance = std::abs(dx) + std::abs(dy) + std::abs(dz);
    if ((dy != 0 && g.ny == 1) || (dz != 0 && g.nz == 1)) continue;
    if (distance > 1 && !g.with_corners) continue;
    const bool is_upwind = distance == 1 && dx + dy + dz < 0;
    stencil.push_back({dx, dy, dz, distance == 0 ? 0 : -1 - (is_upwind ? g.convection : 0)});
    centre -= stencil.back().weight;
  }
  stencil[stencil.size() / 2].weight = centre;
  return stencil;
}

}  // namespace detail

template <class T = double>
csr_matrix<T> grid_matrix(const grid& g, int base = 0) {
  const std::vector<detail::neighbour> stencil = detail::stencil_of(g);
  const int order = g.nx * g.ny * g.nz * g.unknowns;
  csr_matrix<T> result{order, order, base};
  for (int row = 0; row < order; ++row) {
    const int point = row / g.unknowns;
    for (const detail::neighbour& step : stencil) {
      const int x = point % g.nx + step.dx, y = point / g.nx % g.ny + step.dy;
      const int z = point / g.nx / g.ny + step.dz;
      if (x < 0 || x >= g.nx || y < 0 || y >= g.ny || z < 0 || z >= g.nz) continue;
      for (int unknown = 0; unknown < g.unknowns; ++unknown) {
        const int column = ((z * g.ny + y) * g.nx + x) * g.unknowns + unknown;
        const double coupling = unknown == row % g.unknowns ? 1 : 0.25;
        result.append(column, number<T>(coupling * step.weight, column == row ? g.damping : 0));
      }
    }
    result.end_row();
  }
  return result;
}

/// Every point of a cube is coupled to its up to 26 neighbours, and the diagonal, 27, dominates.
template <class T = double>
csr_matrix<T> stencil(int side, int base = 0) {
  return grid_matrix<T>({side, side, side, true, -1}, base);
}

/// From the even points of a cube to all its points; a point between two takes half of each.
template <class T = double>
csr_matrix<T> trilinear_interpolation(int side) {
  const int coarse = (side + 1) / 2;
  const auto last_parent = [=](int x) { return std::min((x + 1) / 2, coarse - 1); };
  csr_matrix<T> result{side * side * side, coarse * coarse * coarse};
  for (int point = 0; point < result.rows; ++point) {
    const int x = point % side, y = point / side % side, z = point / side / side;
    const T weight = number<T>(1.0 / (1 << (x % 2 + y % 2 + z % 2)));
    for (int k = z / 2; k <= last_parent(z); ++k) {
      for (int j = y / 2; j <= last_parent(y); ++j) {
        for (int i = x / 2; i <= last_parent(x); ++i) {
          result.append((k * coarse + j) * coarse + i, weight);
        }
      }
    }
    result.end_row();
  }
  return result;
}

/// Row i has up to length_of(i) entries in random columns, none of them twice.
template <class T = double, class Length>
csr_matrix<T> random_rows_of(int rows, int columns, Length length_of, int seed = 1, int base = 0) {
  random_numbers numbers(seed);
  csr_matrix<T> result{rows, columns, base};
  std::vector<int> chosen;
  for (int row = 0; row < rows; ++row) {
    chosen.resize(columns > 0 ? length_of(row) : 0);
    for (int& column : chosen) column = static_cast<int>((numbers() + 1) / 2 * columns);
    std::sort(chosen.begin(), chosen.end());
    chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
    for (const int column : chosen) result.append(column, numbers.next<T>());
    result.end_row();
  }
  return result;
}

template <class T = double>
csr_matrix<T> random_rows(int rows, int columns, int per_row, int seed = 1, int base = 0) {
  return random_rows_of<T>(
      rows, columns, [per_row](int) { return per_row; }, seed, base);
}

/// The entries for which keeps(row, column) holds.
template <class T, class Predicate>
csr_matrix<T> part_of(const csr_matrix<T>& whole, Predicate keeps) {
  csr_matrix<T> result{whole.rows, whole.columns, whole.base};
  for (int row = 0; row < whole.rows; ++row) {
    whole.for_each_in_row(row, [&](int column, T value) {
      if (keeps(row, column)) result.append(column, value);
    });
    result.end_row();
  }
  return result;
}

template <class T>
csr_matrix<T> upper_triangle(const csr_matrix<T>& whole) {
  return part_of(whole, [](int row, int column) { return column >= row; });
}

template <class T>
csr_matrix<T> lower_triangle(const csr_matrix<T>& whole) {
  return part_of(whole, [](int row, int column) { return column <= row; });
}

/// The same matrix in BSR; `size` must divide its sizes.
template <class T>
csr_matrix<T> in_blocks(const csr_matrix<T>& points, int size, bool row_major) {
  csr_matrix<T> result{points.rows / size, points.columns / size, points.base};
  for (int row = 0; row < result.rows; ++row) {
    std::vector<int> blocks;
    for (int i = 0; i < size; ++i) {
      points.for_each_in_row(row * size + i, [&](int j, T) { blocks.push_back(j / size); });
    }
    std::sort(blocks.begin(), blocks.end());
    blocks.erase(std::unique(blocks.begin(), blocks.end()), blocks.end());

    const std::size_t first = result.a.size();
    result.a.resize(first + blocks.size() * size * size);
    for (int i = 0; i < size; ++i) {
      points.for_each_in_row(row * size + i, [&](int j, T value) {
        const auto block =
            std::lower_bound(blocks.begin(), blocks.end(), j / size) - blocks.begin();
        const int inside = row_major ? i * size + j % size : j % size * size + i;
        result.a[first + block * size * size + inside] = value;
      });
    }
    for (const int block : blocks) result.ja.push_back(block + result.base);
    result.end_row();
  }
  return result;
}

/// A X by a plain loop, for a matrix without blocks.
template <class T>
matrix<T> times(const csr_matrix<T>& a, const matrix<T>& x) {
  return matrix<T>(a.rows, x.columns()).fill([&](int i, int j) {
    T sum{0};
    a.for_each_in_row(i, [&](int column, T value) { sum += value * x(column, j); });
    return sum;
  });
}

}  // namespace zeb::test
