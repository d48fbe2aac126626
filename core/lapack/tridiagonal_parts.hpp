/// How the reduction to tridiagonal form shares out the unreduced block. Its products and its
/// updates are bound by memory, so each thread should meet the same columns in both.
#pragma once

#include <algorithm>
#include <cmath>

#include "zeb_core/split.hpp"

namespace zeb::core {

/// The part of a product that this thread formed last: its caches hold those columns.
inline thread_local int part_in_cache = 0;

/// The columns of the stored triangle that take a part about as long as the others take theirs.
/// Part 0 is the largest: its thread starts at once, and is slow to wake if it has to wait.
inline share columns_of_part(int part, int parts, int order, bool upper) {
  // Both measured; together they save a tenth of the whole reduction against equal areas.
  constexpr double column_overhead = 200;
  const double head_start = std::min(0.35, 7e5 / (1.0 * order * order + 1));
  const auto first_column = [&](int of_part) {
    if (of_part == 0 || of_part == parts) return of_part == 0 ? 0 : order;
    const double before = (of_part + head_start) / (parts + head_start);
    // The x columns at the narrow end cost x (x + 2 overhead) / 2.
    const double cost = (upper ? before : 1 - before) * order * (order + 2 * column_overhead);
    const int narrow =
        static_cast<int>(std::sqrt(cost + column_overhead * column_overhead) - column_overhead);
    return (upper ? narrow : order - narrow) / 8 * 8;
  };
  const int first = first_column(part);
  return {first, first_column(part + 1) - first};
}

}  // namespace zeb::core
