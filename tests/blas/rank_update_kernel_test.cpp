/// What a core may do with a rank update and ours never does: decline a panel, and run the
/// synchronised body on a group of threads.

#include <algorithm>
#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

#include "blas/spin_barrier.hpp"
#include "tests/blas/rank_update_problem.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/blas/kernel_interface.hpp"
#include "zeb_core/define.hpp"

namespace zeb::test {
namespace {

/// One call of the entry function.
struct entry_call {
  // Copies, so that a product can be run again after the call that described it has returned. The
  // matrices behind the operands must still be alive then.
  gemm_call_record call;
  gemm_operand_desc a, b, c;
  gemm_kernel_info info;
};

/// How the stand-ins below behave, and what they have seen.
struct {
  // Read by the entries without the mutex, so a test changes it only while no update is running.
  bool declines = false;
  std::mutex mutex;
  std::vector<entry_call> entries;
  gemm_thread_map map;
} other_core;

/// How long this thread dawdles after each barrier.
thread_local std::chrono::milliseconds lag{0};

// The entry that the core chose for this type, kept here while the watching one stands in its
// place.
template <class T>
decltype(gemm_kernel_info::entry) own_entry;

template <class T>
int watched_entry(const gemm_call_record& call, const gemm_operand_desc& a,
                  const gemm_operand_desc& b, const gemm_operand_desc& c, int& diagonal_offset,
                  const gemm_kernel_info& info) {
  std::unique_lock lock(other_core.mutex);
  other_core.entries.push_back({call, a, b, c, info});
  const auto entry = own_entry<T>;
  // Released before the real entry runs; otherwise the threads of an update would compute one
  // after another.
  lock.unlock();
  // A result of 1 tells the caller that the panel was declined. The call has been recorded by
  // then, declined or not.
  return other_core.declines ? 1 : entry(call, a, b, c, diagonal_offset, info);
}

template <class T>
void watch_entry(gemm_kernel_info& info) {
  const std::scoped_lock lock(other_core.mutex);
  // The core must have filled in its own entry just before. Were the watching entry still there,
  // it would be saved as the own one and call itself without end.
  own_entry<T> = std::exchange(info.entry, watched_entry<T>);
}

// Keeps the latest map only; run_as_group() takes the synchronised body from it.
void remember(const gemm_thread_map& map) {
  const std::scoped_lock lock(other_core.mutex);
  other_core.map = map;
}

}  // namespace
}  // namespace zeb::test

// The lag belongs to the thread and is zero by default, so a test can slow down one member and
// leave the others alone.
void zeb_serv_inspector_unsuppress() noexcept { std::this_thread::sleep_for(zeb::test::lag); }

