/*
 * Checks how descriptions of processors become counts of packages, cores and logical processors.
 * The first test hands made-up machines to the counting function. The others go through affinity
 * masks, with unusable masks, with refused memory, and with the real masks of this process. Where
 * detection cannot work, the expected result is the default topology.
 */
#include "serv/topology.hpp"

#include <sched.h>
#include <unistd.h>

#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"

namespace zeb::serv {

// GoogleTest finds this by the namespace of its argument and prints a failed comparison as
// packages/cores/logical processors.
void PrintTo(const topology& counts, std::ostream* out) {
  *out << counts.packages << '/' << counts.total_cores << '/' << counts.logical_processors;
}

namespace {

using platform::affinity_masks;
using platform::processor_description;

/// Numbered as Linux does: the first threads of all cores, then the second ones.
std::vector<processor_description> machine(int packages, int cores, int threads, bool reported) {
  std::vector<processor_description> processors;
  for (int i = 0; i < packages * cores * threads; ++i) {
    // For machine(2, 4, 2, true), processor 5 is core 1 of package 1, and processor 8 is core 0 of
    // package 0 again, as its second thread.
    processors.push_back({reported, i / cores % packages, i % cores});
  }
  return processors;
}

TEST(topology, counts_distinct_packages_and_cores) {
  struct counting {
    std::vector<processor_description> processors;
    topology counts;
    int cores_per_package;
    bool hyper_threading;
  };
  // Processors without a report count as a package each, hence 8/8/8. Core numbers only mean
  // something within a package, so core 0 of packages 0 and 5 are two cores. Cores per package
  // round down: 3 / 2 = 1.
  const counting cases[] = {
      {machine(2, 4, 2, true), {2, 8, 16}, 4, true},
      {machine(1, 6, 1, true), {1, 6, 6}, 6, false},
      {machine(4, 96, 2, true), {4, 384, 768}, 96, true},
      {machine(1, 4, 2, false), {8, 8, 8}, 1, false},
      {{{true, 0, 0}, {true, 0, 1}, {true, 5, 0}}, {2, 3, 3}, 1, false},
      {{{true, 0, 0}, {true, 0, 0}, {true, 0, 2}}, {1, 2, 3}, 2, true},
      {{}, {1, 1, 0}, 1, true},
  };
  for (const counting& expected : cases) {
    const topology counts = count_topology(expected.processors);
    EXPECT_EQ(counts, expected.counts);
    EXPECT_EQ(counts.cores_per_package(), expected.cores_per_package);
    EXPECT_EQ(counts.hyper_threading(), expected.hyper_threading);
  }
}

TEST(topology, is_one_processor_without_equal_masks_or_memory) {
  EXPECT_EQ(detect_topology(std::nullopt), topology{});
  EXPECT_EQ(detect_topology(affinity_masks{0xff, 0xffff}), topology{});

  // Processors that no machine has: the system reports nothing of them.
  const auto highest = platform::processor_mask{0b1011} << 8188;
  test::refusing_each_request([&](const test::core_watch& watch) {
    const topology counts = detect_topology(affinity_masks{highest, highest});
    EXPECT_EQ(counts, watch.has_refused() ? topology{} : (topology{3, 3, 3}));
  });
}

TEST(affinity_masks, ignore_and_keep_the_pin_of_the_calling_thread) {
  cpu_set_t process;
  // Asking by process id gives the mask of the main thread, which the pin set below on another
  // thread does not touch.
  ASSERT_EQ(sched_getaffinity(getpid(), sizeof process, &process), 0);
  test::on_threads(1, [&](int) {
    cpu_set_t pin{}, afterwards;
    CPU_SET(sched_getcpu(), &pin);
    ASSERT_EQ(sched_setaffinity(0, sizeof pin, &pin), 0);

    const auto masks = platform::get_affinity_masks();
    ASSERT_TRUE(masks);
    // The calling thread is pinned to one processor, yet the mask must still show all those of the
    // process.
    EXPECT_EQ(masks->process.count(), CPU_COUNT(&process));
    EXPECT_EQ(masks->process & masks->system, masks->process);

    sched_getaffinity(0, sizeof afterwards, &afterwards);
    EXPECT_TRUE(CPU_EQUAL(&pin, &afterwards));
  });
}

}  // namespace
}  // namespace zeb::serv
