/// The factorization on all cores: one worker for each, all on one queue of supernodes. A Schur
/// complement is copied out by the workers, and may be factored in a second pass.

#include <algorithm>

#include "common/region.hpp"
#include "direct_solver/factorization/arguments.hpp"
#include "direct_solver/factorization/schur.hpp"
#include "zeb/direct_solver/factorization.h"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/supernode_queue.hpp"

namespace zeb::direct_solver {
namespace {

/// What the task queue is given beyond the factorization.
template <class T>
struct blkl_ll_task_record {
  int nsuper;
  const int* order;
  // One mark for each supernode, zeroed on entry and carried over from the first pass to the
  // second.
  int* ready;
  // Mode 0 factors everything. Any other mode first copies out the complement in the last `ns`
  // columns, and mode 2 then factors those columns as well.
  int schur_mode, ns;
  T* schur_dense;
  int diagonal_flag;
  T *matrix_diagonal, *factor_diagonal;
  factor_outputs outputs;
};

template <class T>
void run_pass(const factorization<T>& job, const queue_pass& pass, const dense_schur<T>& schur,
              queue_result& result) {
  supernode_queue<T> queue(job, pass, result);
  run_region(zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu(), [&](int, int) {
    // Workers may come here at the same time and take no lock, since each trailing supernode has
    // its own elements of the complement.
    queue.work([&](const supernode_view<T>& trailing) { schur.gather(trailing); });
  });
}

template <class T>
void blkl_ll(factorization<T> job, const blkl_ll_task_record<T>& task) {
  // `job` is a copy, so these changes do not reach the caller's.
  job.diagonal_flag = task.diagonal_flag;
  job.matrix_diagonal = task.matrix_diagonal;
  job.factor_diagonal = task.factor_diagonal;
  std::fill_n(task.ready, task.nsuper, 0);

  const std::span<const int> order(task.order, task.nsuper);
  // With n = 10 and ns = 3 the block begins at column 8.
  const schur_block block{task.ns, job.matrix.n - task.ns + 1, job.has_u != 0};
  const dense_schur<T> schur{block, job.conj_sign < 0, task.schur_dense};
  queue_pass first_pass{.order = order, .ready = task.ready};
  if (task.schur_mode != 0) {
    schur.clear();
    // Looked up only with a Schur mode: an `ns` of 0 would give column n + 1, which is behind the
    // last one.
    first_pass.first_unfactored = job.column_super[block.first_column - 1];
    // The trailing supernodes must not update each other yet, or what is copied out would no
    // longer be the complement.
    first_pass.descendants.last = first_pass.first_unfactored - 1;
  }

  queue_result result;
  run_pass(job, first_pass, schur, result);
  if (task.schur_mode == 2) {
    const int first = first_pass.first_unfactored;
    // The first pass has already applied the earlier supernodes, so this one loads nothing and
    // takes updates from the trailing range alone. `order` must end with that range: if it is 5 to
    // 7, the span begins at index 4 and holds the last three entries.
    const queue_pass second_pass{.order = order.subspan(first - 1),
                                 .ready = task.ready,
                                 .loads = false,
                                 .descendants = {first, task.nsuper}};
    run_pass(job, second_pass, schur, result);
  }
  task.outputs.store(result.status(), result.counts());
}

}  // namespace
}  // namespace zeb::direct_solver

// Reads the parameters of the exported function by name, so it expands only where all of them are
// declared.
#define ZEB_RUN_TASK_QUEUE(T, job)                                         \
  zeb::direct_solver::blkl_ll<T>(job, {.nsuper = *nsuper,                  \
                                       .order = order,                     \
                                       .ready = ready,                     \
                                       .schur_mode = *schur_mode,          \
                                       .ns = *ns,                          \
                                       .schur_dense = schur_dense,         \
                                       .diagonal_flag = *diagonal_flag,    \
                                       .matrix_diagonal = matrix_diagonal, \
                                       .factor_diagonal = factor_diagonal, \
                                       .outputs = {error, perturbed, positive, negative}})

#define ZEB_EXPORT_TASK_QUEUE(sp, field, T, R)                                   \
  ZEB_DEFINE_LONG(ZEB_KIV_BLKL_LL(zeb_kiv_##sp##blkl_ll##field, T, R),           \
                  ZEB_RUN_TASK_QUEUE(T, (ZEB_KIV_FACTORIZATION(T))))             \
  ZEB_DEFINE_LONG(ZEB_KIV_BLKL_LL_VBSR(zeb_kiv_##sp##blkl_ll_vbsr##field, T, R), \
                  ZEB_RUN_TASK_QUEUE(T, ZEB_KIV_VBSR_FACTORIZATION(T)))
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_TASK_QUEUE)
