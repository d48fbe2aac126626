/// The other sparse direct solvers, and how they are run at their best. Their runs take seconds, so
/// they are made before the rows, one solver after another.
#pragma once

#include <malloc.h>

#include <cstdlib>

#include "bench/direct_solver/problems.hpp"
#include "bench/peers/direct_solvers.hpp"
#include "zeb_core/huge_pages.hpp"

extern "C" void openblas_set_num_threads(int threads);

namespace zeb::bench {

/// Our runs are timed on huge pages that have been touched. While this lives, malloc hands out such
/// pages too, and a peer's first run is as fast as its second.
class warm_heap {
 public:
  /// The problem is analysed. There is room for two of its factors, and two copies of b.
  template <class T>
  explicit warm_heap(const solver_problem<T>& problem) {
    using core::huge_page;
    constexpr std::size_t page = 4096;
    const auto& state = problem.solver.state();
    const std::size_t values = state.l_size() + state.u_size() + state.n * problem.b.columns();
    const std::size_t bytes = 2 * values * sizeof(T) / huge_page * huge_page;
    void* const block = std::aligned_alloc(huge_page, bytes);
    if (block == nullptr) return;
    core::ask_for_huge_pages(block, bytes);
    for (std::size_t k = 0; k < bytes; k += page) static_cast<volatile char*>(block)[k] = 0;
    std::free(block);
  }

  warm_heap(const warm_heap&) = delete;
  ~warm_heap() { malloc_trim(0); }
};

template <class T>
struct peer_maker {
  const char* name;
  std::unique_ptr<peer_solver_of<T>> (*make)(const peer_system_of<T>&);
};

/// The installed peers that serve a type.
template <class T>
std::vector<peer_maker<T>> peers_for([[maybe_unused]] int type) {
  std::vector<peer_maker<T>> makers;
  if constexpr (ZEB_WITH_CHOLMOD && !is_complex<T>) {
    if (type == 2) makers.push_back({"CHOLMOD", cholmod_solver});
  }
  if constexpr (ZEB_WITH_MUMPS) {
    makers.push_back(
        {"MUMPS", [](const peer_system_of<T>& system) { return mumps_solver(system); }});
  }
  if constexpr (ZEB_WITH_UMFPACK && !is_complex<T>) {
    if (type == 11) makers.push_back({"UMFPACK", umfpack_solver});
  }
  return makers;
}

/// With the ordering that our analysis has found, a peer does the same work as we. But in 2-D MUMPS
/// keeps its own, under which it factorizes a third faster and solves twice as fast.
template <class T>
peer_system_of<T> system_for(const std::string& peer_name, const solver_problem<T>& problem,
                             int dimensions) {
  peer_system_of<T> system{problem.solver.type, problem.a, {}};
  if (peer_name == "MUMPS" && dimensions == 2) return system;
  for (const int column : problem.solver.state().perm) system.order.push_back(column - 1);
  return system;
}

/// The seconds of a peer's work with OpenBLAS on so many threads.
inline double seconds_on(int threads, const action& work) {
  openblas_set_num_threads(threads);
  const double seconds = test::best_seconds(work, {}, 0.2, 1);
  openblas_set_num_threads(1);
  return seconds;
}

/// On the small fronts of 2-D, OpenBLAS's threads gain nothing or cost several times over.
inline int best_threads_in(int dimensions) {
  return dimensions == 2 ? 1 : zeb_serv_get_max_threads();
}

/// A peer whose run is over.
inline peer timed_before(const std::string& name, double seconds, double error = 0) {
  peer result{.name = name, .seconds = [=] { return seconds; }};
  if (error != 0) result.error = [=] { return error; };
  return result;
}

}  // namespace zeb::bench
