/*
 * Shows the numerical factorization together with one solve on grid matrices, for Cholesky, LU and
 * Cholesky on disk. Each case sets up its own solver, analyses the pattern before the shown work
 * starts and judges the solution by its backward error.
 */
#include "examples/tour/tour.hpp"
#include "tests/direct_solver/solver.hpp"

namespace zeb::tour {
namespace {

/// The analysis is done once, as by a user whose pattern stays and whose values change.
void factorize_and_solve(const char* problem, int type, const test::grid& shape,
                         const test::solver_settings& settings = {}) {
  const auto a = test::grid_matrix(shape, 1);
  test::solver<double> solver(type, a);
  // This fills in the recommended parameters, so the caller's settings have to come after it.
  zeb_kiv_vortane_recommended(type, 0, solver.parameters.data());
  solver.set(settings);
  matrix<double> b = test::right_hand_sides<double>(a.rows), x = b;
  // The work adds its errors to this one with |=, so a single failure is enough to make the
  // residual NAN.
  int error = solver.run(ZEB_KIV_ANALYSE);
  show({.routine = "vortane",
        .problem = problem,
        .work = [&] { error |= solver.run(ZEB_KIV_FACTORIZE_AND_SOLVE, b.data(), x.data(), 1); },
        .residual = [&] { return error == 0 ? test::backward_error(a, x, b) : NAN; }});
}

const stop factorization("direct_solver/factorization", [] {
  // The order in the text is that of the grid, 40 x 40 x 40 = 64,000, and has to be changed along
  // with it.
  factorize_and_solve("Cholesky factorization, order 64000", ZEB_KIV_REAL_POSITIVE_DEFINITE,
                      {.nx = 40, .ny = 40, .nz = 40});
  factorize_and_solve("LU factorization, order 27000", ZEB_KIV_REAL_UNSYMMETRIC,
                      {.nx = 30, .ny = 30, .nz = 30, .convection = 2});
  factorize_and_solve(
      "Cholesky on disk in 24 MiB, order 64000", ZEB_KIV_REAL_POSITIVE_DEFINITE,
      {.nx = 40, .ny = 40, .nz = 40},
      {{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_RANGES}, {ZEB_KIV_MEMORY_KIB, 24 << 10}});
});

}  // namespace
}  // namespace zeb::tour
