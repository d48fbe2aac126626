/// The solver's entry: what a call may do, and its phases in their order. A call that is refused
/// for its arguments or settings has changed nothing.

#include <mutex>

#include "entry/direct_solver/memory.hpp"
#include "entry/direct_solver/phases.hpp"
#include "entry/direct_solver/proof.hpp"
#include "entry/direct_solver/routes.hpp"
#include "zeb/direct_solver/threads.h"

namespace zeb::direct_solver {
namespace {

/// The arguments, their scalars read.
struct request {
  call_plan plan;
  int most_factors, type, n;
  const void* values;
  const int *row_starts, *columns;
  int* parameters;
  void *b, *x;
  // Filled by check_analysis from the settings or by check_against_analysis from the stored state,
  // and read again from the state once an analysis has finished.
  route_facts facts = {};

  callers_pattern pattern() const {
    return {n, row_starts, columns, facts.analysis.zero_based ? 0 : 1};
  }

  int lacks(const char* array) const {
    return bad_input(plan.msglvl, "phase %d needs %s, not a null pointer", plan.phase, array);
  }
};

// Both entries of the handle are cleared together, because the pattern entry points into the state
// that is deleted here. Releasing an empty handle does nothing more.
void release(void** handle) {
  if (solver_state_base* const state = state_of(handle)) {
    with_whole_state(*state, [](auto& whole) { record_deleter()(&whole); });
  }
  handle[handle_entry::state] = handle[handle_entry::pattern] = nullptr;
}

/// What is known of the factor that the request names, if the handle has one that outlives it.
const factor_status* stored_factor(const request& r) {
  // An analysis replaces the whole state, so no earlier factor counts. Other phases dereference
  // the state below, so check_against_analysis must have found one first.
  if (phase_analyses(r.plan.phase)) return nullptr;
  return with_whole_state(*state_of(r.plan.handle), [&](auto& state) -> const factor_status* {
    // Matrix numbers start at 1. A number beyond the factors made so far gives null, which
    // check_solve turns into a wrong phase.
    const int index = r.plan.matrix_number - 1;
    return index < std::ssize(state.factors) ? &state.factors[index] : nullptr;
  });
}

// The list counts only if the earlier factor was saved with its values and made with the same
// perturbation and pivoting. Otherwise the setting has no effect and all rows are factorized anew.
bool is_change_list_in_force(const factor_status* factor, const factor_settings& settings) {
  return settings.changed_rows && factor != nullptr && factor->values_saved &&
         factor->perturbation == settings.perturbation && factor->pivoting == settings.pivoting;
}

int check_analysis(request& r) {
  const std::optional<analysis_settings> settings = read_analysis_settings(r.parameters, r.type);
  if (!settings) return ZEB_KIV_BAD_SETTINGS;
  r.facts = {.type = r.type, .analysis = *settings, .ns = 0};
  // The limit holds for the expanded matrix, and the product is formed as an offset so that it
  // cannot wrap in an int. With blocks of 3, a million block rows give 3,000,000 and pass, while
  // 800,000,000 would give 2,400,000,000 and are refused. A block setting below 1 counts as 1.
  if (offset{r.n} * std::max(settings->blocks, 1) >= INT32_MAX) {
    return bad_input(r.plan.msglvl, "the matrix has too many rows");
  }
  if (const int error = check_pattern(r.pattern(), r.type, r.plan.msglvl)) return error;
  // An empty matrix needs neither values nor marks, so it passes before those are asked for.
  if (r.n == 0) return ZEB_KIV_SUCCESS;

  if (settings->matching && r.values == nullptr) return r.lacks("values");
  if (settings->partial || settings->schur != 0) {
    // For a partial solve or a Schur complement the permutation argument carries the row marks. A
    // complement without a marked row is refused below, but a partial solve without one is not.
    if (r.plan.permutation == nullptr) return r.lacks("marks in the permutation argument");
    r.facts.ns = count_marked(r.plan.permutation, r.n);
  }
  return settings->schur != 0 && r.facts.ns == 0 ? ZEB_KIV_BAD_SETTINGS : ZEB_KIV_SUCCESS;
}

int check_against_analysis(request& r) {
  const solver_state_base* const state = state_of(r.plan.handle);
  if (state == nullptr) return ZEB_KIV_WRONG_PHASE;
  // The state counts expanded rows and the caller counts block rows: 12 rows in blocks of 3
  // compare with n = 4.
  const int analysed = state->nrows / state->block_size;
  if (r.type != state->type || r.n != analysed) {
    return bad_input(r.plan.msglvl, "type %d and n = %d were analysed, not type %d and n = %d",
                     state->type, analysed, r.type, r.n);
  }
  r.facts = facts_of(*state);
  return ZEB_KIV_SUCCESS;
}

/// An analysis needs the route too, since it prepares for it.
int check_factorization(request& r) {
  call_plan& plan = r.plan;
  const std::optional<factor_settings> settings = read_factor_settings(r.parameters, plan.phase);
  if (!settings) return ZEB_KIV_BAD_SETTINGS;
  const std::optional<factor_route> route = choose_factor_route(r.facts, *settings, plan.threads);
  if (!route) return ZEB_KIV_BAD_SETTINGS;
  plan.factoring = *settings;
  plan.factor_by = *route;
  plan.names_solve_path = r.parameters[ZEB_KIV_SOLVE_PATH] != ZEB_KIV_SOLVE_AUTOMATIC;
  // A mere analysis stops here with its settings and route in the plan. The arrays below matter
  // only to a phase that also factorizes.
  if (!phase_factorizes(plan.phase) || r.n == 0) return ZEB_KIV_SUCCESS;

  const bool fills_x = r.facts.analysis.schur != 0 && !r.facts.analysis.schur_as_csr;
  if (r.values == nullptr) return r.lacks("values");
  if (fills_x && r.x == nullptr) return r.lacks("x for the Schur complement");
  // In this case the permutation argument is read as the list of changed rows, so it is checked
  // only when the list will really be used.
  if (is_change_list_in_force(stored_factor(r), *settings) &&
      !is_valid_change_list(plan.permutation, r.n)) {
    return bad_input(plan.msglvl,
                     "the list of changed rows is missing or names no row of the matrix");
  }
  return ZEB_KIV_SUCCESS;
}

int check_solve(request& r) {
  call_plan& plan = r.plan;
  const std::optional<solve_settings> settings = read_solve_settings(r.parameters);
  const int schur = r.facts.analysis.schur;
  // With a Schur complement, factorizing and solving must be separate calls.
  if (!settings || (schur != 0 && phase_factorizes(plan.phase))) return ZEB_KIV_BAD_SETTINGS;
  plan.solving = *settings;

  // A solve on its own takes the route of the stored factor. If the phase factorizes too,
  // check_factorization has already put the route into the plan.
  if (!phase_factorizes(plan.phase)) {
    const factor_status* const factor = stored_factor(r);
    const bool needs_complement =
        plan.phase == ZEB_KIV_SOLVE || plan.phase == ZEB_KIV_DIAGONAL_STEP;
    if (factor == nullptr || factor->route == factor_route::none) return ZEB_KIV_WRONG_PHASE;
    if (schur == 1 && needs_complement) return ZEB_KIV_WRONG_PHASE;
    plan.factor_by = factor->route;
  }
  if (r.n == 0) return ZEB_KIV_SUCCESS;
  // Chosen before the test for zero right-hand sides, so settings that allow no route are refused
  // even if there is nothing to solve.
  const std::optional<solve_route> route = choose_solve_route(r.facts, plan, plan.factor_by);
  if (!route) return ZEB_KIV_BAD_SETTINGS;
  if (plan.nrhs == 0) return ZEB_KIV_SUCCESS;
  plan.solve_by = *route;

  // The matrix values are required only for a whole solve that is not partial; single steps do
  // without them.
  const bool needs_values = is_whole_solve(plan.phase) && settings->partial == 0;
  if (r.b == nullptr || r.x == nullptr) return r.lacks("b and x");
  if (r.b == r.x) return bad_input(plan.msglvl, "b and x are the same array");
  return needs_values && r.values == nullptr ? r.lacks("values") : ZEB_KIV_SUCCESS;
}

/// Checks the steps that follow the analysis, and chooses their routes.
int plan_routes(request& r) {
  // The factorization comes first because check_solve reads the factor route that it leaves in the
  // plan. This runs before any work, and once more after an analysis.
  const int phase = r.plan.phase;
  if (phase_analyses(phase) || phase_factorizes(phase)) {
    if (const int error = check_factorization(r)) return error;
  }
  return phase_solves(phase) ? check_solve(r) : ZEB_KIV_SUCCESS;
}

int check(request& r) {
  const call_plan& plan = r.plan;
  const bool is_phase =
      phase_analyses(plan.phase) || phase_factorizes(plan.phase) || phase_solves(plan.phase);
  if (!is_phase) return bad_input(plan.msglvl, "there is no phase %d", plan.phase);
  if (!is_matrix_type(r.type)) return bad_input(plan.msglvl, "there is no matrix type %d", r.type);
  if (r.n < 0 || plan.nrhs < 0) {
    return bad_input(plan.msglvl, "n = %d or nrhs = %d is negative", r.n, plan.nrhs);
  }
  if (plan.matrix_number < 1 || plan.matrix_number > r.most_factors) {
    return bad_input(plan.msglvl, "matrix number %d is not from 1 to %d", plan.matrix_number,
                     r.most_factors);
  }
  // Either check fills the facts, on which plan_routes then relies.
  const int error = phase_analyses(plan.phase) ? check_analysis(r) : check_against_analysis(r);
  return error != 0 ? error : plan_routes(r);
}

// The untyped arrays are cast without a test, so T must be the element type that run has derived
// from the matrix type and the precision setting. The plan is copied, so later changes to the
// request do not reach the call.
template <class T>
solver_call<T> call_for(const request& r, solver_state<T>& state) {
  return {r.plan, state, static_cast<const T*>(r.values), static_cast<T*>(r.b),
          static_cast<T*>(r.x)};
}

/// The handle gets the new state only if it is complete.
template <class T>
int analyse(const request& r) {
  // The old state goes first, so an analysis that fails leaves the handle empty, and a later solve
  // gets a wrong phase.
  release(r.plan.handle);
  owned<solver_state<T>> state = make_owned<solver_state<T>>();
  state->type = r.type;
  state->settings = r.facts.analysis;
  solver_call<T> call = call_for(r, *state);
  if (r.n > 0) {
    if (const int error = analysis_phase(call, r.pattern())) return error;
  }
  count_memory(*state);
  r.plan.handle[handle_entry::pattern] = &state->pattern;
  // The entry is an untyped pointer that is read back as the base, hence the cast to the base
  // before it is stored.
  r.plan.handle[handle_entry::state] = static_cast<solver_state_base*>(state.release());
  return ZEB_KIV_SUCCESS;
}

template <class T>
void select_matrix(solver_state<T>& state, int number) {
  // Number 3 grows a list of one factor to three. The pointers are taken after the resize, since
  // growing may move the factors.
  if (number > std::ssize(state.factors)) state.factors.resize(number);
  state.fact_cur = &state.factors[number - 1];
  state.context.factors = state.factors.data();
}

template <class T>
int factorize(solver_call<T>& call, int* parameters) {
  solver_state<T>& state = call.state;
  factor_status& factor = call.factor();
  // The old status is kept for the test of the change list, while the stored one starts afresh
  // with only the new pivoting and perturbation. Its route is filled in after success, so a failed
  // attempt does not pass for a usable factor.
  const factor_status before = std::exchange(
      factor, {.pivoting = call.factoring.pivoting, .perturbation = call.factoring.perturbation});
  state.last_factorized = 0;
  publish_for_factorization(call, state, state.context);
  // Tested against the status from before, as the stored one has just been replaced. The old count
  // of perturbed pivots is carried over because the unchanged rows keep theirs.
  if (is_change_list_in_force(&before, call.factoring)) {
    state.params[ZEB_KIV_CHANGED_ROWS] = 1;
    state.params[ZEB_KIV_PERTURBED] = before.perturbed;
  }
  call.tries_diagonal = may_stay_diagonal(state, call);

  // Refused memory is turned into an error right here, although run does so too, so that the store
  // is still dropped and the counts and reports below are still written.
  const int error = state.n == 0
                        ? ZEB_KIV_SUCCESS
                        : unless_refused(ZEB_KIV_NO_MEMORY, [&] { return factor_phase(call); });
  // A store that has failed may hold a full disk, or files in a folder that will not do.
  if (error != 0) call.factor().store.reset();
  count_memory(state);
  state.report.factor_route = std::max(static_cast<int>(call.factor_by), 0);
  // The counts go to the caller and into the status even after an error, since the return comes
  // later.
  factor.perturbed = parameters[ZEB_KIV_PERTURBED] = state.params[ZEB_KIV_PERTURBED];
  factor.positive = parameters[ZEB_KIV_POSITIVE] = state.params[ZEB_KIV_POSITIVE];
  factor.negative = parameters[ZEB_KIV_NEGATIVE] = state.params[ZEB_KIV_NEGATIVE];
  if (error != 0) return error;
  factor.route = call.factor_by;
  state.last_factorized = call.matrix_number;
  factor.serves_marked_rows = serves_marked_rows(call);
  const bool delivers_complement = state.settings.schur != 0;
  // An inaccurate complement is reported only after the route has been recorded, so the factor
  // remains available to later calls.
  return delivers_complement && !factor.serves_marked_rows ? ZEB_KIV_INACCURATE : ZEB_KIV_SUCCESS;
}

template <class T>
int solve(solver_call<T>& call, int* parameters) {
  solver_state<T>& state = call.state;
  // Reset before the early return, so that an empty solve reports no steps and a backward error of
  // -1 instead of figures from an earlier call.
  parameters[ZEB_KIV_STEPS_DONE] = 0;
  state.report.backward_error = -1;
  if (state.n == 0 || call.nrhs == 0) return ZEB_KIV_SUCCESS;

  // The factorization may have turned to the diagonal route after check_solve chose a solve route,
  // so that choice is replaced here.
  if (call.factor_by == factor_route::diagonal) call.solve_by = solve_route::diagonal;
  publish_for_solve(call, call.factor(), state, state.context);
  const int error = solve_phase(call);
  count_memory(state);
  state.report.solve_route = std::max(static_cast<int>(call.solve_by), 0);
  parameters[ZEB_KIV_STEPS_DONE] = state.params[ZEB_KIV_STEPS_DONE];
  return error;
}

/// A list of changed rows counts from the last call that succeeded, so a failed solve ends it too.
template <class T>
int run_from_factorization(solver_call<T>& call, int* parameters) {
  select_matrix(call.state, call.matrix_number);
  int error = factorize(call, parameters);
  if (error == 0 && phase_solves(call.phase)) error = solve(call, parameters);
  // Only the fused route leaves values that a change list can build on, and a failed solve counts
  // as well as a failed factorization. The next call reads this in is_change_list_in_force.
  call.factor().values_saved = error == 0 && call.factor_by == factor_route::fused;
  return error;
}

/// Threads may solve with one handle, each with a matrix number of its own. They share its work
/// arrays, so they take turns. The holder may go parallel, since it takes up no foreign work while
/// it waits.
template <class T>
int run_solve(solver_call<T>& call, int* parameters) {
  // The lock is taken before select_matrix because the current factor is itself shared state:
  // another thread could otherwise switch it during this solve.
  const std::lock_guard turn(call.state.solving);
  select_matrix(call.state, call.matrix_number);
  return solve(call, parameters);
}

template <class T>
int run_phases(request& r) {
  const int phase = r.plan.phase;
  if (phase_analyses(phase)) {
    if (const int error = analyse<T>(r)) return error;
    if (phase == ZEB_KIV_ANALYSE) return ZEB_KIV_SUCCESS;
    // The routes depend on sizes that only the analysis has found.
    r.facts = facts_of(*state_of(r.plan.handle));
    // The first plan was made before the sizes were known, so a call can still be refused here,
    // after the new state is already in the handle.
    if (const int error = plan_routes(r)) return error;
  }
  // Built only now, since the analysis has replaced the state and the second planning may have
  // changed the plan.
  solver_call<T> call = call_for(r, state_of<T>(r.plan.handle));
  return phase_factorizes(phase) ? run_from_factorization(call, r.parameters)
                                 : run_solve(call, r.parameters);
}

int run(request r) {
  // Replaces the placeholder of 1 before the checks, because the choice of routes depends on the
  // thread count.
  zeb_kiv_kiv_get_num_threads(&r.plan.threads);
  if (const int error = check(r)) return error;
  return unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    return with_element_type(r.type, r.facts.analysis.single,
                             [&]<class T>(T) { return run_phases<T>(r); });
  });
}

