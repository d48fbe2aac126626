/// The solve phase: one pass with the factor, and after a whole solve its check and its
/// improvement.

#include <algorithm>
#include <cmath>
#include <limits>

#include "entry/direct_solver/improvement.hpp"
#include "entry/direct_solver/proof.hpp"
#include "entry/direct_solver/rounding.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// A partial solve and a single step have no residual to go by.
bool has_residual(const call_plan& call) {
  return is_whole_solve(call.phase) && call.solving.partial == 0;
}

/// Nothing will improve the solution, and nothing needs to if the factor is good.
template <class T>
bool is_plain(const solver_call<T>& call) {
  return call.solving.most_steps == 0 && call.solving.cgs_digits == 0 &&
         call.factor().perturbed == 0;
}

/// Whoever allows no improvement gets what a factor without perturbed pivots gives, as long as half
/// of the digits are right. Of those that CGS is asked for, the last may be missing.
template <class T>
double tolerance_of(const solver_call<T>& call) {
  const solve_settings& settings = call.solving;
  if (settings.cgs_digits > 0) return std::min(0.1, 10 * std::pow(10.0, -settings.cgs_digits));
  return is_plain(call) ? std::sqrt(std::numeric_limits<real_t<T>>::epsilon()) : 0;
}

template <class T>
int check_and_improve(solver_call<T>& call) {
  accuracy<T> check(call, tolerance_of(call));
  if (const int error = refine(call, check)) return error;
  if (is_plain(call)) note_plain_solution(call, check);
  if (const int error = check.verdict()) return error;
  if (check.has_wrong_row()) return ZEB_KIV_INACCURATE;
  const array<int> drowned = check.drowned_columns();
  if (drowned.empty() || is_regular(call)) return ZEB_KIV_SUCCESS;
  for (const int column : drowned) {
    if (const int error = check_against_rounding(call, check.weights(), column)) return error;
  }
  return ZEB_KIV_SUCCESS;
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

/// Where the factor serves no partial solve, a whole one is refined and measured in its place. It
/// reads the same rows of b, and replaces the same.
template <class T>
int solve_wholly(const solver_call<T>& call) {
  const solver_state<T>& state = call.state;
  const int n = state.nrows, partial = call.solving.partial;
  const share all = {0, n}, unmarked = {0, n - state.ns}, marked = {unmarked.end(), state.ns};
  const auto for_each_in = [&](share rows, auto visit) {
    for (int j = 0; j < call.nrhs; ++j) {
      for (int k = rows.first; k < rows.end(); ++k) visit(elements(n, j) + state.row_perm()[k] - 1);
    }
  };
  const array<T> b{std::span<const T>(call.b, elements(n, call.nrhs))};
  if (has_partial_rhs(partial)) for_each_in(unmarked, [&](std::size_t i) { b[i] = 0; });

  solver_call<T> whole(call);
  whole.b = b.data();
  whole.solving.partial = 0;
  whole.solving.cgs_digits = 0;  // A partial solve has none.
  whole.solving.overwrite_rhs = false;
  publish_for_solve(whole, call.factor(), call.state, call.state.context);
  const int error = solve_phase(whole);
  const bool delivers = error == ZEB_KIV_SUCCESS || error == ZEB_KIV_INACCURATE;
  if (delivers && call.solving.overwrite_rhs) {
    for_each_in(has_partial_solution(partial) ? marked : all,
                [&](std::size_t i) { call.b[i] = call.x[i]; });
  }
  return error;
}

}  // namespace

template <class T>
int solve_phase(solver_call<T>& call) {
  const solve_settings& settings = call.solving;
  const bool is_spoilt =
      is_whole_solve(call.phase) && settings.partial != 0 && !call.factor().serves_marked_rows;
  if (is_spoilt && call.callers_values != nullptr) return solve_wholly(call);

  const bool iterates = has_residual(call) && settings.cgs_digits > 0;
  // Beside a factorization one check costs little.
  const bool checks = has_residual(call) && !(is_plain(call) && is_proven(call));

  // Whatever follows the first pass needs b, which is then replaced only at the very end.
  const bool overwrites_at_once = settings.overwrite_rhs && !checks && !call.has_solved;
  if (!call.has_solved) {
    const solve_pass<T> pass{
        .call = call, .b = call.b, .x = call.x, .overwrites_b = overwrites_at_once};
    if (const int error = plain_solve(pass)) return error;
    rescale_between_steps(pass);
  }

  const int error = is_spoilt ? ZEB_KIV_INACCURATE
                    : checks  ? check_and_improve(call)
                              : ZEB_KIV_SUCCESS;
  // What a failed iteration leaves may be anything.
  const bool delivers = error == ZEB_KIV_SUCCESS || (error == ZEB_KIV_INACCURATE && !iterates);
  if (delivers && settings.overwrite_rhs && !overwrites_at_once) {
    std::copy_n(call.x, elements(call.state.nrows, call.nrhs), call.b);
  }
  return error;
}

#define ZEB_INSTANTIATE(p, T, R) template int solve_phase(solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
