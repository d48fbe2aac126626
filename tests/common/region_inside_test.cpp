/*
 * Puts four ways of calling a body once per index through the same checks: a plain region, a
 * region with an affinity partitioner, run_each and a task group. Each parametrised test reaches
 * its way through GetParam().run, and most count the calls with one shared helper. The tests below
 * them look at regions and task groups alone: which thread runs index 0, whether indices overlap
 * in time, and what is complete when a later step starts.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <numeric>
#include <thread>
#include <vector>

#include "common/region.hpp"
#include "common/task_group.hpp"
#include "tests/support/application.hpp"

namespace zeb::test {
namespace {

using namespace std::chrono_literals;
using index_body = std::function<void(int)>;

/// One of the ways to have body(index) called for every index below n.
struct runner {
  const char* name;
  void (*run)(int n, const index_body& body);
};

void PrintTo(const runner& way, std::ostream* out) { *out << way.name; }

void by_region(int n, const index_body& body) {
  run_region(n, [&](int ithr, int nthr) {
    EXPECT_EQ(nthr, n);
    body(ithr);
  });
}

void by_affinity_region(int n, const index_body& body) {
  region_affinity_partitioner* const partitioner = region_partitioner_create();
  run_region(
      n, [&](int ithr, int) { body(ithr); }, partitioner);
  region_partitioner_release(partitioner);
}

void by_task_group(int n, const index_body& body) {
  task_group::run_and_wait([&](task_group& tasks) {
    // The index is copied because the loop moves on before the task runs; body is only referred
    // to, so run_and_wait must outlast every task.
    for (int index = 0; index < n; ++index) tasks.run([&, index] { body(index); });
  });
}

struct every_runner : testing::TestWithParam<runner> {
  static void expect_each_index_once(int n) {
    std::vector<int> calls(std::max(n, 0));
    // Each index has its own element, so the count needs no lock. For n = -3 the vector is empty,
    // and at() throws on any call.
    GetParam().run(n, [&](int index) { ++calls.at(index); });
    EXPECT_EQ(calls, std::vector(calls.size(), 1));
  }
};

INSTANTIATE_TEST_SUITE_P(, every_runner,
                         testing::Values(runner{"region", by_region},
                                         runner{"affinity_region", by_affinity_region},
                                         runner{"loop", run_each<index_body>},
                                         runner{"task_group", by_task_group}),
                         testing::PrintToStringParamName());

TEST_P(every_runner, calls_each_index_once) {
  for (const int n : {-3, 0, 1, 2, 5, 8, 5000}) expect_each_index_once(n);
}

TEST_P(every_runner, needs_no_second_thread) {
  in_arena(1, [] { expect_each_index_once(50); });
}

TEST_P(every_runner, nests_and_serves_several_callers) {
  on_threads(4, [](int) { GetParam().run(12, [](int) { expect_each_index_once(20); }); });
}

TEST_P(every_runner, outlives_the_cancelled_group_of_its_caller) {
  // If the cancellation spread to work started inside the group, some of the 64 counts would stay
  // 0.
  in_cancelled_group([] { expect_each_index_once(64); });
}

TEST_P(every_runner, lets_a_waiting_caller_take_no_foreign_task) {
  // Set while this thread is inside run. If it takes another iteration of the outer loop while it
  // waits there, the exchange finds true and counts an intrusion.
  static thread_local bool waiting = false;
  std::atomic<int> intrusions = 0;
  // Two callers for each thread: some are left over when the first threads begin to help others.
  for (int round = 0; round < 10; ++round) {
    in_application_loop(16, [&](int) {
      if (std::exchange(waiting, true)) ++intrusions;
      const auto caller = std::this_thread::get_id();
      GetParam().run(8, [&](int) {
        // The caller gets through its indices quickly and then has to wait for slower helpers,
        // which is when it could pick up a foreign task.
        std::this_thread::sleep_for(std::this_thread::get_id() == caller ? 50us : 2ms);
      });
      waiting = false;
    });
  }
  EXPECT_EQ(intrusions, 0);
}

TEST(region, runs_index_0_on_the_calling_thread) {
  for (const int n : {1, 2, 5, 64}) {
    std::vector<std::thread::id> threads(n);
    by_region(n, [&](int index) { threads[index] = std::this_thread::get_id(); });
    EXPECT_EQ(threads[0], std::this_thread::get_id());
  }
}

TEST(region, runs_indices_side_by_side) {
  std::atomic<int> arrived = 0, met = 0;
  in_arena(2, [&] {
    by_region(2, [&](int) {
      ++arrived;
      // Each index waits about ten seconds at most for the other. Run one after the other, the
      // first would give up with arrived at 1, and met would end at 1 instead of 2.
      for (int wait = 0; wait < 10000 && arrived < 2; ++wait) std::this_thread::sleep_for(1ms);
      met += arrived == 2;
    });
  });
  EXPECT_EQ(met, 2);
}

TEST(region, shows_the_second_of_a_pair_all_that_the_first_wrote) {
  struct sums {
    int *terms, *totals;
  };
  std::array<int, 9> terms{}, totals{};
  run_region_pair<sums>(
      9, [](int ithr, int, const sums& args) { args.terms[ithr] = ithr; },
      [](int ithr, int nthr, const sums& args) {
        // Each total must be 0 + 1 + ... + 8 = 36. A term not yet written counts as 0 and lowers
        // the sum.
        args.totals[ithr] += std::accumulate(args.terms, args.terms + nthr, 0);
      },
      {terms.data(), totals.data()});
  EXPECT_EQ(std::ranges::count(totals, 36), 9);
}

TEST(task_group, waits_for_the_tasks_of_its_tasks) {
  constexpr int nodes = 2047;
  std::vector<int> depth(nodes, 0);
  std::function<void(task_group&, int)> visit = [&](task_group& tasks, int node) {
    for (const int child : {2 * node + 1, 2 * node + 2}) {
      if (child >= nodes) return;
      // The task may run after this call of visit has returned, so node and child are copied.
      tasks.run([&, node, child] {
        depth[child] = depth[node] + 1;
        visit(tasks, child);
      });
    }
  };
  task_group::run_and_wait([&](task_group& tasks) { visit(tasks, 0); });
  // The nodes form a full binary tree of 2^11 - 1, whose level 10 holds nodes 1023 to 2046.
  EXPECT_EQ(std::ranges::count(depth, 10), 1024);
}

}  // namespace
}  // namespace zeb::test
