/// bench [WORD ...] measures the families whose names contain one of the words, or all of them.
/// bench --family NAME measures one, in this process and without the heading.

#include <malloc.h>
#include <oneapi/tbb/task_arena.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <map>
#include <string_view>
#include <thread>

#include "bench/bench.hpp"
#include "common/region.hpp"

extern "C" void openblas_set_num_threads(int threads);

namespace zeb::bench {
namespace {

std::map<std::string, void (*)()>& families() {
  static std::map<std::string, void (*)()> registered;
  return registered;
}

double seconds_of(const action& work, const action& reset) {
  return test::best_seconds(work, reset, 0.06, 1);
}

/// Many loops leave their thread count to oneTBB, so the override alone would not hold them.
double seconds_on_one_thread(const contest& row) {
  const thread_override count(1);
  return tbb::task_arena(1).execute(
      [&] { return seconds_of(row.serial ? row.serial : row.layer, row.reset); });
}

/// After a pause the system may wake two workers on one processor, and part them only once both
/// stay busy; a short call then takes twice as long, run after run. Peers whose threads spin
/// between calls get that for nothing. So the rows show the layer as a busy program meets it.
double seconds_on_all_threads(const contest& row) {
  using clock = std::chrono::steady_clock;
  const auto settled = clock::now() + std::chrono::milliseconds(20);
  run_region(zeb_serv_get_max_threads(), [=](int, int) {
    while (clock::now() < settled) continue;
  });
  return seconds_of(row.layer, row.reset);
}

/// A peer's threads may spin for a while after their last call, and would disturb whoever is next.
void wait_for_idle_threads() {
  constexpr int most_naps = 50;
  for (int nap = 0; nap < most_naps; ++nap) {
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    if (std::clock() - before < CLOCKS_PER_SEC / 1000) return;
  }
}

double seconds_of_peer(const peer& other, const action& reset) {
  openblas_set_num_threads(zeb_serv_get_max_threads());
  const double seconds = other.seconds ? other.seconds() : seconds_of(other.work, reset);
  openblas_set_num_threads(1);
  wait_for_idle_threads();
  return seconds;
}

std::vector<peer> present_peers(const contest& row) {
  std::vector<peer> peers = row.peers;
  peers.insert(peers.begin(), {.name = "OpenBLAS", .work = row.openblas});
  std::erase_if(peers, [](const peer& other) { return !other.work && !other.seconds; });
  return peers;
}

double median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return (values[(values.size() - 1) / 2] + values[values.size() / 2]) / 2;
}

std::string error_text(const std::function<double()>& error) {
  return error ? formatted(" (%.0e)", error()) : "";
}

void measure_here(const std::string& name) {
  // The peers keep freed memory, as our heap does: page faults would cost them several times over.
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, -1);
  openblas_set_num_threads(1);
  wait_for_idle_threads();
  families().at(name)();
}

/// In a process that had run other families, peers that allocate took several times as long.
bool measure_in_own_process(std::string name) {
  std::puts(name.c_str());
  std::fflush(stdout);
  char program[] = "bench", option[] = "--family";
  char* const arguments[] = {program, option, name.data(), nullptr};
  pid_t child;
  int status;
  return posix_spawn(&child, "/proc/self/exe", nullptr, nullptr, arguments, environ) == 0 &&
         waitpid(child, &status, 0) == child && status == 0;
}

void print_heading() {
  std::printf("How many times as fast the layer is on %d threads: medians of interleaved runs\n",
              zeb_serv_get_max_threads());
  std::puts("The layer's threads are kept busy for 20 ms before it is timed");
  std::puts("The direct solver's peers take seconds, and are timed once, ahead of their rows\n");
  std::printf("  %-50s %11s %10s  %s\n", "", "layer, ms", "vs serial", "vs peers (their error)");
}

}  // namespace

family::family(const char* name, void (*rows)()) { families().emplace(name, rows); }

std::string formatted(const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  return text;
}

double measure(const contest& row) {
  const std::vector<peer> peers = present_peers(row);
  std::vector<double> layer, against_serial;
  std::vector<std::vector<double>> against_peer(peers.size());
  std::vector<std::string> peer_errors(peers.size());
  std::string own_error, remark;

  // Taking turns lets a slow spell of the machine fall on all alike.
  constexpr int rounds = 5, rounds_of_a_long_row = 3;
  for (int round = 0, last = rounds - 1; round <= last; ++round) {
    const double serial = row.has_serial ? seconds_on_one_thread(row) : 0;
    const double all = seconds_on_all_threads(row);
    const double longest = std::max(serial, all);
    if (longest > 0.2) last = std::max(round, rounds_of_a_long_row - 1);
    if (longest > 2.5) last = round;  // Such a run outlasts the spells by itself.
    layer.push_back(all);
    against_serial.push_back(serial / all);
    if (round == last) {
      own_error = row.error ? formatted("  error %.0e", row.error()) : "";
      remark = row.remark ? "  " + row.remark(median(layer)) : "";
    }
    for (std::size_t index = 0; index < peers.size(); ++index) {
      const double seconds = seconds_of_peer(peers[index], row.reset);
      if (round == 0 && seconds > 0.5) last = std::min(last, rounds_of_a_long_row - 1);
      against_peer[index].push_back(seconds / all);
      if (round == last) peer_errors[index] = error_text(peers[index].error);
    }
  }

  std::printf("  %-50s %11.4f %10s", row.problem.c_str(), 1e3 * median(layer),
              row.has_serial ? formatted("%.2f", median(against_serial)).c_str() : "");
  for (std::size_t index = 0; index < peers.size(); ++index) {
    std::printf("  %s %.2f%s", peers[index].name.c_str(), median(against_peer[index]),
                peer_errors[index].c_str());
  }
  std::printf("%s%s%s\n", own_error.c_str(), remark.c_str(),
              layer.size() == 1 ? "  (one run)" : "");
  std::fflush(stdout);
  return median(layer);
}

}  // namespace zeb::bench

int main(int argc, char** argv) {
  using namespace zeb::bench;
  if (argc == 3 && std::string_view(argv[1]) == "--family") {
    measure_here(argv[2]);
    return EXIT_SUCCESS;
  }

  print_heading();
  int outcome = EXIT_SUCCESS;
  for (const auto& family : families()) {
    const auto in_name = [&](const char* word) {
      return family.first.find(word) != std::string::npos;
    };
    if (argc > 1 && std::none_of(argv + 1, argv + argc, in_name)) continue;
    if (measure_in_own_process(family.first)) continue;
    std::puts("  did not run to its end");
    outcome = EXIT_FAILURE;
  }
  return outcome;
}
