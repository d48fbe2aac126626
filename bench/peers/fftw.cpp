/*
 * Makes FFTW peers for a plain transform and for a Poisson solve. The solve goes to the modes,
 * where the operator is diagonal, divides by its eigenvalues and transforms back, all within
 * `grid`. The plans are bound to the buffers they were made for, so these must outlive the peer.
 */
#include "bench/peers/fftw.hpp"

#include <fftw3.h>

#include <memory>
#include <numbers>

#include "zeb/poisson.h"

namespace zeb::bench {
namespace {

using shared_plan = std::shared_ptr<fftw_plan_s>;

// Applies to the plans made afterwards, so it has to come before them. The limit is in seconds.
void prepare_planner(int threads) {
  fftw_init_threads();
  fftw_plan_with_nthreads(threads);
  fftw_set_timelimit(20);
}

/// Divides the modes, which lie in rows, by the sums of their axes' eigenvalues.
void divide(double* modes, const std::vector<double>& along_rows, const std::vector<double>& across,
            int dimensions) {
  const std::ptrdiff_t side = across.size(), rows = dimensions == 2 ? side : side * side;
#pragma omp parallel for
  for (std::ptrdiff_t row = 0; row < rows; ++row) {
    // With a side of 3 in three dimensions, row 5 takes across[2] and across[1].
    const double rest = 1 + across[row % side] + (dimensions == 2 ? 0 : across[row / side]);
    double* const own = modes + row * along_rows.size();
    for (std::size_t i = 0; i < along_rows.size(); ++i) own[i] /= along_rows[i] + rest;
  }
}

}  // namespace

peer fftw_transform(std::vector<int> lengths, zeb_complex_double* input, zeb_complex_double* output,
                    int threads) {
  prepare_planner(threads);
  // FFTW's last dimension runs fastest, ours is the first.
  std::reverse(lengths.begin(), lengths.end());
  const shared_plan plan(
      fftw_plan_dft(lengths.size(), lengths.data(), reinterpret_cast<fftw_complex*>(input),
                    reinterpret_cast<fftw_complex*>(output), FFTW_FORWARD, FFTW_MEASURE),
      fftw_destroy_plan);
  return {"FFTW", [plan] { fftw_execute(plan.get()); }};
}

peer fftw_poisson(int dimensions, int n, int pair, double* grid, int threads) {
  prepare_planner(threads);
  const bool is_periodic = pair == ZEB_PDEPL_PP;
  // Dirichlet leaves out both end points, Neumann keeps both, and a period counts its end only
  // once: n = 256 gives 255, 257 and 256.
  const int side = is_periodic ? n : pair == ZEB_PDEPL_DD ? n - 1 : n + 1;
  const int sides[] = {side, side, side};
  // A real transform of even length n leaves n / 2 + 1 complex numbers in a row, which are n + 2
  // doubles.
  std::vector<double> across(side), along_rows(is_periodic ? n + 2 : side);
  for (int k = 0; k < side; ++k) {
    // The second difference has the eigenvalue (2n sin(pi h / 2n))^2 for h half waves. Dirichlet
    // with n = 2 has one mode, h = 1, and gets 8.
    const int half_waves = is_periodic ? 2 * k : k + (pair == ZEB_PDEPL_DD);
    across[k] = std::pow(2 * n * std::sin(std::numbers::pi / 2 * half_waves / n), 2);
  }
  // Real and imaginary parts share an eigenvalue: places 4 and 5 both take across[2].
  for (std::size_t i = 0; i < along_rows.size(); ++i)
    along_rows[i] = across[is_periodic ? i / 2 : i];

  shared_plan forward, backward;
  if (is_periodic) {
    auto* const spectrum = reinterpret_cast<fftw_complex*>(grid);
    forward.reset(fftw_plan_dft_r2c(dimensions, sides, grid, spectrum, FFTW_MEASURE),
                  fftw_destroy_plan);
    backward.reset(fftw_plan_dft_c2r(dimensions, sides, spectrum, grid, FFTW_MEASURE),
                   fftw_destroy_plan);
  } else {
    const fftw_r2r_kind kind = pair == ZEB_PDEPL_DD ? FFTW_RODFT00 : FFTW_REDFT00,
                        kinds[] = {kind, kind, kind};
    forward.reset(fftw_plan_r2r(dimensions, sides, grid, grid, kinds, FFTW_MEASURE),
                  fftw_destroy_plan);
    // Both kinds are their own inverse up to a factor, so one plan serves both ways.
    backward = forward;
  }
  return {"FFTW", [=] {
            fftw_execute(forward.get());
            divide(grid, along_rows, across, dimensions);
            fftw_execute(backward.get());
          }};
}

}  // namespace zeb::bench
