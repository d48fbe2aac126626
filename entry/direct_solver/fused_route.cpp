/// The fused route and the chunks: their factorization, their solves and their refinement. The
/// entry sends only double precision here.

#include <algorithm>
#include <mutex>
#include <numeric>

#include "core/direct_solver/factorization/diagonal_block.hpp"
#include "core/parallel.hpp"
#include "entry/direct_solver/factor_routes.hpp"
#include "entry/direct_solver/improvement.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/fused_rows.hpp"
#include "zeb_core/direct_solver/work_array.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// Fills the state's fused members; `thread_slots` comes last, and says that they are complete.
/// The frame takes leaves one after another, whereas the engines, given all supernodes, take them
/// side by side: so the frame gets a tree only if the user asked for one.
template <class T>
void prepare_state(solver_state<T>& state, int threads) {
  const int cores = zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu();
  const int slots =
      fused_threads_for(state.n, std::max(cores, threads), zeb_kiv_get_dynamic_vortane() != 0);
  // Without a tree from the settings the frame sees one part, whatever number of parts the state
  // holds.
  state.nparts = state.settings.tree_parts > 0 ? state.parts : 1;
  // The order is 1, 2, ..., nsuper, counted from one like the supernodes themselves.
  state.snode_sched = array<int>(state.nsuper);
  std::iota(state.snode_sched.begin(), state.snode_sched.end(), 1);
  state.snode_status = array<int>(state.nsuper);
  state.fact_dwork = array<T>(state.control[control_entry::dwork_length]);
  // Two stretches of n integers for each slot, and room for a copy of the update starts, which is
  // filled in below.
  state.fact_iwork = array<int>(2 * elements(state.n, slots) + state.update_start.size());
  state.thread_slots = slots;
  std::ranges::copy(state.update_start, update_starts_in_iwork(state));
}

/// The layer's routines for one call, with the state made ready for them.
template <class T>
class fused_calls {
 public:
  // The state is prepared once and kept for later calls, but the mode and the work array follow
  // each call, since a frame and chunks plan their room differently. Throws std::bad_alloc if the
  // room cannot be had.
  fused_calls(solver_call<T>& call, int nrhs, bool by_chunks)
      : call_(call), state_(call.state), form_{.is_twin = call.threads == 1, .has_nrhs = nrhs > 1} {
    if (state_.thread_slots == 0) prepare_state(state_, call.threads);
    state_.fused_mode = by_chunks ? 0 : 1;
    const work_plan plan = by_chunks ? work_plan::of_chunks(state_, nrhs, call.threads)
                                     : work_plan::of_frame(state_, nrhs);
    if (!work_array<T>(state_).make_room(plan)) throw std::bad_alloc();
  }

  // The type and parameters must have a row in the table, as the lookup is dereferenced unchecked.
  int factor_and_solve(int phase, const T* b, T* x) const {
    const fused_row row = *fused_row_for<T>(state_.type, state_.params.data());
    return run(fused_routine_for<T>(row, form_), phase, b, x, phase_factorizes(phase));
  }

  // In frame mode a solve goes through the same routine as the factorization, told apart by its
  // phase alone; chunks have a routine of their own.
  int solve(const T* b, T* x) const {
    if (state_.fused_mode == 1) return factor_and_solve(ZEB_KIV_SOLVE, b, x);
    return run(chunk_solve_for<T>(form_.is_twin), ZEB_KIV_SOLVE, b, x, false);
  }

  // The limit of one step stays in the parameters afterwards. The values are passed because a
  // correction needs the matrix itself, not just its factor.
  int correct() const {
    state_.params[ZEB_KIV_MOST_STEPS] = 1;
    return run(refinement_driver_for<T>(form_), ZEB_KIV_SOLVE, call_.b, call_.x, true);
  }

 private:
  /// Asking for the values may copy them. A call with nothing to do does not write its error.
  int run(fused_routine<T> routine, int phase, const T* b, T* x, bool reads_values) const {
    const T* const values = reads_values ? call_.values() : nullptr;
    int error = 0;
    routine(&call_.matrix_number, &phase, state_.params.data(), state_.pattern.ia.data(),
            state_.pattern.ja.data(), values, &state_.pivot_threshold, call_.permutation, x, b,
            call_.handle, &call_.msglvl, &error);
    return error;
  }

