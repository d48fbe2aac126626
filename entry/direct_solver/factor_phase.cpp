/// Phase 22: looks at the values, fixes what counts as a small pivot, and runs the route.

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

#include "core/direct_solver/factorization/engine.hpp"
#include "core/parallel.hpp"
#include "entry/direct_solver/factor_routes.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// Rows that are not scaled may differ in size by this factor and all count in full. A smaller one
/// would replace zero pivots by less than refinement can make up for.
template <class R>
R widest_spread() {
  return std::pow(std::numeric_limits<R>::epsilon(), R(-0.2));
}

/// Whether scale factors make all rows alike. Round a complement the marked ones keep their size.
bool has_like_rows(const solver_state_base& state) {
  return state.is_scaled() && state.settings.schur == 0;
}

/// What the entries are like, and how large each row is, or the whole matrix if the survey has a
/// single row. Threads may add to the same row.
///
/// Marked rows and columns that are not scaled may have any unit. If they are to be told apart, the
/// marked rows are judged among themselves, and entries of the others in marked columns do not
/// count.
template <class T>
class value_survey {
  using R = real_t<T>;

 public:
  value_survey(const solver_state_base& state, bool tells_marked_apart)
      : sizes_(state.is_scaled() && state.ns == 0 ? 1 : state.nrows, 0) {
    if (!tells_marked_apart) return;
    is_marked_ = array<bool>(state.nrows, false);
    for (int i = state.nrows - state.ns; i < state.nrows; ++i) {
      is_marked_[state.row_perm()[i] - 1] = true;
    }
  }

  void start_over(int rows) { sizes_ = array<R>(rows, 0); }

  /// Raises `largest` to the size of x. The modulus is costly, and seldom needed.
  void take(T x, R& largest) {
    const R bound = cabs1(x);
    if (bound <= largest) return;
    if (std::isnan(bound)) has_nan_ = true;
    largest = std::max(largest, std::abs(x));
  }

  void add(int row, R size) {
    const std::atomic_ref<R> largest(sizes_[tells_rows_apart() ? row : 0]);
    R known = largest.load(std::memory_order_relaxed);
    while (known < size && !largest.compare_exchange_weak(known, size, std::memory_order_relaxed))
      ;
  }

  bool tells_rows_apart() const { return sizes_.size() > 1; }

  bool has_nan() const { return has_nan_; }

  /// Whether rows that scale factors have made alike are so no more. A survey with a single row
  /// shows only growth, which is enough for whole solves: these are refined.
  bool has_outgrown_scale() const {
    const R largest = std::ranges::max(sizes_);
    return largest > widest_spread<R>() || largest > reference_size(false, widest_spread<R>());
  }

  /// Whether a row's entry in this column tells how large the row is.
  bool counts(int row, int column) const { return is_marked(row) || !is_marked(column); }

  /// The size beside which the pivots of the marked rows are judged, or those of all others: their
  /// largest entry, but at most so many times that of the smallest row. A huge row must not make
  /// the pivots of all others look small.
  R reference_size(bool of_marked, R spread) const {
    R largest = 0, smallest = std::numeric_limits<R>::infinity();
    for (int row = 0; row < std::ssize(sizes_); ++row) {
      if (is_marked(row) != of_marked || sizes_[row] == 0) continue;
      largest = std::max(largest, sizes_[row]);
      smallest = std::min(smallest, sizes_[row]);
    }
    return largest == 0 ? 1 : std::min(largest, smallest * spread);
  }

 private:
  bool is_marked(int row) const { return !is_marked_.empty() && is_marked_[row]; }

  array<R> sizes_;
  array<bool> is_marked_;
  std::atomic<bool> has_nan_ = false;
};

