/*
 * Shows a Poisson solver on a box and a two-dimensional Fourier transform, each checked by going
 * back from the result to the input. The solution u is put through the discrete operator and
 * compared with f; the transform y is taken back and compared with x. Both work in place, so reset
 * restores the input.
 */
#include "tests/support/poisson.hpp"

#include <numeric>

#include "examples/tour/tour.hpp"
#include "zeb/dft.h"

namespace zeb::tour {
namespace {

const stop poisson("pde/poisson", [] {
  const zeb_pdepl_axis side{128, 0, 1, ZEB_PDEPL_DD, nullptr};
  const test::poisson_grid grid({ZEB_PDEPL_BOX, 0, side, side, side});
  const test::poisson_plan<double> plan(grid.problem);
  auto f = random_matrix<double>(grid.size(), 1), u = f;
  // With zeros at the Dirichlet points, the residual there compares u itself with 0.
  f.fill([&](int i, int) { return grid.is_dirichlet(grid.point_at(i)) ? 0 : f(i, 0); });
  const auto laplacian_of_u = [&](int i, int) {
    const auto point = grid.point_at(i);
    return grid.is_dirichlet(point) ? u(i, 0) : grid.apply(u, point, [](int) { return 0; });
  };
  show({.problem = "pdepl   Poisson problem in a box, 128^3",
        .reset = [&] { u = f; },
        .work = [&] { plan.solve(u.data()); },
        .residual = [&] { return relative_error(matrix<double>(f).fill(laplacian_of_u), f); }});
});

const stop dft("pde/dft", [] {
  const int lengths[] = {1000, 1024};
  const auto x = random_matrix<zeb_complex_double>(lengths[0] * lengths[1], 1);
  auto y = x;
  zeb_dft_descriptor descriptor;
  zeb_dft_create_descriptor_d_md(&descriptor, ZEB_DFT_COMPLEX, 2, lengths);
  // Forward and backward together multiply by the number of points, 1000 * 1024 = 1024000, so the
  // way back divides by it. The scale has to be set before the commit.
  zeb_dft_set_backward_scale(descriptor, 1.0 / x.rows());
  zeb_dft_commit_descriptor(descriptor);
  show({.problem = "dft     complex transform, 1000 x 1024",
        .reset = [&] { y = x; },
        .work = [&] { zeb_dft_compute_forward(descriptor, y.data()); },
        .residual =
            [&] {
              // The first coefficient is the sum, and the way back gives x.
              const auto sum = std::accumulate(x.data(), x.data() + x.rows(), zeb_complex_double{});
              // This reads the forward result, which the backward transform then overwrites.
              const double error_of_sum = std::abs(y(0, 0) / sum - 1.0);
              zeb_dft_compute_backward(descriptor, y.data());
              return error_of_sum + relative_error(y, x);
            }});
  zeb_dft_free_descriptor(&descriptor);
});

}  // namespace
}  // namespace zeb::tour
