/// LU factorization with partial pivoting: workers take the updates and the panels of the column
/// blocks from the core's scheduler. The largest matrices go to getrf_recursive.

#include <atomic>
#include <mutex>

#include "common/spin_wait.hpp"
#include "common/task_group.hpp"
#include "lapack/blocked_lu.hpp"
#include "lapack/getrf_recursive.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/spin_mutex.hpp"

namespace zeb::lapack {
namespace {

// Compared with the smaller of m and n, so a 5000 by 4999 matrix is still factored here.
constexpr int least_recursive_order = 5000;

/// What the workers of one call share, beside the matrix.
struct getrf_dag {
  int* state;
  std::atomic<bool> failed = false;
  // Changed only under the lock, but waiting workers read it without the lock, hence atomic.
  std::atomic<int> tasks_done = 0;
  spin_mutex lock = {};  ///< Around the scheduler's commit and assign.
};

template <class T>
class getrf_dag_worker {
 public:
  getrf_dag_worker(const blocked_lu<T>& lu, getrf_dag& dag, int index)
      : lu_(lu), dag_(dag), index_(index) {}

  void execute() {
    if (zeb_lapack_dag1d_task_init(&index_, dag_.state, &record_) < 0) return;
    while (!dag_.failed) {
      // Read before asking the scheduler: a task committed between the answer and the wait has
      // then already changed the count, and the wait ends at once. Read afterwards, that change
      // would be missed.
      const int done_before = dag_.tasks_done;
      const int answer = commit_and_assign();
      if (answer < 0) return;
      if (answer == core::dag1d_wait) {
        // Only a finished task makes others ready, and its worker needs the lock.
        spin_until([&] { return dag_.tasks_done != done_before || dag_.failed; });
      } else {
        run_task(answer == core::dag1d_update_and_factor);
      }
    }
  }

 private:
  int commit_and_assign() {
    const std::scoped_lock hold(dag_.lock);
    const int answer = zeb_lapack_dag1d_task_commit_assign(&index_, dag_.state, &record_);
    // Here has_task_ still tells of the previous answer, so the commit of a finished task adds 1,
    // and a first call or one after a wait adds 0.
    dag_.tasks_done += has_task_;
    has_task_ = answer > core::dag1d_wait;
    return answer;
  }

  // Applies the panels in ascending order to the columns, solving before subtracting because the
  // product uses the solved rows. If the task also factors, only block_first is updated and then
  // becomes a panel itself.
  void run_task(bool factors_panel) const {
    int panel_first, panel_last, block_first, block_last;
    zeb_lapack_dag1d_task_query(&record_, &panel_first, &panel_last, &block_first, &block_last);
    const share columns = lu_.columns_of(block_first, factors_panel ? block_first : block_last);
    for (int panel = panel_first; panel <= panel_last; ++panel) {
      // The scheduler counts from 1: with nb = 64, panel 3 starts at row and column 128.
      const int i0 = (panel - 1) * lu_.nb;
      lu_.solve_with_panel(i0, columns);
      lu_.subtract_product(i0, lu_.rows_below(i0), columns, core::gemm);
    }
    if (factors_panel &&
        !lu_.factor_panel(block_first - 1, core::xgetrf_local, index_, columns.first)) {
      // Ends the other workers' loops and waits; tasks already running are completed first.
      dag_.failed = true;
    }
  }

  const blocked_lu<T>& lu_;
  getrf_dag& dag_;
  const int index_;
  core::dag1d_task_record record_{};
  bool has_task_ = false;
};

/// False if a panel kernel failed.
template <class T>
bool factor_by_workers(blocked_lu<T>& lu, int nthr, int* state) {
  const int most_blocks = lu.ask(tuning_query::blocks_in_a_task, nthr);
  constexpr int any_number_of_panels = 1000000000;
  // Takes nthr by address and may change it, so the workers are counted from it only afterwards.
  zeb_lapack_dag1d_init(&nthr, &lu.nblk, &lu.last, &most_blocks, &any_number_of_panels, state);
  // The first panel needs no update, so it is factored before any worker starts.
  if (!lu.factor_panel(0, core::getrf_local, 0, 0)) return false;

  getrf_dag dag{state};
  task_group::run_and_wait([&](task_group& workers) {
    for (int index = 0; index < nthr; ++index) {
      workers.run([&, index] { getrf_dag_worker(lu, dag, index).execute(); });
    }
  });
  return !dag.failed && lu.finish();
}

/// A = P L U.
template <class T>
void getrf(int m, int n, T* a, int lda, int* ipiv, int* info) {
  if (std::min(m, n) >= least_recursive_order) {
    getrf_recursive(m, n, a, lda, ipiv, info, top_level);
    return;
  }
  *info = 0;
  if (m <= 0 || n <= 0) return;

  blocked_lu<T> lu{m, n, a, lda, ipiv, info};
  const int nthr = zeb_serv_get_max_threads();
  if (lu.stays_serial(nthr)) return lu.factor_serially();
  if (!lu.cut_into_blocks(lu.ask(tuning_query::block_size, nthr, -2))) return lu.factor_unblocked();
  // Must outlive the workers, which share this memory through the dag's pointer.
  const scratch<int> dag1d_state = lu.allocate_dag1d_state();
  if (!dag1d_state) return lu.factor_without_scratch();
  if (!factor_by_workers(lu, nthr, dag1d_state.data())) *info = ZEB_INFO_KERNEL_FAILED;
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_GETRF(p, T, R) ZEB_DEFINE(zeb_lapack_##p##getrf, 6, zeb::lapack::getrf<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GETRF)
