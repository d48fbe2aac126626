/// The caller's parameter array, read once; and the copies of it that the layer gets to see.
#pragma once

#include <optional>

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

struct factor_settings {
  int perturbation = 0;
  int most_steps = 0;  ///< Of refinement, as the solves to come will hardly exceed them.
  int pivoting = 0;    ///< 0 diagonal, 1 Bunch-Kaufman.
  bool check_values = false;
  /// As the caller asked. Only while the list is in force is entry 38 of the private copy 1.
  bool changed_rows = false;
  bool keep_diagonals = false;
  int path = 0;
};

struct solve_settings {
  bool overwrite_rhs = false;
  int most_steps = 0;
  int system = 0;
  int partial = 0;
  int cgs_digits = 0;
  int path = 0;
};

/// Each is empty if an entry is out of range or contradicts another.
std::optional<analysis_settings> read_analysis_settings(const int* parameters, int type);
/// The analysis alone reads only the path.
std::optional<factor_settings> read_factor_settings(const int* parameters, int phase);
std::optional<solve_settings> read_solve_settings(const int* parameters);

struct call_plan;

/// Fill the private parameters, the control array and the scalars of the context for one phase.
void publish_for_analysis(const call_plan& call, solver_state_base& state, context_base& context);
void publish_for_factorization(const call_plan& call, solver_state_base& state,
                               context_base& context);
void publish_for_solve(const call_plan& call, const factor_status& factor, solver_state_base& state,
                       context_base& context);

}  // namespace zeb::direct_solver
