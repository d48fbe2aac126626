/// The factorization by the many-core drivers, whose schedule is serial.

#include <numeric>

#include "core/direct_solver/factorization/diagonal_block.hpp"
#include "core/direct_solver/factorization/engine.hpp"
#include "core/direct_solver/factorization/memory.hpp"
#include "entry/direct_solver/factor_routes.hpp"
#include "zeb/direct_solver/factorization.h"

namespace zeb::direct_solver {
namespace {

constexpr overloads<ZEB_KIV_SUFFIXED(blkl_omp_vyn)> blkl_omp_vyn;
constexpr overloads<ZEB_KIV_SUFFIXED(blkl_omp_vyn_vbsr)> blkl_omp_vyn_vbsr;

/// One for each of the two parts to which the drivers fold the tree.
constexpr int worker_count = 2;

/// In the unit in which the drivers count their progress.
offset total_work(const factor_structure& structure) {
  const factor_layout layout = structure.layout();
  offset work = 0;
  for (int supernode = 1; supernode <= structure.nsuper; ++supernode) {
    const supernode_shape shape = layout.shape_of(supernode);
    work += offset{shape.list_length} * shape.width;
  }
  return work;
}

/// The drivers take all leaves of the tree they are given first, and so find no descendant in the
/// cache. A chain has them follow the numbering, which finishes one subtree after another.
array<int> chain_of_parents(int nsuper) {
  array<int> parents(nsuper);
  std::iota(parents.begin(), parents.end(), 2);
  parents.back() = 0;
  return parents;
}

}  // namespace

template <class T>
int factor_by_many_core(solver_call<T>& call, pivot_counts& counts) {
  solver_state<T>& s = call.state;
  obtain_factor(s);
  const factorization<T> job = factorization_of(s, values_to_assemble(call));
  const array<int> ready = ready_counts_for(s), order(s.nsuper);
  const array<int> parents = chain_of_parents(s.nsuper);
  const step_memory<T> memory(job);
  if (!memory) return ZEB_KIV_NO_MEMORY;
  const step_workspace<T> work = memory.workspace();
  const int scale_flag = job.matrix.scale != nullptr;

  int error = 0;
  const auto run = [&](const auto& driver, auto... variable_blocks) {
    driver(nullptr, job.matrix.value_scale_index, job.matrix.a_values, worker_count, s.n, s.nsuper,
           total_work(s), nullptr, s.index_start.data(), s.row_index.data(), s.value_start.data(),
           job.factor.factor_values, work.row_map, work.rel_index, job.update_buffer_blocks,
           work.update_buffer, job.updates.count, job.updates.start, job.column_super,
           s.super_start.data(), job.factor.pivots, job.matrix.start, job.matrix.target,
           job.matrix.source, job.matrix.perm, nullptr, s.ddist.data(), s.parts, call.msglvl,
           &error, nullptr, s.u_value_start.data(), job.factor.u_values, job.matrix.u_start,
           job.matrix.u_target, job.factor.column_pivots, &counts.perturbed, job.pivot_threshold,
           job.matrix.scale, job.diagonal_pivoting, scale_flag, &counts.negative, &counts.positive,
           job.matrix.scale_index, ready.data(), nullptr, nullptr, job.updates.super,
           job.updates.rows, job.has_u, job.factor_kind, job.conj_sign, order.data(),
           parents.data(), job.factor.layout.block_size, variable_blocks...);
  };
  take_block_failure();
  if (s.has_variable_blocks()) {
    run(blkl_omp_vyn_vbsr, s.vbsr_xlnz.data(), s.vbsr_row_offset.data(), s.vbsr_a_start.data(),
        s.vbsr_starts.data());
  } else {
    run(blkl_omp_vyn);
  }
  return error == ZEB_KIV_STOPPED && take_block_failure() ? ZEB_KIV_BAD_PIVOT : error;
}

ZEB_INSTANTIATE_FACTOR_ROUTE(factor_by_many_core)

}  // namespace zeb::direct_solver
