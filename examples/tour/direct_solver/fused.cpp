#include "examples/tour/tour.hpp"
#include "tests/direct_solver/solver.hpp"

namespace zeb::tour {
namespace {

/// As in a simulation in which one coefficient changes from step to step.
const stop changed_rows("direct_solver/fused", [] {
  auto a = test::grid_matrix({.nx = 500, .ny = 500}, 1);
  test::solver<double> solver(ZEB_KIV_REAL_POSITIVE_DEFINITE, a, {{ZEB_KIV_CHANGED_ROWS, 1}});
  matrix<double> b = test::right_hand_sides<double>(a.rows), x = b;
  int error = solver.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);

  // The list: the number of rows, then a pair of entries for each, with the row in the first.
  const int row = 0;
  solver.permutation = {1, row, 0};
  show({.routine = "vortane",
        .problem = "one changed row, order 250000",
        .reset = [&] { solver.a.a[0] = a.a[0] += 1; },
        .work = [&] { error |= solver.run(ZEB_KIV_FACTORIZE_AND_SOLVE, b.data(), x.data(), 1); },
        .residual = [&] { return error == 0 ? test::backward_error(a, x, b) : NAN; }});
});

}  // namespace
}  // namespace zeb::tour
