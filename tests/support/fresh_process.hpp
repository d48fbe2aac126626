/// For the state that is settled once in a process.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

namespace zeb::test {

/// Calls body() in a new process that has run no other test, and expects no failure there.
template <class Body>
void in_fresh_process(Body body) {
  const auto run_and_tell = [&] {
    body();
    const testing::TestResult& result =
        *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int part = 0; part < result.total_part_count(); ++part) {
      const testing::TestPartResult& outcome = result.GetTestPartResult(part);
      std::fprintf(stderr, "line %d: %s\n", outcome.line_number(), outcome.message());
    }
    std::exit(result.Failed());
  };
  EXPECT_EXIT(run_and_tell(), testing::ExitedWithCode(0), "");
}

}  // namespace zeb::test
