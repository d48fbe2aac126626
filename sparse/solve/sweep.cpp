#include "sparse/solve/sweep.hpp"

#include <algorithm>

#include "common/spin_wait.hpp"

namespace zeb::sparse {

sweep::sweep(const sparse_trsv_analysis& analysis, direction way, const array<int>& counters,
             int grain)
    : analysis_(analysis), way_(way), counters_(counters.data()) {
  const array<int>& awaited = way == direction::forward ? analysis.pred_ptr : analysis.succ_ptr;
  run_preparation(analysis.nblocks, grain, [&](int begin, int end) {
    for (int block = begin; block < end; ++block) {
      counters_[block] = awaited[block + 1] - awaited[block];
    }
  });
}

/// A thread that follows close behind another takes every cache line of the solution from it. So
/// one that has caught up lets the other gain a lead, though so short a one that all threads still
/// fit into the pipeline.
int sweep::lead_for(int blocks_in_level) const { return blocks_in_level / (2 * analysis_.nparts); }

/// The blocks of a level are consecutive, and their counters count other levels only: waiting for
/// a later one cannot hang.
void sweep::wait_for(int block, int lead) const {
  const auto is_ready = [&](int index) {
    return std::atomic_ref(counters_[index]).load(std::memory_order_acquire) == 0;
  };
  if (is_ready(block)) return;
  const int ahead = way_ == direction::forward ? block + lead : block - lead;
  spin_until([&] { return is_ready(ahead) && is_ready(block); });
}

void sweep::release(int block) const {
  const bool forward = way_ == direction::forward;
  const array<int>& pointers = forward ? analysis_.succ_ptr : analysis_.pred_ptr;
  const array<int>& waiting = forward ? analysis_.succ_list : analysis_.pred_list;
  for (int e = pointers[block]; e < pointers[block + 1]; ++e) {
    std::atomic_ref(counters_[waiting[e]]).fetch_sub(1, std::memory_order_release);
  }
}

}  // namespace zeb::sparse
