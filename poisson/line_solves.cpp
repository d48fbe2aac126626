/// The tridiagonal systems that remain on the lines of a transformed grid, solved in place by
/// elimination without pivoting. A pivot of exactly 0 is replaced and fails the chunk; nothing
/// stops.

#include <functional>

#include "poisson/bodies.hpp"

namespace zeb::poisson {
namespace {

/// An eliminated row: u[j] = m u[j + 1] + g.
template <class T>
struct reduced_row {
  T m = 0, g = 0;
};

/// Row k of a non-uniform line: -left u[k - 1] + (c + left + right) u[k] - right u[k + 1].
template <class T>
struct couplings {
  /// From the weights of the two intervals at the point.
  couplings(T a, T b) : left(2 * a * b / (a + b) * a), right(2 * a * b / (a + b) * b) {}

  T left, right;
};

template <class T>
class line_solver {
 public:
  line_solver(const pl_params& block, const sweep& what)
      : block_(block),
        what_(what),
        e_(edge_of<T>(block, what)),
        first_row_(is_dirichlet_low(what.pair) ? 1 - e_ : 1),
        first_unknown_(is_neumann_low(what.pair) ? 0 : first_row_),
        rows_(static_cast<reduced_row<T>*>(block.scratch[0].ptr)) {}

  bool lines_make_sense() const {
    const int n = block_.intervals(what_.along);
    if (n < 0 || (e_ != 0 && e_ != 1)) return false;
    if (what_.does == operation::solve_on_sphere) return true;
    if (what_.pair == pp) return n + e_ >= 2;
    // A non-uniform Neumann end takes its spacing from the interval beside it.
    return what_.does == operation::solve || what_.pair == dd || n + e_ >= 1;
  }

  void operator()(grid_line<T> u, int inner, int outer) {
    const bool may_be_singular = block_.mode0_flag == 1 && inner == 0;
    if (what_.does == operation::solve_nonuniform) {
      const T of_modes = block_.lu3_coef_y.of<T>()[inner] + block_.lu3_coef_xz.of<T>()[outer];
      const T c = of_modes + block_.real_params.of<T>()[entry::shift];
      if (what_.pair != pp) return solve_nonuniform(u, c);
      return solve_nonuniform_cycle(u, c, may_be_singular && outer == 0, of_modes);
    }
    if (what_.pair != pp || inner != 0) return solve_meridian(u, block_.lu2_coef.of<T>()[inner]);
    solve_through_poles(u, line_of<T>(block_, y_axis, block_.nx), may_be_singular);
  }

  bool has_failed() const { return has_failed_; }

 private:
  /// Records a failure and returns what stands in.
  template <class Value>
  Value fail_with(Value replacement) {
    has_failed_ = true;
    return replacement;
  }

  /// The five arrays of a cycle.
  T* cycle_array(int index) const { return static_cast<T*>(block_.scratch[2 + index].ptr); }

  /// One past the last row that has both neighbours.
  int end_of_rows(int n) const { return is_dirichlet_high(what_.pair) ? n + e_ : n; }

  void substitute_back(grid_line<T> u, T next, T sign = 1) const {
    for (int j = end_of_rows(u.n) - 1; j >= first_unknown_; --j) {
      next = rows_[j].m * next + rows_[j].g;
      u[j] = sign * next;
    }
  }

  /// The sine of the colatitude between points j and j + 1.
  T sine_after(int j) const {
    return (block_.sph_coef.of<T>()[j] + block_.sph_coef.of<T>()[j + 1]) / 2;
  }

  /// The pivot of row j on the sphere without the mode's own term, given the row before.
  T spherical_pivot(int j, T m) const {
    return block_.sph_scalar.of<T>() * block_.sph_coef.of<T>()[j] + (1 - m) * sine_after(j - 1) +
           sine_after(j);
  }

  /// From one colatitude to another, both ends being 0.
  void solve_meridian(grid_line<T> u, T c) {
    reduced_row<T> row;
    for (int j = 1; j < u.n; ++j) {
      const T sine = block_.sph_coef.of<T>()[j], pivot = c + sine * spherical_pivot(j, row.m);
      const T inverse = pivot != 0 ? sine / pivot : fail_with(T{1});
      rows_[j] = row = {sine_after(j) * inverse, inverse * (sine_after(j - 1) * row.g + u[j])};
    }
    substitute_back(u, 0);
  }

  T inverse_of(T pivot) { return pivot != 0 ? 1 / pivot : fail_with(T{1}); }

  /// The constant mode, in the first and the last column, poles included.
  void solve_through_poles(grid_line<T> first, grid_line<T> last, bool may_be_singular) {
    const T q = block_.sph_scalar.of<T>();
    const int n = first.n;
    reduced_row<T>* rows = rows_;
    for (const grid_line<T> u : {first, last}) {
      const T at_pole = inverse_of(q + 4);
      reduced_row<T> row = rows[0] = {4 * at_pole, u[0] * at_pole};
      for (int j = 1; j < n; ++j) {
        const T inverse = inverse_of(spherical_pivot(j, row.m));
        rows[j] = row = {sine_after(j) * inverse, inverse * (sine_after(j - 1) * row.g + u[j])};
      }
      const T pivot = (1 + q / 4) - row.m;
      u[n] = pivot != 0 ? (u[n] / 4 + row.g) / pivot : may_be_singular ? 0 : fail_with(T{0});
      for (int j = n - 1; j >= 0; --j) u[j] = rows[j].m * u[j + 1] + rows[j].g;
      rows += n + 1;
    }
  }

