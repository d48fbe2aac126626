/// A Poisson problem made ready for the sweeps: all axes but one are transformed, and a tridiagonal
/// system is solved along the last.
#pragma once

#include <cmath>
#include <numeric>
#include <optional>

#include "core/poisson/trig_transform.hpp"
#include "zeb_core/poisson/grid.hpp"

/// What a user's plan points to.
struct zeb_pdepl_tables {
  virtual ~zeb_pdepl_tables() = default;
};

namespace zeb::poisson {

struct axis_layout {
  int n = 0;
  boundary_pair pair = dd;
  /// The length of each interval.
  array<double> intervals;

  /// Of a uniform axis.
  double spacing() const { return intervals[0]; }
};

/// What does not depend on the precision.
struct layout {
  /// Without the axes and the sines.
  explicit layout(const zeb_pdepl_problem& problem)
      : geometry(problem.geometry), q(problem.q), is_uniform(problem.x.points == nullptr) {}

  int geometry;
  double q;
  bool is_uniform;
  /// In two dimensions z has no intervals.
  axis_layout axes[3];
  /// On the sphere: of the colatitude at each point, exactly 0 at a pole.
  array<double> sines;

  int dimensions() const { return geometry == ZEB_PDEPL_BOX ? 3 : 2; }
  bool has_poles() const { return geometry == ZEB_PDEPL_SPHERE && axes[y_axis].pair == pp; }
  axis solved_axis() const { return !is_uniform ? x_axis : dimensions() == 3 ? z_axis : y_axis; }

  /// In the order of the forward sweeps.
  std::span<const axis> transformed_axes() const {
    static constexpr axis usual[] = {x_axis, y_axis}, around_x[] = {z_axis, y_axis};
    return std::span(is_uniform ? usual : around_x, dimensions() - 1);
  }

  /// The factor that the line solves want on their right-hand sides.
  double row_scale() const { return is_uniform ? std::pow(axes[solved_axis()].spacing(), 2) : 1; }

  /// Whether the line of the constant mode is solved apart from the others. For a more negative q
  /// that solver could meet a pivot of 0, and the other one rounds off little of such a q.
  bool sets_constant_mode_apart() const {
    const array<double>& solved = axes[solved_axis()].intervals;
    const double length = std::accumulate(solved.begin(), solved.end(), 0.0);
    return q * length * length > -2 &&
           std::all_of(axes, axes + dimensions(),
                       [](const axis_layout& own) { return own.pair == nn || own.pair == pp; });
  }
};

template <class T>
struct plan : zeb_pdepl_tables {
  explicit plan(const zeb_pdepl_problem& problem);

  layout shape;
  /// Whether a wave has an eigenvalue of 0. Then solves fail; a constant is solved apart.
  const bool is_singular;
  /// All but the grid; it points into the members below.
  pl_params block;

  int int_params[entry::int_params_length] = {};
  array<T> real_params, sines;
  /// By axis; the solved one has none of these.
  array<double> mode_coefficients[3];
  array<float> rounded_coefficients[3];  ///< Only for single precision.
  std::optional<trig_handle<T>> handles[3];

  /// Whether T can hold the rows of the lines' systems.
  bool is_within_range() const;

 private:
  void set_up_transform(axis along, bool is_first);
};

}  // namespace zeb::poisson
