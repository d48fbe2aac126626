/// The steps along a uniform line wait for each other, so neighbouring lines are solved together,
/// each in a lane of a vector.
#pragma once

#include "poisson/bodies.hpp"
#include "zeb_core/pack.hpp"

namespace zeb::poisson {

/// Rows that lie whole pages and a few bytes apart make each load look as if it had to wait for the
/// store before, so they are read and written by the block.
constexpr int rows_at_once = 8;

/// Calls body(first row, rows) for each block of the rows [first, end). The number of rows is a
/// constant, except for a last block that is shorter.
template <class Body>
void for_each_block_upwards(int first, int end, Body body) {
  for (; end - first >= rows_at_once; first += rows_at_once) {
    body(first, std::integral_constant<int, rows_at_once>{});
  }
  if (first < end) body(first, end - first);
}

template <class Body>
void for_each_block_downwards(int first, int end, Body body) {
  const int rest = (end - first) % rows_at_once;
  if (rest > 0) body(end -= rest, rest);
  while ((end -= rows_at_once) >= first) body(end, std::integral_constant<int, rows_at_once>{});
}

/// What the diagonal of a line has beyond the 2 that the solves may add.
template <class T>
double diagonal_of(const pl_params& block, const sweep& what, int inner, int outer) {
  const auto in_block = [&](const coefficients& values, int index) -> double {
    return block.may_have_waves ? values.d[index] : values.of<T>()[index];
  };
  return what.dimensions == 2
             ? in_block(block.lu2_coef, inner)
             : in_block(block.lu3_coef_xz, inner) + in_block(block.lu3_coef_y, outer);
}

/// At least lanes / 2 lines, and at most `lanes`.
template <class T, int lanes>
class line_bundle {
 public:
  /// One number of each line.
  using numbers = decltype(core::pack<T, lanes>::values);
  using doubles = decltype(core::pack<double, lanes>::values);

  line_bundle(const pl_params& block, const sweep& what, share inner, int outer)
      : n(block.intervals(what.along)),
        count_(inner.count),
        first_(line_of<T>(block, what.along, inner.first, outer)) {
    for (int lane = 0; lane < lanes; ++lane) {
      diagonals[lane] = diagonal_of<T>(block, what, inner.first + line_in(lane), outer);
    }
  }

  const int n;
  doubles diagonals;

  /// The upper half of the lanes ends with the last line. Lines that are in both halves are
  /// computed twice.
  int line_in(int lane) const { return lane < lanes / 2 ? lane : count_ - lanes + lane; }

  numbers load(int j) const {
    const T* const from = &first_[j];
    const T* const upper = from + line_in(lanes / 2);
    if constexpr (lanes == 2) {
      return numbers{*from, *upper};
    } else {
      return join(half_pack::load(from), half_pack::load(upper),
                  std::make_integer_sequence<int, lanes>{});
    }
  }

  void store(numbers x, int j) const {
    T* const to = &first_[j];
    T* const upper = to + line_in(lanes / 2);
    if constexpr (lanes == 2) {
      *to = x[0], *upper = x[1];
    } else {
      constexpr std::make_integer_sequence<int, lanes / 2> lanes_of_half;
      half_from<0>(x, lanes_of_half).store(to);
      half_from<lanes / 2>(x, lanes_of_half).store(upper);
    }
  }

  template <class Rows>
  void load_rows(int j, Rows rows, numbers* values) const {
    for (int row = 0; row < rows; ++row) values[row] = load(j + row);
  }
  template <class Rows>
  void store_rows(int j, Rows rows, const numbers* values) const {
    for (int row = 0; row < rows; ++row) store(values[row], j + row);
  }

 private:
  using half_pack = core::pack<T, lanes / 2>;

  template <int... lane>
  static numbers join(half_pack low, half_pack high, std::integer_sequence<int, lane...>) {
    return __builtin_shufflevector(low.values, high.values, lane...);
  }
  template <int first, int... lane>
  static half_pack half_from(numbers x, std::integer_sequence<int, lane...>) {
    return {__builtin_shufflevector(x, x, first + lane...)};
  }

  const int count_;
  const grid_line<T> first_;
};

/// A vector with more lanes than lines would only take longer over its divisions: for 4 lines in
/// double precision, 8 lanes took twice the time of 4.
template <template <class, int> class Solver, class T, int lanes>
bool solve_neighbours(const pl_params& block, const sweep& what, share inner, int outer) {
  if constexpr (lanes > 2) {
    if (inner.count <= lanes / 2) {
      return solve_neighbours<Solver, T, lanes / 2>(block, what, inner, outer);
    }
  }
  bool is_solved = true;
  const int bundles = blocks_for(inner.count, lanes);
  for (int index = 0; index < bundles; ++index) {
    share own = balanced_share(index, bundles, inner.count);
    own.first += inner.first;
    is_solved &= Solver<T, lanes>(block, what, own, outer).solve();
  }
  return is_solved;
}

}  // namespace zeb::poisson
