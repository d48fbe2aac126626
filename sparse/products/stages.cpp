/*
 * Cuts the rows of a pass into contiguous shares of similar work, and finds where rows of an inner
 * matrix reach a given column. The weighted row_split constructors turn running totals of work
 * into part bounds; row_costs sums its costs into such totals, or asks for even shares if the
 * average is low. find_cursors stands apart and keeps its state in the caller's marks.
 */
#include "sparse/products/stages.hpp"

#include <numeric>

namespace zeb::sparse::products {
namespace {

/// A part begins with the first row whose preceding work exceeds the chunks of the parts before.
/// A row begins at most one part; those that find none stay empty, at the end.
template <class Work>
array<int> bounds_by_work(std::span<const Work> work, int parts) {
  const int rows = static_cast<int>(work.size() - 1);
  const std::int64_t chunk = blocks_for<std::int64_t>(work[rows] - work[0], parts);
  auto bounds = record_array<int>(parts + std::size_t{1});
  bounds.fill(rows);
  bounds[0] = 0;
  for (int i = 0, next = 1; i < rows && next < parts; ++i) {
    // With totals 0, 4, 5, 6, 8 and 2 parts the chunk is 4, and part 1 begins at row 2, the first
    // with more than 4 before it.
    if (work[i] - work[0] > chunk * next) bounds[next++] = i;
  }
  return bounds;
}

}  // namespace

row_split::row_split(std::span<const int> work, int parts)
    : rows_(work.size() - 1), parts_(parts), bounds_(bounds_by_work(work, parts)) {}

row_split::row_split(std::span<const std::int64_t> work, int parts)
    : rows_(work.size() - 1), parts_(parts), bounds_(bounds_by_work(work, parts)) {}

row_costs::row_costs(int rows) : costs_(record_array<std::int64_t>(rows + std::size_t{1})) {
  costs_.fill(0);
}

row_split row_costs::split(int parts) && {
  constexpr int highest_cost_for_even_split = 1000;
  const int rows = static_cast<int>(costs_.size() - 1);
  // Element 0 stays 0, so element i becomes the cost of all rows before row i.
  std::partial_sum(costs_.begin(), costs_.end(), costs_.begin());
  if (rows == 0 || costs_.back() / rows <= highest_cost_for_even_split) return {rows, parts};
  return {std::span<const std::int64_t>(costs_), parts};
}

void find_cursors(row_pattern outer, row_pattern inner, share rows, int unmet, int* marks,
                  int* cursors) {
  for (int i = rows.first; i < rows.end(); ++i) {
    for (int p = outer.begin(i), end = outer.end(i); p < end; ++p) {
      const int k = outer.column(p);
      if (marks[k] != unmet) continue;
      const share row = entries_of(inner, k);
      int skipped = 0;
      while (skipped < row.count && inner.column(row.first + skipped) < rows.first) ++skipped;
      cursors[k] = skipped;
      marks[k] = unmet + 1;
    }
  }
}

}  // namespace zeb::sparse::products
