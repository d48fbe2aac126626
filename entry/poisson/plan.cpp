#include "entry/poisson/plan.hpp"

#include <climits>
#include <limits>
#include <numbers>

#include "zeb_core/define.hpp"

namespace zeb::poisson {
namespace {

constexpr double pi = std::numbers::pi;
/// A pi that has passed through single precision is still a pole.
constexpr double pole_tolerance = 2e-7;

bool is_pole(double colatitude) {
  return colatitude == 0 || std::abs(colatitude - pi) <= pole_tolerance;
}

const zeb_pdepl_axis& axis_of(const zeb_pdepl_problem& problem, int index) {
  return index == x_axis ? problem.x : index == y_axis ? problem.y : problem.z;
}

double length_of_interval(const zeb_pdepl_axis& given, int index) {
  if (given.points == nullptr) return (given.high - given.low) / given.intervals;
  return double{given.points[index + 1]} - given.points[index];
}

bool is_sound(const zeb_pdepl_axis& given, bool is_transformed) {
  // A transform extends its line to twice the length, and may pad that.
  constexpr int most_intervals = INT_MAX / 8;
  if (given.intervals < 2 || given.intervals > most_intervals) return false;
  if (given.pair < dd || given.pair > pp) return false;
  if (given.pair == pp && is_transformed && given.intervals % 2 != 0) return false;
  for (int index = 0; index < (given.points != nullptr ? given.intervals : 1); ++index) {
    const double length = length_of_interval(given, index);
    if (!(length > 0 && std::isfinite(length))) return false;
  }
  return true;
}

int check_sphere(const zeb_pdepl_axis& longitude, const zeb_pdepl_axis& colatitude) {
  if (colatitude.low < 0 || colatitude.high > pi + pole_tolerance) return ZEB_PDEPL_BAD_ARGUMENT;
  for (const int pair : {longitude.pair, colatitude.pair}) {
    if (pair != dd && pair != pp) return ZEB_PDEPL_NOT_SUPPORTED;
  }
  const bool is_whole = longitude.pair == pp && colatitude.low == 0 && is_pole(colatitude.high);
  return colatitude.pair == pp && !is_whole ? ZEB_PDEPL_BAD_ARGUMENT : ZEB_PDEPL_SUCCESS;
}

int check(const zeb_pdepl_problem& problem, bool is_single) {
  if (problem.geometry < ZEB_PDEPL_RECTANGLE || problem.geometry > ZEB_PDEPL_SPHERE ||
      !std::isfinite(problem.q)) {
    return ZEB_PDEPL_BAD_ARGUMENT;
  }
  const layout outline(problem);
  const bool x_may_vary = is_single && problem.geometry == ZEB_PDEPL_BOX;
  std::ptrdiff_t bytes = is_single ? sizeof(float) : sizeof(double);
  for (int index = 0; index < outline.dimensions(); ++index) {
    const zeb_pdepl_axis& given = axis_of(problem, index);
    if (given.points != nullptr && !(index == x_axis && x_may_vary)) return ZEB_PDEPL_NOT_SUPPORTED;
    if (!is_sound(given, index != outline.solved_axis()) ||
        __builtin_mul_overflow(bytes, given.intervals + 1, &bytes)) {
      return ZEB_PDEPL_BAD_ARGUMENT;
    }
  }
  return problem.geometry == ZEB_PDEPL_SPHERE ? check_sphere(problem.x, problem.y)
                                              : ZEB_PDEPL_SUCCESS;
}

array<double> sines_along(const zeb_pdepl_axis& colatitude) {
  array<double> sines(colatitude.intervals + 1);
  for (int j = 0; j <= colatitude.intervals; ++j) {
    sines[j] = std::sin(colatitude.low + j * length_of_interval(colatitude, j));
  }
  if (is_pole(colatitude.high)) sines.back() = 0;
  return sines;
}

layout layout_of(const zeb_pdepl_problem& problem) {
  layout shape(problem);
  for (int index = 0; index < shape.dimensions(); ++index) {
    const zeb_pdepl_axis& given = axis_of(problem, index);
    axis_layout& own = shape.axes[index];
    own = {given.intervals, boundary_pair{given.pair}, array<double>(given.intervals)};
    for (int k = 0; k < own.n; ++k) own.intervals[k] = length_of_interval(given, k);
  }
  if (problem.geometry == ZEB_PDEPL_SPHERE) shape.sines = sines_along(problem.y);
  return shape;
}

/// The eigenvalue of minus the second derivative that a forward transform leaves in a slot; nothing
/// for a slot that it does not use.
std::optional<double> eigenvalue_in(int slot, const axis_layout& along) {
  if ((slot == 0 && along.pair == dd) || (slot == along.n && along.pair != nn)) return std::nullopt;
  // The odd part of a period lies from its end backwards; near pi the sine would lose digits.
  const double half_waves = along.pair == pp ? 2.0 * std::min(slot, along.n - slot)
                            : along.pair == dn || along.pair == nd ? slot + 0.5
                                                                   : slot;
  return std::pow(2 * std::sin(pi / 2 * half_waves / along.n) / along.spacing(), 2);
}

/// All of an axis, in rising order. Of a non-uniform one only that of a constant is known; an axis
/// that is missing has no other.
array<double> eigenvalues_along(const layout& shape, axis along) {
  const axis_layout& own = shape.axes[along];
  array<double> values;
  if (own.n == 0 || (along == x_axis && !shape.is_uniform)) {
    if (own.n == 0 || own.pair == nn || own.pair == pp) values.push_back(0);
    return values;
  }
  // The slots of a period have each one twice.
  for (int slot = 0; slot <= (own.pair == pp ? own.n / 2 : own.n); ++slot) {
    if (const std::optional<double> value = eigenvalue_in(slot, own)) values.push_back(*value);
  }
  return values;
}

/// Whether q cancels a wave, or the eigenvalue of a long one is too small for T. The line solves
/// could not tell: rounding mostly leaves something of the pivot. The sphere is left to them.
template <class T>
bool has_singular_wave(const layout& shape) {
  if (shape.geometry == ZEB_PDEPL_SPHERE) return false;
  // Non-uniform lines get q in T.
  const double rounding = shape.is_uniform ? 16 * std::numeric_limits<double>::epsilon()
                                           : std::numeric_limits<T>::epsilon() / 2;
  const auto vanishes = [&](double sum) {
    return std::abs(sum) <= rounding * std::abs(shape.q) ||
           static_cast<T>(shape.row_scale() * sum) == 0;
  };

  const array<double> along_x = eigenvalues_along(shape, x_axis),
                      along_y = eigenvalues_along(shape, y_axis);
  for (const double along_z : eigenvalues_along(shape, z_axis)) {
    // Each step leaves out one that is too low beside all that remain, or too high.
    const double *low = along_x.begin(), *high = along_y.end();
    while (low != along_x.end() && high != along_y.begin()) {
      const double eigenvalue = along_z + *low + high[-1], sum = shape.q + eigenvalue;
      // That of a constant is 0, which is solved apart.
      if (eigenvalue > 0 && vanishes(sum)) return true;
      eigenvalue > 0 && sum > 0 ? --high : ++low;
    }
  }
  return false;
}

/// What each slot of a transformed axis adds to the diagonal of its lines. The solves run on the
/// unused slots too, whose 4, in the solved axis's own units, keeps them far from a zero pivot,
/// even beside a negative q that the other axis carries.
array<double> coefficients_along(const layout& shape, const axis_layout& along, bool is_first) {
  const bool carries_the_rest = is_first && shape.is_uniform && shape.geometry != ZEB_PDEPL_SPHERE;
  const double rest = carries_the_rest ? shape.row_scale() * shape.q : 0;
  const array<double>& solved = shape.axes[shape.solved_axis()].intervals;
  const double unit =
      shape.row_scale() / std::pow(*std::min_element(solved.begin(), solved.end()), 2);
  const double unused = 4 * unit + 2 * shape.row_scale() * std::max(-shape.q, 0.0);

  array<double> values(along.n + 1);
  for (int slot = 0; slot <= along.n; ++slot) {
    const std::optional<double> eigenvalue = eigenvalue_in(slot, along);
    values[slot] = eigenvalue ? rest + shape.row_scale() * *eigenvalue : unused;
  }
  return values;
}

template <class T>
int create(zeb_pdepl_plan* created, const zeb_pdepl_problem* problem) {
  if (created == nullptr) return ZEB_PDEPL_BAD_ARGUMENT;
  *created = nullptr;
  if (problem == nullptr) return ZEB_PDEPL_BAD_ARGUMENT;
  if (const int status = check(*problem, std::is_same_v<T, float>)) return status;
  return unless_refused(ZEB_PDEPL_NO_MEMORY, [&] {
    auto own = make_owned<plan<T>>(*problem);
    if (!own->is_within_range()) return ZEB_PDEPL_BAD_ARGUMENT;
    *created = own.release();
    return ZEB_PDEPL_SUCCESS;
  });
}

}  // namespace

/// The first transform carries the scale of the rows, so that no pass over the grid has to.
template <class T>
void plan<T>::set_up_transform(axis along, bool is_first) {
  const axis_layout& own = shape.axes[along];
  const double factor = is_first ? shape.row_scale() : 1;
  const int n = own.pair == pp ? own.n / 2 : own.n;
  const trig_kind kind = own.pair == nn                     ? cosine
                         : own.pair == dn || own.pair == nd ? quarter_wave
                                                            : sine;
  set_up_trig_transform(kind, n, factor, entry::main_set(along), int_params, real_params);
  if (own.pair == pp) {
    set_up_trig_transform(cosine, n, factor, entry::second_set(along), int_params, real_params);
  }

  const void* const handle = &handles[along].emplace(2 * n);
  const array<double>& exact = mode_coefficients[along] = coefficients_along(shape, own, is_first);
  coefficients values{.d = exact.data()};
  if constexpr (std::is_same_v<T, float>) {
    const array<float>& rounded = rounded_coefficients[along] = array<float>(exact.size());
    std::ranges::copy(exact, rounded.begin());
    values.s = rounded.data();
  }
  if (shape.dimensions() == 2) {
    block.tt_handle_2d = handle;
    block.lu2_coef = values;
  } else {
    (along == y_axis ? block.tt_handle_y : block.tt_handle_xz) = handle;
    (along == y_axis ? block.lu3_coef_y : block.lu3_coef_xz) = values;
  }
}

template <class T>
plan<T>::plan(const zeb_pdepl_problem& problem)
    : shape(layout_of(problem)),
      is_singular(has_singular_wave<T>(shape)),
      block{.int_params = int_params,
            .nx = shape.axes[x_axis].n,
            .ny = shape.axes[y_axis].n,
            .nz = shape.axes[z_axis].n,
            .mode0_flag = shape.sets_constant_mode_apart(),
            .adds_2_to_diagonals = true,
            .may_have_waves = shape.q < 0},
      real_params(entry::shift + 1, T{0}) {
  for (const axis along : shape.transformed_axes()) {
    set_up_transform(along, along == shape.transformed_axes().front());
  }
  if (!shape.is_uniform) {
    real_params[entry::shift] = shape.q;
    int_params[entry::interval_weights] = static_cast<int>(real_params.size());
    for (const double length : shape.axes[x_axis].intervals) real_params.push_back(1 / length);
  }
  for (const double value : shape.sines) sines.push_back(value);
  block.real_params.of<T>() = real_params.data();
  block.sph_coef.of<T>() = sines.data();
  block.sph_scalar.of<T>() = shape.q * shape.row_scale();
}

template <class T>
bool plan<T>::is_within_range() const {
  // The rows hold squares of a spacing or of its reciprocal.
  for (const double h : shape.axes[shape.solved_axis()].intervals) {
    for (const double square : {h * h, 1 / (h * h)}) {
      if (!std::isnormal(static_cast<T>(square))) return false;
    }
  }
  const auto is_finite = [](double x) { return std::isfinite(static_cast<T>(x)); };
  return is_finite(shape.q * shape.row_scale()) &&
         std::all_of(std::begin(mode_coefficients), std::end(mode_coefficients),
                     [&](const array<double>& values) {
                       return std::all_of(values.begin(), values.end(), is_finite);
                     });
}

}  // namespace zeb::poisson

#define ZEB_EXPORT_CREATE(p, T, R) ZEB_DEFINE(zeb_pdepl_##p##_create, 2, zeb::poisson::create<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_CREATE)

void zeb_pdepl_destroy(zeb_pdepl_plan plan) noexcept { zeb::owned<zeb_pdepl_tables>{plan}; }
