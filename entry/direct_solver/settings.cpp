/*
 * Turns the caller's flat integer array into typed settings, and turns those settings and the
 * solver state back into the private records that the drivers read. The readers check an array and
 * return an empty optional when an entry is unacceptable. The publishers each clear the private
 * parameters and store what their phase knows. Only then do they run the shared fill of
 * parameters, control array and context, because the last two copy the pivoting and system
 * entries. The exported function at the end writes starting values for a matrix type into a
 * caller's array.
 */
#include "entry/direct_solver/settings.hpp"

#include <unistd.h>

#include <limits>

#include "entry/direct_solver/phases.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {
namespace {

bool is_between(int value, int lowest, int highest) { return lowest <= value && value <= highest; }

// The count is widened before the multiplication, so 4194304 KiB gives 4294967296 bytes and does
// not overflow an int. Zero selects a quarter of the physical memory; are_in_range has refused
// negative counts by then.
offset budget_of(int kib) {
  return kib > 0 ? offset{kib} * 1024 : offset{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE) / 4;
}

// Judges entries one at a time and leaves combinations to agree. The on/off switches are not
// tested here, because the reader maps whatever they hold to true or false.
bool are_in_range(const int* parameters) {
  const int parts = parameters[ZEB_KIV_TREE_PARTS];
  return is_between(parameters[ZEB_KIV_PARTIAL], 0, 3) &&
         is_between(parameters[ZEB_KIV_SCHUR], 0, 2) && parameters[ZEB_KIV_BLOCKS] >= -100 &&
         parameters[ZEB_KIV_MEMORY_KIB] >= 0 && parameters[ZEB_KIV_PANEL_WIDTH] >= 0 &&
         (parts == 0 || (is_power_of_two(parts) && parts <= most_tree_parts)) &&
         is_between(parameters[ZEB_KIV_OUT_OF_CORE], ZEB_KIV_IN_MEMORY, ZEB_KIV_PANEL_RANGES);
}

// Expects a block size of 1 to have become 0 already, or an inverse with blocks of 1 would be
// refused. A negative block entry passes the first two tests but still rules out the inverse: -3
// with a complement is accepted, 3 with a complement is not.
bool agree(const analysis_settings& settings, int type) {
  if (settings.schur != 0 && settings.partial) return false;
  if (settings.blocks > 1 && (settings.schur != 0 || settings.partial)) return false;
  return !settings.inverse || (!is_complex_type(type) && settings.schur == 0 &&
                               settings.blocks == 0 && settings.out_of_core == ZEB_KIV_IN_MEMORY);
}

// Writes just the entries that follow from the analysis, so those a publisher stored beforehand
// survive.
void fill_parameters(solver_state_base& state) {
  const analysis_settings& settings = state.settings;
  solver_params& params = state.params;
  params[ZEB_KIV_MATCHING] = state.is_scaled();
  params[ZEB_KIV_SINGLE] = settings.single;
  params[ZEB_KIV_SCHUR] = settings.schur;
  params[ZEB_KIV_BLOCKS] = settings.blocks;
  params[ZEB_KIV_INVERSE] = settings.inverse;
  params[ZEB_KIV_ROW_PIVOTS_ONLY] = settings.row_pivots_only;
  params[ZEB_KIV_SCHUR_AS_CSR] = settings.schur_as_csr;
  // Every mode but the in-memory one becomes 2, so this entry does not tell the other modes apart.
  params[ZEB_KIV_OUT_OF_CORE] = settings.out_of_core == ZEB_KIV_IN_MEMORY ? 0 : 2;
}

void fill_control(const call_plan& call, solver_state_base& state) {
  namespace entry = control_entry;
  // Starting from zeros keeps values of an earlier phase out. The pivoting and system parameters
  // must be in place by now, as they are copied below.
  solver_control& control = state.control = {};
  control[entry::n] = state.n;
  control[entry::nsuper] = state.nsuper;
  control[entry::parts] = state.parts;
  control[entry::reals] = is_complex_type(state.type) ? 2 : 1;
  control[entry::type] = state.type;
  control[entry::msglvl] = call.msglvl;
  control[entry::threads] = call.threads;
  // An integer division by the block size: a tallest panel of 12 with blocks of 3 gives 4.
  control[entry::panel_height] = state.tallest_panel / state.block_size;
  control[entry::dwork_length] = control[entry::panel_height];
  // The old factor may be that of other units, so a large increment is no divergence.
  control[entry::cgs_bound] = std::numeric_limits<int>::max();
  // No run ends for being slow at first. With 50 steps in place of 40, random loops solve one
  // system in 145 more, and take 8 % longer.
  control[entry::cgs_limit] = control[entry::cgs_stagnation] = 40;
  control[entry::pivoting] = state.params[ZEB_KIV_PIVOTING];
  control[entry::matched] = control[entry::scaled] = state.is_scaled();
  // The control array codes the transposition differently from the parameter, hence the
  // conversion; the context gets the parameter as it is.
  control[entry::transpose] = other_transpose_coding(state.params[ZEB_KIV_SYSTEM]);
  control[entry::solve_mode] = solve_mode_of(call.phase);
  // extent_of and plain_solve both branch on this flag, so it must be current before a pass
  // starts.
  control[entry::split] = state.settings.schur != 0 && is_solve_step(call.phase);
  control[entry::schur_rows] = state.settings.schur != 0 ? state.ns : 0;
  control[entry::block_size] = state.block_size;
  control[entry::variable_blocks] = state.has_variable_blocks();
}

void fill_context(const call_plan& call, solver_state_base& state, context_base& context) {
  context.owner = &state;
  // A pointer and not a copy: parameters changed after this call, as publish_for_solve and
  // plain_solve do, show through the context. The scalars below are copies and keep the values of
  // this moment.
  context.params = state.params.data();
  context.failure = 0;
  context.mtype = state.type;
  context.unsymmetric = has_u_of(state.type);
  context.msglvl = call.msglvl;
  context.phase = call.phase;
  // Matrix numbers count from 1 and the index from 0, so matrix 1 gets index 0.
  context.matrix_index = call.matrix_number - 1;
  context.nrhs = call.nrhs;
  context.solve_mode = solve_mode_of(call.phase);
  context.transpose = state.params[ZEB_KIV_SYSTEM];
  context.diagonal_pivoting = diagonal_pivoting_of(state.type, state.params[ZEB_KIV_PIVOTING]);

  context.thread_parts = call.threads;
  // Two entries per thread, so 4 threads need 8. A resize keeps old contents, which is why the
  // loop resets each pair, to a last index below the first.
  context.range_table_b.resize(2 * std::size_t{1} * call.threads);
  for (int thread = 0; thread < call.threads; ++thread) {
    context.range_table_b[2 * thread] = 0;
    context.range_table_b[2 * thread + 1] = -1;
  }
}

/// Completes the private parameters, and derives the other two records from them.
void publish(const call_plan& call, solver_state_base& state, context_base& context) {
  fill_parameters(state);
  fill_control(call, state);
  fill_context(call, state, context);
  state.nrhs = call.nrhs;
}

// The path is not stored, as it matters for choosing a route and not to these records.
void store_solve_settings(const solve_settings& settings, solver_params& params) {
  params[ZEB_KIV_OVERWRITE_RHS] = settings.overwrite_rhs;
  params[ZEB_KIV_MOST_STEPS] = settings.most_steps;
  params[ZEB_KIV_SYSTEM] = settings.system;
  params[ZEB_KIV_PARTIAL] = settings.partial;
  params[ZEB_KIV_CGS_DIGITS] = settings.cgs_digits;
}

}  // namespace

