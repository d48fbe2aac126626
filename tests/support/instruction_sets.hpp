/// Stands in for the core's processor detection, so that a test reaches the narrower kernels too.
/// For one file of a program only.
#pragma once

#include <algorithm>
#include <atomic>

#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::test {

inline int widest_allowed = core::avx512;
inline std::atomic<int> times_processor_asked = 0;

/// Calls body() with the kernels of each instruction set, as far as this processor has it.
void on_each_instruction_set(auto body) {
  for (const int set : {core::baseline, core::avx2, core::avx512}) {
    SCOPED_TRACE(describe("instruction set", set));
    widest_allowed = set;
    times_processor_asked = 0;
    body();
    EXPECT_GT(times_processor_asked, 0);
  }
}

}  // namespace zeb::test

int zeb_serv_cpu_detect() noexcept {
  ++zeb::test::times_processor_asked;
  return std::min(zeb::test::widest_allowed, ZEB_CORES_OWN(zeb_serv_cpu_detect)());
}
