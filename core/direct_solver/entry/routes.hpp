/// Which drivers serve a call. An empty answer means that the route which the settings ask for
/// cannot serve them.
#pragma once

#include <optional>

#include "core/direct_solver/entry/phases.hpp"

namespace zeb::direct_solver {

/// Whether an override allows fewer threads than there are cores, which some drivers would ignore.
bool is_limited(int threads);

/// Whether the call may try the diagonal route first.
bool may_stay_diagonal(const solver_state_base& state, const call_plan& call);

/// The route of a factorization unless it is the diagonal one.
std::optional<factor_route> choose_factor_route(const solver_state_base& state,
                                                const factor_settings& settings, int threads);

/// The route of a solve with a factor that `factored_by` made.
std::optional<solve_route> choose_solve_route(const solver_state_base& state, const call_plan& call,
                                              factor_route factored_by);

}  // namespace zeb::direct_solver
