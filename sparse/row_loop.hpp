/// A parallel loop over rows of which some may be far longer than others.
#pragma once

#include <algorithm>

#include "common/region.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace detail {

/// Whether some sixteenth of the rows holds more than an eighth of the entries.
inline bool is_lopsided(int rows, const int* starts) {
  constexpr int parts = 16;
  for (int part = 0; part < parts; ++part) {
    const share own = even_share(part, parts, rows);
    if (starts[own.end()] - starts[own.first] > (starts[rows] - starts[0]) / parts * 2) return true;
  }
  return false;
}

/// The row before which lie index / rows of the work. The entries make up four fifths of it, and
/// the rows themselves the rest.
inline int row_at_share_of_work(int index, int rows, const int* starts) {
  const double rows_per_entry = static_cast<double>(rows) / (starts[rows] - starts[0]);
  const auto is_before = [&](const int& start) {
    return 4 * rows_per_entry * (start - starts[0]) + (&start - starts) < 5.0 * index;
  };
  return index == rows ? rows : std::partition_point(starts, starts + rows, is_before) - starts;
}

}  // namespace detail

/// Calls body(begin, end) for pieces of the rows behind one array of pointers. The scheduler's
/// first pieces are equally long and are not cut again once begun, so where the long rows lie
/// together, it is given shares of the work to cut.
template <class Body>
void run_row_loop(int rows, const int* starts, const Body& body) {
  const region_affinity partitioner;
  if (!detail::is_lopsided(rows, starts)) return run_loop(rows, 1, body, partitioner);
  const auto shares_of_work = [&](int begin, int end) {
    const int first = detail::row_at_share_of_work(begin, rows, starts);
    const int stop = detail::row_at_share_of_work(end, rows, starts);
    if (first < stop) body(first, stop);
  };
  run_loop(rows, 1, shares_of_work, partitioner);
}

}  // namespace zeb::sparse
