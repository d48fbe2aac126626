/// The task graph of the QR factorization. Task (i, j) applies panel i to column block j. It waits
/// for task (i - 1, j), and for the look-ahead task (i - 1, i), which goes on to factor panel i
/// while the rest of its row is still at work.

#include <algorithm>
#include <atomic>
#include <optional>

#include "common/spin_wait.hpp"
#include "common/task_group.hpp"
#include "lapack/qr/geqrf.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::lapack {
namespace {

/// Holds one of the slot workspaces while it lives.
template <class T>
class claimed_slot {
 public:
  /// The holder of a slot is running and frees it without the lock, so the search ends.
  explicit claimed_slot(const geqrf_record<T>& record) : record_(record) {
    const std::scoped_lock lock(*record.slot_search);
    for (backoff wait; taken().load(std::memory_order_acquire) != 0;) {
      index_ = (index_ + 1) % record.nthr;
      if (index_ == 0) wait();
    }
    taken().store(1, std::memory_order_relaxed);
  }
  ~claimed_slot() { taken().store(0, std::memory_order_release); }

  claimed_slot(const claimed_slot&) = delete;
  claimed_slot& operator=(const claimed_slot&) = delete;

  T* workspace() const {
    return record_.slot_workspaces + index_ * elements(record_.ldwork, record_.nb);
  }

 private:
  std::atomic_ref<int> taken() const { return std::atomic_ref(record_.slot_table[index_]); }

  const geqrf_record<T>& record_;
  int index_ = 0;
};

template <class T>
void update(const geqrf_record<T>& record, int panel, share columns) {
  const claimed_slot slot(record);
  const thread_override serial(1);
  const int first = panel * record.nb;
  core::larfb('L', 'C', 'F', 'C', record.m - first, columns.count, record.nb,
              at(record.a, record.lda, first, first), record.lda, record.t_of(first), record.ldt,
              at(record.a, record.lda, first, columns.first), record.lda, slot.workspace(),
              record.ldwork);
}

/// A large matrix that is neither tall nor wide gives each panel a graph of its own.
template <class T>
void factor_ahead(const geqrf_record<T>& record, share columns) {
  const int m = record.m, n = record.n, first = columns.first;
  if (record.mode == geqrf_mode::whole_matrix && std::max(m, n) >= 1000 && n >= m / 6 &&
      m >= n / 6) {
    int info = 0;
    geqrf_driver(m - first, columns.count, at(record.a, record.lda, first, first), record.lda,
                 record.tau + first, record.t_of(first), record.lwork, info,
                 geqrf_mode::panel_with_t, record.ldt);
  } else {
    factor_panel(record, columns, record.panel_workspace, record.panel_lwork);
  }
}

struct geqrf_lookahead_task {
  int panel, block;
};

template <class T>
struct graph {
  const geqrf_record<T>& record;
  geqrf_graph_size size;
  int* open_predecessors;
  task_group& tasks;

  /// The last panel is left to the driver, so the last row has no such task.
  bool looks_ahead(geqrf_lookahead_task task) const {
    return task.block == task.panel + 1 && task.block < size.panels;
  }

  void spawn(geqrf_lookahead_task task) const {
    tasks.run([this, task] { run_from(task); });
  }

  /// Runs a task, and at once any look-ahead task that this makes ready.
  void run_from(std::optional<geqrf_lookahead_task> task) const {
    for (; task; task = release_successors(*task)) {
      const share columns = nth_block(task->block, record.nb, record.n);
      update(record, task->panel, columns);
      if (looks_ahead(*task)) factor_ahead(record, columns);
    }
  }

  /// Spawns the successors that become ready, except a look-ahead task, which it returns.
  std::optional<geqrf_lookahead_task> release_successors(geqrf_lookahead_task done) const {
    const int panel = done.panel + 1;
    if (panel == size.panels) return {};
    const share blocks =
        looks_ahead(done) ? share{panel + 1, size.blocks - panel - 1} : share{done.block, 1};
    std::optional<geqrf_lookahead_task> held_back;
    for (int block = blocks.first; block < blocks.end(); ++block) {
      if (--std::atomic_ref(*at(open_predecessors, size.blocks, block, panel)) > 0) continue;
      const geqrf_lookahead_task ready{panel, block};
      if (looks_ahead(ready)) {
        held_back = ready;
      } else {
        spawn(ready);
      }
    }
    return held_back;
  }
};

}  // namespace

template <class T>
void run_lookahead_graph(const geqrf_record<T>& record, geqrf_graph_size size, int* task_table) {
  std::fill_n(task_table, size.blocks, 0);
  std::fill_n(task_table + size.blocks, elements(size.panels - 1, size.blocks), 2);
  // Outside the root, because the tasks outlive it.
  std::optional<graph<T>> running;
  task_group::run_and_wait([&](task_group& tasks) {
    running.emplace(graph<T>{record, size, task_table, tasks});
    // Other threads steal from the front, where the blocks lie that are needed soonest.
    for (int block = 2; block < size.blocks; ++block) running->spawn({0, block});
    running->run_from({{0, 1}});
  });
}

#define ZEB_INSTANTIATE_GRAPH(p, T, R) \
  template void run_lookahead_graph(const geqrf_record<T>&, geqrf_graph_size, int*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_GRAPH)

}  // namespace zeb::lapack
