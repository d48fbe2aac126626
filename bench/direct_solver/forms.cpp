/// The forms of one system against each other: transposed, in single precision, in blocks.

#include "bench/direct_solver/problems.hpp"

namespace zeb::bench {
namespace {

// The system is set on every run, 0 included, because settings stay on the handle and a plain
// solve would otherwise inherit the last one. The action points at the problem, which has to
// outlive it.
template <class T>
action one_column(solver_problem<T>& problem, int system = 0) {
  return on_one_thread(problem.phase(ZEB_KIV_SOLVE, {{ZEB_KIV_SYSTEM, system}}));
}

template <class T>
void against_plain_system(int type, int system) {
  // One factorization serves both sides, so the two timings differ only in the system solved.
  solver_problem<T> problem(3, type);
  problem.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  compare(problem.name + (system == 1 ? ", adjoint" : ", transpose") + ", one thread",
          one_column(problem, system), "A itself", one_column(problem));
}

void systems() {
  against_plain_system<double>(11, 2);
  against_plain_system<zeb_complex_double>(13, 1);
  against_plain_system<zeb_complex_double>(4, 2);
  against_plain_system<zeb_complex_double>(6, 1);

  // The value type belongs to the handle, so each precision needs its own handle and factor, here
  // for the same grid and type.
  solver_problem<float> in_single(3, 2);
  solver_problem<double> in_double(3, 2);
  in_single.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  in_double.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  compare(in_single.name + ", single, one thread", one_column(in_single), "double",
          one_column(in_double));
}

void blocks() {
  solver_problem points("points", 2, block_grid);
  for (const auto& [name, setting] : {std::pair{"BSR", 3}, std::pair{"variable blocks", -80}}) {
    solver_problem problem(formatted("27 points, %s", name), 2, block_grid,
                           {{ZEB_KIV_BLOCKS, setting}});
    // Both handles run the phase once before it is timed, so the analysis exists before the
    // factorization and the factor before the solve. The calls below have to keep that order.
    const auto compare_phase = [&](const char* what, int phase) {
      points.run(phase);
      problem.run(phase);
      compare(problem.name + what, problem.phase(phase), "points", points.phase(phase));
    };
    compare_phase(", analysis", ZEB_KIV_ANALYSE);
    compare_phase(", factorization", ZEB_KIV_FACTORIZE);
    compare(problem.name + ", 1 column, one thread", one_column(problem), "points",
            one_column(points));
  }
}

const family families[] = {{"direct_solver/forms/blocks", blocks},
                           {"direct_solver/forms/systems", systems}};

}  // namespace
}  // namespace zeb::bench
