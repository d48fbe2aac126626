/// The barrier of the context drivers, for a team that they never have.

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "direct_solver/solve/context_drivers.hpp"

namespace {

TEST(barrier, waits_for_the_other_members_in_every_round) {
  slv_sync_record barrier = {};
  for (const unsigned round : {1, 2}) {
    std::jthread others([&] {
      for (int member = 1; member < 3; ++member) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        ++std::atomic_ref(barrier.arrivals);
      }
    });
    zeb::direct_solver::slv_spin_wait(barrier, 3);
    EXPECT_EQ(std::atomic_ref(barrier.arrivals).load(), 2 * round);
    EXPECT_EQ(barrier.target, 2 * round);
  }
}

}  // namespace
