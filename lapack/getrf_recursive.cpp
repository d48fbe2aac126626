/// LU factorization for the largest matrices: a graph with one task for each panel and each column
/// block to its right. The task that completes the next panel factors it at once, by a nested call
/// with narrow blocks, while the other updates still run.

#include "lapack/getrf_recursive.hpp"

#include <array>
#include <atomic>
#include <mutex>
#include <new>
#include <span>

#include "common/task_group.hpp"
#include "lapack/blocked_lu.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas/kernel_interface.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/gemm_internal.hpp"

namespace zeb::lapack {
namespace {

/// Packs each panel once for all its updates. Two handles serve the even and the odd panels.
template <class T>
class prepacked_panels {
 public:
  explicit prepacked_panels(const blocked_lu<T>& lu) : lu_(lu) {}
  ~prepacked_panels() { give_up(); }

  /// Whether panels are packed; if not, nothing else may be called.
  explicit operator bool() const { return static_cast<bool>(pack_count_); }

  /// Packing stays off if any of its memory is refused.
  void set_up() {
    pack_count_ = scratch<int>(lu_.nblk);
    if (!pack_count_) return;
    std::fill_n(pack_count_.data(), lu_.nblk, 0);
    for (; handles_ < 2; ++handles_) {
      if (manage(core::pack_create, pack_handle_[handles_]) != 0) return give_up();
    }
  }

  void pack(int panel) {
    const int i0 = panel * lu_.nb;
    const share rows = lu_.rows_below(i0);
    call(core::pack_panel, rows.count, lu_.element(rows.first, i0), lu_.element(lu_.nb, 0),
         pack_handle_[panel % 2]);
  }

  void subtract_product(int panel, share rows, share columns) const {
    call_with_update(core::pack_multiply, panel, rows, columns);
  }

  /// Counts a finished update; the last one with a panel retires it.
  void count_update(int panel, share rows, share columns) {
    std::unique_lock hold(lock_);
    const bool is_last = ++pack_count_[panel] == lu_.nblk - panel - 1;
    hold.unlock();
    if (is_last) call_with_update(core::pack_retire, panel, rows, columns);
  }

 private:
  int call(core::pack_op operation, int rows, const T* panel, T* c, void*& handle) const {
    return core::gemm_internal('N', 'N', rows, lu_.nb, lu_.nb, T{-1}, panel, lu_.lda, lu_.a,
                               lu_.lda, T{1}, c, lu_.lda, operation, &handle);
  }

  int manage(core::pack_op operation, void*& handle) const {
    return call(operation, lu_.m - lu_.nb, lu_.a, lu_.a, handle);
  }

  void call_with_update(core::pack_op operation, int panel, share rows, share columns) const {
    void* handle = pack_handle_[panel % 2];
    lu_.subtract_product(panel * lu_.nb, rows, columns, core::gemm_internal, operation, &handle);
  }

  void give_up() {
    pack_count_ = {};
    for (int i = 0; i < handles_; ++i) manage(core::pack_destroy, pack_handle_[i]);
    handles_ = 0;
  }

  const blocked_lu<T>& lu_;
  scratch<int> pack_count_;  ///< For each panel, the updates with it that are finished.
  std::mutex lock_;          ///< Guards the counts.
  std::array<void*, 2> pack_handle_{};
  int handles_ = 0;
};

/// What the tasks of one call share; lives on that call's stack.
template <class T>
struct getrf_recursive_record {
  const blocked_lu<T>& lu;
  const bool nested;
  prepacked_panels<T> prepack{lu};
  std::atomic<bool> failed = false;

  /// Factors a panel, counted from 0, and packs it.
  void factor_panel(int panel) {
    const int narrow_nb = lu.m > 12000 ? 16 : 8;
    const bool factored = nested ? lu.factor_panel(panel, core::xgetrf_local, 0, panel * lu.nb)
                                 : lu.factor_panel(panel, getrf_recursive<T>, narrow_nb);
    if (!factored) failed = true;
    if (prepack) prepack.pack(panel);
  }

  void subtract_product(int panel, share rows, share columns) const {
    if (prepack) {
      prepack.subtract_product(panel, rows, columns);
    } else {
      lu.subtract_product(panel * lu.nb, rows, columns, core::gemm);
    }
  }
};

/// The update of the next panel, which everything else waits for, in four parts of its rows.
template <class T>
void getrf_update_rows_loop(const getrf_recursive_record<T>& record, int panel, share rows,
                            share columns) {
  run_region(4, [&](int part, int nparts) {
    const share own = core::divbythreadsnb(part, nparts, rows.count, 12);
    record.subtract_product(panel, {rows.first + own.first, own.count}, columns);
  });
}

/// Applies one panel to one column block; both count from 0.
template <class T>
struct getrf_update_task {
  getrf_recursive_record<T>& record;
  core::dag1d_answer kind;
  int panel, block;
  getrf_update_task** succ;
  int nsucc = 0;
  std::atomic<int> open_predecessors = 0;

  void precede(getrf_update_task& successor) {
    succ[nsucc++] = &successor;
    ++successor.open_predecessors;
  }

  /// After a failure the tasks only release each other, so that the graph drains.
  void spawn(task_group& tasks) {
    tasks.run([this, &tasks] {
      if (!record.failed) execute();
      for (getrf_update_task* const successor : std::span(succ, nsucc)) {
        if (--successor->open_predecessors == 0) successor->spawn(tasks);
      }
    });
  }

