/*
 * Times the Poisson solver and the Fourier transforms, beside FFTW where it is built in and can do
 * the same task. Both measuring functions prepare plans and peers first, then hand `measure` the
 * work together with a reset that refills the buffer from an untouched random copy. Layer and peer
 * share that buffer, so neither may count on what it holds before a reset. The `family` constants
 * at the end hold the cases.
 */
#include <numbers>
#include <numeric>

#include "bench/peers/fftw.hpp"
#include "tests/support/poisson.hpp"
#include "zeb/dft.h"
#include "zeb_core/array.hpp"

namespace zeb::bench {
namespace {

template <class T>
array<T> random_array(std::size_t size) {
  array<T> values(size);
  test::random_numbers numbers(1);
  for (T& value : values) value = numbers.next<T>();
  return values;
}

template <class T = double>
void measure_poisson(const std::string& name, const zeb_pdepl_problem& problem,
                     bool has_peer = false) {
  const test::poisson_grid points(problem);
  const test::poisson_plan<T> plan(problem);
  const auto f = random_array<T>(points.size());
  // `const` fixes the array, not its elements: the solver and the reset both write through it.
  const array<T> grid(f.size());
  std::vector<peer> peers;
  // For float the call below would not even compile, as it wants a pointer to double; the
  // discarded branch is not instantiated.
  if constexpr (ZEB_WITH_FFTW && std::is_same_v<T, double>) {
    if (has_peer) {
      // Planning overwrites `grid`, but `f` stays whole for the reset. One n and one pair stand
      // for all axes, so `has_peer` is only for problems that are alike along every axis.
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

void measure_dft(const std::string& name, const std::vector<int>& lengths, bool in_place,
                 int peer_threads) {
  // The product is formed in int, because the initial value is one. The largest case, 256^3 =
  // 16777216, fits.
  const auto x = random_array<zeb_complex_double>(
      std::accumulate(lengths.begin(), lengths.end(), 1, std::multiplies<>()));
  // In place `output` is empty, and neither the layer nor the peer touches it.
  const array<zeb_complex_double> input(x.size()), output(in_place ? 0 : x.size());
  zeb_dft_descriptor dft;
  zeb_dft_create_descriptor_d_md(&dft, ZEB_DFT_COMPLEX, std::ssize(lengths), lengths.data());
  zeb_dft_set_placement(dft, in_place ? ZEB_DFT_IN_PLACE : ZEB_DFT_OUT_OF_PLACE);
  zeb_dft_commit_descriptor(dft);

  // The clock is too coarse for one short transform.
  const int calls = x.size() < 10'000 ? 100 : 1;
  // No reset runs between the repeated calls. The short cases below are out of place, so a call
  // does not transform the result of the one before.
  const auto repeated = [calls](const action& once) -> action {
    return [=] {
      for (int call = 0; call < calls; ++call) once();
    };
  };
  std::vector<peer> peers;
  if constexpr (ZEB_WITH_FFTW) {
    peers.push_back(fftw_transform(lengths, input.data(), in_place ? input.data() : output.data(),
                                   peer_threads));
    // The peer repeats as often as the layer, or their times could not be compared.
    peers.back().work = repeated(peers.back().work);
  }
  measure({.problem = (calls > 1 ? by(calls) + " x " : "") + "complex " + name +
                      (in_place ? ", in place" : ""),
           .layer = repeated([&] {
             in_place ? zeb_dft_compute_forward(dft, input.data())
                      : zeb_dft_compute_forward_out(dft, input.data(), output.data());
           }),
           .reset = [&] { std::copy(x.begin(), x.end(), input.begin()); },
           .peers = peers});
  // Only now, since the layer uses the descriptor until `measure` is done.
  zeb_dft_free_descriptor(&dft);
}

const family poisson("pde/poisson", [] {
  measure_poisson("Dirichlet 2048^2", cube(ZEB_PDEPL_RECTANGLE, 2048, ZEB_PDEPL_DD), true);
  measure_poisson("Dirichlet 256^3", cube(ZEB_PDEPL_BOX, 256, ZEB_PDEPL_DD), true);
  measure_poisson("periodic 2048^2", cube(ZEB_PDEPL_RECTANGLE, 2048, ZEB_PDEPL_PP), true);
  measure_poisson("Neumann 1000^2", cube(ZEB_PDEPL_RECTANGLE, 1000, ZEB_PDEPL_NN), true);
  measure_poisson("Dirichlet 32^2", cube(ZEB_PDEPL_RECTANGLE, 32, ZEB_PDEPL_DD));

  using std::numbers::pi;
  // No peer here: the axes differ in length, and FFTW's solve takes a single n.
  measure_poisson("sphere 2048 x 1024", {ZEB_PDEPL_SPHERE,
                                         1,
                                         {2048, 0, 2 * pi, ZEB_PDEPL_PP, nullptr},
                                         {1024, 0, pi, ZEB_PDEPL_PP, nullptr},
                                         {}});

  // 256 intervals need 257 points. They widen from about 0.0039 at the start to about 0.0106 at
  // the end.
  std::vector<float> points(257);
  for (int i = 0; i <= 256; ++i) points[i] = std::expm1(i / 256.0F);
  zeb_pdepl_problem stretched = cube(ZEB_PDEPL_BOX, 256, ZEB_PDEPL_DD);
  // The problem holds only the address, so `points` has to outlive the measurement.
  stretched.x.points = points.data();
  measure_poisson<float>("non-uniform 256^3, float", stretched);
});

const family large_transforms("pde/dft/large", [] {
  const int threads = zeb_serv_get_max_threads();
  measure_dft("2048^2", {2048, 2048}, true, threads);
  measure_dft("256^3", {256, 256, 256}, true, threads);
  measure_dft("2^22", {1 << 22}, false, threads);
  measure_dft("2^23", {1 << 23}, true, threads);
});

// One thread for the peer. 1000 is 2^3 5^3 and 1009 is prime, so the lengths are not just powers
// of two.
const family lines("pde/dft/line", [] {
  for (const int n : {256, 1024, 4096, 1000, 1009}) measure_dft("line of " + by(n), {n}, false, 1);
});

}  // namespace
}  // namespace zeb::bench
