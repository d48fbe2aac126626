/// A Poisson solve: forward sweeps, line solves and backward sweeps, each by a driver of the layer.

#include <array>

#include "entry/poisson/boundary.hpp"
#include "entry/poisson/constant_mode.hpp"
#include "zeb_core/define.hpp"

namespace zeb::poisson {
namespace {

/// The drivers of one sweep, by boundary pair.
using drivers = std::array<int (*)(const pl_params*), 5>;

struct transform_drivers {
  drivers forward, backward;
};

// In two dimensions a single axis is transformed, so `in_plane` needs no choice by axis; `in_box`
// is indexed by the axis being transformed.
struct driver_table {
  transform_drivers in_plane;
  transform_drivers in_box[3];
  drivers solve_in_plane, solve_on_sphere, solve_in_box, solve_nonuniform;
};

// The trailing comma makes the expansion an initialiser list. Its order has to match the values of
// `boundary_pair`, because `run` uses the pair as an index.
#define ZEB_DRIVER(p, sweep, pair) zeb_pdepl_##p##_##sweep##_##pair,
#define ZEB_DRIVERS(p, sweep) \
  drivers { ZEB_PDEPL_FOR_PAIRS(ZEB_DRIVER, p, sweep) }
#define ZEB_TRANSFORMS(p, sweep) \
  transform_drivers { ZEB_DRIVERS(p, sweep), ZEB_DRIVERS(p, inv_##sweep) }

constexpr driver_table single_drivers{
    .in_plane = ZEB_TRANSFORMS(s, ft_2d),
    .in_box = {ZEB_TRANSFORMS(s, ft_3d_x), ZEB_TRANSFORMS(s, ft_3d_y), ZEB_TRANSFORMS(s, ft_3d_z)},
    .solve_in_plane = ZEB_DRIVERS(s, lu_2d),
    .solve_on_sphere = {zeb_pdepl_s_lu_sph_2d_dd, {}, {}, {}, zeb_pdepl_s_lu_sph_2d_pp},
    .solve_in_box = ZEB_DRIVERS(s, lu_3d),
    .solve_nonuniform = ZEB_DRIVERS(s, lu_nonuniform_3d)};

// Empty braces leave null pointers. Boxes transform z only when x is nonuniform, so a double plan
// has to have a uniform x; on the sphere only dd and pp can be called.
constexpr driver_table double_drivers{
    .in_plane = ZEB_TRANSFORMS(d, ft_2d),
    .in_box = {ZEB_TRANSFORMS(d, ft_3d_x), ZEB_TRANSFORMS(d, ft_3d_y), {}},
    .solve_in_plane = ZEB_DRIVERS(d, lu_2d),
    .solve_on_sphere = {zeb_pdepl_d_lu_sph_2d_dd, {}, {}, {}, zeb_pdepl_d_lu_sph_2d_pp},
    .solve_in_box = ZEB_DRIVERS(d, lu_3d),
    .solve_nonuniform = {}};

template <class T>
struct sweeps {
  static constexpr const driver_table& table =
      std::is_same_v<T, float> ? single_drivers : double_drivers;

  // Both are references, so `block` must outlive this object and have its grid and `was_refused`
  // set before a driver runs.
  const layout& shape;
  const pl_params& block;

  const transform_drivers& transforms(axis along) const {
    return shape.dimensions() == 2 ? table.in_plane : table.in_box[along];
  }

  bool run(const drivers& family, axis along) const {
    return family[shape.axes[along].pair](&block) == 0;
  }

  bool forward() const {
    const std::span<const axis> axes = shape.transformed_axes();
    // Stops at the first driver that fails. A uniform box goes through x, then y, and leaves z to
    // the line solves; a nonuniform one goes through z, then y, and leaves x.
    return std::all_of(axes.begin(), axes.end(),
                       [&](axis along) { return run(transforms(along).forward, along); });
  }

  bool backward() const {
    const std::span<const axis> axes = shape.transformed_axes();
    // The reverse of the forward order, so the last transform made is the first undone: y before x
    // in a uniform box.
    return std::all_of(axes.rbegin(), axes.rend(),
                       [&](axis along) { return run(transforms(along).backward, along); });
  }

  /// At a pole only the mean counts. The line solves leave the other modes there as they are.
  void level_poles() const {
    // The poles are the first and last rows. Entry 0, the constant mode, is kept; with nx = 8,
    // entries 1 to 7 are cleared.
    for (const int pole : {0, block.ny}) {
      std::fill_n(&line_of<T>(block, x_axis, pole)[1], block.nx - 1, T{0});
    }
  }

  const drivers& line_solves() const {
    if (shape.geometry == ZEB_PDEPL_RECTANGLE) return table.solve_in_plane;
    if (shape.geometry == ZEB_PDEPL_SPHERE) return table.solve_on_sphere;
    return shape.is_uniform ? table.solve_in_box : table.solve_nonuniform;
  }

  int solve_lines() const {
    if (run(line_solves(), shape.solved_axis())) return ZEB_PDEPL_SUCCESS;
    // A driver only tells that it failed; the flag tells a refused allocation from a pivot of 0.
    return *block.was_refused ? ZEB_PDEPL_NO_MEMORY : ZEB_PDEPL_ZERO_PIVOT;
  }

  /// The line of the constant mode is taken out, solved apart and put back.
  int solve_lines_and_constant_mode(T& defect) const {
    const grid_line<T> u = line_of<T>(block, shape.solved_axis(), 0);
    const array<double> line(u.n + 1);
    // The exchange leaves zeros behind, so the drivers see a zero right-hand side on this line.
    // The copy is in double even when T is float.
    for (int j = 0; j <= u.n; ++j) line[j] = std::exchange(u[j], T{0});
    defect = solve_constant_mode(shape, line);
    const int status = solve_lines();
    // Overwrites whatever the drivers left on the line, also when they failed.
    for (int j = 0; j <= u.n; ++j) u[j] = line[j];
    return status;
  }
};

template <class T>
int solve(zeb_pdepl_plan tables, T* grid, const T* const* faces, T* defect) {
  // Yields null for a null handle and for a plan of the other precision, so both end as a bad
  // argument.
  const auto* const own = dynamic_cast<const plan<T>*>(tables);
  if (own == nullptr || grid == nullptr) return ZEB_PDEPL_BAD_ARGUMENT;
  if (own->is_singular) return ZEB_PDEPL_ZERO_PIVOT;
  // The grid pointer and the flag belong to this call, so they go into a copy and the plan stays
  // unchanged.
  pl_params block = own->block;
  std::atomic<bool> was_refused = false;
  block.grid.of<T>() = grid;
  block.was_refused = &was_refused;
  const layout& shape = own->shape;
  const sweeps<T> sweep{shape, block};

  return unless_refused(ZEB_PDEPL_NO_MEMORY, [&]() -> int {
    const array<T> values = form_right_hand_side(shape, block, faces);
    if (!sweep.forward()) return ZEB_PDEPL_NO_MEMORY;
    // Has to come between the forward sweeps, which produce the modes, and the line solves, which
    // keep what they find at the poles.
    if (shape.has_poles()) sweep.level_poles();
    T excess = 0;
    const int status = shape.sets_constant_mode_apart()
                           ? sweep.solve_lines_and_constant_mode(excess)
                           : sweep.solve_lines();
    // From the forward sweeps on, a failure leaves intermediate values in the caller's grid and
    // `defect` unwritten.
    if (status != ZEB_PDEPL_SUCCESS) return status;
    if (!sweep.backward()) return ZEB_PDEPL_NO_MEMORY;
    complete_solution(shape, block, values.data());
    // Stays 0 unless the constant mode was solved apart.
    if (defect != nullptr) *defect = excess;
    return ZEB_PDEPL_SUCCESS;
  });
}

}  // namespace
}  // namespace zeb::poisson

#define ZEB_EXPORT_SOLVE(p, T, R) ZEB_DEFINE(zeb_pdepl_##p##_solve, 4, zeb::poisson::solve<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_SOLVE)
