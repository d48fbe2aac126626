/// The thread count of the level-3 drivers that have no size threshold.
#pragma once

#include <algorithm>

namespace zeb::blas {

/// As many of `nthr` threads as get four of the `length` rows or columns each, and at least one.
constexpr int threads_for_length(int nthr, int length) { return std::clamp(length / 4, 1, nthr); }

}  // namespace zeb::blas
