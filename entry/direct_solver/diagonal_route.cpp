/// The route of a matrix that is nothing but its diagonal: its factor is a copy of that.

#include <algorithm>

#include "core/direct_solver/factorization/diagonal_block.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/solve_kind.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// Tests the diagonal for zeros and, given a pass, divides by it. Returns the driver's error.
template <class T>
int run_driver(const solver_state<T>& state, const T* diagonal,
               const solve_pass<T>* pass = nullptr) {
  const bool solves = pass != nullptr;
  const auto call = [&](auto... last_arguments) {
    int error = 0;
    // Without a pass the driver gets no right-hand sides and null vectors, so that the call only
    // tests the diagonal.
    diag_vortane(state.n, solves ? pass->call.nrhs : 0, nullptr, nullptr, diagonal,
                 solves ? pass->b : nullptr, solves ? pass->x : nullptr, &error,
                 int{solves && pass->overwrites_b}, int{solves}, 1, last_arguments...);
    return error;
  };
  if constexpr (is_complex<T>) {
    // Transposing a diagonal changes nothing, but the adjoint system needs conjugated entries, so
    // only that case is flagged.
    const transposition system = transposition_of_parameter(state.params[ZEB_KIV_SYSTEM]);
    return call(int{system == transposition::adjoint}, nullptr);
  } else {
    // These counts are dropped; factor_diagonal_matrix counts the positive entries itself.
    int positive = 0, negative = 0;
    return call(&positive, &negative);
  }
}

}  // namespace

// Returns false for an entry that is not finite, for a driver error, or for a positive definite
// type with an entry that is not positive. The stored factor and the call's route change only
// after all these tests.
template <class T>
bool factor_diagonal_matrix(solver_call<T>& call) {
  solver_state<T>& state = call.state;
  // The first n values are taken as the diagonal in row order, in a copy, so that the caller's
  // array stays as it is.
  array<T> diagonal(std::span(call.values(), state.n));
  int positive = 0;
  for (T& d : diagonal) {
    if (is_hermitian(state.type)) d = std::real(d);
    if (!is_finite(d)) return false;
    positive += std::real(d) > 0;
  }
  if (run_driver(state, diagonal.data()) != 0) return false;
  if (is_positive_definite(state.type) && positive < state.n) return false;

  if (has_inertia(state.type)) {
    state.params[ZEB_KIV_POSITIVE] = positive;
    // Zeros were refused above, so what is not positive is negative: n = 5 with 3 positive entries
    // leaves 2.
    state.params[ZEB_KIV_NEGATIVE] = state.n - positive;
  }
  numeric_factor<T>& factor = call.factor();
  factor.factor_values = std::move(diagonal);
  factor.u_values.reset();
  call.factor_by = factor_route::diagonal;
  return true;
}

/// Both triangular factors are the identity.
template <class T>
int solve_by_diagonal(const solve_pass<T>& pass) {
  const solver_state<T>& state = pass.state();
  // A forward or backward step alone has nothing to compute, so it only copies b to x, and not
  // even that if the result belongs in b.
  if (solve_phases::of(solve_mode_of(pass.call.phase)).diagonal) {
    run_driver(state, pass.call.factor().factor_values.data(), &pass);
  } else if (!pass.overwrites_b) {
    std::copy_n(pass.b, elements(state.n, pass.call.nrhs), pass.x);
  }
  return ZEB_KIV_SUCCESS;
}

ZEB_SOLVE_ROUTE_INSTANCES(solve_by_diagonal)

#define ZEB_INSTANTIATE(p, T, R) template bool factor_diagonal_matrix(solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