  /// Weight k is that of the interval from point k to the next.
  const T* interval_weights() const {
    return block_.real_params.of<T>() + block_.int_params[entry::interval_weights] +
           (is_dirichlet_low(what_.pair) ? e_ : 0);
  }

  T sign() const { return block_.int_params[entry::negated] == 0 ? 1 : -1; }

  void solve_nonuniform(grid_line<T> u, T c) {
    const T* const weights = interval_weights();
    constexpr reduced_row<T> replacement{1, 1};
    reduced_row<T> row;
    if (is_neumann_low(what_.pair)) {
      const T right = weights[0] * weights[0], pivot = c / 2 + right;
      rows_[0] = row =
          pivot != 0 ? reduced_row<T>{right / pivot, u[0] / pivot} : fail_with(replacement);
    }
    for (int k = first_row_, end = end_of_rows(u.n); k < end; ++k) {
      const auto [left, right] = couplings<T>(weights[k - 1], weights[k]);
      const T pivot = (c + left + right) - row.m * left;
      rows_[k] = row = pivot != 0 ? reduced_row<T>{right / pivot, (left * row.g + u[k]) / pivot}
                                  : fail_with(replacement);
    }
    if (!is_neumann_high(what_.pair)) return substitute_back(u, 0, sign());

    const T left = weights[u.n - 1] * weights[u.n - 1];
    const T pivot = c / 2 + left - row.m * left, numerator = row.g * left + u[u.n];
    u[u.n] = pivot != 0       ? sign() * (numerator / pivot)
             : numerator == 0 ? 0
                              : fail_with(what_.pair == dn ? u[u.n] : T{0});
    substitute_back(u, sign() * u[u.n], sign());
  }

  /// Sherman and Morrison's way: a tridiagonal system with its first and last diagonal changed is
  /// solved for f, giving d, and for the corners, giving e; then u = d - t e.
  void solve_nonuniform_cycle(grid_line<T> u, T c, bool may_be_singular, T replacement) {
    T *const a = cycle_array(0), *const b = cycle_array(1), *const corner = cycle_array(2);
    T *const d = cycle_array(3), *const e = cycle_array(4);
    const T* const weights = interval_weights();
    const int last = u.n + e_ - 1;
    const auto eliminate = [&](int k, T pivot, T right, T f, T of_corner) {
      a[k] = pivot != 0 ? -right / pivot : fail_with(T{1});
      b[k] = pivot != 0 ? f / pivot : 1;
      corner[k] = pivot != 0 ? of_corner / pivot : k == 0 ? 0 : 1;
    };

    const couplings<T> top(weights[last], weights[0]);
    const T top_diagonal = c + top.left + top.right;
    eliminate(0, 2 * top_diagonal, top.right, u[0], -top_diagonal);
    for (int k = 1; k < last; ++k) {
      const auto [left, right] = couplings<T>(weights[k - 1], weights[k]);
      eliminate(k, (c + left + right) + a[k - 1] * left, right, b[k - 1] * left + u[k],
                corner[k - 1] * left);
    }
    const auto [left, right] = couplings<T>(weights[last - 1], weights[last]);
    T last_pivot = (c + left + right) + top.left * right / top_diagonal + a[last - 1] * left;
    if (last_pivot == 0) last_pivot = fail_with(T{1});
    e[last] = (corner[last - 1] * left - right) / last_pivot;
    d[last] = (b[last - 1] * left + u[last]) / last_pivot;
    for (int k = last - 1; k >= 0; --k) {
      d[k] = b[k] - a[k] * d[k + 1];
      e[k] = corner[k] - a[k] * e[k + 1];
    }

    const T ratio = top.left / top_diagonal, pivot = (1 + ratio * e[last]) + e[0];
    const T t = pivot != 0        ? (ratio * d[last] + d[0]) / pivot
                : may_be_singular ? 0
                                  : fail_with(replacement);
    const T factor = sign();
    for (int k = 0; k <= last; ++k) u[k] = factor * (d[k] - t * e[k]);
    if (e_ == 0) u[u.n] = u[0];
  }

  const pl_params& block_;
  const sweep what_;
  const int e_, first_row_, first_unknown_;
  reduced_row<T>* const rows_;
  bool has_failed_ = false;
};

}  // namespace

template <class T>
int line_solve_body(pl_params block, const sweep& what, int first, int last) {
  line_solver<T> solve(block, what);
  if (!solve.lines_make_sense()) return first > last ? 0 : -1;
  if (what.does == operation::solve) {
    return solve_uniform_lines<T>(block, what, first, last) ? 0 : -1;
  }
  for_each_line<T>(block, what, first, last, std::ref(solve));
  return solve.has_failed() ? -1 : 0;
}

template int line_solve_body<float>(pl_params, const sweep&, int, int);
template int line_solve_body<double>(pl_params, const sweep&, int, int);

}  // namespace zeb::poisson
