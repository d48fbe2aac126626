/*
 * Turns Chebyshev moments into an estimated count of the eigenvalues between a point and the
 * wanted end, and searches that count. The constructor multiplies each moment by a Fourier
 * coefficient of the window. operator() sums the series at one point, while last_below() gets all
 * its grid points from one transform. refine() bisects on operator(), and split() calls it for one
 * bound after another.
 */
#include "sparse/eigen/count_series.hpp"

#include <cmath>

#include "zeb/dft.h"

namespace zeb::sparse::eigen {
namespace {

/// Of the window that lies just outside the spectrum, at its wanted end.
std::complex<double> window_coefficient(int k, spectrum_end end) {
  // The mean of the window over a half turn; the formula below would divide by zero.
  if (k == 0) return 0.5;
  const double sine = std::sin(k * quarter_turn), cosine = std::cos(k * quarter_turn);
  // The integral of exp(-ikt), times k, over the quarter turn from 0 for the largest end, or up to
  // the half turn for the smallest. For k = 1 the results are about 0.637 - 0.637i and -0.637 -
  // 0.637i.
  const std::complex<double> integral = end == spectrum_end::largest
                                            ? std::complex(sine, cosine - 1)
                                            : std::complex(-sine, std::cos(k * half_turn) - cosine);
  return integral * (4 / (k * full_turn));
}

// Falls from 1 at k = 0 towards 0 at the last term; with two terms, k = 1 gets about 0.707.
double jackson_damping(int k, int terms) {
  const double steps = terms + 2.0, alpha = half_turn / steps;
  return (1 - k / steps) * std::cos(k * alpha) + std::sin(k * alpha) / (std::tan(alpha) * steps);
}

/// In place; returns whether it succeeded.
bool dft_transform(array<std::complex<double>>& x, bool forward) {
  zeb_dft_descriptor dft = nullptr;
  const bool is_done =
      zeb_dft_create_descriptor_d_1d(&dft, ZEB_DFT_COMPLEX, static_cast<int>(x.size())) == 0 &&
      zeb_dft_commit_descriptor(dft) == 0 &&
      (forward ? zeb_dft_compute_forward(dft, x.data())
               : zeb_dft_compute_backward(dft, x.data())) == 0;
  zeb_dft_free_descriptor(&dft);
  return is_done;
}

}  // namespace

count_series::count_series(std::span<const double> moments, chebyshev_map map, spectrum_end end,
                           bool jackson)
    : map_(map), end_(end), coefficients_(moments.size()) {
  for (int k = 0; k < terms(); ++k) {
    coefficients_[k] = moments[k] * window_coefficient(k, end);
    if (jackson) coefficients_[k] *= jackson_damping(k, terms());
  }
}

double count_series::operator()(double x) const {
  // The shift of the window, 0 at the wanted end. Without the clamp, a point outside the map would
  // give NaN.
  const double angle = std::acos(std::clamp(map_(x), -1.0, 1.0)) - full_turn / 4;
  double count = 0;
  for (int k = 0; k < terms(); ++k) {
    count += coefficients_[k].real() * std::cos(k * angle) +
             coefficients_[k].imag() * std::sin(k * angle);
  }
  return count;
}

double count_series::grid_point(int j) const {
  const double step = (end_ == spectrum_end::largest ? quarter_turn : -quarter_turn) / terms();
  return std::cos(quarter_turn + j * step) * map_.half_width + map_.centre;
}

std::optional<int> count_series::last_below(int target) const {
  // Padding to four times the length makes the grid step a quarter turn divided by terms(): 100
  // terms give 400 points, of which the first 100 cover the spectrum.
  array<std::complex<double>> counts(4 * coefficients_.size(), 0.0);
  std::copy(coefficients_.begin(), coefficients_.end(), counts.begin());
  require(dft_transform(counts, end_ == spectrum_end::largest));
  // Ripples can take the count below the target more than once, so the scan starts at the far
  // side.
  for (int j = terms() - 1; j >= 0; --j) {
    if (counts[j].real() < target) return j;
  }
  return std::nullopt;
}

double count_series::refine(double near, double far, int target) const {
  constexpr int most_halvings = 1000;
  // Written as a negation so that NaN also returns `far`. From here on the count at `far` exceeds
  // the target.
  if (!(std::trunc((*this)(far)) > target)) return far;
  for (int halving = 0; halving < most_halvings; ++halving) {
    const double middle = near + (far - near) * 0.5, count = std::trunc((*this)(middle));
    if (count == target) return middle;
    // No number lies between the two any more, so the count jumps across the target here.
    if (middle == near || middle == far) break;
    (count > target ? far : near) = middle;
  }
  return far;
}

array<double> count_series::split(interval whole, int total, int parts) const {
  array<double> bounds(parts + std::size_t{1});
  bounds[0] = whole.low;
  bounds[parts] = whole.high;
  for (int i = 1; i < parts; ++i) {
    // The division truncates and the last part takes the rest: 103 in 4 parts gives 25, 25, 25 and
    // 28.
    const int below = i * (total / parts);
    // For the largest end the series counts from the top, hence total - below. Each search starts
    // from the bound before it, which keeps the bounds ascending.
    bounds[i] = end_ == spectrum_end::largest ? refine(whole.high, bounds[i - 1], total - below)
                                              : refine(bounds[i - 1], whole.high, below);
  }
  return bounds;
}

}  // namespace zeb::sparse::eigen
