#include "core/buffer_pool.hpp"

#include <gtest/gtest.h>

#include <deque>
#include <set>

namespace zeb::core {
namespace {

// As when several hundred threads are inside a kernel at once, again and again.
TEST(buffer_pool, lends_each_buffer_to_one_user_and_loses_none) {
  constexpr int users = 300;
  buffer_pool pool;
  std::deque<std::max_align_t> supplied;
  for (int round = 0; round < 10; ++round) {
    std::set<void*> lent;
    for (int user = 0; user < users; ++user) {
      void* const buffer = pool.take();
      EXPECT_TRUE(lent.insert(buffer != nullptr ? buffer : &supplied.emplace_back()).second);
    }
    for (void* const buffer : lent) pool.give_back(buffer);
  }
  EXPECT_LE(supplied.size(), users + buffer_pool::parking_places);
}

}  // namespace
}  // namespace zeb::core
