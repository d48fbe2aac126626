/*
 * Tests a store that hands out blocks of whole huge pages and keeps returned ones for reuse.
 * Addresses show how kept pages are cut and joined, and msync shows which are still mapped. Each
 * test has a store of its own, whose kept pages are unmapped at the end.
 */
#include "core/serv/large_blocks.hpp"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "tests/support/application.hpp"

namespace zeb::test {
namespace {

using core::huge_page;

constexpr std::size_t no_limit = SIZE_MAX;

class large_blocks : public testing::Test {
 protected:
  ~large_blocks() override { blocks.unmap_kept(); }

  // One byte short of whole pages, so the store has to round up.
  char* take(int pages) { return static_cast<char*>(blocks.take(pages * huge_page - 1)); }

  static int mapped_pages(char* start, int pages) {
    int mapped = 0;
    for (int page = 0; page < pages; ++page) {
      // msync fails on a page that is not mapped.
      mapped += msync(start + page * huge_page, huge_page, MS_ASYNC) == 0;
    }
    return mapped;
  }

  core::large_blocks blocks;
};

TEST_F(large_blocks, are_cut_from_kept_pages_and_joined_again) {
  char* const whole = take(6);
  ASSERT_TRUE(blocks.give_back(whole, no_limit));
  char* const pieces[] = {take(1), take(2), take(3)};
  EXPECT_EQ(pieces[0], whole);
  EXPECT_EQ(pieces[1], whole + huge_page);
  EXPECT_EQ(pieces[2], whole + 3 * huge_page);
  // The middle piece comes back last and has to join both neighbours.
  for (const int piece : {0, 2, 1}) ASSERT_TRUE(blocks.give_back(pieces[piece], no_limit));

  // Had the pieces stayed apart, this would not be cut from them, and would take them all away.
  EXPECT_EQ(take(5), whole);
  EXPECT_EQ(take(1), whole + 5 * huge_page);
}

TEST_F(large_blocks, keep_no_more_than_the_limit_or_the_peak) {
  char* const block = take(5);
  blocks.give_back(block, 2 * huge_page + 1);
  // A limit of two pages and one byte keeps two whole pages.
  EXPECT_EQ(mapped_pages(block, 5), 2);

  EXPECT_NE(take(3), nullptr);
  // The two kept pages could not serve three, and must be gone by now.
  EXPECT_FALSE(blocks.unmap_kept());
}

TEST_F(large_blocks, leave_to_the_heap_what_they_cannot_serve) {
  // Rounding SIZE_MAX up to whole pages would wrap; half of it does not wrap but cannot be mapped.
  for (const std::size_t bytes : {SIZE_MAX, SIZE_MAX / 2}) EXPECT_EQ(blocks.take(bytes), nullptr);
  std::vector<char*> taken;
  while (char* const block = take(1)) taken.push_back(block);
  EXPECT_EQ(std::ssize(taken), core::large_blocks::most_stretches);
  for (char* const block : taken) EXPECT_TRUE(blocks.give_back(block, no_limit));

  int foreign;
  for (void* const block : std::vector<void*>{nullptr, &foreign, taken[0]}) {
    EXPECT_FALSE(blocks.give_back(block, no_limit));
  }
}

TEST_F(large_blocks, in_use_never_overlap) {
  on_threads(4, [&](int thread) {
    std::mt19937 random(thread);
    for (int round = 0; round < 100; ++round) {
      const int pages = 1 + random() % 4;
      char* const block = take(pages);
      // Each thread marks its pages with its own number, so an overlap shows as a foreign mark.
      for (int page = 0; page < pages; ++page) block[page * huge_page] = 1 + thread;
      sched_yield();
      for (int page = 0; page < pages; ++page) EXPECT_EQ(block[page * huge_page], 1 + thread);
      EXPECT_TRUE(blocks.give_back(block, 8 * huge_page));
    }
  });
}

}  // namespace
}  // namespace zeb::test
