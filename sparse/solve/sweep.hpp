/// A sweep over an analysis: threads claim levels, and solve each block once the blocks of other
/// levels that it depends on are done.
///
/// Levels are claimed in order from one counter, never by the index of a task. So a thread only
/// waits for levels that a running thread has claimed, and no arena is too small. For the same
/// reason the body of a sweep must not open a region.
#pragma once

#include <atomic>

#include "common/region.hpp"
#include "common/spin_wait.hpp"
#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {

/// Calls body(begin, end) for a loop that prepares a sweep: in parallel only if it is long and
/// other programs leave room.
template <class Body>
void run_preparation(int n, int grain, const Body& body) {
  n >= 10000 && !zeb_serv_is_crowded() ? run_loop(n, grain, body) : body(0, n);
}

/// y := alpha x, where y may be x.
template <class T>
void scale_vector(int n, int grain, T alpha, const T* x, T* y) {
  run_preparation(n, grain, [=](int begin, int end) {
    for (int i = begin; i < end; ++i) y[i] = alpha * x[i];
  });
}

constexpr int nth_level(int step, int nlevels, direction way) {
  return way == direction::forward ? step : nlevels - 1 - step;
}

/// How many levels a task takes with one claim.
enum class claims { single_levels, scheduler_pieces };

/// Calls body(level) for every level, in parallel; the calls begin in the order of the sweep. While
/// other programs hold the processors, the calling thread goes on alone.
template <class Body>
void claim_levels(int nlevels, direction way, claims size, const Body& body) {
  // There is nothing to share, and a look at the clock can take longer than a small sweep.
  if (nlevels == 1) return body(0);
  std::atomic<int> claimed = 0;
  const auto take = [&](int count) {
    const int first = claimed.fetch_add(count);
    for (int step = first; step < first + count; ++step) body(nth_level(step, nlevels, way));
  };
  const auto take_unless_crowded = [&](int count) {
    if (!zeb_serv_is_crowded()) take(count);
  };
  while (claimed < nlevels) {
    const int left = nlevels - claimed;
    if (zeb_serv_is_crowded()) {
      take(1);
    } else if (size == claims::single_levels) {
      run_region(left, [&](int, int) { take_unless_crowded(1); });
    } else {
      run_loop(left, 1, [&](int begin, int end) { take_unless_crowded(end - begin); });
    }
  }
}

/// The dependency counters of one sweep.
class sweep {
 public:
  /// Sets each of the `counters` to the number of blocks that its block waits for.
  sweep(const sparse_trsv_analysis& analysis, direction way, const array<int>& counters, int grain);

  /// Calls solve(row_block) for the blocks of a level, each when its turn has come.
  template <class Solve>
  void run(int level, const Solve& solve) const {
    int later_blocks = analysis_.positions_of(level).count;
    const int lead = lead_for(later_blocks);
    analysis_.for_each_block_of(level, way_, [&](const row_block& block) {
      wait_for(block.index, std::min(lead, --later_blocks));
      solve(block);
      release(block.index);
    });
  }

 private:
  int lead_for(int blocks_in_level) const;
  void wait_for(int block, int lead) const;
  void release(int block) const;

  const sparse_trsv_analysis& analysis_;
  direction way_;
  int* counters_;
};

}  // namespace zeb::sparse
