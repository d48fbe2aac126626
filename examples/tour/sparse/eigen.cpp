/*
 * Computes the four lowest modes of a grid operator, first alone and then as a pencil with a mass
 * matrix. Each residual puts the modes back into their equation, one column of x for each value in
 * e.
 */
#include <cmath>

#include "examples/tour/tour.hpp"
#include "tests/support/sparse_handle.hpp"

namespace zeb::tour {
namespace {

const stop ev("sparse/ev", [] {
  // The order is 41 * 37 * 31 = 47027.
  constexpr int nx = 41, ny = 37, nz = 31, k0 = 4;
  auto laplacian = test::grid_matrix({nx, ny, nz});
  const test::handle a = test::handle_of(laplacian);
  int parameters[ZEB_SPARSE_EV_WORDS], k = 0;
  zeb_sparse_ev_recommended(0, parameters);
  parameters[ZEB_SPARSE_EV_TOLERANCE] = 13;
  double e[k0] = {}, res[k0];
  matrix<double> x(laplacian.rows, k0, 0, 0);
  show({.routine = "d_ev",
        .problem = "4 lowest modes, order 47027",
        .work =
            [&] { layer::sparse_ev("S", parameters, a, test::general, k0, &k, e, x.data(), res); },
        .residual =
            [&] {
              matrix<double> scaled = x;
              scaled.fill([&](int i, int j) { return e[j] * x(i, j); });
              // With fewer than k0 modes found, the other columns mean nothing, so the result is
              // NAN and the demonstration counts as failed.
              return k == k0 ? relative_error(test::times(laplacian, x), scaled) : NAN;
            }});
});

// The lowest modes of K x = lambda M x, as the highest of M x = e K x.
const stop gv("sparse/gv", [] {
  constexpr int nx = 41, ny = 37, nz = 31, k0 = 4;
  auto stiffness = test::grid_matrix({nx, ny, nz}), mass = stiffness;
  // The mass keeps the pattern of the stiffness: positive entries become 1 and the others 1/8.
  for (double& value : mass.a) value = value > 0 ? 1 : 0.125;
  const test::handle k = test::handle_of(stiffness), m = test::handle_of(mass);
  int parameters[ZEB_SPARSE_EV_WORDS], found = 0;
  zeb_sparse_ev_recommended(0, parameters);
  parameters[ZEB_SPARSE_EV_TOLERANCE] = 13;
  double e[k0] = {}, res[k0];
  matrix<double> x(stiffness.rows, k0, 0, 0);
  show({.routine = "d_gv",
        .problem = "4 lowest modes of a pencil, order 47027",
        .work =
            [&] {
              // The mass goes first and the stiffness second, so e is 1 / lambda: the largest,
              // "L", belong to the lowest modes, and e = 0.5 means lambda = 2.
              layer::sparse_gv("L", parameters, m, test::general, k, test::general, k0, &found, e,
                               x.data(), res);
            },
        .residual =
            [&] {
              matrix<double> scaled = test::times(stiffness, x);
              // Column j goes from K x to e[j] K x, each entry being read before it is replaced.
              scaled.fill([&](int i, int j) { return e[j] * scaled(i, j); });
              return found == k0 ? relative_error(test::times(mass, x), scaled) : NAN;
            }});
});

}  // namespace
}  // namespace zeb::tour
