/*
 * Each thread's first request draws the next value of an atomic counter into a thread-local slot,
 * and later requests read that slot again.
 */
#include "common/arrival_numbers.hpp"

#include <oneapi/tbb/enumerable_thread_specific.h>

#include <atomic>

namespace zeb {

struct arrival_numbers::state {
  std::atomic<int> next = 0;
  tbb::enumerable_thread_specific<int> given{[this] { return next++; }};
};

arrival_numbers::arrival_numbers() : state_(std::make_unique<state>()) {}
arrival_numbers::~arrival_numbers() = default;

int arrival_numbers::of_this_thread() { return state_->given.local(); }

}  // namespace zeb
