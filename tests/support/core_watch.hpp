/// Every test program stands in for the core's memory services and reports. The calls pass on to
/// the core unless a watch is alive.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <vector>

/// The core's own definition of a function that this program defines too.
#define ZEB_CORES_OWN(name)                                                             \
  ([] {                                                                                 \
    static const auto own = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name)); \
    return own;                                                                         \
  }())

namespace zeb::test {

/// Counts the requests for memory from all threads and refuses some; records warnings and wrong
/// arguments in place of printing them. Fails the test if a block is still held when it ends.
class core_watch {
 public:
  static constexpr int none = 0, all = -1;

  /// Refuses request number `refused` (from 1), or none, or all.
  explicit core_watch(int refused = none);
  ~core_watch();

  /// Whether a request was refused.
  bool has_refused() const {
    return refused_ == all ? requests > 0 : refused_ > 0 && requests >= refused_;
  }

  /// Whether this argument, and no other, was reported as wrong; for position 0, whether none was.
  testing::AssertionResult has_reported(const char* routine, int position) const {
    std::vector<std::string> expected;
    if (position != 0) expected.push_back(routine + (' ' + std::to_string(position)));
    if (bad_arguments == expected) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "reported: " << testing::PrintToString(bad_arguments);
  }

  /// Counts a request and says whether it is granted.
  bool grants() { return ++requests != refused_ && refused_ != all; }

  std::atomic<int> requests = 0;
  std::atomic<int> blocks_held = 0;
  std::vector<std::string> warnings;       ///< The routines, as "DGEMM".
  std::vector<std::string> bad_arguments;  ///< Routine and position, as "DTRTRI 3".

 private:
  int refused_;
};

/// Calls body(watch) with the first request for memory refused, then the second, and so on, and a
/// last time with none refused. Returns the number of requests.
template <class Body>
int refusing_each_request(Body body) {
  for (int refused = 1;; ++refused) {
    SCOPED_TRACE("request " + std::to_string(refused) + " refused");
    const core_watch watch(refused);
    body(watch);
    if (!watch.has_refused()) return refused - 1;
  }
}

}  // namespace zeb::test
