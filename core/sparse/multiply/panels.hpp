/// What ESB and DIA share: a few rows whose values lie side by side, step after step, padded with
/// zeros. A zero is no entry, or one NaN in x would spoil every padded row.
///
/// Only a NaN or an infinity in x makes such a zero count, and then some sum is NaN. So the fast
/// loop takes the zeros along, and the rare panel that ends in a NaN is done again without them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "core/sparse/multiply/sums.hpp"

namespace zeb::core::multiply {

/// From memory, this gained an eighth over what the processor fetches by itself; 16 gained little.
constexpr int steps_fetched_ahead = 64;

/// One lane for each row; x_of(step, first row, a pack of the wanted type) fetches their part of x.
/// Returns false, with y untouched, if a sum is NaN.
template <int height, int bytes, class T, class Fetch>
bool multiply_in_lanes(const T* values, int steps, Fetch x_of, scaling<T> result, T* y) {
  constexpr int width = std::min<int>(height, bytes / sizeof(T)), packs = height / width;
  using rows = pack<T, width>;
  weighted_sum<T, width> sums[packs];
  for (int step = 0; step < steps; ++step, values += height) {
    __builtin_prefetch(values + steps_fetched_ahead * height);
    for (int p = 0; p < packs; ++p) {
      sums[p].add(x_of(step, p * width, rows{}), rows::load(values + p * width));
    }
  }

  rows all = sums[0].total();
  for (int p = 1; p < packs; ++p) all += sums[p].total();
  if (std::isnan(all.sum_of_lanes())) return false;
  for (int p = 0; p < packs; ++p) result.store(sums[p].total(), y + p * width);
  return true;
}

/// The first `rows` rows of a panel, one by one; asks column_of(step, row) only for real entries.
template <class T, class Column>
void multiply_entries(const T* values, std::ptrdiff_t height, int steps, int rows, Column column_of,
                      const T* x, scaling<T> result, T* y) {
  for (int row = 0; row < rows; ++row) {
    weighted_sum<T> sum;
    for (int step = 0; step < steps; ++step) {
      const T value = values[step * height + row];
      if (value != T{0}) sum.add(x + column_of(step, row), value);
    }
    result.store(sum.total(), y + row);
  }
}

}  // namespace zeb::core::multiply