std::optional<analysis_settings> read_analysis_settings(const int* parameters, int type) {
  if (!are_in_range(parameters)) return std::nullopt;
  // Blocks of size 1 count as no blocks, which keeps matching and the inverse available to such a
  // call.
  const int blocks = parameters[ZEB_KIV_BLOCKS] == 1 ? 0 : parameters[ZEB_KIV_BLOCKS];
  const bool inverse = parameters[ZEB_KIV_INVERSE] == 1;
  // With its rows permuted, the diagonal of the inverse would lie outside the factor's pattern.
  const bool can_match =
      !is_positive_definite(type) && blocks == 0 && !(inverse && is_unsymmetric(type));
  // A matching that cannot be done, or row pivots for a type that is not unsymmetric, is silently
  // dropped. Contradictions that agree finds make the whole call fail instead.
  const analysis_settings settings = {
      .single = parameters[ZEB_KIV_SINGLE] == 1,
      .zero_based = parameters[ZEB_KIV_ZERO_BASED] != 0,
      .matching = can_match && parameters[ZEB_KIV_MATCHING] > 0,
      .partial = parameters[ZEB_KIV_PARTIAL] != 0,
      .schur = parameters[ZEB_KIV_SCHUR],
      .schur_as_csr = parameters[ZEB_KIV_SCHUR_AS_CSR] == 1,
      .blocks = blocks,
      .inverse = inverse,
      .row_pivots_only = is_unsymmetric(type) && parameters[ZEB_KIV_ROW_PIVOTS_ONLY] == 1,
      .memory_bytes = budget_of(parameters[ZEB_KIV_MEMORY_KIB]),
      .tree_parts = parameters[ZEB_KIV_TREE_PARTS],
      .panel_width = parameters[ZEB_KIV_PANEL_WIDTH],
      .out_of_core = parameters[ZEB_KIV_OUT_OF_CORE]};
  return agree(settings, type) ? std::optional(settings) : std::nullopt;
}

