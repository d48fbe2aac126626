/// The factorization by the task queue: the main road.

#include "core/direct_solver/factorization/engine.hpp"
#include "core/direct_solver/factorization/memory.hpp"
#include "entry/direct_solver/factor_routes.hpp"
#include "zeb/direct_solver/factorization.h"

namespace zeb::direct_solver {
namespace {

// Both are objects rather than functions, so `run` can take either one as an argument, and the
// overload for T is picked at the call.
constexpr overloads<ZEB_KIV_SUFFIXED(blkl_ll)> blkl_ll;
constexpr overloads<ZEB_KIV_SUFFIXED(blkl_ll_vbsr)> blkl_ll_vbsr;

}  // namespace

// Factors the matrix into storage obtained here, and gives the driver the addresses of the three
// pivot counts. The factor is obtained first, because the job passes on its value and pivot
// arrays.
template <class T>
int factor_by_task_queue(solver_call<T>& call, pivot_counts& counts) {
  solver_state<T>& s = call.state;
  obtain_factor(s);
  const factorization<T> job = factorization_of(s, values_to_assemble(call));
  const array<int> ready = ready_counts_for(s);
  const int scale_flag = job.matrix.scale != nullptr, diagonal_flag = call.factoring.keep_diagonals;

  int error = 0;
  // `error` and `counts` are captured by reference, so what the driver writes there is seen after
  // the call. The trailing pack is empty for blkl_ll and holds five more pointers for
  // blkl_ll_vbsr, which must stay last and in this order.
  const auto run = [&](const auto& driver, auto... variable_blocks) {
    driver(nullptr, job.matrix.value_scale_index, job.matrix.a_values, nullptr, s.n, s.nsuper,
           nullptr, s.index_start.data(), s.row_index.data(), s.value_start.data(),
           job.factor.factor_values, nullptr, nullptr, job.update_buffer_blocks, nullptr,
           job.updates.count, job.updates.start, job.column_super, s.super_start.data(),
           job.factor.pivots, job.matrix.start, job.matrix.target, job.matrix.source,
           job.matrix.perm, nullptr, nullptr, &error, nullptr, s.u_value_start.data(),
           job.factor.u_values, job.matrix.u_start, job.matrix.u_target, job.factor.column_pivots,
           &counts.perturbed, job.pivot_threshold, job.matrix.scale, job.diagonal_pivoting,
           scale_flag, &counts.negative, &counts.positive, job.matrix.scale_index, ready.data(),
           job.updates.super, job.updates.rows, job.has_u, job.factor_kind, job.conj_sign,
           s.settings.schur, s.ns, call.x, s.matrix_diagonal.data(), s.factor_diagonal.data(),
           diagonal_flag, job.factor.layout.block_size, s.order.data(), variable_blocks...);
  };
  if (s.has_variable_blocks()) {
    run(blkl_ll_vbsr, nullptr, s.vbsr_xlnz.data(), s.vbsr_row_offset.data(), s.vbsr_a_start.data(),
        s.vbsr_starts.data());
  } else {
    run(blkl_ll);
  }
  // Of the driver's codes just -1 is translated; 0 and the others reach the caller as they are.
  return error == -1 ? ZEB_KIV_BAD_PIVOT : error;
}

ZEB_INSTANTIATE_FACTOR_ROUTE(factor_by_task_queue)

}  // namespace zeb::direct_solver
