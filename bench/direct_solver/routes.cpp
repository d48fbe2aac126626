/// The routes that a setting chooses, against the main road on the same handle.

#include "bench/direct_solver/problems.hpp"

namespace zeb::bench {
namespace {

test::solver_settings routes(int factor_path, int solve_path) {
  return {{ZEB_KIV_FACTOR_PATH, factor_path}, {ZEB_KIV_SOLVE_PATH, solve_path}};
}

const test::solver_settings main_road = routes(0, 0),
                            context = routes(ZEB_KIV_FACTOR_CONTEXT, ZEB_KIV_SOLVE_CONTEXT),
                            fused = routes(ZEB_KIV_FACTOR_FUSED, ZEB_KIV_SOLVE_FUSED);

class route_contest {
 public:
  route_contest(int dimensions, int type) : problem_(dimensions, type) {
    problem_.run(ZEB_KIV_ANALYSE_TO_SOLVE);
  }

  void measure_route(const char* name, const test::solver_settings& route, int phase,
                     int columns = 1) {
    problem_.set_columns(columns);
    compare(formatted("%s, %s, phase %d%s", problem_.name.c_str(), name, phase,
                      columns > 1 ? formatted(", %d columns", columns).c_str() : ""),
            problem_.phase(phase, route), "main road", problem_.phase(phase, main_road));
  }

  /// One column takes the threaded solve on the main road.
  void measure_block_solves() {
    measure_route("levels", routes(0, ZEB_KIV_SOLVE_LEVELS), ZEB_KIV_SOLVE);
    compare(problem_.name + ", serial, phase 33",
            problem_.phase(ZEB_KIV_SOLVE, routes(0, ZEB_KIV_SOLVE_SERIAL)),
            "main road on one thread", on_one_thread(problem_.phase(ZEB_KIV_SOLVE, main_road)));
  }

  /// With values 1 % off those of the factor, every step has something to correct.
  void measure_refinement() {
    const auto solve_with = [&](int steps) {
      return problem_.phase(ZEB_KIV_SOLVE, {{ZEB_KIV_MOST_STEPS, steps}, {ZEB_KIV_SOLVE_PATH, 0}});
    };
    const auto seconds_with = [&](int steps) {
      return test::best_seconds(solve_with(steps), {}, 0, 3);
    };
    for (double& value : problem_.solver.a.a) value *= 1.01;
    measure({.problem = problem_.name + ", 1 refinement step",
             .layer = solve_with(1),
             .has_serial = false,
             .remark = [&](double) {
               return formatted("a further step costs %.2f solves",
                                (seconds_with(3) - seconds_with(1)) / 2 / seconds_with(0));
             }});
    problem_.solver.set({{ZEB_KIV_MOST_STEPS, 0}});
  }

  /// The row is a corner of the grid, whose first entry is on the diagonal.
  void measure_changed_row() {
    const auto factorize = [&](int changed_rows) {
      problem_.solver.a.a[0] += 1;
      problem_.solver.set({{ZEB_KIV_CHANGED_ROWS, changed_rows}}).set(fused);
      problem_.run(ZEB_KIV_FACTORIZE);
    };
    problem_.solver.permutation = {1, 0, 0};
    factorize(0);
    compare(
        problem_.name + ", fused, phase 22, one changed row", [&] { factorize(1); }, "all rows",
        [&] { factorize(0); });
  }

 private:
  solver_problem<> problem_;
};

/// The solves come first: after a fused factorization the main road would solve by that route too.
template <int dimensions, int type>
void rows() {
  route_contest contest(dimensions, type);
  if (type == 2) {
    contest.measure_block_solves();
    contest.measure_refinement();
    contest.measure_route("context", context, ZEB_KIV_SOLVE);
    contest.measure_route("context", context, ZEB_KIV_SOLVE, 16);
    contest.measure_route("context", context, ZEB_KIV_FACTORIZE);
    contest.measure_route("fused", fused, ZEB_KIV_SOLVE, 16);
  }
  contest.measure_route("fused", fused, ZEB_KIV_SOLVE);
  contest.measure_route("fused", fused, ZEB_KIV_FACTORIZE_AND_SOLVE);
  if (dimensions == 2) contest.measure_changed_row();
}

const family families[] = {{"direct_solver/routes/2d/cholesky", rows<2, 2>},
                           {"direct_solver/routes/2d/ldl", rows<2, -2>},
                           {"direct_solver/routes/2d/lu", rows<2, 11>},
                           {"direct_solver/routes/3d/cholesky", rows<3, 2>},
                           {"direct_solver/routes/3d/lu", rows<3, 11>}};

}  // namespace
}  // namespace zeb::bench
