/*
 * Solves in place with the supernodes of a factor, forward in ascending order and backward in
 * descending order. If the work is large enough, level_runner spreads it over the levels of the
 * elimination tree, whose nodes on one level do not depend on each other, and over groups of
 * columns. Forward, nodes share rows further up, so their products go to partial sums, one block
 * for each leaf, which the nodes above collect before they solve. Backward needs no such sums. If
 * the work is small or memory is refused, the calling thread does it all with the caller's work
 * array.
 */
#include "core/direct_solver/solve/sweep.hpp"

#include <algorithm>
#include <atomic>

#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/tree_levels.hpp"

namespace zeb::direct_solver {
namespace {

/// Below so many multiplications a sweep is over before the other threads have woken.
constexpr offset least_parallel_work = 50'000;

template <class T>
void forward_serially(const sweep<T>& job, supernode_range range, vectors<T> x, T* work,
                      const rows_beyond<T>& beyond) {
  // A supernode can be solved only when the products of all earlier ones have reached its rows,
  // hence the ascending order. Its own products then go to the rows below, or to the sums for
  // those that lie beyond.
  for (int number = range.first; number <= range.last; ++number) {
    const supernode_view<T> s = job.factor.supernode(number);
    solve_block_forward(job.kind, s, x, arithmetic_for(x), job.blocks);
    if (s.below() == 0) continue;
    update_rows_below(job.factor.layout, s, forward_block(job.kind, s), x, work, arithmetic_for(x),
                      beyond);
  }
}

template <class T>
void backward_serially(const sweep<T>& job, supernode_range range, vectors<T> x, T* work) {
  for (int number = range.last; number >= range.first; --number) {
    const supernode_view<T> s = job.factor.supernode(number);
    // The rows below belong to later supernodes and are final by now; their part must be taken off
    // before the diagonal block is solved.
    fold_rows_below(job.factor.layout, s, backward_block(job.kind, s), x, work, arithmetic_for(x));
    solve_block_backward(job.kind, s, x, arithmetic_for(x), job.blocks);
  }
}

/// One node of a level, for one group of columns.
struct sweep_task {
  supernode_range node;
  share leaves, columns;
};

/// The tree cut down to a range, and the threads that go through its levels.
class level_runner {
 public:
  level_runner(const factor_structure& structure, supernode_range range, int columns, int threads)
      : structure_(structure), range_(range), columns_(columns), threads_(threads) {}

  int levels() const { return tree_levels_of(structure_.parts); }

  bool is_worth_it(const factor_layout& layout) const {
    if (threads_ < 2) return false;
    // Supernodes count from 1 and super_start from 0, so the range 3 to 5 runs from super_start[2]
    // up to super_start[5].
    const offset values = layout.l_start_of(layout.super_start[range_.last]) -
                          layout.l_start_of(layout.super_start[range_.first - 1]);
    int busy_leaves = 0;
    for (int leaf = 0; leaf < structure_.parts; ++leaf) busy_leaves += !node(0, leaf).empty();
    // Nodes can run side by side if two leaves have work, or if the range reaches past the leaves
    // of a tree that has more than one node above them. Failing that, only groups of columns can.
    const bool spans_nodes =
        busy_leaves > 1 || (structure_.parts > 2 && range_.last >= first_inner());
    return values * columns_ >= least_parallel_work && (spans_nodes || groups_at(levels() - 1) > 1);
  }

  /// The first supernode whose rows get their products through partial sums. Those of a leaf have
  /// only one writer, so it updates them in x even beyond the range, unless it must keep to that.
  int first_summed(bool keeps_to_range) const {
    const int first_shared = std::max(first_inner(), range_.first);
    // If the leaves end at supernode 12, the sums start at 13. For a range of 5 to 10 that must
    // keep to itself they start at 11, so nothing behind the range is written in x.
    return keeps_to_range ? std::min(first_shared, range_.last + 1) : first_shared;
  }

  /// Calls body(task, thread) for the tasks of a level.
  template <class Body>
  void run(int level, Body body) const {
    // With 8 leaves, 8 threads and 12 columns, level 2 has 2 nodes and 3 groups, so 6 tasks. Task
    // 4 is then node 1 with the second group of columns.
    const int groups = groups_at(level), tasks = (structure_.parts >> level) * groups;
    std::atomic<int> next = 0;
    core::run_sections(std::min(threads_, tasks), [&](int thread, int) {
      for (int task; (task = next++) < tasks;) {
        const int index = task / groups;
        body(sweep_task{node(level, index), leaves_below(level, index),
                        balanced_share(task % groups, groups, columns_)},
             thread);
      }
    });
  }

 private:
  int first_inner() const {
    return tree_node(structure_.ddist.data(), structure_.parts, structure_.parts - 1).last + 1;
  }

