/*
 * Tests the small services around the kernels: error reports, memory, locks, crowd detection,
 * text, clock and banner. It defines the clock function itself, adding an offset to the core's own
 * reading, so that a test can make an hour pass at once. Output is captured from the standard
 * streams and compared as text.
 */
#include <atomic>
#include <chrono>
#include <climits>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/serv.hpp"
#include "zeb_core/spin_wait.hpp"
#include "zeb_core/verbose.hpp"

namespace {
std::atomic<double> hours_ahead;
std::atomic<int> readings_before_a_stop = INT_MAX;
}  // namespace

/// As if the process had been stopped for an hour after so many readings.
double zeb_serv_dsecnd() noexcept {
  // The count passes 0 once and goes on below it, so the clock jumps a single time.
  if (--readings_before_a_stop == 0) hours_ahead = hours_ahead + 1;
  return ZEB_CORES_OWN(zeb_serv_dsecnd)() + 3600 * hours_ahead;
}

namespace zeb::test {
namespace {

TEST(reports, of_lapack_itself_reach_xerbla) {
  const core_watch watch;
  double a[4], tau[2], work[2];
  int info = 0;
  // The leading dimension 1 is less than the 2 rows, which makes argument 5 the wrong one.
  core::ung2r(2, 2, 2, a, 1, tau, work, &info);
  EXPECT_EQ(info, -5);
  EXPECT_EQ(watch.bad_arguments, std::vector<std::string>{"DORG2R 5"});
}

TEST(reports, go_to_standard_error_and_only_when_due) {
  const int block = 0;
  testing::internal::CaptureStderr();
  EXPECT_EQ(zeb_serv_check_ptr_and_warn(&block, "SGEMM"), 0);
  // This variant reports a null pointer by its result alone; the expected text has no line for it.
  EXPECT_NE(zeb_serv_check_ptr(nullptr, "GEMM_PACK"), 0);
  EXPECT_NE(zeb_serv_check_ptr_and_warn(nullptr, "DGEMM"), 0);
  EXPECT_EQ(core::bad_argument("DGETRF", 4), -4);
  zeb_serv_print(1, 12345, 1, "unused");
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "zeb: DGEMM was refused work memory and goes on without it.\n"
            "zeb: argument 4 of DGETRF is wrong.\n"
            "zeb: message 12345.\n");
}

TEST(memory, is_aligned_and_granted_for_zero_bytes) {
  for (const int alignment : {0, 128, 2048, 4096}) {
    for (const std::size_t bytes : {0, 1, 4096, 100000}) {
      void* const block = zeb_serv_allocate(bytes, alignment);
      ASSERT_NE(block, nullptr);
      // The alignment asked for counts only from 4096 bytes on: one byte at 2048 is promised just
      // 64.
      const int expected = bytes < 4096 ? 64 : std::max(alignment, 64);
      EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % expected, 0u);
      std::memset(block, 1, bytes);
      zeb_serv_deallocate(block);
    }
  }
}

TEST(memory, small_blocks_share_a_page_whatever_alignment_is_asked_for) {
  std::vector<void*> blocks(100);
  for (void*& block : blocks) block = zeb_serv_malloc(64, 4096);
  const auto pages = [](void* block) { return reinterpret_cast<std::uintptr_t>(block) / 4096; };
  std::set<std::uintptr_t> used;
  for (void* const block : blocks) {
    used.insert(pages(block));
    zeb_serv_free(block);
  }
  // Were each block aligned to 4096 as asked, the 100 blocks would take 100 pages.
  EXPECT_LT(used.size(), blocks.size() / 2);
}

TEST(lock_word, admits_one_holder_at_a_time) {
  int word = 0, count = 0;
  on_threads(8, [&](int) {
    for (int round = 0; round < 500; ++round) {
      const core::word_lock lock(word);
      const int seen = count;
      // Yielding between the read and the write gives a second holder time to slip in, which would
      // lose an increment and leave less than 8 * 500.
      if (round % 100 == 0) zeb_serv_thread_yield();
      count = seen + 1;
    }
  });
  EXPECT_EQ(count, 4000);
}

TEST(crowds, are_not_believed_in_for_long_after_a_stop) {
  hours_ahead = hours_ahead + 1;  // Whatever other programs have done is forgotten.
  // The third reading falls inside the yield, which then seems to have taken an hour.
  readings_before_a_stop = 3;
  zeb_serv_thread_yield();
  EXPECT_LE(readings_before_a_stop, 0);
  EXPECT_TRUE(zeb_serv_is_crowded());
  // 36 seconds later the crowd must be forgotten.
  hours_ahead = hours_ahead + 0.01;
  EXPECT_FALSE(zeb_serv_is_crowded());
}

TEST(texts, are_cut_at_the_end_of_their_buffer) {
  char buffer[4];
  setenv("ZEB_TEST_VARIABLE", "abcdef", 1);
  // The result is the full length, 6, though only three characters and the terminator fit; the
  // formatted print below returns the 3 it kept.
  EXPECT_EQ(zeb_serv_getenv("ZEB_TEST_VARIABLE", buffer, sizeof buffer), 6);
  EXPECT_STREQ(buffer, "abc");
  unsetenv("ZEB_TEST_VARIABLE");
  EXPECT_LE(zeb_serv_getenv("ZEB_TEST_VARIABLE", buffer, sizeof buffer), 0);

  EXPECT_EQ(zeb_serv_sprintf_s(buffer, sizeof buffer, "%d", 123456), 3);
  EXPECT_STREQ(buffer, "123");
}

TEST(clock, counts_elapsed_seconds) {
  const double start = zeb_serv_dsecnd();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const double elapsed = zeb_serv_dsecnd() - start;
  EXPECT_GT(elapsed, 0.019);
  // Generous for a busy machine, yet a clock counting milliseconds would give at least 20 and
  // fail.
  EXPECT_LT(elapsed, 15);
}

TEST(version, and_frequency_make_a_whole_banner) {
  testing::internal::CaptureStdout();
  zeb_serv_print_verbose_info(1, "F()", 2);
  const std::string printed = testing::internal::GetCapturedStdout();
  EXPECT_TRUE(testing::internal::RE::PartialMatch(
      printed, "ZEB [0-9]+\\.[0-9]+ .* for x86-64 .* [0-9]\\.[0-9]{2}GHz lp64 .*CNR:OFF"))
      << printed;
}

}  // namespace
}  // namespace zeb::test
