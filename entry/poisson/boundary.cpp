#include "entry/poisson/boundary.hpp"

#include "core/parallel.hpp"
#include "zeb_core/split.hpp"

namespace zeb::poisson {
namespace {

enum end : int { low, high };
enum condition { dirichlet, neumann, periodic };

condition condition_at(boundary_pair pair, end side) {
  if (pair == pp) return periodic;
  return (side == low ? is_dirichlet_low(pair) : is_dirichlet_high(pair)) ? dirichlet : neumann;
}

/// A line from one of its ends inwards, and its place on that face.
template <class T>
struct inward_line : grid_line<T> {
  axis along;
  end side;
  int inner;
  std::ptrdiff_t place;

  /// The caller's value on the face.
  T given(const T* const* faces) const {
    const T* const face = faces != nullptr ? faces[2 * along + side] : nullptr;
    return face != nullptr ? face[place] : 0;
  }
};

/// Calls body(line) for every point of every face with this condition.
template <class T, class Body>
void for_each_end(const layout& shape, const pl_params& block, condition wanted, Body body) {
  for (int face = 0; face < 2 * shape.dimensions(); ++face) {
    const axis along{face / 2};
    const end side{face % 2};
    if (condition_at(shape.axes[along].pair, side) != wanted) continue;
    std::ptrdiff_t place = 0;
    for (int outer = 0; outer <= block.intervals(outer_axis(along)); ++outer) {
      for (int inner = 0; inner <= block.intervals(inner_axis(along)); ++inner) {
        const grid_line<T> u = line_of<T>(block, along, inner, outer);
        body(inward_line<T>{side == low ? u : grid_line<T>{&u[u.n], -u.step, u.n}, along, side,
                            inner, place++});
      }
    }
  }
}

/// The length of an interval, counted from an end.
double interval_from(const axis_layout& along, end side, int index) {
  return along.intervals[side == low ? index : along.n - 1 - index];
}

/// The weight of a Dirichlet point in the equation of its neighbour; `inner` is the line's index.
double coupling(const layout& shape, axis along, end side, int inner) {
  const axis_layout& own = shape.axes[along];
  const double near = interval_from(own, side, 0), far = interval_from(own, side, 1);
  const double in_plane = 2 / (near * (near + far));
  if (shape.geometry != ZEB_PDEPL_SPHERE) return in_plane;
  if (along == x_axis)
    return shape.sines[inner] == 0 ? 0 : in_plane / std::pow(shape.sines[inner], 2);
  const double at_end = shape.sines[side == low ? 0 : own.n],
               beside = shape.sines[side == low ? 1 : own.n - 1];
  return in_plane * (at_end + beside) / (2 * beside);
}

/// The poles are no ends of a period.
template <class T>
void close_periods(const layout& shape, const pl_params& block) {
  for_each_end<T>(shape, block, periodic, [&](const inward_line<T>& u) {
    if (u.side == low && !(shape.has_poles() && u.along == y_axis)) u[u.n] = u[0];
  });
}

/// The equations of the sphere are symmetric when each row is multiplied by its sine.
template <class T>
void weight_rows(const pl_params& block) {
  const bool is_large = std::int64_t{block.nx} * block.ny > 100'000;
  core::run_sections(is_large ? zeb_serv_get_max_threads() : 1, [&](int section, int sections) {
    const share rows = balanced_share(section, sections, block.ny - 1);
    for (int j = 1 + rows.first; j <= rows.end(); ++j) {
      const grid_line<T> row = line_of<T>(block, x_axis, j);
      const T factor = block.sph_coef.of<T>()[j];
      for (int i = 0; i <= row.n; ++i) row[i] *= factor;
    }
  });
}

}  // namespace

template <class T>
array<T> form_right_hand_side(const layout& shape, const pl_params& block, const T* const* faces) {
  array<T> values;
  if (faces != nullptr) {
    // The faces may be rows of the grid, so all are read before it changes.
    const auto read = [&](const inward_line<T>& u) { values.push_back(u.given(faces)); };
    for_each_end<T>(shape, block, dirichlet, read);
    for_each_end<T>(shape, block, neumann, read);
    const T* next = values.data();
    for_each_end<T>(shape, block, dirichlet, [&](const inward_line<T>& u) {
      u[1] += *next++ * coupling(shape, u.along, u.side, u.inner);
    });
    for_each_end<T>(shape, block, neumann, [&](const inward_line<T>& u) {
      u[0] += 2 * *next++ / interval_from(shape.axes[u.along], u.side, 0);
    });
  }
  for_each_end<T>(shape, block, dirichlet, [](const inward_line<T>& u) { u[0] = 0; });
  close_periods<T>(shape, block);
  // The line solves take half the row at a Neumann end, and the transforms double it again.
  for_each_end<T>(shape, block, neumann, [](const inward_line<T>& u) { u[0] /= 2; });

  if (shape.geometry == ZEB_PDEPL_SPHERE) weight_rows<T>(block);
  return values;
}

template <class T>
void complete_solution(const layout& shape, const pl_params& block, const T* values) {
  for_each_end<T>(shape, block, dirichlet,
                  [&](const inward_line<T>& u) { u[0] = values != nullptr ? *values++ : 0; });
  close_periods<T>(shape, block);
}

template array<float> form_right_hand_side(const layout&, const pl_params&, const float* const*);
template array<double> form_right_hand_side(const layout&, const pl_params&, const double* const*);
template void complete_solution(const layout&, const pl_params&, const float*);
template void complete_solution(const layout&, const pl_params&, const double*);

}  // namespace zeb::poisson