/// Of a diagonal block a symmetric type reads only the upper triangle.
template <class T>
void survey_block(const solver_state<T>& state, const T* block, int row, int column,
                  value_survey<T>& survey) {
  const int size = state.block_size;
  const bool is_symmetric = !is_unsymmetric(state.type);
  for (int j = 0; j < size; ++j) {
    for (int i = 0; i < (is_symmetric && row == column ? j + 1 : size); ++i) {
      real_t<T> own = 0;
      survey.take(*at(state.block_orientation == 0 ? 'N' : 'T', block, size, i, j), own);
      survey.add(row * size + i, own);
      if (is_symmetric) survey.add(column * size + j, own);
    }
  }
}

/// An entry of a symmetric type stands for its mirror image too.
template <class T>
void survey_rows(const solver_state<T>& state, const T* values, share rows,
                 value_survey<T>& survey) {
  const matrix_pattern& a = state.pattern;
  const offset block_values = offset{state.block_size} * state.block_size;
  const bool is_scaled = state.is_scaled(), has_blocks = state.block_size > 1;
  const bool is_mirrored = survey.tells_rows_apart() && !is_unsymmetric(state.type);
  for (int row = rows.first; row < rows.end(); ++row) {
    real_t<T> largest = 0;
    for (int entry = a.ia[row] - 1; entry < a.ia[row + 1] - 1; ++entry) {
      const int column = a.ja[entry] - 1;
      if (has_blocks) {
        survey_block(state, values + entry * block_values, row, column, survey);
        continue;
      }
      T value = values[entry];
      if (is_scaled) value = value * state.scale[column] * state.scale[state.nrows + row];
      real_t<T> unused = 0;
      survey.take(value, survey.counts(row, column) ? largest : unused);
      if (is_mirrored && survey.counts(column, row)) survey.add(column, cabs1(value));
    }
    if (!has_blocks) survey.add(row, largest);
  }
}

template <class T>
void survey_values(solver_call<T>& call, value_survey<T>& survey) {
  constexpr offset least_values = 50000;
  const solver_state<T>& state = call.state;
  const T* const values = call.values();
  const int rows = static_cast<int>(state.pattern.ia.size()) - 1;
  const offset count = offset{state.entries()} * state.block_size * state.block_size;
  const int wanted = static_cast<int>(std::min<offset>(call.threads, count / least_values));
  core::run_sections(wanted, [&](int index, int sections) {
    survey_rows(state, values, balanced_share(index, sections, rows), survey);
  });
}

/// Without pairs of pivots LU may meet one zero after another, and each multiplies the rounding by
/// the inverse of what replaces it. So LU replaces small pivots by more than the others do, unless
/// refinement has too few steps to make up for that. The steps do not count if the factor serves
/// complements, partial solves or the inverse: nothing refines these, and the rounding would stay.
template <class R>
R default_perturbation(const solver_state_base& state, int most_steps) {
  constexpr int enough_steps = 5;
  const bool is_refined = state.ns == 0 && !state.settings.inverse;
  const bool replaces_by_more =
      is_unsymmetric(state.type) && (!is_refined || most_steps >= enough_steps);
  return std::pow(std::numeric_limits<R>::epsilon(), R(replaces_by_more ? 0.4 : 0.5));
}

/// Checks the values if that is asked for, and sets the state's pivot thresholds.
template <class T>
int examine_values(solver_call<T>& call) {
  using R = real_t<T>;
  solver_state<T>& state = call.state;
  const bool perturbs = !is_positive_definite(state.type) && !state.settings.row_pivots_only;
  state.pivot_threshold = state.marked_pivot_threshold = 0;
  if (!perturbs && !call.factoring.check_values) return 0;

  // Rows that are alike need a single threshold. The other routes have no more, and use it for
  // marked rows too if they factor them.
  const bool tells_marked_apart =
      state.ns > 0 && !has_like_rows(state) &&
      (call.factor_by == factor_route::context || state.settings.schur == 1);
  value_survey<T> survey(state, tells_marked_apart);
  survey_values(call, survey);
  if (survey.has_nan() && call.factoring.check_values) return ZEB_KIV_NAN;
  if (!perturbs) return 0;
  // Where the values have outgrown the scale factors, sound pivots may be as small as the smallest
  // row lets them be. Round a complement that would hide zero pivots, and nothing makes up for it.
  const bool has_outgrown_scale = has_like_rows(state) && survey.has_outgrown_scale();
  if (has_outgrown_scale && !survey.tells_rows_apart()) {
    survey.start_over(state.nrows);
    survey_values(call, survey);
  }
  const R spread = has_outgrown_scale ? 1 : widest_spread<R>();
  call.factor().has_outgrown_scale = has_outgrown_scale;
  const int digits = call.factoring.perturbation;
  const R share = digits == 0 ? default_perturbation<R>(state, call.factoring.most_steps)
                              : static_cast<R>(std::pow(10.0, -digits));
  state.pivot_threshold = share * survey.reference_size(false, spread);
  state.marked_pivot_threshold =
      tells_marked_apart ? share * survey.reference_size(true, spread) : state.pivot_threshold;
  return 0;
}

