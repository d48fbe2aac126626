/// The tridiagonal systems that remain on the lines of a transformed grid, solved in place by
/// elimination without pivoting. A pivot of exactly 0 is replaced and fails the chunk; nothing
/// stops. All is computed in double precision: pivots are small differences, which decide the
/// smoothest modes.

#include <functional>

#include "poisson/bodies.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::poisson {
namespace {

/// An eliminated row: u[j] = m u[j + 1] + g.
struct reduced_row {
  double m = 0, g = 0;
};

/// One of a cycle, which is solved for two right-hand sides at once.
struct cycle_row {
  double m, d, e;
};

/// Row k of a non-uniform line: -left u[k - 1] + (c + left + right) u[k] - right u[k + 1].
struct couplings {
  /// From the weights of the two intervals at the point.
  couplings(double a, double b) : left(2 * a * b / (a + b) * a), right(2 * a * b / (a + b) * b) {}

  double left, right;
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
        rows_(static_cast<reduced_row*>(block.scratch[0].ptr)) {}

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
      const double of_modes = block_.lu3_coef_y.of<T>()[inner] + block_.lu3_coef_xz.of<T>()[outer];
      const double c = of_modes + block_.real_params.of<T>()[entry::shift];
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

  /// One past the last row that has both neighbours.
  int end_of_rows(int n) const { return is_dirichlet_high(what_.pair) ? n + e_ : n; }

  void substitute_back(grid_line<T> u, double next, double sign = 1) const {
    for (int j = end_of_rows(u.n) - 1; j >= first_unknown_; --j) {
      next = rows_[j].m * next + rows_[j].g;
      u[j] = sign * next;
    }
  }

  double sine_at(int j) const { return block_.sph_coef.of<T>()[j]; }
  /// Of the colatitude between points j and j + 1.
  double sine_after(int j) const { return (sine_at(j) + sine_at(j + 1)) / 2; }

  /// On the sphere the gap 1 - m goes from row to row too: a q or an angle can be so small that
  /// nothing is left of it beside a 1.
  struct spherical_row : reduced_row {
    double gap = 1;
  };

  /// Eliminates (rest + weight onward) u[j] - weight onward u[j + 1] = weight f.
  spherical_row eliminate(double rest, double weight, double onward, double f) {
    const double pivot = rest + weight * onward, inverse = weight / pivot;
    if (pivot == 0) return fail_with(spherical_row{{onward, f}, 1 - onward});
    return {{onward * inverse, f * inverse}, rest / pivot};
  }

  /// Row j, given the one before and the mode's own term.
  spherical_row row_after(const spherical_row& before, int j, double weight, double c, double f) {
    const double back = sine_after(j - 1);
    const double own = block_.sph_scalar.of<T>() * sine_at(j) + before.gap * back;
    return eliminate(c + weight * own, weight, sine_after(j), f + back * before.g);
  }

  /// From one colatitude to another, both ends being 0.
  void solve_meridian(grid_line<T> u, double c) {
    spherical_row row;
    for (int j = 1; j < u.n; ++j) rows_[j] = row = row_after(row, j, sine_at(j), c, u[j]);
    substitute_back(u, 0);
  }

  /// The constant mode, in the first and the last column, poles included.
  void solve_through_poles(grid_line<T> first, grid_line<T> last, bool may_be_singular) {
    const double q = block_.sph_scalar.of<T>();
    const int n = first.n;
    reduced_row* rows = rows_;
    for (const grid_line<T> u : {first, last}) {
      spherical_row row = eliminate(q, 1, 4, u[0]);
      rows[0] = row;
      for (int j = 1; j < n; ++j) rows[j] = row = row_after(row, j, 1, 0, u[j]);
      const double pivot = q / 4 + row.gap;
      double next = pivot != 0 ? (u[n] / 4 + row.g) / pivot : may_be_singular ? 0 : fail_with(0.0);
      u[n] = next;
      for (int j = n - 1; j >= 0; --j) u[j] = next = rows[j].m * next + rows[j].g;
      rows += n + 1;
    }
  }

  /// Weight k is that of the interval from point k to the next.
  const T* interval_weights() const {
    return block_.real_params.of<T>() + block_.int_params[entry::interval_weights] +
           (is_dirichlet_low(what_.pair) ? e_ : 0);
  }

  double sign() const { return block_.int_params[entry::negated] == 0 ? 1 : -1; }