#define ZEB_STAND_IN(p, T, R)                                                                \
  ZEB_MAP_THREAD_TO_KERNEL(zeb_blas_##p##gemm_map_thread_to_kernel, T, R) noexcept {         \
    ZEB_CORES_OWN(zeb_blas_##p##gemm_map_thread_to_kernel)(map, blocking);                   \
    zeb::test::remember(*map);                                                               \
  }                                                                                          \
  ZEB_INITIALIZE_KERNEL_INFO(zeb_blas_##p##gemm_initialize_kernel_info, T, R) noexcept {     \
    ZEB_CORES_OWN(zeb_blas_##p##gemm_initialize_kernel_info)(call, a, b, c, blocking, info); \
    zeb::test::watch_entry<T>(*info);                                                        \
  }
ZEB_FOR_ALL_TYPES(ZEB_STAND_IN)

namespace zeb::test {
namespace {

/// Every family splits k at this depth, for any order from 16 to 244.
constexpr int long_k = 2501;

/// Runs the update on two threads and returns its products, over the whole of k, as the layer
/// describes them to the core.
template <class T>
std::vector<entry_call> products_of(update_problem<T>& problem) {
  // With two threads k is split, and the entry sees a product for every part.
  const thread_override threads(2);
  other_core.entries.clear();
  problem.run_layer();
  std::vector<entry_call> products = std::move(other_core.entries);
  // Parts that add into a matrix other than the problem's C are dropped. The remaining ones
  // describe the update itself.
  std::erase_if(products, [&](const entry_call& seen) { return seen.c.data != problem.c.data(); });
  // A recorded product covers just its part's share of k. Widening both operands to the whole
  // depth makes up for the parts dropped above.
  for (entry_call& product : products) product.a.columns = product.b.rows = problem.k;
  return products;
}

/// Runs the products one after another through the synchronised body, on a slot and a barrier that
/// serve them all.
void run_as_group(int members, const std::vector<entry_call>& products,
                  std::chrono::milliseconds lag_of_member_1 = {}) {
  void* slot = nullptr;
  blas::spin_barrier barrier;
  // The map is the one remembered from the last layer call, so products_of() has to run before
  // this for the same element type.
  gemm_thread_map map = other_core.map;
  map.threads = map.parts = members;
  map.sync_scratch = &slot;
  map.sync_barrier = &barrier;
  // Declared after the slot, the barrier and the map, so the threads are joined before these are
  // destroyed.
  std::vector<std::jthread> group;
  for (map.part = 0; map.part < members; ++map.part) {
    // The map is captured by value because the loop goes on changing its part; the slot and the
    // barrier behind its pointers stay shared.
    group.emplace_back([&, map] {
      if (map.part == 1) lag = lag_of_member_1;
      for (const auto& [call, a, b, c, info] : products) map.sync_body(call, a, b, c, map, info);
    });
  }
}

/// A group gets the exact result whichever request for slabs is refused.
template <class T>
void expect_exact_update_by_group(int members, update_problem<T> problem) {
  // Both are taken before products_of(), whose run of the layer already updates C.
  const matrix<T> start = problem.c, expected = problem.expected();
  const std::vector<entry_call> products = products_of(problem);
  const int requests = refusing_each_request([&](const core_watch& watch) {
    // Refilled rather than replaced, because the recorded products point to the data of this very
    // matrix.
    problem.c.fill(start);
    run_as_group(members, products);
    EXPECT_TRUE(same(problem.c, expected));
    // Every member warns once about a refused request, so a group of four leaves the routine's
    // name four times. Without a refusal there is no warning.
    const std::size_t warnings = watch.has_refused() ? members : 0;
    EXPECT_EQ(watch.warnings,
              std::vector<std::string>(warnings, +routine_name<T>(problem.family.name)));
  });
  // The group asks for slabs once for each product, whatever its size, and an update with two
  // products therefore makes two requests.
  EXPECT_EQ(requests, problem.family.two_products ? 2 : 1);
}

ZEB_TYPED_SUITE(rank_update_kernels, all_types);

TYPED_TEST(rank_update_kernels, a_declined_part_goes_through_the_block_function) {
  other_core.declines = true;
  for (const update_family family : update_families<TypeParam>()) {
    other_core.entries.clear();
    in_each_form<TypeParam>(family, 37, long_k, expect_exact_update<TypeParam>);
    // Without this check the test would also pass if the update had never asked the kernel.
    EXPECT_FALSE(other_core.entries.empty());
  }
  // The flag is global and would make the kernels decline in the tests that follow.
  other_core.declines = false;
}

TYPED_TEST(rank_update_kernels, a_group_computes_the_update_with_and_without_slabs) {
  using T = TypeParam;
  for (const update_family family : update_families<T>()) {
    // A single member has nobody to wait for, yet takes the same path through slot and barrier.
    for (const int members : {1, 4}) {
      SCOPED_TRACE(describe(members, "members"));
      in_each_form<T>(family, 37, long_k, [&](const update_problem<T>& problem) {
        expect_exact_update_by_group(members, problem);
      });
    }
  }
}

TYPED_TEST(rank_update_kernels, declined_column_panels_are_cut_at_the_diagonal) {
  using T = TypeParam;
  other_core.declines = true;
  for (const update_family family : update_families<T>()) {
    // Taken by value, since the test writes to C and needs the recorded pointers to refer to its
    // own copy.
    in_each_form<T>(family, 16, long_k, [&](update_problem<T> problem) {
      const matrix<T> start = problem.c, expected = problem.expected();
      const std::vector<entry_call> products = products_of(problem);
      problem.c.fill(start);
      const core_watch watch(core_watch::all);
      run_as_group(12, products);  // Some of these get no column.
      EXPECT_TRUE(same(problem.c, expected));
    });
  }
  other_core.declines = false;
}

TEST(rank_update_group, a_slow_member_never_sees_the_slabs_of_the_next_run) {
  update_problem<double> problem{syr2k, 'L', false, 20, long_k};
  const matrix<double> start = problem.c, expected = problem.expected();
  const std::vector<entry_call> products = products_of(problem);
  problem.c.fill(start);
  // Refuses the first request only, so the first product runs without slabs and the second with
  // them, both through the same slot.
  const core_watch first_run_refused(1);
  // Member 1 sleeps after a barrier, long enough for member 0 to get on to the second product and
  // its slabs. Member 1 must still act on the refusal of the first.
  run_as_group(2, products, std::chrono::milliseconds(50));
  EXPECT_TRUE(same(problem.c, expected));
  // Two warnings, one from each member. If the late one had found the slabs of the second product,
  // there would be only one.
  EXPECT_EQ(first_run_refused.warnings.size(), 2);
}

TEST(rank_update_parts, are_rounded_up_while_the_last_one_keeps_some) {
  struct split {
    int threads, k, chunk, last;
  };
  // The last part gets what the others leave: three threads on 1000 take 334 twice and then 332.
  // For 64 threads on 900, chunks of 15 would need 63 * 15 = 945 before the last part, so they are
  // 14 and leave 900 - 882 = 18.
  for (const auto [threads, k, chunk, last] :
       {split{3, 1000, 334, 332}, split{4, 1000, 251, 247}, split{2, 900, 451, 449},
        split{30, 900, 30, 30}, split{64, 900, 14, 18}}) {
    SCOPED_TRACE(describe(threads, "threads, k", k));
    update_problem<double> problem{syrk, 'L', false, 16, k};
    const thread_override count(threads);
    other_core.entries.clear();
    problem.run_layer();
    // The threads record their calls in no fixed order. A later part of k begins further on in A,
    // so sorting by address restores the order of the parts.
    std::ranges::sort(other_core.entries, {}, [](const entry_call& seen) { return seen.a.data; });
    std::vector<int> depths, expected(threads - 1, chunk);
    expected.push_back(last);
    for (const entry_call& seen : other_core.entries) depths.push_back(seen.a.columns);
    // Comparing the whole vectors also checks that there was exactly one call for each thread.
    EXPECT_EQ(depths, expected);
  }
}

}  // namespace
}  // namespace zeb::test
