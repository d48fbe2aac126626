#include <numbers>

#include "bench/peers/fftw.hpp"
#include "bench/random_array.hpp"
#include "tests/support/poisson.hpp"

namespace zeb::bench {
namespace {

template <class T = double>
void measure_poisson(const std::string& name, const zeb_pdepl_problem& problem,
                     bool has_peer = false) {
  const test::poisson_grid points(problem);
  const test::poisson_plan<T> plan(problem);
  const auto f = random_array<T>(points.size());
  const array<T> grid(f.size());
  std::vector<peer> peers;
  if constexpr (ZEB_WITH_FFTW && std::is_same_v<T, double>) {
    if (has_peer) {
      peers.push_back(fftw_poisson(points.dimensions, points.n(0), problem.x.pair, grid.data(),
                                   zeb_serv_get_max_threads()));
    }
  }
  measure({.problem = name,
           .layer = [&] { plan.solve(grid.data()); },
           .reset = [&] { std::copy(f.begin(), f.end(), grid.begin()); },
           .peers = peers});
}

zeb_pdepl_problem cube(int geometry, int n, int pair) {
  const zeb_pdepl_axis side{n, 0, 1, pair, nullptr};
  return {geometry, 1, side, side, side};
}

const family poisson("poisson", [] {
  measure_poisson("Dirichlet 2048^2", cube(ZEB_PDEPL_RECTANGLE, 2048, ZEB_PDEPL_DD), true);
  measure_poisson("Dirichlet 256^3", cube(ZEB_PDEPL_BOX, 256, ZEB_PDEPL_DD), true);
  measure_poisson("periodic 2048^2", cube(ZEB_PDEPL_RECTANGLE, 2048, ZEB_PDEPL_PP), true);
  measure_poisson("Neumann 1000^2", cube(ZEB_PDEPL_RECTANGLE, 1000, ZEB_PDEPL_NN), true);
  measure_poisson("Dirichlet 32^2", cube(ZEB_PDEPL_RECTANGLE, 32, ZEB_PDEPL_DD));

  using std::numbers::pi;
  measure_poisson("sphere 2048 x 1024", {ZEB_PDEPL_SPHERE,
                                         1,
                                         {2048, 0, 2 * pi, ZEB_PDEPL_PP, nullptr},
                                         {1024, 0, pi, ZEB_PDEPL_PP, nullptr},
                                         {}});

  std::vector<float> points(257);
  for (int i = 0; i <= 256; ++i) points[i] = std::expm1(i / 256.0F);
  zeb_pdepl_problem stretched = cube(ZEB_PDEPL_BOX, 256, ZEB_PDEPL_DD);
  stretched.x.points = points.data();
  measure_poisson<float>("non-uniform 256^3, float", stretched);
});

}  // namespace
}  // namespace zeb::bench
