/// Which drivers serve a call. An empty answer means that the route which the settings ask for
/// cannot serve them.
#pragma once

#include <optional>

#include "entry/direct_solver/phases.hpp"

namespace zeb::direct_solver {

/// Whether an override allows fewer threads than there are cores, which some drivers would ignore.
bool is_limited(int threads);

/// Whether the call may try the diagonal route first.
bool may_stay_diagonal(const solver_state_base& state, const call_plan& call);

/// What a route depends on besides the settings of its call. It is known before the analysis, but
/// for the sizes, which choose only between routes that serve the same settings.
struct route_facts {
  int type;
  analysis_settings analysis;
  int ns;
  int n = 0, parts = 1;
  offset operations = INT64_MAX;
  /// With variable blocks, once they are made: whether the context's routines made them.
  std::optional<bool> blocks_in_context = std::nullopt;
};

route_facts facts_of(const solver_state_base& state);

/// The route of a factorization unless it is the diagonal one.
std::optional<factor_route> choose_factor_route(const route_facts& facts,
                                                const factor_settings& settings, int threads);

/// The route of a solve with a factor that `factored_by` made.
std::optional<solve_route> choose_solve_route(const route_facts& facts, const call_plan& call,
                                              factor_route factored_by);

}  // namespace zeb::direct_solver
