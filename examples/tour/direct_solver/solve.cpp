#include "examples/tour/tour.hpp"
#include "tests/direct_solver/solver.hpp"

namespace zeb::tour {
namespace {

const stop solves("direct_solver/solve", [] {
  auto a = test::grid_matrix({.nx = 300, .ny = 300}, 1);
  test::solver<double> solver(ZEB_KIV_REAL_POSITIVE_DEFINITE, a);
  int error = solver.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  const auto solve = [&](const char* problem, int nrhs) {
    matrix<double> b = test::right_hand_sides<double>(a.rows, nrhs), x = b;
    show({.routine = "vortane",
          .problem = problem,
          .work = [&] { error |= solver.run(ZEB_KIV_SOLVE, b.data(), x.data(), nrhs); },
          .residual = [&] { return error == 0 ? test::backward_error(a, x, b) : NAN; }});
  };
  solve("solve with 1 column, order 90000", 1);
  solve("solve with 32 columns, order 90000", 32);

  // The values move on, as in a time step, and the old factor serves as the preconditioner.
  a = test::grid_matrix({.nx = 300, .ny = 300, .shift = -1e-5}, 1);
  solver.set({{ZEB_KIV_CGS_DIGITS, 13}}).set_matrix(a);
  solve("CGS with an old factor, order 90000", 1);
});

}  // namespace
}  // namespace zeb::tour