  void execute() const {
    const blocked_lu<T>& lu = record.lu;
    const bool looks_ahead = kind == core::dag1d_update_and_factor;
    const share rows = lu.rows_below(panel * lu.nb), columns = lu.columns_of(block + 1, block + 1);
    lu.solve_with_panel(panel * lu.nb, columns);
    if (looks_ahead) {
      getrf_update_rows_loop(record, panel, rows, columns);
    } else {
      record.subtract_product(panel, rows, columns);
    }
    if (record.prepack) record.prepack.count_update(panel, rows, columns);
    if (looks_ahead && !record.failed) record.factor_panel(block);
  }
};

/// The tasks, in a row for each panel and a column for each block, and room for their successors.
template <class T>
class getrf_graph {
 public:
  using task = getrf_update_task<T>;

  explicit getrf_graph(const blocked_lu<T>& lu)
      : nblk_(lu.nblk),
        last_(lu.last),
        table_(elements(last_, nblk_)),
        successor_slots_(elements(nblk_, task_count())) {}

  /// Whether the memory was granted.
  explicit operator bool() const { return table_ && successor_slots_; }

  task& operator()(int panel, int block) const { return *at(table_.data(), nblk_, block, panel); }

  /// A task waits for the previous update of its block and for the task that factors its panel.
  void build(getrf_recursive_record<T>& record) const {
    const getrf_graph& graph = *this;
    task** slots = successor_slots_.data();
    for (int j = 0; j < last_; ++j) {
      for (int k = j + 1; k < nblk_; ++k, slots += nblk_) {
        const auto kind =
            k == j + 1 && k < last_ ? core::dag1d_update_and_factor : core::dag1d_update;
        new (&graph(j, k)) task{record, kind, j, k, slots};
        if (j == 0) continue;
        graph(j - 1, j).precede(graph(j, k));
        graph(j - 1, k).precede(graph(j, k));
      }
    }
  }

 private:
  std::size_t task_count() const { return elements(last_, std::size_t{2} * nblk_ - last_ - 1) / 2; }

  int nblk_, last_;
  scratch<task> table_;
  scratch<task*> successor_slots_;
};

/// Applies every panel but the last and factors all between the first and the last.
template <class T>
void getrf_graph_run(getrf_recursive_record<T>& record, const getrf_graph<T>& graph, int nthr) {
  graph.build(record);
  task_group::run_and_wait_on(nthr, [&](task_group& tasks) {
    for (int block = 1; block < record.lu.nblk; ++block) graph(0, block).spawn(tasks);
  });
}

template <class T>
bool pays_to_prepack(const blocked_lu<T>& lu) {
  return lu.mn() >= 8000 && zeb_blas_get_kernel_api_version() >= 2 && lu.last >= 2;
}

/// The core's scheduler hands out none of this graph's work, but it has its say on the threads.
template <class T>
int threads_for_graph(blocked_lu<T>& lu, int nthr, int* dag1d_state) {
  const int most_blocks = lu.ask(tuning_query::blocks_in_a_task, nthr);
  const int most_panels = lu.ask(tuning_query::panels_in_a_task, nthr);
  zeb_lapack_dag1d_init(&nthr, &lu.nblk, &lu.last, &most_blocks, &most_panels, dag1d_state);
  return nthr;
}

enum class outcome { factored, untouched_without_memory, kernel_failed };

template <class T>
outcome factor_by_graph(blocked_lu<T>& lu, int nthr, bool nested) {
  const scratch<int> dag1d_state = lu.allocate_dag1d_state();
  if (!dag1d_state) return outcome::untouched_without_memory;
  nthr = threads_for_graph(lu, nthr, dag1d_state.data());

  getrf_recursive_record<T> record{lu, nested};
  if (!nested && pays_to_prepack(lu)) record.prepack.set_up();
  const getrf_graph<T> graph(lu);
  if (!graph) return outcome::untouched_without_memory;

  record.factor_panel(0);
  if (!record.failed) getrf_graph_run(record, graph, nthr);
  return !record.failed && lu.finish() ? outcome::factored : outcome::kernel_failed;
}

}  // namespace

template <class T>
int getrf_recursive(int m, int n, T* a, int lda, int* ipiv, int* info, int nb) {
  *info = 0;
  if (m <= 0 || n <= 0) return 0;

  blocked_lu<T> lu{m, n, a, lda, ipiv, info};
  const bool nested = nb != top_level;
  const int nthr = zeb_serv_get_max_threads();
  if (lu.stays_serial(nthr)) {
    nested ? lu.factor_unblocked() : lu.factor_serially();
    return 0;
  }
  if (!lu.cut_into_blocks(nested ? nb : lu.ask(tuning_query::block_size, nthr))) {
    lu.factor_unblocked();
    return 0;
  }

  const outcome result = factor_by_graph(lu, nthr, nested);
  if (result == outcome::untouched_without_memory) lu.factor_without_scratch();
  if (result == outcome::kernel_failed) *info = ZEB_INFO_KERNEL_FAILED;
  return result == outcome::kernel_failed;
}

#define ZEB_INSTANTIATE(p, T, R) template int getrf_recursive(int, int, T*, int, int*, int*, int);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::lapack
