/*
 * Checks the thread counts, the processor topology and the processes per node that the service
 * functions report. The program puts its own environment lookup in front of the core's, which lets
 * a test count how often the topology is detected. The topology and the processes per node stay as
 * first found, so tests that need another environment or affinity run in a fresh process and
 * prepare it before their first query. The thread override belongs to a thread and outlives a
 * test, so a test that sets it directly in this process has to put it back to 0.
 */
#include <pthread.h>
#include <sched.h>

#include <array>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/serv.hpp"

namespace {
std::atomic<int> searches_of_the_environment = 0;
}

int zeb_serv_getenv(const char* name, char* buffer, int size) noexcept {
  // Comparing with a std::string compares the text, not the pointers. Only this one variable is
  // counted, so a detection that goes through several variables still adds 1.
  if (name == std::string("ZEB_MPI_PPN")) ++searches_of_the_environment;
  // Forwards to the core's function; a plain call by name would end up here again.
  return ZEB_CORES_OWN(zeb_serv_getenv)(name, buffer, size);
}

namespace zeb::test {
namespace {

// Physical cores, not logical processors: the thread count expected wherever no positive override
// is set.
int cores() { return zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu(); }

TEST(thread_override, returns_what_it_replaces_and_counts_only_above_0) {
  EXPECT_EQ(zeb_serv_set_num_threads_local(3), 0);
  EXPECT_EQ(zeb_serv_zeb_get_max_threads(), 3);
  // The -5 is stored and handed back by the next call, but it does not count as a limit, so the
  // answer falls back to the cores. The final 0 leaves no override behind for later tests.
  EXPECT_EQ(zeb_serv_zeb_set_num_threads_local(-5), 3);
  EXPECT_EQ(zeb_serv_get_max_threads(), cores());
  EXPECT_EQ(zeb_serv_set_num_threads_local(0), -5);
  EXPECT_EQ(zeb_serv_get_max_threads(), cores());
}

TEST(thread_override, belongs_to_one_thread) {
  const thread_override mine(1000);
  on_threads(4, [](int index) {
    // Every new thread starts from 0 although its creator has 1000, and what it sets does not
    // reach the creator.
    EXPECT_EQ(zeb_serv_set_num_threads_local(index + 1), 0);
    EXPECT_EQ(zeb_serv_get_max_threads(), index + 1);
  });
  EXPECT_EQ(zeb_serv_get_max_threads(), 1000);
}

TEST(thread_override, is_absent_for_as_long_as_the_system_has_no_slot) {
  in_fresh_process([] {
    pthread_key_t last_key{};
    // Takes every key that the system has left and remembers the last, so that one can be given
    // back later. The keys stay taken, hence the process of its own.
    for (pthread_key_t key; pthread_key_create(&key, nullptr) == 0;) last_key = key;
    // More attempts than the clean-up stack has room for.
    for (int attempt = 0; attempt < 20; ++attempt) {
      // An answer of 0 each time shows that the failed attempts stored nothing.
      EXPECT_EQ(zeb_serv_set_num_threads_local(1000), 0);
      EXPECT_EQ(zeb_serv_get_max_threads(), cores());
    }
    pthread_key_delete(last_key);
    // With one key free again the override must work, so an earlier failure may not be remembered.
    zeb_serv_set_num_threads_local(1000);
    EXPECT_EQ(zeb_serv_get_max_threads(), 1000);
  });
}

TEST(settings, change_no_answer) {
  for (const auto set :
       {zeb_serv_set_num_threads, zeb_serv_zeb_set_num_threads, zeb_serv_set_dynamic,
        zeb_serv_zeb_set_dynamic, zeb_serv_set_num_stripes}) {
    set(0);
    set(1000);
  }
  // The fixed answers must be 1 even though 0 and 1000 were set just before.
  for (const int answer :
       {zeb_serv_domain_set_num_threads(5, 1), zeb_serv_zeb_domain_set_num_threads(5, 1),
        zeb_serv_domain_get_max_threads(1), zeb_serv_zeb_domain_get_max_threads(1),
        zeb_serv_get_dynamic(), zeb_serv_zeb_get_dynamic(), zeb_serv_get_num_stripes()}) {
    EXPECT_EQ(answer, 1);
  }
  EXPECT_EQ(zeb_serv_get_max_threads(), cores());
  EXPECT_EQ(zeb_serv_get_thread_layer(), 4);
  EXPECT_EQ(zeb_serv_omp_in_parallel(), 0);
}

TEST(topology, is_detected_once_for_threads_that_ask_together) {
  in_fresh_process([] {
    std::array<int, 16> answers;
    // Each thread writes its own element, and the array is read only after on_threads has
    // returned.
    on_threads(16, [&](int index) { answers[index] = zeb_serv_get_max_threads(); });
    for (const int answer : answers) EXPECT_EQ(answer, cores());
    EXPECT_EQ(searches_of_the_environment, 1);
  });
}

TEST(topology, of_a_confined_process_is_one_processor) {
  in_fresh_process([] {
    // A mask with only the processor that runs this thread. It must be in place before the first
    // query, because the topology is not detected again.
    cpu_set_t current{};
    CPU_SET(sched_getcpu(), &current);
    ASSERT_EQ(sched_setaffinity(0, sizeof current, &current), 0);
    EXPECT_EQ(zeb_serv_get_max_threads(), 1);
    EXPECT_EQ(zeb_serv_get_nlogicalcores(), 1);
    EXPECT_EQ(zeb_serv_get_ht(), 0);
  });
}

/// In the order of preference.
constexpr std::array mpi_variables{"ZEB_MPI_PPN", "Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE",
                                   "Q_MPI_PIN_MAPPING", "OMPI_COMM_WORLD_LOCAL_SIZE",
                                   "MPI_LOCALNRANKS"};
using mpi_values = std::array<const char*, mpi_variables.size()>;

// A null value removes the variable, so nothing inherited from the caller's environment can
// interfere. Values left out of a list are null too: {"100"} sets the first variable and clears
// the other four.
void set_mpi_variables(const mpi_values& values) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    values[i] != nullptr ? setenv(mpi_variables[i], values[i], 1) : unsetenv(mpi_variables[i]);
  }
}

