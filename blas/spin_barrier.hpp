/// A barrier for a group of threads that all run at the same time. The indices of a region are no
/// such group: they may run one after another, and would wait here for ever.
#pragma once

#include <atomic>
#include <cstdint>

namespace zeb::blas {

/// The pauses that a waiter spends before it begins to yield.
constexpr int barrier_spin_limit = 5000;

/// Both counters only grow, and are equal between two waits. Each has a cache line of its own, so
/// that an arrival does not disturb those who poll for the release.
struct spin_barrier {
  alignas(64) std::atomic<std::uint64_t> arrivals = 0;    ///< Of every member but member 0.
  alignas(64) std::atomic<std::uint64_t> generation = 0;  ///< The arrivals at the last release.
};

/// Returns when all `members` have come to this wait, and each then sees what the others wrote
/// before it. Arrivals are counted under `lock_word`; member 0 releases the group.
void spin_barrier_wait(spin_barrier& barrier, int member, int members, int& lock_word,
                       int spin_limit);

}  // namespace zeb::blas
