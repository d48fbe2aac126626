/*
 * Solves a Poisson problem on a box in place and checks it by applying the discrete operator to
 * the solution. The plan is made once, outside the timed work.
 */
#include "tests/support/poisson.hpp"

#include "examples/tour/tour.hpp"

namespace zeb::tour {
namespace {

const stop poisson("poisson", [] {
  const zeb_pdepl_axis side{128, 0, 1, ZEB_PDEPL_DD, nullptr};
  const test::poisson_grid grid({ZEB_PDEPL_BOX, 0, side, side, side});
  const test::poisson_plan<double> plan(grid.problem);
  auto f = random_matrix<double>(grid.size(), 1), u = f;
  // Each entry depends only on its own old value, so f can be filled from itself.
  f.fill([&](int i, int) { return grid.is_dirichlet(grid.point_at(i)) ? 0 : f(i, 0); });
  const auto laplacian_of_u = [&](int i, int) {
    const auto point = grid.point_at(i);
    // At a Dirichlet point the equation is u = f, with f = 0 there.
    return grid.is_dirichlet(point) ? u(i, 0) : grid.apply(u, point, [](int) { return 0; });
  };
  show({.routine = "poisson",
        .problem = "in a box, 128 x 128 x 128",
        .reset = [&] { u = f; },
        .work = [&] { plan.solve(u.data()); },
        .residual = [&] { return relative_error(matrix<double>(f).fill(laplacian_of_u), f); }});
});

}  // namespace
}  // namespace zeb::tour