  solver_call<T>& call_;
  solver_state<T>& state_;
  fused_form form_;
};

// A positive pivot entry marks a single pivot, any other the first of a pair, whose corner lies
// just below the diagonal. With entries 4, -5, -5 the loop counts one single at k = 0 and one pair
// at k = 1, then ends. A pair must therefore lie within one supernode.
template <class T>
void count_signs_in(const supernode_view<T>& s, pivot_counts& counts) {
  for (int k = 0; k < s.width; ++k) {
    if (s.pivots[k] > 0) {
      count_sign(s.diagonal(k), 1, counts);
      continue;
    }
    const T first = s.diagonal(k), corner = *at(s.l, s.height, k + 1, k),
            second = s.diagonal(k + 1);
    // The sum is the trace of the pair, which settles the sign when both eigenvalues share one:
    // diagonal 2 and 3 with corner 1 give determinant 5 and trace 5, so two positive ones.
    count_signs(pair_inverse<T>(first, corner, second, is_complex<T>), first + second, counts);
    ++k;
  }
}

/// From D, since the kernels see only the supernodes that have changed.
template <class T>
void count_inertia(const solver_call<T>& call, pivot_counts& counts) {
  constexpr int least_rows = 20000;
  const solver_state<T>& state = call.state;
  // Callers come here only after a factorization without error, so all n pivots are positive and D
  // need not be read.
  if (is_positive_definite(state.type)) counts.positive = state.n;
  if (state.type > 0) return;

  const factor_view<T> factor = state.view_of(call.factor());
  std::mutex mutex;
  // One section for each full 20000 rows, up to the thread count: 50000 rows on 8 threads ask for
  // 2.
  core::run_sections(std::min(call.threads, state.n / least_rows), [&](int index, int sections) {
    const share supernodes = balanced_share(index, sections, state.nsuper);
    pivot_counts own;
    for (int s = supernodes.first; s < supernodes.end(); ++s)
      count_signs_in(factor.supernode(s + 1), own);
    // Each section sums on its own and takes the lock once, at its end.
    const std::lock_guard lock(mutex);
    counts += own;
  });
}

template <class T>
constexpr bool is_served = std::is_same_v<real_t<T>, double>;

}  // namespace

template <class T>
int factor_by_fused(solver_call<T>& call, pivot_counts& counts) {
  if constexpr (is_served<T>) {
    const bool solves = call.solve_by == solve_route::fused;
    const fused_calls<T> routines(call, solves ? call.nrhs : 1, false);
    const int error =
        routines.factor_and_solve(solves ? call.phase : ZEB_KIV_FACTORIZE, call.b, call.x);
    // Copied before the error check, because the factor phase writes the counts back to the
    // parameters even after a failure, and a zero would replace the number reported here.
    counts.perturbed = call.state.params[ZEB_KIV_PERTURBED];
    if (error != 0) return error == -1 ? ZEB_KIV_BAD_PIVOT : error;
    count_inertia(call, counts);
    // Set only on success, and false if this call just factorized.
    call.has_solved = solves;
    return ZEB_KIV_SUCCESS;
  }
  return ZEB_KIV_BAD_SETTINGS;
}

template <class T>
int solve_by_fused(const solve_pass<T>& pass) {
  if constexpr (is_served<T>) {
    solver_call<T>& call = pass.call;
    const fused_calls<T> routines(call, call.nrhs, call.solve_by == solve_route::chunks);
    const int error = routines.solve(pass.b, pass.x);
    // After an error b keeps what the routine left there. The copy takes the columns of x to be
    // adjacent, each n long.
    if (error == 0 && pass.overwrites_b) {
      std::copy_n(pass.x, elements(call.state.n, call.nrhs), pass.b);
    }
    return error;
  }
  return ZEB_KIV_BAD_SETTINGS;
}

template <class T>
int correct_by_fused(solver_call<T>& call) {
  if constexpr (is_served<T>) {
    return fused_calls<T>(call, call.nrhs, call.solve_by == solve_route::chunks).correct();
  }
  return ZEB_KIV_BAD_SETTINGS;
}

ZEB_INSTANTIATE_FACTOR_ROUTE(factor_by_fused)
ZEB_SOLVE_ROUTE_INSTANCES(solve_by_fused)
#define ZEB_INSTANTIATE(p, T, R) template int correct_by_fused(solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
