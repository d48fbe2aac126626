#include <gtest/gtest.h>

extern "C" void openblas_set_num_threads(int threads);

int main(int argc, char** argv) {
  // The reference is the plain serial routine.
  openblas_set_num_threads(1);
  // A forked copy of a process with worker threads may hang; a death test starts afresh.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