TEST(processes_per_node, come_from_the_first_variable_with_a_positive_number) {
  const std::string long_mapping = "96:" + std::string(400, '1');
  // 256 characters. A reader that kept only the first 255 would see zeros and a 7, a valid number;
  // the case below expects the value to be passed over.
  const std::string cut_off = std::string(254, '0') + "7x";
  // A plain variable must be a whole positive number, so "4x", "-5" and "5:" are passed over,
  // while the mapping needs a number before a colon. 4294967298 is 2^32 + 2 and would shrink to 2
  // in 32 bits; it has to be rejected instead. Without a usable variable the answer is -1.
  const std::pair<mpi_values, int> cases[] = {
      {{"4", "5", "6:", "7", "8"}, 4},
      {{"0", "5", "6:", "7", "8"}, 5},
      {{"4x", "-5", "3:0 0,1 1,2 2", "7", "8"}, 3},
      {{"", "5:", "3", "7", "8"}, 7},
      {{"4294967298", "99999999999999999999", "4294967299:0", nullptr, "8"}, 8},
      {{cut_off.c_str(), nullptr, long_mapping.c_str()}, 96},
      {{}, -1},
  };
  for (const auto& environment : cases) {
    in_fresh_process([&] {
      const auto& [values, expected] = environment;
      set_mpi_variables(values);
      EXPECT_EQ(zeb_serv_mpi_get_ppn(), expected);
      set_mpi_variables({"100"});
      // The changed environment must have no effect, not even where the first answer was -1.
      EXPECT_EQ(zeb_serv_mpi_get_ppn(), expected);
    });
  }
}

TEST(processes_per_node, are_settled_by_the_first_query_of_the_topology) {
  in_fresh_process([] {
    set_mpi_variables({"2"});
    // Any topology query settles the number, so the later "3" comes too late.
    zeb_serv_get_ht();
    set_mpi_variables({"3"});
    EXPECT_EQ(zeb_serv_mpi_get_ppn(), 2);
  });
}

}  // namespace
}  // namespace zeb::test
