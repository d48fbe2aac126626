/// Uniform lines whose solutions are waves, by shooting: each row gives the next u, from a start
/// that leads to the right end. Errors hardly grow along a wave, but in single precision a long
/// line would still show them, so all is computed in double precision.

#include "poisson/line_bundle.hpp"

namespace zeb::poisson {
namespace {

template <class T, int lanes>
class shooting {
 public:
  shooting(const pl_params& block, const sweep& what, share inner, int outer)
      : pair_(what.pair), u_(block, what, inner, outer), c_(u_.diagonals) {}

  /// Returns whether all pivots were usable.
  bool solve() {
    course solution = find_start();
    for_each_block_upwards(0, u_.n, [&](int j, auto rows) {
      numbers values[rows_at_once];
      u_.load_rows(j, rows, values);
      for (int row = 0; row < rows; ++row) {
        const doubles f = widened(values[row]);
        values[row] = __builtin_convertvector(solution.u, numbers);
        solution.pass_row(c_, f);
      }
      u_.store_rows(j, rows, values);
    });
    u_.store(__builtin_convertvector(solution.u, numbers), u_.n);
    return !has_failed_;
  }

 private:
  using numbers = typename line_bundle<T, lanes>::numbers;
  using doubles = typename line_bundle<T, lanes>::doubles;

  static doubles widened(numbers x) { return __builtin_convertvector(x, doubles); }

  /// How a solution comes to point j: u[j] and u[j] - u[j - 1].
  struct course {
    doubles u, rise;

    void pass_row(doubles c, doubles f) {
      rise += c * u - f;
      u += rise;
    }
    /// The mean of the rises before and after, but for the point's f.
    doubles slope(doubles c) const { return rise + c / 2 * u; }
  };

  /// From here the rows lead to what the high end asks for: a u of 0 if it is a Dirichlet end, a
  /// slope of f if it is a Neumann end; a cycle ends as it began.
  course find_start() {
    course free{zero, one}, forced{};
    for (int j = 0; j < u_.n; ++j) {
      free.pass_row(c_, zero);
      // At a Dirichlet end f is 0.
      forced.pass_row(c_, widened(u_.load(j)));
    }
    const doubles u = forced.u, slope = forced.slope(c_), last = widened(u_.load(u_.n));
    // Without f a start (u, slope) leads to (cosine u + sine slope, bend u + cosine slope).
    const doubles sine = free.u, cosine = free.slope(c_), bend = c_ * (1 + c_ / 4) * sine;
    switch (pair_) {
      case dd:
        return start(zero, -u, sine);
      case dn:
        return start(zero, last - slope, cosine);
      case nd:
        return start(-u, zero, cosine);
      case nn:
        return start(last - slope, zero, bend);
      default: {
        const doubles rest = 1 - cosine;
        return start(rest * u + sine * slope, rest * slope + bend * u, rest * rest - bend * sine);
      }
    }
  }

  /// u and the slope are still to be divided by the pivot.
  course start(doubles u, doubles slope, doubles pivot) {
    for (int lane = 0; lane < lanes; ++lane) has_failed_ |= pivot[lane] == 0;
    return {u / pivot, (slope - c_ / 2 * u) / pivot};
  }

  const doubles zero = {}, one = zero + 1;

  const boundary_pair pair_;
  const line_bundle<T, lanes> u_;
  const doubles c_;
  bool has_failed_ = false;
};

}  // namespace

template <class T>
bool solve_waves(const pl_params& block, const sweep& what, share inner, int outer) {
  return core::with_widest_vectors([&](auto bytes) {
    // With more doubles than a register holds GCC kept them in memory.
    return solve_neighbours<shooting, T, bytes / sizeof(double)>(block, what, inner, outer);
  });
}

template bool solve_waves<float>(const pl_params&, const sweep&, share, int);
template bool solve_waves<double>(const pl_params&, const sweep&, share, int);

}  // namespace zeb::poisson
