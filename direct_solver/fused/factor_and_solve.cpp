/// A fused routine factorizes in one or two passes, the leaves and then the top of the tree, and
/// solves level by level. For one right-hand side the first pass also sweeps forward. All
/// arithmetic but the diagonal step is the kernels'; the frame moves vectors and keeps the order.

#include "direct_solver/fused/factor_and_solve.hpp"

#include <algorithm>
#include <cstdlib>

#include "direct_solver/factorization/position_counter.hpp"
#include "direct_solver/fused/changed_values.hpp"
#include "direct_solver/fused/diagonal_step.hpp"
#include "direct_solver/fused/tree_schedule.hpp"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/tree_levels.hpp"
#include "zeb_core/direct_solver/work_array.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/verbose.hpp"

namespace zeb::direct_solver {
namespace {

/// From this order on a call takes the kernels that go parallel by themselves.
constexpr int large_order = 10000;

/// One call, once it has its memory.
template <class T>
struct fused_job {
  const fused_arguments<T>& call;
  solver_state<T>& state;
  kernel_set<T> kernels;
  solve_kind kind;
  row_transfer<T> transfer;
  tree_schedule tree;
  vectors<T> x;
  /// The sums of the top rows. At the end the first area takes the solution in the caller's order.
  part_vectors<T> areas;
  // One panel height for each right-hand side and thread with several of them; for a single one it
  // is the state's own `fact_dwork`.
  T* scratch;

  share rows_in(supernode_range node) const { return rows_of(state.layout(), node); }

  /// Where a node leaves its products for the rows above it.
  T* solve_base(share group) const {
    // With one level there are no rows above to protect, so products go into x itself. Otherwise
    // each node writes to the area of its group's first share, and `collect` adds the areas up
    // later; nodes of different groups thus never write to the same sums.
    return tree.levels() == 1 ? x.data : areas.block_of(group.first).data;
  }

  void clear_solve_bases() const {
    if (tree.levels() == 1) {
      std::fill_n(x.data, elements(state.n, x.count), T{0});
    } else {
      // Only the top's rows receive sums from the nodes below, so the rest of each area can stay
      // as it is.
      areas.clear({0, tree.shares()}, rows_in(tree.top()));
    }
  }

  void gather(share rows) const {
    for (int j = 0; j < x.count; ++j) transfer.gather(rows, at(call.b, state.n, 0, j), x.column(j));
  }
};

// Runs the factor kernels over the leaves and then over the top, and adds up what they report. The
// order matters twice: the top takes updates from the leaves, and `spread` needs the finished
// marks of all supernodes before its range.
template <class T>
class factor_passes {
 public:
  factor_passes(const fused_job<T>& job, changed_rows rows)
      : job_(job), rows_(rows), changes_(job.state, job.call, rows) {}

  /// No failure ends a pass. If the kernels are to sweep forward, each leaf gets its rows of b
  /// first.
  void run(bool sweeps_forward) {
    const tree_schedule& tree = job_.tree;
    // A tree of one level is a single node that gets all threads. With more levels each leaf is
    // factored by one thread, as the leaves themselves are what is shared out.
    tree.for_each_node(0, [&](supernode_range leaf, share group) {
      if (sweeps_forward) job_.gather(job_.rows_in(leaf));
      factor(0, leaf, tree.levels() == 1 ? tree.shares() : 1, job_.solve_base(group));
    });
    // The top is one node for this pass, whatever its number of levels in the solve, and so it
    // gets the threads of all shares.
    if (tree.levels() > 1 && !tree.top().empty()) {
      factor(1, tree.top(), tree.shares(), job_.solve_base({0, tree.shares()}));
    }
  }

  // The kernels get the addresses of these three, so they cover both passes and are read only
  // after `run`.
  int perturbed = 0, error = 0;
  offset operations = 0;

