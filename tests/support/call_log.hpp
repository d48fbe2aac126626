/// What a stand-in for a kernel has seen, from whichever threads it was called.
#pragma once

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace zeb::test {

template <class Call>
class call_log {
 public:
  void add(Call call) {
    const std::scoped_lock lock(mutex_);
    calls_.push_back(std::move(call));
  }

  /// The calls that `work` makes, in the order of their arrival.
  template <class Work>
  std::vector<Call> during(Work work) {
    calls_.clear();
    work();
    return std::exchange(calls_, {});
  }

  /// The same, sorted: the indices of a region arrive in any order.
  template <class Work>
  std::vector<Call> sorted_during(Work work) {
    std::vector<Call> calls = during(work);
    std::ranges::sort(calls);
    return calls;
  }

 private:
  std::mutex mutex_;
  std::vector<Call> calls_;
};

}  // namespace zeb::test
