/// The problems on which the sparse direct solver is measured, and its peers on them.
#pragma once

#include <string>

#include "bench/bench.hpp"
#include "bench/peers/direct_solvers.hpp"
#include "tests/direct_solver/solver.hpp"

extern "C" void openblas_set_num_threads(int threads);

namespace zeb::bench {

/// The Laplacian in 2 or 3 dimensions: as it is (types 2 and 4), shifted (-2, -4), damped (6), or
/// with convection (11, 13).
inline test::grid solver_grid(int dimensions, int type) {
  const int side = dimensions == 2 ? 1000 : direct_solver::is_complex_type(type) ? 40 : 60;
  return {.nx = side,
          .ny = side,
          .nz = dimensions == 2 ? 1 : side,
          .shift = type < 0 ? 0.3 : 0,
          .damping = type == 6 || type == 13 ? 0.5 : 0,
          .convection = direct_solver::is_unsymmetric(type) ? 2.0 : 0};
}

/// The problem for block storage.
constexpr test::grid block_grid = {
    .nx = 30, .ny = 30, .nz = 30, .with_corners = true, .unknowns = 3};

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

struct named_solver {
  std::string name;
  std::unique_ptr<peer_solver> solver;
};

/// The installed peers that serve the type, analysed with the ordering that `ours` has found.
inline std::vector<named_solver> peers_of(const test::solver<double>& ours,
                                          const test::csr_matrix<double>& whole) {
  peer_system system{ours.type, whole, {}};
  for (const int column : ours.state().perm) system.order.push_back(column - 1);
  std::vector<named_solver> peers;
  for (const peer_maker<double>& maker : peers_for<double>(ours.type)) {
    peers.push_back({maker.name, maker.make(system)});
  }
  return peers;
}

/// The seconds of a peer's work with OpenBLAS on one thread or on all, whichever is faster.
inline double at_better_thread_count(const action& work) {
  double best = 1e300;
  for (const int threads : {1, zeb_serv_get_max_threads()}) {
    openblas_set_num_threads(threads);
    best = std::min(best, test::best_seconds(work, {}, 0.03, 1));
  }
  return best;
}

}  // namespace zeb::bench
