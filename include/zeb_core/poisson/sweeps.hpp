/// What the Poisson solver's entry hands to the layer's sweeps, and what they call of the core.
#pragma once

#include <atomic>
#include <cstddef>
#include <tuple>
#include <type_traits>

#include "zeb/overloads.hpp"
#include "zeb/poisson.h"

namespace zeb::poisson {

enum boundary_pair : int { dd = ZEB_PDEPL_DD, dn, nd, nn, pp };

constexpr bool is_dirichlet_low(boundary_pair pair) { return pair == dd || pair == dn; }
constexpr bool is_dirichlet_high(boundary_pair pair) { return pair == dd || pair == nd; }
constexpr bool is_neumann_low(boundary_pair pair) { return pair == nd || pair == nn; }
constexpr bool is_neumann_high(boundary_pair pair) { return pair == dn || pair == nn; }

enum axis : int { x_axis, y_axis, z_axis };

/// Where the sweeps look in `int_params` and `real_params`.
namespace entry {
constexpr int int_params_length = 121;

/// Integer: not 0 if the non-uniform solves store the negated solution.
constexpr int negated = 3;
/// Integer: where the weights of the non-uniform intervals begin among the reals, from 0.
constexpr int interval_weights = 120;
/// Real: what the non-uniform solves add to every diagonal.
constexpr int shift = 3;

/// The parameters of one transform: where its 20 integers begin, and the entry that says, from 1,
/// where its reals do.
struct parameter_set {
  int integers, position_of_reals;
};

/// A periodic line's sum half takes the second set; all else takes the main one.
constexpr parameter_set main_set(axis along) {
  return along == y_axis ? parameter_set{60, 21} : parameter_set{40, 19};
}
constexpr parameter_set second_set(axis along) {
  return along == y_axis ? parameter_set{100, 27} : parameter_set{80, 25};
}
}  // namespace entry

/// A member of the block in both precisions: `grid.of<T>()`.
template <class Double, class Single>
struct in_both_precisions {
  Double d = {};
  Single s = {};

  template <class T>
  auto& of() {
    return std::get<std::is_same_v<T, float>>(std::tie(d, s));
  }

  template <class T>
  auto of() const {
    return std::get<std::is_same_v<T, float>>(std::tie(d, s));
  }
};

using coefficients = in_both_precisions<const double*, const float*>;

struct pl_scratch_slot {
  void* ptr = nullptr;
  std::size_t bytes = 0;
};

using pl_params = zeb_pl_params;

}  // namespace zeb::poisson

/// The parameter block of every sweep; each reads only what it needs.
struct zeb_pl_params {
  int intervals(zeb::poisson::axis along) const {
    return along == zeb::poisson::x_axis ? nx : along == zeb::poisson::y_axis ? ny : nz;
  }

  zeb::poisson::in_both_precisions<double*, float*> grid = {};
  zeb::poisson::coefficients real_params = {};
  /// The diagonal of the line at each x index, in two dimensions.
  zeb::poisson::coefficients lu2_coef = {};
  /// In three dimensions the diagonal is the sum of these two: by x index, or by z index if the
  /// lines run along x; and by y index.
  zeb::poisson::coefficients lu3_coef_xz = {}, lu3_coef_y = {};
  const int* int_params = nullptr;
  /// The sine of the colatitude at each y index, and its factor in the diagonal.
  zeb::poisson::coefficients sph_coef = {};
  zeb::poisson::in_both_precisions<double, float> sph_scalar = {};
  int nx = 0, ny = 0, nz = 0;
  /// 1 lets the line of the constant mode close with a pivot of exactly 0, and in a box each
  /// uniform cycle of x index 0.
  int mode0_flag = 0;
  int status = 0;
  /// For single precision in three dimensions: 1 makes the Dirichlet points unknowns too, with
  /// zeros beyond them, and the last point of a periodic line a part of the period.
  int edge_s = 0;
  /// Whether the uniform solves add 2 to every diagonal. An entry that leaves it to them keeps the
  /// digits of what is beyond it.
  bool adds_2_to_diagonals = false;
  /// Whether q is negative, so that the solution of a uniform line may be a wave. The diagonals are
  /// then given in double precision too, and `edge_s` is 0.
  bool may_have_waves = false;
  const void *tt_handle_2d = nullptr, *tt_handle_xz = nullptr, *tt_handle_y = nullptr;
  /// If not null, it is set when chunks fail for want of scratch, which their count cannot tell.
  std::atomic<bool>* was_refused = nullptr;

  // The driver's, in its copy. Every slot with bytes gets a buffer.
  int nlines = 0;
  zeb::poisson::pl_scratch_slot scratch[7] = {};
};

/// zeb_pdett_?_forward_trig_transform and _backward_: the sine, cosine or quarter-wave transform of
/// a line, in place, as handle and parameter set say. The sine transform does not read the two
/// ends, and leaves 0 there. A failure, for want of memory, sets `stat` to 1.
#define ZEB_TRIG_TRANSFORM(name, T, R) \
  void name(T* line, const void* const* handle, const int* integers, const T* reals, int* stat)
ZEB_DECLARE_REAL(ZEB_TRIG_TRANSFORM, zeb_pdett_, _forward_trig_transform)
ZEB_DECLARE_REAL(ZEB_TRIG_TRANSFORM, zeb_pdett_, _backward_trig_transform)

namespace zeb::core {

inline constexpr overloads<ZEB_REAL(zeb_pdett_, _forward_trig_transform)> forward_trig_transform;
inline constexpr overloads<ZEB_REAL(zeb_pdett_, _backward_trig_transform)> backward_trig_transform;

}  // namespace zeb::core
