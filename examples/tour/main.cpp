/*
 * Runs the registered demonstrations in the order of their names, prints a line for each and turns
 * their residuals into the exit code. The constructors of the stop objects fill a map before main
 * walks it, and each visited function is expected to call show, which times the work and then
 * checks its result.
 */
#include <oneapi/tbb/task_arena.h>

#include <cstdio>
#include <map>
#include <utility>

#include "examples/tour/tour.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::tour {
namespace {

// The map is built at its first use, so a stop in another source file can register whichever file
// is initialized first.
std::map<std::string, void (*)()>& stops() {
  static std::map<std::string, void (*)()> registered;
  return registered;
}

bool all_residuals_small = true;

double seconds_on(int threads, const demonstration& what) {
  const thread_override count(threads);
  return test::best_seconds(what.work, what.reset, 0.2, 2);
}

}  // namespace

stop::stop(const char* name, void (*visit)()) { stops().emplace(name, visit); }

void show(const demonstration& what) {
  // Many loops leave their thread count to oneTBB, so the override alone would not hold them.
  const double one = tbb::task_arena(1).execute([&] { return seconds_on(1, what); });
  // This run comes second because residual() judges what the last run left behind.
  const double all = seconds_on(zeb_serv_get_max_threads(), what);
  const double residual = what.residual();
  // A NAN residual fails this comparison too, so it also leads to exit code 1.
  all_residuals_small = all_residuals_small && residual < 1e-10;
  std::printf("  %-15s %-40s %8.1f ms %8.1f ms %8.1f %10.1e\n", what.routine.c_str(),
              what.problem.c_str(), 1e3 * one, 1e3 * all, one / all, residual);
  std::fflush(stdout);
}

matrix<double> product(char transa, const matrix<double>& a, char transb, const matrix<double>& b) {
  const int k = transa == 'N' ? a.columns() : a.rows();
  matrix<double> c(transa == 'N' ? a.rows() : a.columns(), transb == 'N' ? b.columns() : b.rows());
  core::gemm(transa, transb, c.rows(), c.columns(), k, 1.0, a.data(), a.ld(), b.data(), b.ld(), 0.0,
             c.data(), c.ld());
  return c;
}

}  // namespace zeb::tour

int main() {
  std::printf("\n  %-56s %11s %3d threads %8s %10s\n", "", "1 thread", zeb_serv_get_max_threads(),
              "speed-up", "residual");
  std::string shown_domain;
  for (const auto& [name, visit] : zeb::tour::stops()) {
    // "sparse/mv" gives "sparse". Without a slash find returns npos, and the whole name is the
    // domain.
    const std::string domain = name.substr(0, name.find('/'));
    if (domain != std::exchange(shown_domain, domain)) std::printf("%s\n", domain.c_str());
    visit();
  }
  return zeb::tour::all_residuals_small ? 0 : 1;
}