 private:
  void factor(int pass, supernode_range node, int threads, T* solve_base) {
    solver_state<T>& state = job_.state;
    const fused_arguments<T>& call = job_.call;
    // Both kinds of kernel share one signature but not its meaning: `factor_range` gets the first
    // and last supernode of the node, `factor_supernode` gets one supernode and the first of the
    // node.
    const auto run_kernel = [&](auto kernel, int supernode, int other_end) {
      kernel(0, rows_.mode(), threads, job_.tree.top_col0(), supernode, other_end,
             job_.tree.levels(), pass, state.fact_iwork.data(),
             state.fact_iwork.data() + iwork_series_length(state), state.fact_dwork.data(),
             solve_base, *call.fct_value, job_.areas.data, call.row_ptr, call.col_idx, call.values,
             call.x, call.b, &state, &perturbed, &operations, &error);
    };

    // Has to precede the kernels of this node, which work from the marks.
    if (rows_.is_in_force()) changes_.spread(node);
    if (threads == 1) return run_kernel(job_.kernels.factor_range, node.first, node.last);

    // The counter holds the next position in the schedule. For a node from 5 to 7 it yields 5, 6
    // and 7, and the 8 ends the loop. It is not atomic, so one thread draws the positions, and
    // `threads` is handed on to the kernel for the work within a supernode.
    int* const counters = work_array<T>(state).counters();
    counters[0] = node.first;
    for (int position = 0;;) {
      zeb_kiv_fetch_and_increment(1, &position, counters);
      if (position > node.last) break;
      // An entry of the schedule may carry a sign; only its magnitude is the supernode's number.
      run_kernel(job_.kernels.factor_supernode, std::abs(state.snode_sched[position - 1]),
                 node.first);
    }
  }

  const fused_job<T>& job_;
  changed_rows rows_;
  changed_values<T> changes_;
};

/// Shares that had two leaves each hand in all their sums before the first inner node.
template <class T>
void collect_top_rows(const fused_job<T>& job) {
  // Brings b into all top rows, adds the sums of every share, and then clears the areas. Without
  // the clearing, inner nodes, which leave their own products there, would hand in the leaves'
  // sums a second time.
  const share rows = job.rows_in(job.tree.top()), everybody{0, job.tree.shares()};
  job.gather(rows);
  job.areas.collect(everybody, rows, job.x.from_row(rows.first));
  job.areas.clear(everybody, rows);
}

template <class T>
void sweep_forward(const fused_job<T>& job, int first_level) {
  const tree_schedule& tree = job.tree;
  // Up to this level a node collects nothing by itself. Leaves have no sums to take, and with
  // paired leaves level 1 has just received its sums from `collect_top_rows`. So collecting begins
  // at level 2 with pairs and at level 1 without.
  const int last_collected_at_once = tree.pairs_leaves() ? 1 : 0;
  for (int level = first_level; level < tree.levels(); ++level) {
    if (level == 1 && tree.pairs_leaves()) collect_top_rows(job);
    tree.for_each_node(level, [&](supernode_range node, share group) {
      const share rows = job.rows_in(node);
      // With paired leaves the top rows already hold b and the sums; gathering them again would
      // spoil both.
      if (level == 0 || !tree.pairs_leaves()) job.gather(rows);
      if (level > last_collected_at_once)
        job.areas.collect(group, rows, job.x.from_row(rows.first));
      // Follows the collecting, because a node can be solved only once everything below it has
      // been subtracted from its rows.
      job.kernels.forward(node.first, node.last, tree.top_col0(), tree.levels(), job.scratch,
                          job.x.data, job.solve_base(group), &job.state, job.x.count);
    });
  }
}

/// Ends with x in the caller's order and scale.
template <class T>
void sweep_backward(const fused_job<T>& job) {
  // The sums in the first area have been used up by the forward sweep, so it is free to take the
  // solution.
  const vectors<T> x = job.x, unscaled = job.areas.block_of(0);
  // From the top down, as each node needs the solution in the rows above it.
  for (int level = job.tree.levels() - 1; level >= 0; --level) {
    job.tree.for_each_node(level, [&](supernode_range node, share) {
      job.kernels.backward(node.first, node.last, job.scratch, x.data, &job.state, x.count);
      for (int j = 0; j < x.count; ++j) {
        job.transfer.scatter(job.rows_in(node), x.column(j), unscaled.column(j));
      }
    });
  }
  // Waits until all levels are done: x must stay in the factor's order for as long as lower nodes
  // read from it.
  for (int j = 0; j < x.count; ++j) job.transfer.copy_out(unscaled.column(j), x.column(j));
}

template <class T>
void solve(const fused_job<T>& job, solve_phases steps, bool has_swept_leaves) {
  if (steps.forward) {
    // After a first pass that swept forward, the leaves are skipped. If the tree has just one
    // level, nothing is left to do here.
    sweep_forward(job, has_swept_leaves ? 1 : 0);
  } else if (job.call.b != job.x.data) {
    // Without a forward sweep, b is taken to be in the factor's order already, so it is copied
    // without permutation, and not at all if the caller passed the same array twice.
    std::copy_n(job.call.b, elements(job.state.n, job.x.count), job.x.data);
  }
  if (steps.diagonal && job.kind.has_diagonal()) {
    // The blocks are conjugated one at a time within the step, because no `chunk_solver` holds
    // them conjugated here.
    diagonal_step(job.state, job.kind, job.x, job.kind.is_bunch_kaufman() && job.kind.conjugated);
  }
  if (steps.backward) sweep_backward(job);
}

/// What message level 1 prints.
struct call_report {
  // Must stay ahead of `start`, whose initializer reads the clock; members are initialized in the
  // order of their declaration.
  report_clock clock;
  double start = clock.now(), factor_seconds = 0, solve_start = 0;
  offset operations = 0;

