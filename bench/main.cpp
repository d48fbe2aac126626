/// bench [WORD ...] measures the families whose names contain one of the words, or all of them.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>
#include <thread>

#include "bench/bench.hpp"

extern "C" void openblas_set_num_threads(int threads);

namespace zeb::bench {
namespace {

std::map<std::string, void (*)()>& families() {
  static std::map<std::string, void (*)()> registered;
  return registered;
}

/// The best time of `work` so far, with the layer and OpenBLAS at the given thread counts.
void improve(double& best, const action& work, const action& reset, int threads, int blas_threads) {
  const thread_override count(threads);
  openblas_set_num_threads(blas_threads);
  best = std::min(best, test::best_seconds(work, reset, 0.1, 1));
  // OpenBLAS's threads spin for a while after their last call and would disturb the next one.
  if (blas_threads > 1) std::this_thread::sleep_for(std::chrono::milliseconds(120));
}

}  // namespace

family::family(const char* name, void (*rows)()) { families().emplace(name, rows); }

void measure(const contest& row) {
  const int threads = zeb_serv_get_max_threads();
  double layer = 1e300, serial = 1e300, openblas = 1e300;
  // Taking turns lets a slow spell of the machine fall on all three alike.
  for (int round = 0; round < 3; ++round) {
    improve(serial, row.serial ? row.serial : row.layer, row.reset, 1, 1);
    improve(layer, row.layer, row.reset, threads, 1);
    if (row.openblas) improve(openblas, row.openblas, row.reset, 1, threads);
  }
  std::printf("  %-50s %11.4f %10.2f", row.problem.c_str(), 1e3 * layer, serial / layer);
  if (row.openblas) std::printf(" %12.2f", openblas / layer);
  std::printf("\n");
  std::fflush(stdout);
}

}  // namespace zeb::bench

int main(int argc, char** argv) {
  std::printf("How many times as fast the layer is on %d threads\n\n", zeb_serv_get_max_threads());
  std::printf("  %-50s %11s %10s %12s\n", "", "layer, ms", "vs serial", "vs OpenBLAS");
  for (const auto& family : zeb::bench::families()) {
    const auto in_name = [&](const char* word) {
      return family.first.find(word) != std::string::npos;
    };
    if (argc > 1 && std::none_of(argv + 1, argv + argc, in_name)) continue;
    std::printf("%s\n", family.first.c_str());
    family.second();
  }
}