template <class... Pointers>
bool any_is_null(Pointers... pointers) {
  return ((pointers == nullptr) || ...);
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_API void zeb_kiv_vortane(void** handle, const int* most_factors, const int* matrix_number,
                             const int* type, const int* phase, const int* n, const void* values,
                             const int* row_starts, const int* columns, const int* permutation,
                             const int* nrhs, int* parameters, const int* message_level, void* b,
                             void* x, int* error) noexcept {
  using namespace zeb::direct_solver;
  int status = ZEB_KIV_BAD_INPUT;
  // A release needs only the phase and succeeds even with a null handle, so it is handled before
  // the other arguments are tested.
  if (phase != nullptr && *phase == ZEB_KIV_RELEASE) {
    if (handle != nullptr) release(handle);
    status = ZEB_KIV_SUCCESS;
  } else if (!any_is_null(handle, most_factors, matrix_number, type, phase, n, parameters,
                          message_level) &&
             (nrhs != nullptr || !phase_solves(*phase))) {
    // The pointer nrhs may be null in a phase that does not solve, so it is read only if the phase
    // does, and counts as 0 otherwise.
    status = run({.plan = {.handle = handle,
                           .matrix_number = *matrix_number,
                           .phase = *phase,
                           .msglvl = *message_level,
                           .nrhs = phase_solves(*phase) ? *nrhs : 0,
                           .threads = 1,
                           .permutation = permutation},
                  .most_factors = *most_factors,
                  .type = *type,
                  .n = *n,
                  .values = values,
                  .row_starts = row_starts,
                  .columns = columns,
                  .parameters = parameters,
                  .b = b,
                  .x = x});
  } else if (message_level != nullptr) {
    bad_input(*message_level, "an argument that this phase needs is a null pointer");
  }
  if (error != nullptr) *error = status;
}
