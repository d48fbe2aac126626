#include "entry/direct_solver/rounding.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "entry/direct_solver/accuracy.hpp"
#include "entry/direct_solver/column_call.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/codes.hpp"
#include "zeb_core/magnitude.hpp"

namespace zeb::direct_solver {
namespace {

/// The row of the inverse of op(A) that makes this element of x, or for the conjugate transpose its
/// conjugate. The solver's records then speak of that solve.
template <class T>
int find_row_of_inverse(const solver_call<T>& call, int element, T* row) {
  solver_call<T> transposed = call;
  transposed.solving.system = call.solving.system == 0 ? 2 : 0;
  transposed.msglvl = 0;
  const array<T> unit(call.state.nrows, T{0});
  unit[element] = 1;
  column_call<T> solve(transposed, 1, unit.data(), row);
  return plain_solve<T>({.call = solve, .b = solve.b, .x = solve.x});
}

}  // namespace

template <class T>
int check_against_rounding(solver_call<T>& whole, const array<double>& weights, int column) {
  constexpr double epsilon = std::numeric_limits<real_t<T>>::epsilon();
  const int n = whole.state.nrows;
  column_call<T> call(whole, 1, at(whole.b, n, 0, column), at(whole.x, n, 0, column));
  const array<T> product(n), row(n);
  multiply_by_matrix(call, call.x, product.data());
  const array<double> terms = sizes_of_terms(call, call.x);
  const auto is_smaller = [](T x, T y) { return cabs1(x) < cabs1(y); };
  const int largest = static_cast<int>(std::max_element(call.x, call.x + n, is_smaller) - call.x);
  if (const int error = find_row_of_inverse(call, largest, row.data())) return error;

  // What the factor makes of b, and may make of rounding: equal conductors round alike, so all of
  // it may add up. After a replaced pivot and with CGS the factor is that of another matrix, and x
  // itself no measure.
  T from_b = 0;
  double parts_of_b = 0, from_rounding = 0, largest_b = 0, largest_rounding = 0;
  for (int i = 0; i < n; ++i) {
    const double factor = cabs1(row[i]), b = cabs1(call.b[i]),
                 rounding = cabs1(product[i] - call.b[i]) + epsilon * terms[i];
    from_b += row[i] * conjugate_if(call.solving.system == 1, call.b[i]);
    parts_of_b += factor * b;
    from_rounding += factor * rounding;
    largest_b = std::max(largest_b, weights[i] * b);
    largest_rounding = std::max(largest_rounding, weights[i] * rounding);
  }
  // Where a singular matrix has a solution, the parts of b cancel, and any x with nearly half of
  // its digits is right.
  const double few = 3 * std::sqrt(epsilon), size = cabs1(from_b);
  const bool is_free = size <= few * parts_of_b && largest_rounding <= few * largest_b;
  const bool is_fixed = from_rounding < size / 2;
  return is_free || is_fixed ? ZEB_KIV_SUCCESS : ZEB_KIV_INACCURATE;
}

#define ZEB_INSTANTIATE(p, T, R) \
  template int check_against_rounding(solver_call<T>&, const array<double>&, int);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
