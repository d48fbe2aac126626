/// The solve phase: one pass with the factor, and after a whole solve its check and its
/// improvement.

#include <algorithm>
#include <cmath>

#include "core/direct_solver/entry/improvement.hpp"
#include "core/direct_solver/entry/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// A partial solve and a single step have no residual to go by.
bool has_residual(const call_plan& call) {
  return is_whole_solve(call.phase) && call.solving.partial == 0;
}

template <class T>
int check_and_refine(solver_call<T>& call) {
  accuracy<T> check(call);
  if (call.solving.most_steps > 0 && !check.is_finished()) {
    const bool is_fused =
        call.solve_by == solve_route::fused || call.solve_by == solve_route::chunks;
    if (const int error = is_fused ? refine_by_fused(call, check) : refine(call, check))
      return error;
  }
  return check.verdict();
}

/// CGS measures its increments against the first solve. After a perturbed pivot that may be huge or
/// inexact, and convergence then proves nothing.
template <class T>
int iterate_and_check(solver_call<T>& call) {
  const double tolerance = std::pow(10.0, -call.solving.cgs_digits);
  if (const int error = iterate_cgs(call, tolerance)) return error;
  return call.factor().perturbed > 0 ? accuracy<T>(call).verdict(tolerance) : ZEB_KIV_SUCCESS;
}

/// Round a complement no diagonal step stands between the forward and the backward one, so the two
/// divisions by the scale factors that an indefinite factor has there must be made up for.
template <class T>
void rescale_between_steps(const solve_pass<T>& pass) {
  const solver_state<T>& state = pass.state();
  if (pass.call.phase != ZEB_KIV_FORWARD_STEP || state.settings.schur == 0 || !state.is_scaled() ||
      !is_indefinite(state.type)) {
    return;
  }
  for (int j = 0; j < pass.call.nrhs; ++j) {
    T* const column = at(pass.result(), state.nrows, 0, j);
    for (int i = 0; i < state.nrows; ++i) column[i] = column[i] * state.scale[i] * state.scale[i];
  }
}

}  // namespace

template <class T>
int solve_phase(solver_call<T>& call) {
  const solve_settings& settings = call.solving;
  const bool iterates = has_residual(call) && settings.cgs_digits > 0;
  const bool checks =
      has_residual(call) && (settings.most_steps > 0 || call.factor().perturbed > 0);

  // Whatever follows the first pass needs b, which is then replaced only at the very end.
  const bool overwrites_at_once =
      settings.overwrite_rhs && !iterates && !checks && !call.has_solved;
  if (!call.has_solved) {
    const solve_pass<T> pass{
        .call = call, .b = call.b, .x = call.x, .overwrites_b = overwrites_at_once};
    if (const int error = plain_solve(pass)) return error;
    rescale_between_steps(pass);
  }

  const int error = iterates ? iterate_and_check(call)
                    : checks ? check_and_refine(call)
                             : ZEB_KIV_SUCCESS;
  const bool delivers = error == ZEB_KIV_SUCCESS || error == ZEB_KIV_INACCURATE;
  if (delivers && settings.overwrite_rhs && !overwrites_at_once) {
    std::copy_n(call.x, elements(call.state.nrows, call.nrhs), call.b);
  }
  return error;
}

#define ZEB_INSTANTIATE(p, T, R) template int solve_phase(solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
