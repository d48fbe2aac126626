/// The factorization by the drivers of the panel store. With one right-hand side in the same call
/// they do its forward substitution too, so that the factor is read back only once.

#include <algorithm>

#include "core/direct_solver/factorization/diagonal_block.hpp"
#include "core/direct_solver/factorization/engine.hpp"
#include "core/direct_solver/factorization/memory.hpp"
#include "core/direct_solver/store/panel_store.hpp"
#include "entry/direct_solver/factor_routes.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb/direct_solver/panel_factorization.h"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/magnitude.hpp"

namespace zeb::direct_solver {
namespace {

// Bundles the real and the complex drivers of one method into one overload set, so that the value
// type of the arguments picks the routine. The names differ for complex types, where symmetric and
// Hermitian need separate drivers.
#define ZEB_PANEL_DRIVERS(real, complex)                \
  overloads<ZEB_KIV_PRECISIONS(real##_ooc_omp_vortane), \
            ZEB_KIV_PRECISIONS(complex##_ooc_omp_vortane)>
constexpr ZEB_PANEL_DRIVERS(blkl, ch_blkl) cholesky_driver;
constexpr ZEB_PANEL_DRIVERS(blkldl, c_blkl) symmetric_driver;
constexpr ZEB_PANEL_DRIVERS(blkldl, ch_blkldl) hermitian_driver;
constexpr ZEB_PANEL_DRIVERS(blklu, c_blklu) row_pivot_driver;
constexpr ZEB_PANEL_DRIVERS(blklu_unsym, c_blklu_unsym) complete_pivot_driver;

/// The lists that a driver writes, or has the store fill.
struct driver_lists {
  driver_lists(const factor_structure& s, const panel_store& store)
      : update_first(s.nsuper),
        update_next(s.nsuper),
        update_source(s.update_super.size()),
        update_trail(s.update_super.size()),
        target_column(store.targets.longest),
        target_trail(store.targets.longest),
        assembly_target(store.control.u_value_offset),
        u_assembly_target(longest_assembly_list(s, s.u_assembly_start)),
        assembly_source(assembly_target.size() + u_assembly_target.size()),
        assembly_scale(assembly_source.size()),
        rows(store.plan.mode == storage_mode::one_panel ? 2 * s.longest_list : 0) {
    // The drivers count from 1, the state's update starts from 0.
    for (int k = 0; k < s.nsuper; ++k) update_first[k] = s.update_start[k] + 1;
  }

  // Members are initialized in the order of their declaration. `assembly_source` takes its size
  // from the two target lists, and `assembly_scale` from `assembly_source`, so this order has to
  // stay.
  array<int> update_first, update_next, update_source, update_trail, target_column, target_trail;
  array<offset> assembly_target, u_assembly_target;
  array<int> assembly_source, assembly_scale;
  array<int> rows;  ///< Empty where the driver finds the state's row lists in their places.
};

template <class T>
panel_store& obtain_store(solver_state<T>& state) {
  // The store, the pivots and the buffers stay with the factor and are used again by the next
  // factorization. Only the store's progress starts over each time, and only what is missing is
  // obtained.
  numeric_factor<T>& factor = *state.fact_cur;
  if (!factor.store) factor.store = make_owned<panel_store>(state, sizeof(T));
  panel_store& store = panel_store_of(factor);
  store.start_over();
  const auto obtain = [&](int stream, array<T>& values, array<int>& pivots) {
    if (!pivots) pivots = no_interchanges(state);
    if (!values) values = state.context.template obtain<T>(store.buffer_size(stream));
  };
  obtain(l_stream, factor.factor_values, factor.pivots);
  // The second stream holds U, so the symmetric types never get buffers for it.
  if (is_unsymmetric(state.type)) obtain(u_stream, factor.u_values, factor.column_pivots);
  return store;
}

// Returns the driver's own error, or ZEB_KIV_NO_MEMORY before any driver has run. The lists and
// the workspace live only as long as this call; what outlasts it is in the factor, the store,
// `counts` and `call.x`.
template <class T>
int run_driver(const solver_call<T>& call, const factorization<T>& job, panel_store& store,
               pivot_counts& counts) {
  const solver_state<T>& s = call.state;
  const driver_lists lists(s, store);
  const step_memory<T> memory(job);
  if (!memory) return ZEB_KIV_NO_MEMORY;
  const step_workspace<T> work = memory.workspace();
  const matrix_assembly<T>& a = job.matrix;
  const int scale_flag = a.scale != nullptr, diagonal_flag = call.factoring.keep_diagonals;

  int error = 0;
  // All drivers share the arguments at the beginning and at the end. What is special to a method
  // goes in between as a pack, whose number and order must match the driver's signature.
  const auto run = [&](const auto& driver, auto... of_the_method) {
    driver(nullptr, a.value_scale_index, a.a_values, s.nsuper, zeb_kiv_vortane_max_threads(), s.n,
           s.l_size(), nullptr, s.index_start.data(),
           lists.rows.empty() ? s.row_index.data() : lists.rows.data(), s.value_start.data(),
           job.factor.factor_values, s.control[control_entry::transpose], work.row_map,
           work.rel_index, job.update_buffer_size(), work.update_buffer, job.updates.count,
           lists.update_next.data(), job.column_super, s.super_start.data(), job.factor.pivots,
           a.start, lists.assembly_target.data(), lists.assembly_source.data(), a.perm, nullptr,
           store.plan.node_range.data(), 2 * s.parts - 1, call.msglvl, &error, nullptr,
           s.matrix_diagonal.data(), s.factor_diagonal.data(), diagonal_flag, s.type,
           of_the_method..., lists.update_first.data(), nullptr, nullptr,
           store.targets.start.data(), lists.target_column.data(), lists.target_trail.data(),
           lists.update_source.data(), lists.update_trail.data(), &store.control, nullptr,
           call.nrhs, call.x, static_cast<int>(sizeof(T)));
  };
  // Only these drivers get the addresses for the signs of the pivots.
  const auto run_ldl = [&](const auto& driver) {
    run(driver, &counts.perturbed, job.pivot_threshold, a.scale, job.diagonal_pivoting, scale_flag,
        &counts.negative, &counts.positive, lists.assembly_scale.data());
  };
  // U and its assembly lists come first, then the arguments about pivots, in which the two LU
  // drivers differ.
  const auto run_lu = [&](const auto& driver, auto... of_the_pivots) {
    run(driver, nullptr, a.u_value_start, job.factor.u_values, a.u_start,
        lists.u_assembly_target.data(), of_the_pivots...);
  };
  // Cholesky is given no address for its counts, so its positive pivots are filled in by the
  // caller of this function.
  if (is_positive_definite(s.type)) {
    run(cholesky_driver, nullptr);
  } else if (is_indefinite(s.type)) {
    is_hermitian(s.type) ? run_ldl(hermitian_driver) : run_ldl(symmetric_driver);
  } else if (s.settings.row_pivots_only) {
    // This driver gets neither column pivots nor a threshold, and `counts.perturbed` stays as it
    // was.
    run_lu(row_pivot_driver, nullptr);
  } else {
    run_lu(complete_pivot_driver, job.factor.column_pivots, &counts.perturbed, job.pivot_threshold,
           a.scale, scale_flag, lists.assembly_scale.data());
  }
  return error;
}

/// Not every driver reports such a pivot.
template <class T>
bool has_unusable_pivot(const factorization<T>& job, const T* record) {
  // The record has n entries with diagonal pivoting and 2n without, so for n = 3 it is 3 or 6. A
  // value that is not finite is bad for every type. A 0 counts only where there is a U, so a 0 in
  // the record of a symmetric factor passes.
  const offset entries = (job.diagonal_pivoting != 0 ? 1 : 2) * offset{job.matrix.n};
  return std::any_of(record, record + entries,
                     [&](T d) { return !is_finite(d) || (job.has_u != 0 && d == T{0}); });
}

/// The pivot at which Cholesky has given up, which its driver reports by the caller's column even
/// if it is a NaN. The panel is still in the buffer.
template <class T>
T failed_pivot(const solver_state<T>& state, const panel_store& store, int callers_column) {
  // Both the caller's column and the permuted one count from 1, while the place within the panel
  // counts from 0. If the supernode begins at column 5 and the pivot is in column 7, j is 2 and
  // the entry is in row 2 and column 2 of the panel.
  const int column = state.iperm[callers_column - 1], supernode = state.column_super[column - 1];
  const supernode_shape s = store.layout.shape_of(supernode);
  const int j = column - s.first_column;
  return *at(&state.fact_cur->factor_values[store.place_in_hand(supernode)], s.height, j, j);
}

}  // namespace

// Prepares the store, runs the driver and then sorts out its result, with the most basic failure
// first. Only a factor whose pivots have all passed is added to the spread.
template <class T>
int factor_by_panel_store(solver_call<T>& call, pivot_counts& counts) {
  solver_state<T>& state = call.state;
  panel_store& store = obtain_store(state);
  const factorization<T> job = factorization_of(state, call.values());
  // The driver substitutes in place, so x has to hold the gathered right-hand side before it
  // starts. The flag stays in the call to tell that this half of the solve is done.
  call.has_swept_forward = call.nrhs == 1;
  if (call.has_swept_forward) gather_columns<T>({.call = call, .b = call.b, .x = call.x});
  store.control.phase_word = call.phase;
  // The switch has the opposite sense: it is 0 when the driver is to sweep forward.
  store.control.fused_switch = !call.has_swept_forward;

  // Takes away a failure left from earlier, so that the same question after the run concerns this
  // run alone.
  take_block_failure();
  const int error = run_driver(call, job, store, counts);
  // Comes before the driver's error, since after a failed transfer neither that error nor the
  // pivots mean much.
  if (store.control.status != 0) return ZEB_KIV_DISK;
  if (error == ZEB_KIV_STOPPED && take_block_failure()) return ZEB_KIV_BAD_PIVOT;
  // A positive error is a column number, which is what `failed_pivot` needs as an index. If the
  // pivot there is finite, the number itself is returned below.
  if (error > 0 && !is_finite(failed_pivot(state, store, error))) return ZEB_KIV_BAD_PIVOT;
  if (error != 0) return error;
  // Cholesky gets to its end only with positive pivots, so all n of them count.
  if (job.is_cholesky()) counts.positive = state.n;
  const T* const record = reinterpret_cast<const T*>(store.diagonal_record.data());
  if (has_unusable_pivot(job, record)) return ZEB_KIV_BAD_PIVOT;
  // With this leading dimension the record has its entries where D has them.
  const int ld = job.diagonal_pivoting == 0 ? 1 : 0;
  call.factor().spread.add(state.n, record, ld, job.factor.pivots);
  return ZEB_KIV_SUCCESS;
}

ZEB_INSTANTIATE_FACTOR_ROUTE(factor_by_panel_store)

}  // namespace zeb::direct_solver