  supernode_range node(int level, int index) const {
    // Node 3 of level 1 starts at leaf 6. Cutting it to the range may leave it empty, with first
    // beyond last.
    const supernode_range whole =
        tree_node(structure_.ddist.data(), structure_.parts, index << level, level);
    return {std::max(whole.first, range_.first), std::min(whole.last, range_.last)};
  }

  /// Near the root there are fewer nodes than threads, and the columns make up for that.
  int groups_at(int level) const {
    constexpr int least_columns = 4;
    // The division gives 0 when there are more nodes than threads, or fewer than 4 columns; one
    // group is the least.
    return std::max(1, std::min(threads_ / (structure_.parts >> level), columns_ / least_columns));
  }

  const factor_structure& structure_;
  supernode_range range_;
  int columns_, threads_;
};

/// The work arrays of all threads; empty if the sweep is to run serially.
template <class T>
class thread_work {
 public:
  thread_work(const sweep<T>& job, const level_runner& runner)
      : size_(elements(job.structure.tallest_panel, job.x.count)) {
    // A refusal leaves the array empty instead of throwing, and the sweep then runs serially.
    if (runner.is_worth_it(job.factor.layout)) all_ = array<T>::if_granted(size_ * job.threads);
  }

  explicit operator bool() const { return static_cast<bool>(all_); }
  T* of(int thread) const { return all_.data() + thread * size_; }

 private:
  std::size_t size_;
  array<T> all_;
};

/// False if it has left the sweep to the calling thread.
template <class T>
bool forward_by_levels(const sweep<T>& job, const rows_beyond<T>& beyond) {
  const level_runner runner(job.structure, job.range, job.x.count, job.threads);
  const thread_work<T> work(job, runner);
  if (!work) return false;

  const factor_layout& layout = job.factor.layout;
  const int parts = job.structure.parts;
  // Separate sums from the caller mean that rows beyond the range must not change in x.
  const int first_summed = runner.first_summed(beyond.sums.data != job.x.data);
  const int origin = layout.first_row_of(layout.super_start[first_summed - 1]);
  const int rows = job.structure.nrows - origin;
  const auto blocks = array<T>::if_granted(elements(rows, job.x.count) * parts);
  // Nothing in x has changed up to here, so the serial sweep can still take over.
  if (!blocks) return false;
  const part_vectors<T> sums{blocks.data(), rows, origin, job.x.count};

  for (int level = 0; level < runner.levels(); ++level) {
    runner.run(level, [&](const sweep_task& task, int thread) {
      const vectors<T> x = job.x.columns(task.columns);
      const share own = rows_of(layout, task.node);
      const rows_beyond<T> above =
          sums.beyond(task.leaves.first, std::max(own.end(), origin), task.columns);
      if (level == 0) {
        // Even a leaf without work clears its block, because the nodes above add up the blocks of
        // all leaves below them.
        std::fill_n(above.sums.data, elements(rows, x.count), T{0});
      } else if (!own.empty()) {
        // This must come before the solve, as these rows still lack the products of the levels
        // below.
        sums.collect(task.leaves, own, x.from_row(own.first), task.columns.first);
      }
      forward_serially(job, task.node, x, work.of(thread), above);
    });
  }

  // Rows before origin are in x already, and those before beyond.first_row belong to the range.
  // What is left goes to the caller's sums, or to x if there are none.
  const int first = std::max({beyond.first_row, beyond.origin, origin});
  const share received{first, job.structure.nrows - first};
  sums.collect({0, parts}, received, beyond.sums.from_row(received.first - beyond.origin));
  return true;
}

}  // namespace

template <class T>
void sweep<T>::forward(vectors<T> beyond, int origin) const {
  if (range.empty() || x.count < 1) return;
  const int end_row = rows_of(factor.layout, range).end();
  const bool has_sums = beyond.data != nullptr;
  // Without sums from the caller, x itself receives the products beyond the range, with its rows
  // counted from 0.
  const rows_beyond<T> target{end_row, has_sums ? beyond : x, has_sums ? origin : 0};
  if (!forward_by_levels(*this, target)) forward_serially(*this, range, x, work, target);
}

template <class T>
void sweep<T>::backward() const {
  if (range.empty() || x.count < 1) return;
  const level_runner runner(structure, range, x.count, threads);
  const thread_work<T> own_work(*this, runner);
  if (!own_work) return backward_serially(*this, range, x, work);
  // From the root down, each node reads only rows that earlier levels have finished and changes
  // only its own, so the tasks of a level can share x.
  for (int level = runner.levels() - 1; level >= 0; --level) {
    runner.run(level, [&](const sweep_task& task, int thread) {
      backward_serially(*this, task.node, x.columns(task.columns), own_work.of(thread));
    });
  }
}

#define ZEB_INSTANTIATE(p, T, R) template struct sweep<T>;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
