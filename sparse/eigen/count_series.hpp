/// How many eigenvalues lie between the wanted end of the spectrum and a point, estimated from the
/// Chebyshev moments.
///
/// The spectrum covers a quarter turn of the angle acos(x) of the mapped variable, so the count is
/// that of a window of a quarter turn which slides in from the wanted end: a Fourier series.
#pragma once

#include <complex>
#include <optional>

#include "sparse/eigen/chebyshev.hpp"

namespace zeb::sparse::eigen {

class count_series {
 public:
  /// The moments are those under `map`, which lies around the wanted end. `jackson` damps the
  /// ripples of the series, at the price of softer edges.
  count_series(std::span<const double> moments, chebyshev_map map, spectrum_end end,
               bool jackson = false);

  double operator()(double x) const;

  /// The grid has one point for each moment, from the wanted end on, and one more at the far end.
  double grid_point(int j) const;

  /// The last point of the grid, but for that one, whose count is below the target.
  std::optional<int> last_below(int target) const;

  /// A point between `near` and `far` whose truncated count is the target. It is `far` if the count
  /// does not exceed the target there, and lies just above a jump across the target.
  double refine(double near, double far, int target) const;

  /// The bounds of `parts` intervals that hold about equally many of the `total` in `whole`.
  array<double> split(interval whole, int total, int parts) const;

 private:
  int terms() const { return static_cast<int>(coefficients_.size()); }

  chebyshev_map map_;
  spectrum_end end_;
  array<std::complex<double>> coefficients_;
};

}  // namespace zeb::sparse::eigen
