/// A Poisson plan that frees itself, and the difference operator that it inverts.
#pragma once

#include <array>
#include <vector>

#include "tests/support/matrix.hpp"
#include "zeb/overloads.hpp"
#include "zeb/poisson.h"

namespace zeb::test {

template <class T>
class poisson_plan {
 public:
  explicit poisson_plan(const zeb_pdepl_problem& problem) {
    status = (std::is_same_v<T, float> ? zeb_pdepl_s_create : zeb_pdepl_d_create)(&plan_, &problem);
  }
  ~poisson_plan() { zeb_pdepl_destroy(plan_); }

  poisson_plan(const poisson_plan&) = delete;
  poisson_plan& operator=(const poisson_plan&) = delete;

  operator zeb_pdepl_plan() const { return plan_; }

  int solve(T* grid, const T* const* faces = nullptr, T* defect = nullptr) const {
    return overloads<ZEB_REAL(zeb_pdepl_, _solve)>{}(plan_, grid, faces, defect);
  }

  int status;

 private:
  zeb_pdepl_plan plan_ = nullptr;
};

/// The points of a problem's grid, which is a column here.
struct poisson_grid {
  using point = std::array<int, 3>;

  explicit poisson_grid(const zeb_pdepl_problem& given)
      : problem(given),
        dimensions(given.geometry == ZEB_PDEPL_BOX ? 3 : 2),
        axes{given.x, given.y, given.z} {
    if (dimensions == 2) axes[2] = {};
  }

  int n(int axis) const { return axes[axis].intervals; }
  int size() const { return (n(0) + 1) * (n(1) + 1) * (n(2) + 1); }
  int index_of(point p) const { return p[0] + (n(0) + 1) * (p[1] + (n(1) + 1) * p[2]); }
  point point_at(int index) const {
    return {index % (n(0) + 1), index / (n(0) + 1) % (n(1) + 1), index / (n(0) + 1) / (n(1) + 1)};
  }

  double coordinate(int axis, int i) const {
    const zeb_pdepl_axis& along = axes[axis];
    return along.points != nullptr ? along.points[i]
                                   : along.low + (along.high - along.low) * i / n(axis);
  }

  /// The letter of the condition that holds at a point: d, n, p, or a blank inside.
  char condition(int axis, int i) const {
    constexpr const char* pairs[] = {"dd", "dn", "nd", "nn", "pp"};
    return axis < dimensions && (i == 0 || i == n(axis)) ? pairs[axes[axis].pair][i != 0] : ' ';
  }

  bool is_dirichlet(point p) const {
    return condition(0, p[0]) == 'd' || condition(1, p[1]) == 'd' || condition(2, p[2]) == 'd';
  }

  bool is_pole(point p) const {
    return problem.geometry == ZEB_PDEPL_SPHERE && condition(1, p[1]) == 'p';
  }

  /// The point that this one repeats: on a periodic axis the first, at a pole the first longitude.
  point original_of(point p) const {
    if (is_pole(p)) return {0, p[1], 0};
    for (int axis = 0; axis < dimensions; ++axis)
      p[axis] = condition(axis, p[axis]) == 'p' ? 0 : p[axis];
    return p;
  }

  /// -Laplace(u) + q u at a point that is not Dirichlet; derivative(axis) is the outward one there.
  template <class T, class Derivative>
  double apply(const matrix<T>& u, point p, Derivative derivative) const {
    const double own = u(index_of(p), 0);
    if (is_pole(p)) {
      double ring = 0;
      for (int i = 0; i < n(0); ++i) ring += u(index_of({i, p[1] == 0 ? 1 : n(1) - 1, 0}), 0);
      return problem.q * own + 4 * (own - ring / n(0)) / std::pow(coordinate(1, 1), 2);
    }
    double sum = problem.q * own;
    for (int axis = 0; axis < dimensions; ++axis) {
      double outflow = 0, width = 0;
      for (const int step : {-1, 1}) {
        const int from = condition(axis, p[axis]) == 'p' ? (step < 0 ? n(axis) : 0) : p[axis];
        point other = p;
        other[axis] = from + step;
        if (other[axis] < 0 || other[axis] > n(axis)) {
          outflow -= derivative(axis);
          continue;
        }
        const double h = std::abs(coordinate(axis, other[axis]) - coordinate(axis, from));
        outflow += metric(axis, p, other) * (own - u(index_of(other), 0)) / h;
        width += h / 2;
      }
      sum += outflow / width;
    }
    return sum;
  }

  /// The weight that the sphere gives to the difference between two neighbours.
  double metric(int axis, point p, point other) const {
    if (problem.geometry != ZEB_PDEPL_SPHERE) return 1;
    const double sine = std::sin(coordinate(1, p[1]));
    return axis == 0 ? 1 / (sine * sine) : (sine + std::sin(coordinate(1, other[1]))) / (2 * sine);
  }

  zeb_pdepl_problem problem;
  int dimensions;
  std::array<zeb_pdepl_axis, 3> axes;
};

}  // namespace zeb::test