  void print(int phase) const {
    if (!clock.is_running()) return;
    const double solve_end = clock.now(), end = clock.now();
    if (phase_factorizes(phase)) {
      zeb_serv_printf_s("Numerical factorization time           : %1.7f sec \n", factor_seconds);
    }
    if (is_whole_solve(phase)) {
      zeb_serv_printf_s("Forward and Backward substitution time : %1.7f sec \n",
                        solve_end - solve_start);
    }
    zeb_serv_printf_s("Total time                             : %1.7f sec \n", end - start);
    if (phase_factorizes(phase)) {
      zeb_serv_printf_s("Vortane FLOPS                      : %lld\n",
                        static_cast<long long>(operations));
    }
  }
};

/// Returns the kernels' error.
template <class T>
int factorize(const fused_job<T>& job, changed_rows rows, bool clears, bool sweeps_forward,
              call_report& report) {
  solver_state<T>& state = job.state;
  // Compares with the values of the previous factorization, so it must run before `save` replaces
  // them. The marks lie in the work array, where the second `changed_values`, inside
  // `factor_passes`, finds them.
  if (rows.is_in_force()) changed_values<T>(state, job.call, rows).mark();
  const double start = report.clock.now();
  if (clears)
    std::fill_n(state.fact_dwork.data(), state.control[control_entry::dwork_length], T{0});

  factor_passes<T> passes(job, rows);
  passes.run(sweeps_forward);
  // Added to what the parameter holds, not stored over it.
  job.call.params[ZEB_KIV_PERTURBED] += passes.perturbed;
  report.operations = passes.operations;
  report.factor_seconds = report.clock.now() - start;
  return passes.error;
}

/// Returns the call's error.
template <class T>
int run_phase(const fused_job<T>& job, fused_form form, changed_rows rows, call_report& report) {
  const int phase = *job.call.phase;
  const solve_phases steps = solve_phases::of(solve_mode_of(phase));
  const bool clears = !form.is_twin, solves = phase_solves(phase);
  // A phase that neither factorizes nor solves by its number is treated as a factorization too. An
  // empty change list turns the kernels off, and the solve then uses the factor at hand.
  const bool factorizes = (phase_factorizes(phase) || !solves) && !rows.says_nothing_changed();
  // The kernels sweep only if this call both factorizes and solves for one right-hand side;
  // otherwise `solve` must start at the leaves.
  const bool kernels_sweep = factorizes && solves && !form.has_nrhs;
  if (clears && phase_factorizes(phase)) job.state.snode_status.fill(0);
  // Before the factorization, since its first pass may already leave products there.
  if (clears && solves && steps.forward) job.clear_solve_bases();

  int error = factorizes ? factorize(job, rows, clears, kernels_sweep, report) : 0;
  report.solve_start = report.clock.now();
  if (solves) solve(job, steps, kernels_sweep);
  // Saved only now, after the comparison in `factorize`. A NaN among the new values replaces
  // whatever error the kernels returned.
  if (phase_factorizes(phase) && !changed_values<T>(job.state, job.call, rows).save()) {
    error = ZEB_KIV_NAN;
  }
  report.print(phase);
  return error;
}

int threads_for(const solver_state_base& state, bool is_dynamic) {
  int allowed = 1;
  zeb_kiv_kiv_get_num_threads(&allowed);
  // Limited by the slots in the state, however many threads are allowed.
  return std::min(fused_threads_for(state.n, allowed, is_dynamic), state.thread_slots);
}

/// Makes the factor of a matrix the current one. False if its arrays are refused.
template <class T>
bool select_factor(solver_state<T>& state, int matrix_number) {
  // Set before the allocation calls, which get no matrix number. The arrays are requested the
  // first time a matrix is used and kept for later calls.
  state.fact_cur = &state.factors[matrix_number - 1];
  if (!state.fact_cur->factor_values) {
    zeb_kiv_alloc_data(8, 0, &state);
    zeb_kiv_alloc_data(9, 0, &state);
  }
  return static_cast<bool>(state.fact_cur->factor_values);
}

}  // namespace

template <class T>
void factor_and_solve(const fused_arguments<T>& call, const fused_member<T>& member,
                      fused_form form) {
  if (!is_ready_for_fused<T>(call.handle, *call.matrix_number)) {
    *call.error = ZEB_KIV_WRONG_PHASE;
    return;
  }
  solver_state<T>& state = state_of<T>(call.handle);
  state.fused_flag = 1;
  const bool is_dynamic = zeb_kiv_get_dynamic_vortane() != 0;
  call_report report{report_clock(*call.msg_level)};
  const changed_rows rows(call.params[ZEB_KIV_CHANGED_ROWS], call.change_list);
  // A pure factorization with an empty change list has nothing to do, so it leaves before any
  // memory is requested.
  if (rows.says_nothing_changed() && *call.phase == ZEB_KIV_FACTORIZE) return;

  // For one right-hand side the entry has provided both the work array and the scratch.
  const int threads = threads_for(state, is_dynamic), nrhs = form.has_nrhs ? state.nrhs : 1;
  const work_array<T> work(state);
  malloc_scratch<T> solve_scratch;
  // The scratch is requested only if the work array has room, so the one test of `solve_scratch`
  // below covers both refusals. For a height of 200, 3 right-hand sides and 4 threads it has 2400
  // elements.
  if (form.has_nrhs && work.make_room(work_plan::of_frame(state, nrhs))) {
    const int height = state.control[control_entry::panel_height];
    solve_scratch = malloc_scratch<T>(elements(height, nrhs) * threads);
  }
  // The factor is selected last: if the scratch was refused, the current one does not change.
  if ((form.has_nrhs && !solve_scratch) || !select_factor(state, *call.matrix_number)) {
    *call.error = ZEB_KIV_NO_MEMORY;
    return;
  }
  announce_matrix(state, call);
  state.last_phase = *call.phase;

  const kernel_forms<T>& kernels = form.has_nrhs ? member.several : member.one;
  const tree_schedule tree(state, threads, !form.is_twin);
  const fused_job<T> job{.call = call,
                         .state = state,
                         .kernels = state.n < large_order ? kernels.seq : kernels.par,
                         .kind = member.row.template kind<T>(),
                         .transfer = {state, member.rule},
                         .tree = tree,
                         .x = {call.x, nrhs, state.n},
                         .areas = {work.areas(threads), state.n, tree.top_col0(), nrhs},
                         .scratch = form.has_nrhs ? solve_scratch.data() : state.fact_dwork.data()};
  *call.error = run_phase(job, form, rows, report);
}

// The template is defined in this source file, so other files can link only against the two types
// instantiated here.
template void factor_and_solve(const fused_arguments<double>&, const fused_member<double>&,
                               fused_form);
template void factor_and_solve(const fused_arguments<zeb_complex_double>&,
                               const fused_member<zeb_complex_double>&, fused_form);

}  // namespace zeb::direct_solver
