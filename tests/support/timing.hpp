/// Timing on a shared machine, for the measurements and the tour.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>

namespace zeb::test {

using action = std::function<void()>;

/// The shortest time that `work` takes, in seconds. It is repeated until `budget` seconds have
/// passed, at least `runs` times; `reset`, if given, restores its input before each run, untimed.
inline double best_seconds(const action& work, const action& reset, double budget, int runs) {
  using clock = std::chrono::steady_clock;
  const auto since = [](clock::time_point start) {
    return std::chrono::duration<double>(clock::now() - start).count();
  };
  double best = 1e300;
  for (const auto first = clock::now(); runs > 0 || since(first) < budget; --runs) {
    if (reset) reset();
    const auto start = clock::now();
    work();
    best = std::min(best, since(start));
  }
  return best;
}

}  // namespace zeb::test
