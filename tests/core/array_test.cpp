/*
 * Tests how an array behaves when memory is refused, when its block changes owner and when its
 * size is impossible. The refusal tests compare the outcome with what the watch saw.
 */
#include "zeb_core/array.hpp"

#include <numeric>

#include "core/parallel.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

TEST(array, keeps_its_elements_when_growth_is_refused_and_leaks_nothing) {
  const int requests = refusing_each_request([](const core_watch& watch) {
    array<array<int>> rows;
    const bool is_complete = unless_refused(false, [&] {
      for (int row = 0; row < 40; ++row) rows.push_back(array<int>(3, row));
      return true;
    });
    EXPECT_EQ(is_complete, !watch.has_refused());
    // After a refusal the rows already added must be intact: row 7 still holds 7, 7, 7.
    for (int row = 0; row < std::ssize(rows); ++row) EXPECT_EQ(rows[row][2], row);
  });
  EXPECT_GT(requests, 40);
}

TEST(array, gives_its_block_away_and_takes_one_over) {
  const core_watch watch;
  array<double> first(5, 2.0);
  const auto second = array<double>::adopting(first.release(), 5);
  EXPECT_FALSE(first);
  EXPECT_TRUE(first.empty());
  EXPECT_EQ(std::accumulate(second.begin(), second.end(), 0.0), 10);
}

TEST(array, refuses_a_size_whose_bytes_would_wrap) {
  // With a 64-bit size, 2^61 + 1 elements of 8 bytes wrap to 8 bytes, a request that would be
  // granted.
  EXPECT_FALSE(array<double>::if_granted(SIZE_MAX / 8 + 2));
  EXPECT_THROW(array<int>(-1), std::bad_alloc);
}

TEST(array, a_refusal_in_a_task_reaches_the_entry) {
  refusing_each_request([](const core_watch& watch) {
    const int status = unless_refused(2, [] {
      refusal_relay relay;
      // The guard holds a refusal inside its section, and pass_on raises it on the calling thread.
      core::run_sections(4, [&](int, int) { relay.guard([] { make_owned<array<int>>(8); }); });
      relay.pass_on();
      return 0;
    });
    EXPECT_EQ(status, watch.has_refused() ? 2 : 0);
  });
}

}  // namespace
}  // namespace zeb::test
