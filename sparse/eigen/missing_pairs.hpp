/// Whether better pairs are missing among those found. A Lanczos run tells it that keeps no basis,
/// and so costs less than a search.
#pragma once

#include <cmath>

#include "sparse/eigen/found_pairs.hpp"

namespace zeb::sparse::eigen {

/// The better a value, the lower its rank.
inline double rank_of(double value, spectrum_end end) {
  return end == spectrum_end::smallest ? value : -value;
}

/// What a further search has to beat.
struct search_goal {
  /// A rank below it is better beyond doubt.
  double limit() const { return worst - 2 * resolution; }

  /// The highest rank of the pairs found.
  double worst = -HUGE_VAL;
  /// The least difference between ranks that the tolerance can tell.
  double resolution = 0;
  /// The highest rank that a missing copy can have.
  double last_copy = -HUGE_VAL;
};

/// One missing copy in 100,000 may be overlooked. After so many steps the answer is no.
template <class T>
bool lacks_pairs(linear_operator<T>& op, const found_pairs<T>& found, spectrum_end end,
                 const search_goal& goal, std::int64_t most_steps);

}  // namespace zeb::sparse::eigen
