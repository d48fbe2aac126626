/*
 * Runs a given body the way an application would: from oneTBB tasks, from a cancelled group, in an
 * arena of chosen size, or on plain threads. Each function returns after the body has finished.
 */
#include "tests/support/application.hpp"

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include <algorithm>
#include <latch>
#include <thread>
#include <vector>

#include "common/sanitizer.hpp"

namespace zeb::test {

void in_application_loop(int n, const std::function<void(int)>& body) {
  handover start, finish;
  const auto task = [&](int index) {
    start.observe();
    body(index);
    finish.publish();
  };
  start.publish();
  tbb::parallel_for(0, n, task, tbb::simple_partitioner{});
  finish.observe();
}

void in_cancelled_group(const std::function<void()>& body) {
  tbb::task_group group;
  group.run_and_wait([&] {
    // Cancelling first means that oneTBB loops which body starts within this group are cancelled
    // too, while body itself still runs.
    group.cancel();
    body();
  });
}

void in_arena(int threads, const std::function<void()>& body) {
  constexpr auto limit = tbb::global_control::max_allowed_parallelism;
  // Asks for at least the present concurrency, so the limit is not lowered: where 4 threads are
  // available, 8 asks for 8 and 2 still asks for 4.
  const tbb::global_control workers(
      limit, std::max<std::size_t>(threads, tbb::this_task_arena::max_concurrency()));
  tbb::task_arena(threads).execute(body);
}

void on_threads(int count, const std::function<void(int)>& body) {
  std::latch all_started(count);
  std::vector<std::thread> threads;
  for (int index = 0; index < count; ++index) {
    threads.emplace_back([&, index] {
      all_started.arrive_and_wait();
      body(index);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace zeb::test
