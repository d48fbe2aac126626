/// Each choice is made in two steps: the route that the settings point to, and whether it serves
/// all of them.

#include "entry/direct_solver/routes.hpp"

#include "zeb/direct_solver/threaded_solve.h"
#include "zeb/serv.h"

namespace zeb::direct_solver {
namespace {

/// Below this, starting the task queue's workers costs more than they save.
constexpr offset fewest_parallel_operations = 1'000'000;

bool has_points(const route_facts& facts) { return facts.analysis.blocks == 0; }
bool has_fixed_blocks(const route_facts& facts) { return facts.analysis.blocks > 1; }
bool has_variable_blocks(const route_facts& facts) { return facts.analysis.blocks < 0; }

/// The other routes load variable blocks only into L, and copy no complement out of them.
bool only_context_serves(const route_facts& facts) {
  return facts.analysis.out_of_core == ZEB_KIV_PANEL_RANGES || facts.analysis.inverse ||
         facts.analysis.schur_as_csr ||
         (has_variable_blocks(facts) && (facts.ns > 0 || is_unsymmetric(facts.type)));
}

/// Whether marked rows have pivots that may be too small. A complement that is not factorized has
/// none, and those of positive definite types are not judged.
bool judges_marked_rows(const route_facts& facts) {
  return facts.ns > 0 && facts.analysis.schur != 1 && !is_positive_definite(facts.type);
}

/// The fused route and the chunks.
bool fused_kernels_serve(const route_facts& facts) {
  return has_points(facts) && !facts.analysis.single && facts.ns == 0;
}

factor_route automatic_factor_route(const route_facts& facts, const factor_settings& settings,
                                    int threads) {
  if (facts.analysis.out_of_core == ZEB_KIV_PANEL_STORE) return factor_route::panel_store;
  if (only_context_serves(facts)) return factor_route::context;
  if (settings.changed_rows) return factor_route::fused;
  if (settings.keep_diagonals) return factor_route::task_queue;
  // It alone judges marked rows apart from the others, as unscaled ones must be.
  if (judges_marked_rows(facts)) return factor_route::context;
  const bool is_serial = threads == 1 || facts.operations < fewest_parallel_operations ||
                         (!has_points(facts) && is_limited(threads));
  if (is_serial && facts.analysis.schur == 0) return factor_route::many_core;
  return is_limited(threads) ? factor_route::context : factor_route::task_queue;
}

bool serves(factor_route route, const route_facts& facts, const factor_settings& settings) {
  using enum factor_route;
  if ((facts.analysis.out_of_core == ZEB_KIV_PANEL_STORE) != (route == panel_store)) return false;
  if (only_context_serves(facts) && route != context) return false;
  if (facts.blocks_in_context && *facts.blocks_in_context != (route == context)) return false;
  if (facts.analysis.schur != 0 && route != task_queue && route != context) return false;
  if (settings.changed_rows && route != fused) return false;
  if (settings.keep_diagonals) {
    return has_points(facts) && (route == task_queue || route == panel_store);
  }
  if (route == panel_store) return has_points(facts);
  if (route == context) return !has_fixed_blocks(facts);
  return route != fused || fused_kernels_serve(facts);
}

bool levels_are_faster(const route_facts& facts, const call_plan& call) {
  if (call.threads == 1 || facts.ns > 0) return false;
  const bool threaded_is_serial = is_complex_type(facts.type) || facts.parts > call.threads;
  return call.nrhs > 1 ||
         (facts.n >= ZEB_KIV_LEAST_THREADED_ORDER && facts.parts >= 2 && threaded_is_serial);
}

/// By levels, each thread streams the whole factor for columns of its own. With two to six for each
/// it is up to twice as fast to share the factor, if its tree has parts for the threads. That takes
/// partial sums for each of them, and those of many parts would be much larger than b.
bool context_is_faster(const route_facts& facts, const call_plan& call) {
  constexpr int most_columns_each = 6, most_parts = 32;
  return call.threads > 1 && call.nrhs > call.threads &&
         call.nrhs <= most_columns_each * call.threads && facts.parts > 1 &&
         facts.parts <= most_parts && facts.n >= ZEB_KIV_LEAST_THREADED_ORDER && facts.ns == 0 &&
         has_points(facts) && !is_solve_step(call.phase);
}

solve_route automatic_solve_route(const route_facts& facts, const call_plan& call,
                                  factor_route factored_by) {
  if (factored_by == factor_route::diagonal) return solve_route::diagonal;
  if (facts.analysis.out_of_core == ZEB_KIV_PANEL_STORE) return solve_route::panel_store;
  if (facts.analysis.out_of_core == ZEB_KIV_PANEL_RANGES) return solve_route::context;
  if (factored_by == factor_route::fused && !is_solve_step(call.phase)) return solve_route::fused;
  if (context_is_faster(facts, call)) return solve_route::context;
  if (levels_are_faster(facts, call)) return solve_route::levels;
  return call.nrhs == 1 ? solve_route::threaded : solve_route::serial;
}

bool serves(solve_route route, const route_facts& facts, factor_route factored_by) {
  using enum solve_route;
  if (facts.analysis.out_of_core == ZEB_KIV_PANEL_STORE) return route == panel_store;
  if (facts.analysis.out_of_core == ZEB_KIV_PANEL_RANGES) return route == context;
  if (route == fused || route == chunks) return fused_kernels_serve(facts);
  if (route == levels) return facts.ns == 0;
  if (route != context || has_points(facts)) return true;
  return has_variable_blocks(facts) && factored_by == factor_route::context;
}

}  // namespace

bool is_limited(int threads) {
  return threads < zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu();
}

route_facts facts_of(const solver_state_base& state) {
  return {.type = state.type,
          .analysis = state.settings,
          .ns = state.ns,
          .n = state.n,
          .parts = state.parts,
          .operations = state.operations,
          .blocks_in_context =
              state.has_variable_blocks() ? std::optional(state.blocks_in_context) : std::nullopt};
}

bool may_stay_diagonal(const solver_state_base& state, const call_plan& call) {
  const analysis_settings& analysis = state.settings;
  return state.is_diagonal && !analysis.partial && analysis.schur == 0 && analysis.blocks == 0 &&
         !analysis.inverse && analysis.out_of_core == ZEB_KIV_IN_MEMORY &&
         !call.factoring.changed_rows && !call.factoring.keep_diagonals &&
         call.factoring.path == 0 && !call.names_solve_path;
}

std::optional<factor_route> choose_factor_route(const route_facts& facts,
                                                const factor_settings& settings, int threads) {
  const factor_route route = settings.path != ZEB_KIV_FACTOR_AUTOMATIC
                                 ? factor_route{settings.path}
                                 : automatic_factor_route(facts, settings, threads);
  return serves(route, facts, settings) ? std::optional(route) : std::nullopt;
}

std::optional<solve_route> choose_solve_route(const route_facts& facts, const call_plan& call,
                                              factor_route factored_by) {
  const solve_settings& settings = call.solving;
  if (settings.partial != 0 && (!facts.analysis.partial || facts.ns == 0)) return std::nullopt;
  if (settings.cgs_digits > 0 && has_fixed_blocks(facts) && is_whole_solve(call.phase)) {
    return std::nullopt;
  }
  // A diagonal matrix has no factor for another route, and the fused routines have no single steps
  // that fit those of the others.
  const bool is_automatic = settings.path == ZEB_KIV_SOLVE_AUTOMATIC ||
                            factored_by == factor_route::diagonal ||
                            (settings.path >= ZEB_KIV_SOLVE_FUSED && is_solve_step(call.phase));
  const solve_route route =
      is_automatic ? automatic_solve_route(facts, call, factored_by) : solve_route{settings.path};
  return serves(route, facts, factored_by) ? std::optional(route) : std::nullopt;
}

}  // namespace zeb::direct_solver