  void solve_nonuniform(grid_line<T> u, double c) {
    const T* const weights = interval_weights();
    constexpr reduced_row replacement{1, 1};
    reduced_row row;
    if (is_neumann_low(what_.pair)) {
      const double right = double{weights[0]} * weights[0], pivot = c / 2 + right;
      rows_[0] = row =
          pivot != 0 ? reduced_row{right / pivot, u[0] / pivot} : fail_with(replacement);
    }
    for (int k = first_row_, end = end_of_rows(u.n); k < end; ++k) {
      const auto [left, right] = couplings(weights[k - 1], weights[k]);
      const double pivot = (c + left + right) - row.m * left;
      rows_[k] = row = pivot != 0 ? reduced_row{right / pivot, (left * row.g + u[k]) / pivot}
                                  : fail_with(replacement);
    }
    if (!is_neumann_high(what_.pair)) return substitute_back(u, 0, sign());

    const double left = double{weights[u.n - 1]} * weights[u.n - 1];
    const double pivot = c / 2 + left - row.m * left, numerator = row.g * left + u[u.n];
    const double last = pivot != 0       ? sign() * (numerator / pivot)
                        : numerator == 0 ? 0
                                         : fail_with(what_.pair == dn ? double{u[u.n]} : 0.0);
    u[u.n] = last;
    substitute_back(u, sign() * last, sign());
  }

  /// Sherman and Morrison's way: a tridiagonal system with its first and last diagonal changed is
  /// solved for f, giving d, and for the corners, giving e; then u = d - t e.
  void solve_nonuniform_cycle(grid_line<T> u, double c, bool may_be_singular, double replacement) {
    auto* const rows = static_cast<cycle_row*>(block_.scratch[0].ptr);
    const T* const weights = interval_weights();
    const int last = u.n + e_ - 1;

    const couplings top(weights[last], weights[0]);
    const double top_diagonal = c + top.left + top.right;
    cycle_row row = rows[0] = top_diagonal != 0 ? cycle_row{top.right / (2 * top_diagonal),
                                                            u[0] / (2 * top_diagonal), -0.5}
                                                : fail_with(cycle_row{-1, 1, 0});
    for (int k = 1; k < last; ++k) {
      const auto [left, right] = couplings(weights[k - 1], weights[k]);
      const double pivot = (c + left + right) - row.m * left;
      rows[k] = row =
          pivot != 0 ? cycle_row{right / pivot, (left * row.d + u[k]) / pivot, left * row.e / pivot}
                     : fail_with(cycle_row{-1, 1, 1});
    }
    const auto [left, right] = couplings(weights[last - 1], weights[last]);
    double pivot = (c + left + right) + top.left * right / top_diagonal - row.m * left;
    if (pivot == 0) pivot = fail_with(1.0);
    rows[last] = {0, (left * row.d + u[last]) / pivot, (left * row.e - right) / pivot};
    for (int k = last - 1; k >= 0; --k) {
      rows[k].d += rows[k].m * rows[k + 1].d;
      rows[k].e += rows[k].m * rows[k + 1].e;
    }

    // Without c the cycle is singular, whatever rounding leaves.
    const double ratio = top.left / top_diagonal;
    const double closing = c != 0 ? (1 + ratio * rows[last].e) + rows[0].e : 0;
    const double t = closing != 0      ? (ratio * rows[last].d + rows[0].d) / closing
                     : may_be_singular ? 0
                                       : fail_with(replacement);
    const double factor = sign();
    for (int k = 0; k <= last; ++k) u[k] = factor * (rows[k].d - t * rows[k].e);
    if (e_ == 0) u[u.n] = u[0];
  }

  const pl_params& block_;
  const sweep what_;
  const int e_, first_row_, first_unknown_;
  reduced_row* const rows_;
  bool has_failed_ = false;
};

/// The steps along a line wait for each other, and fused ones are fewer.
template <class T>
ZEB_CLONED void solve_lines(line_solver<T>& solve, const pl_params& block, const sweep& what,
                            int first, int last) {
  for_each_line<T>(block, what, first, last, std::ref(solve));
}

}  // namespace

template <class T>
int line_solve_body(pl_params block, const sweep& what, int first, int last) {
  line_solver<T> solve(block, what);
  if (!solve.lines_make_sense()) return first > last ? 0 : -1;
  if (what.does == operation::solve) {
    return solve_uniform_lines<T>(block, what, first, last) ? 0 : -1;
  }
  solve_lines(solve, block, what, first, last);
  return solve.has_failed() ? -1 : 0;
}

template int line_solve_body<float>(pl_params, const sweep&, int, int);
template int line_solve_body<double>(pl_params, const sweep&, int, int);

}  // namespace zeb::poisson
