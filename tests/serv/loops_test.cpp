/// The loops of statistics, data fitting and the neural-network primitives.

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb/serv.hpp"
#include "zeb/threader.h"

namespace zeb::test {
namespace {

using namespace std::chrono_literals;

/// Index, slot and number of slots.
using call = std::array<int, 3>;
using calls = std::vector<call>;
using callback = std::function<void(int index, int slot, int nslots)>;

// The loops' own answer, read before main starts. The tests below take it as the number of slots
// that a loop at the limit announces, and size the table of holders by it.
const int limit = zeb_vsl_serv_threader_get_num_threads_limit();
constexpr std::array both_loops{zeb_vsl_serv_threader_for, zeb_df_serv_threader_for};

/// Calls loop(counts..., arg, fn) so that each of its calls reaches `body`.
template <class Loop, class... Counts>
void run(callback body, Loop loop, Counts... counts) {
  // The loops take a plain function pointer, so the lambda captures nothing and gets `body` back
  // through the untyped argument. `body` is a parameter of run(), so a loop must have finished all
  // its calls when it returns.
  loop(counts..., &body, [](int index, int slot, int nslots, void* arg) {
    (*static_cast<callback*>(arg))(index, slot, nslots);
  });
}

/// The calls that a loop makes, by index.
template <class Loop, class... Counts>
calls calls_of(Loop loop, Counts... counts) {
  // Calls arrive from several threads in any order. The mutex guards the vector, and sorting by
  // index, then slot, makes the result independent of scheduling, so it can be compared with a
  // fixed list.
  calls seen;
  std::mutex mutex;
  const auto record = [&](int index, int slot, int nslots) {
    const std::scoped_lock lock(mutex);
    seen.push_back({index, slot, nslots});
  };
  run(record, loop, counts...);
  std::ranges::sort(seen);
  return seen;
}

// in_chunks(10, 4, 3) gives indexes 0 to 3 slot 0, 4 to 7 slot 1, and 8 and 9 slot 2. The last
// chunk may be short, and `nslots` is copied as given, not derived.
calls in_chunks(int n, int chunk, int nslots) {
  calls expected;
  for (int index = 0; index < n; ++index) expected.push_back({index, index / chunk, nslots});
  return expected;
}

calls each_its_own_slot(int n) { return in_chunks(n, 1, n); }

/// Runs a loop on all threads, with `work` in each call; no slot may be out of range or shared.
void expect_exclusive_slots(decltype(both_loops)::value_type loop, int n, int requested,
                            const std::function<void()>& work) {
  // Each call counts in the element of its own index, so no lock is needed. A skipped index leaves
  // 0 and a repeated one gives 2.
  std::vector<int> visits(n);
  std::vector<std::atomic<int>> holders(limit);
  const auto visit = [&](int index, int slot, int nslots) {
    ++visits.at(index);
    ASSERT_EQ(nslots, limit);
    // ASSERT leaves only this one call, but it does so before a slot out of range could index
    // `holders`.
    ASSERT_TRUE(slot >= 0 && slot < limit) << slot;
    // The count goes up on entry and down after `work`. Two calls that hold one slot at the same
    // time would make the second see 2, and the longer `work` takes, the likelier they are to
    // meet.
    EXPECT_EQ(++holders[slot], 1);
    work();
    --holders[slot];
  };
  run(visit, loop, n, requested);
  EXPECT_EQ(visits, std::vector(n, 1));
}

void nap() { std::this_thread::sleep_for(200us); }

TEST(parallel_for, below_the_limit_cuts_as_its_family_does) {
  if (limit <= 3) GTEST_SKIP() << "3 threads are not below this machine's limit";
  EXPECT_EQ(calls_of(zeb_vsl_serv_threader_for, 3, 3), each_its_own_slot(3));
  EXPECT_EQ(calls_of(zeb_vsl_serv_threader_for, 2, 3), each_its_own_slot(2));
  // With more indexes than threads the expected chunk is n / requested + 1: 10 / 3 + 1 = 4 fills
  // three slots, 6 / 3 + 1 = 3 only two, and 6 / 1 + 1 = 7 one. Up to the requested number each
  // index has its own slot, as in the two lines above.
  EXPECT_EQ(calls_of(zeb_vsl_serv_threader_for, 10, 3), in_chunks(10, 4, 3));
  EXPECT_EQ(calls_of(zeb_vsl_serv_threader_for, 6, 3), in_chunks(6, 3, 2));
  EXPECT_EQ(calls_of(zeb_vsl_serv_threader_for, 6, 1), in_chunks(6, 7, 1));
  // This family makes each index a slot of its own, so 10 slots are announced although 3 threads
  // were requested.
  EXPECT_EQ(calls_of(zeb_df_serv_threader_for, 10, 3), each_its_own_slot(10));
}

TEST(parallel_for, over_nothing_makes_no_call) {
  for (const auto loop : both_loops) {
    for (const int requested : {0, 1, 3}) {
      for (const int n : {0, -1, -3}) EXPECT_EQ(calls_of(loop, n, requested), calls{});
    }
  }
}

TEST(parallel_for, at_the_limit_has_a_slot_for_each_thread) {
  for (const auto loop : both_loops) {
    // Zero, a negative number and anything from the limit up must all announce exactly `limit`
    // slots, even for a single index.
    for (const int requested : {0, -2, limit, limit + 12}) {
      for (const int n : {1, 100}) expect_exclusive_slots(loop, n, requested, nap);
    }
  }
}

TEST(parallel_for, keeps_to_its_slots_in_a_larger_arena) {
  in_arena(3 * limit, [] { expect_exclusive_slots(zeb_vsl_serv_threader_for, 2000, 0, nap); });
}

TEST(parallel_for, shares_no_slot_when_a_callback_opens_a_loop) {
  // A callback is soon through with its own part, and looks for work while it waits for its
  // helpers.
  const auto wait_for_helpers = [] {
    // The thread that opens the inner loop sleeps 50us a call and its helpers 2ms, so it ends up
    // waiting inside `work` with its outer slot still held. If it then took another outer call
    // under that slot, the holder count would reach 2.
    in_application_loop(8, [caller = std::this_thread::get_id()](int) {
      std::this_thread::sleep_for(std::this_thread::get_id() == caller ? 50us : 2ms);
    });
  };
  for (int round = 0; round < 20; ++round) {
    expect_exclusive_slots(zeb_df_serv_threader_for, 3 * limit, 0, wait_for_helpers);
  }
}

TEST(parallel_for, runs_in_arenas_of_different_size_at_once) {
  on_threads(4, [](int caller) {
    // The four arenas get sizes 2 to 5. Every loop has its own table of holders, so slots must be
    // exclusive within a loop, not between loops.
    in_arena(caller + 2, [] {
      for (int round = 0; round < 200; ++round) {
        expect_exclusive_slots(zeb_vsl_serv_threader_for, 300, 0, [] {});
      }
    });
  });
}

TEST(sections, number_as_many_as_requested_up_to_the_limit_whatever_the_override) {
  const thread_override serial(1);
  EXPECT_EQ(zeb_df_serv_threader_get_num_threads_limit(), limit);
  for (const auto sections : {zeb_vsl_serv_threader_sections, zeb_df_serv_threader_sections}) {
    for (const int requested : {1, 2, limit, limit + 1}) {
      EXPECT_EQ(calls_of(sections, requested), each_its_own_slot(std::min(requested, limit)));
    }
    in_cancelled_group([&] { EXPECT_EQ(calls_of(sections, 0), each_its_own_slot(limit)); });
  }
}

TEST(ordered, calls_stay_on_the_calling_thread) {
  // Each thread has its own copy, so a call made on another thread would be missing here. The list
  // is not sorted, which also checks that indexes come in ascending order.
  static thread_local calls seen;
  for (const auto loop : {zeb_vsl_serv_threader_for_ordered, zeb_df_serv_threader_for_ordered}) {
    seen.clear();
    run(
        [](int index, int slot, int nslots) {
          seen.push_back({index, slot, nslots});
        },
        loop, 50, 0);
    EXPECT_EQ(seen, in_chunks(50, 50, 1));
  }
  for (const auto region : {zeb_vsl_serv_threader_ordered, zeb_df_serv_threader_ordered}) {
    int last_digit = 4;
    // Each argument lands in its own decimal digit, so a swapped or lost one changes 1234. The
    // result also has to come back through the region.
    const auto digits = [](int a, int b, int c, void* d) {
      return 1000 * a + 100 * b + 10 * c + *static_cast<int*>(d);
    };
    EXPECT_EQ(region(1, 2, 3, &last_digit, digits), 1234);
  }
}

/// The calls of a table's parallel run, each as if its index were its slot.
calls calls_of_table(const zeb_dnn_threading_table* table) {
  // The lambda poses as a loop for calls_of. It drops the usual three-number callback, because a
  // table's callback has only two numbers, and passes the thread index as both index and slot.
  return calls_of([&](void* body, zeb_threader_fn) {
    table->parallel_run(
        [](int ithr, int nthr, void* arg) { (*static_cast<callback*>(arg))(ithr, ithr, nthr); },
        body);
  });
}

TEST(neural_network_tables, each_keep_the_thread_count_of_their_first_query) {
  in_fresh_process([] {
    const auto *const single = zeb_dnn_getTtl_F32(), *const twice = zeb_dnn_getTtl_F64();
    const thread_override five(5);
    EXPECT_EQ(calls_of_table(single), each_its_own_slot(5));
    {
      // `single` was first used under 5 threads, so under 2 it answers 0 and runs as one call,
      // while `twice` is first asked here and settles on 2. Back under 5 the roles swap: `single`
      // answers 5 again and `twice` 0.
      const thread_override two(2);
      EXPECT_EQ(single->thread_count(), 0);
      EXPECT_EQ(calls_of_table(single), each_its_own_slot(1));
      EXPECT_EQ(twice->thread_count(), 2);
    }
    EXPECT_EQ(single->thread_count(), 5);
    EXPECT_EQ(twice->thread_count(), 0);

    single->do_nothing();
    EXPECT_EQ(twice->return_zero(), 0);
  });
}

}  // namespace
}  // namespace zeb::test