/// The drivers fill the two diagonals, but those of L U leave the matrix's to the kernel that
/// factors a block. Ours sees neither a complement that stays unfactored nor, with row pivots only,
/// a block on the panel store.
template <class T>
void prepare_diagonals(solver_call<T>& call) {
  solver_state<T>& state = call.state;
  state.matrix_diagonal = array<T>(state.n, T{});
  state.factor_diagonal = array<T>(state.n, T{});
  if (!is_unsymmetric(state.type)) return;
  if (state.settings.schur != 1 && !state.settings.row_pivots_only) return;

  const matrix_assembly<T> a = factorization_of(state, call.values()).matrix;
  const factor_layout layout = state.layout();
  for (int supernode = 1; supernode <= state.nsuper; ++supernode) {
    const supernode_shape s = layout.shape_of(supernode);
    for (int j = 0; j < s.width; ++j) state.matrix_diagonal[s.first_row + j] = a.diagonal(s, j);
  }
}

/// For a route that reports no progress itself.
template <class Route>
int between_reports(Route route) {
  if (asks_to_stop(0)) return ZEB_KIV_STOPPED;
  const int error = route();
  return error == 0 && asks_to_stop(100) ? ZEB_KIV_STOPPED : error;
}

template <class T>
int run_route(solver_call<T>& call, pivot_counts& counts) {
  switch (call.factor_by) {
    case factor_route::task_queue:
      return between_reports([&] { return factor_by_task_queue(call, counts); });
    case factor_route::many_core:
      return factor_by_many_core(call, counts);
    case factor_route::panel_store:
      return factor_by_panel_store(call, counts);
    case factor_route::context:
      return between_reports([&] { return factor_by_context(call, counts); });
    case factor_route::fused:
      return between_reports([&] { return factor_by_fused(call, counts); });
    default:
      return ZEB_KIV_BAD_SETTINGS;
  }
}

void store_counts(solver_state_base& state, const pivot_counts& counts) {
  state.params[ZEB_KIV_PERTURBED] = counts.perturbed;
  state.params[ZEB_KIV_POSITIVE] = has_inertia(state.type) ? counts.positive : 0;
  state.params[ZEB_KIV_NEGATIVE] = has_inertia(state.type) ? counts.negative : 0;
}

}  // namespace

template <class T>
int factor_phase(solver_call<T>& call) {
  solver_state<T>& state = call.state;
  state.matrix_diagonal.reset();
  state.factor_diagonal.reset();
  if (const int error = examine_values(call); error != 0) return error;
  if (call.tries_diagonal && factor_diagonal_matrix(call)) return 0;
  // What the diagonal route may have left there is too short for panels.
  const bool keeps_factor = state.params[ZEB_KIV_CHANGED_ROWS] == 1;
  if (state.is_diagonal && !keeps_factor) call.factor().factor_values.reset();

  if (call.factoring.keep_diagonals) prepare_diagonals(call);
  pivot_counts counts;
  const int error = run_route(call, counts);
  store_counts(state, counts);
  return error > 0 && state.has_variable_blocks() ? state.row_block_start[error - 1] : error;
}

#define ZEB_INSTANTIATE(p, T, R) template int factor_phase(solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
