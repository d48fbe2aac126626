/// Cholesky with its factor on disk. The file is cached, and the budget a quarter of the factor.

#include "bench/direct_solver/other_solvers.hpp"

namespace zeb::bench {
namespace {

// The two phases keep separate lists, as each is set against other opponents.
struct disk_peers {
  std::vector<peer> factorizing, solving;
};

/// MUMPS reads its fronts one by one, and each read costs a few system calls.
void add_mumps([[maybe_unused]] solver_problem<>& problem, [[maybe_unused]] int dimensions,
               [[maybe_unused]] disk_peers& peers) {
  if constexpr (ZEB_WITH_MUMPS) {
    const warm_heap heap(problem);
    const auto mumps = mumps_solver(system_for("MUMPS", problem, dimensions), true);
    const action solve = [&] { mumps->solve(problem.b.data(), problem.x.data(), 1); };
    // The factorization has to run before the solve below, which needs its factor.
    peers.factorizing.push_back(timed_before(
        "MUMPS on disk", seconds_on(best_threads_in(dimensions), [&] { mumps->factorize(); })));
    peers.solving.push_back(timed_before("MUMPS on disk", seconds_on(1, solve)));
  }
}

template <int dimensions>
void rows() {
  solver_problem in_memory(dimensions, 2);
  // This provides the factor for the solve in memory, and the size from which the budget is taken.
  // `in_memory` must outlive the rows, because its phases run again in them as peers.
  in_memory.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  disk_peers peers{{{"in memory", in_memory.phase(ZEB_KIV_FACTORIZE)}},
                   {{"one thread in memory", on_one_thread(in_memory.phase(ZEB_KIV_SOLVE))}}};
  add_mumps(in_memory, dimensions, peers);

  // A quarter of the factor in KiB: 2^27 entries of 8 bytes are 1 GiB, which gives 262144 KiB, or
  // 256 MiB.
  const auto kib = static_cast<int>(in_memory.solver.state().l_size() * sizeof(double) / 4 / 1024);
  for (const int way : {ZEB_KIV_PANEL_RANGES, ZEB_KIV_PANEL_STORE}) {
    solver_problem problem(dimensions, 2, {{ZEB_KIV_OUT_OF_CORE, way}, {ZEB_KIV_MEMORY_KIB, kib}});
    problem.name += way == ZEB_KIV_PANEL_STORE ? ", panel store" : ", panel ranges";
    // The analysis is not timed here, but the factorization in the next row depends on it.
    problem.run(ZEB_KIV_ANALYSE);
    measure({.problem = problem.name + ", factorization",
             .layer = problem.phase(ZEB_KIV_FACTORIZE),
             .has_serial = false,
             .peers = peers.factorizing});
    // Solves with the factor left by the row above, so the two rows cannot change places.
    measure({.problem = problem.name + ", 1 column",
             .layer = problem.phase(ZEB_KIV_SOLVE),
             .has_serial = false,
             .peers = peers.solving,
             .error = [&] { return problem.error(); }});
  }
}

const family families[] = {{"direct_solver/disk/2d", rows<2>}, {"direct_solver/disk/3d", rows<3>}};

}  // namespace
}  // namespace zeb::bench
