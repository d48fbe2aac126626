/// The pattern that an analysis reads, and a loop that its passes share.
#pragma once

#include <algorithm>

#include "common/region.hpp"
#include "zeb_core/sparse/records.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {

/// Sorted rows with exactly one diagonal entry each.
struct split_rows {
  explicit split_rows(const sparse_storage_record& a)
      : pattern(a.pattern()), diag_pos(a.exec_record->diag_pos.data()) {}

  /// The positions of the entries on either side of the diagonal.
  share left_of(int row) const { return {pattern.begin(row), diag_pos[row] - pattern.begin(row)}; }
  share right_of(int row) const {
    return {diag_pos[row] + 1, pattern.end(row) - diag_pos[row] - 1};
  }

  /// Calls visit(column, position) for each of them.
  template <class Visit>
  void walk(share positions, Visit visit) const {
    for (int e = positions.first; e < positions.end(); ++e) visit(pattern.column(e), e);
  }

  row_pattern pattern;
  const int* diag_pos;
};

/// `count` times `value`, written in parallel. Throws when it is refused.
inline array<int> filled_array(int count, int value) {
  auto result = record_array<int>(count);
  run_loop(count, 5000, [&](int begin, int end) {
    std::fill(result.data() + begin, result.data() + end, value);
  });
  return result;
}

}  // namespace zeb::sparse