std::optional<factor_settings> read_factor_settings(const int* parameters, int phase) {
  const int path = parameters[ZEB_KIV_FACTOR_PATH];
  if (!is_between(path, ZEB_KIV_FACTOR_AUTOMATIC, ZEB_KIV_FACTOR_FUSED)) return std::nullopt;
  // The path has been checked in any phase, but the other entries are not looked at here: a
  // perturbation of -1 passes in a phase that does not factorize.
  if (!phase_factorizes(phase)) return factor_settings{.path = path};
  if (parameters[ZEB_KIV_PERTURBATION] < 0) return std::nullopt;
  // A negative step count is raised to 0 rather than refused, unlike a negative perturbation.
  return factor_settings{.perturbation = parameters[ZEB_KIV_PERTURBATION],
                         .most_steps = std::max(parameters[ZEB_KIV_MOST_STEPS], 0),
                         .pivoting = pivots_on_diagonal(parameters[ZEB_KIV_PIVOTING]) ? 0 : 1,
                         .check_values = parameters[ZEB_KIV_CHECK_VALUES] == 1,
                         .changed_rows = parameters[ZEB_KIV_CHANGED_ROWS] == 1,
                         .keep_diagonals = parameters[ZEB_KIV_KEEP_DIAGONALS] == 1,
                         .path = path};
}

std::optional<solve_settings> read_solve_settings(const int* parameters) {
  // Negative counts of steps or digits become 0, so -2 steps mean none. System, partial and path
  // are kept as given and refused below if out of range.
  const solve_settings settings = {.overwrite_rhs = parameters[ZEB_KIV_OVERWRITE_RHS] != 0,
                                   .most_steps = std::max(parameters[ZEB_KIV_MOST_STEPS], 0),
                                   .system = parameters[ZEB_KIV_SYSTEM],
                                   .partial = parameters[ZEB_KIV_PARTIAL],
                                   .cgs_digits = std::max(parameters[ZEB_KIV_CGS_DIGITS], 0),
                                   .path = parameters[ZEB_KIV_SOLVE_PATH]};
  const bool is_in_range = is_between(settings.system, 0, 2) &&
                           is_between(settings.partial, 0, 3) &&
                           is_between(settings.path, ZEB_KIV_SOLVE_AUTOMATIC, ZEB_KIV_SOLVE_CHUNKS);
  return is_in_range ? std::optional(settings) : std::nullopt;
}

void publish_for_analysis(const call_plan& call, solver_state_base& state, context_base& context) {
  state.params = {};
  // Just 0 or 1 here, while the later phases store the exact kind from 0 to 3. Pivoting and system
  // stay 0 from the clearing.
  state.params[ZEB_KIV_PARTIAL] = state.settings.partial;
  publish(call, state, context);
}

void publish_for_factorization(const call_plan& call, solver_state_base& state,
                               context_base& context) {
  solver_params& params = state.params = {};
  store_solve_settings(call.solving, params);
  params[ZEB_KIV_PERTURBATION] = call.factoring.perturbation;
  params[ZEB_KIV_PIVOTING] = call.factoring.pivoting;
  params[ZEB_KIV_CHECK_VALUES] = call.factoring.check_values;
  params[ZEB_KIV_KEEP_DIAGONALS] = call.factoring.keep_diagonals;
  publish(call, state, context);
}

void publish_for_solve(const call_plan& call, const factor_status& factor, solver_state_base& state,
                       context_base& context) {
  solver_params& params = state.params = {};
  store_solve_settings(call.solving, params);
  // Perturbation and pivoting come from the factor that exists, not from this call, whose factor
  // settings may hold mere defaults.
  params[ZEB_KIV_PERTURBATION] = factor.perturbation;
  params[ZEB_KIV_PIVOTING] = factor.pivoting;
  params[ZEB_KIV_PERTURBED] = factor.perturbed;
  // Must come before the assignment below, since fill_parameters writes the analysis setting into
  // the same entry and would undo the 2.
  publish(call, state, context);
  // The value by which the context drivers know a solve round a complement.
  if (state.settings.schur != 0) params[ZEB_KIV_SCHUR] = 2;
}

}  // namespace zeb::direct_solver

ZEB_API int zeb_kiv_vortane_recommended(int type, int single, int* parameters) noexcept {
  using namespace zeb::direct_solver;
  // Both arguments are checked before anything is written, so a refused call leaves the array
  // untouched. Otherwise it must have room for ZEB_KIV_PARAMETER_COUNT values.
  if (!is_matrix_type(type) || parameters == nullptr) return ZEB_KIV_BAD_INPUT;
  std::fill_n(parameters, ZEB_KIV_PARAMETER_COUNT, 0);
  parameters[ZEB_KIV_SINGLE] = single != 0;
  if (!is_positive_definite(type)) {
    parameters[ZEB_KIV_MOST_STEPS] = 10;
    parameters[ZEB_KIV_MATCHING] = 1;
    parameters[ZEB_KIV_PIVOTING] = 1;
  }
  return ZEB_KIV_SUCCESS;
}
