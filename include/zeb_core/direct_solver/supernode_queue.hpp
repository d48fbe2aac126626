/// The schedule of the task queue and of the core's factor engine: workers draw supernodes from one
/// counter, and wait for each descendant as they need it.
///
/// Supernodes leave the queue in dependency order, so whoever is waited for has been taken by a
/// worker that is running. The workers need not run at the same time; one alone does everything.
#pragma once

#include <atomic>
#include <climits>
#include <cstdlib>
#include <mutex>
#include <span>

#include "zeb_core/array.hpp"
#include "zeb_core/direct_solver/supernode_step.hpp"
#include "zeb_core/spin_wait.hpp"

namespace zeb::direct_solver {

constexpr supernode_range all_supernodes = {1, INT_MAX};

/// What the workers of all passes leave behind.
class queue_result {
 public:
  /// 0, or the first failure: a column of the caller's, -1 for any other pivot, -2 for memory.
  int status() const { return status_.load(std::memory_order_relaxed); }
  const pivot_counts& counts() const { return counts_; }

  void publish(int failure) {
    int none = 0;
    status_.compare_exchange_strong(none, failure, std::memory_order_relaxed);
  }

  void add(const pivot_counts& counts) {
    const std::lock_guard lock(mutex_);
    counts_ += counts;
  }

 private:
  std::atomic<int> status_ = 0;
  std::mutex mutex_;
  pivot_counts counts_;
};

struct queue_pass {
  std::span<const int> order;  ///< Descendants first; signs are ignored.
  /// Is raised from 0 for each supernode that is factored. Those before `first_awaited` count as
  /// finished without it.
  int* ready;
  int first_awaited = 1;

  bool loads = true;
  supernode_range descendants = all_supernodes;  ///< Those whose updates are applied.
  int first_unfactored = INT_MAX;                ///< From here on supernodes are only updated.
};

/// The memory of one worker; ask it before use.
template <class T>
class step_memory {
 public:
  explicit step_memory(const factorization<T>& job)
      : update_buffer_(array<T>::if_granted(job.update_buffer_size())),
        row_map_(array<int>::if_granted(job.matrix.n)),
        rel_index_(array<int>::if_granted(job.matrix.n)) {}

  explicit operator bool() const { return update_buffer_ && row_map_ && rel_index_; }

  step_workspace<T> workspace() const {
    return {update_buffer_.data(), row_map_.data(), rel_index_.data()};
  }

 private:
  array<T> update_buffer_;
  array<int> row_map_, rel_index_;
};

template <class T>
class supernode_queue {
 public:
  supernode_queue(const factorization<T>& job, const queue_pass& pass, queue_result& result)
      : job_(job), pass_(pass), result_(result) {}

  /// Is one worker, until the queue is empty or any worker has failed. It hands the view of each
  /// supernode that is only updated to `on_unfactored`.
  template <class Visitor>
  void work(Visitor on_unfactored) {
    const step_memory<T> memory(job_);
    if (!memory) return result_.publish(ZEB_KIV_NO_MEMORY);
    supernode_step<T> step(job_, memory.workspace());
    pivot_counts counts;
    for (int supernode; (supernode = take()) != 0 && assemble(step, supernode);) {
      if (supernode >= pass_.first_unfactored) {
        on_unfactored(step.target());
      } else if (!factor(step, supernode, counts)) {
        break;
      }
    }
    result_.add(counts);
  }

 private:
  /// 0 when none is left.
  int take() {
    const std::size_t item = next_item_.fetch_add(1, std::memory_order_relaxed);
    return item < pass_.order.size() ? std::abs(pass_.order[item]) : 0;
  }

  bool has_failed() const { return result_.status() != 0; }

  std::atomic_ref<int> ready_count(int supernode) const {
    return std::atomic_ref(pass_.ready[supernode - 1]);
  }

  bool await(int descendant) const {
    if (descendant < pass_.first_awaited) return true;
    spin_until([&] {
      return ready_count(descendant).load(std::memory_order_acquire) != 0 || has_failed();
    });
    return !has_failed();
  }

  /// Loads and updates; false if any worker has failed.
  bool assemble(supernode_step<T>& step, int supernode) const {
    step.begin(supernode);
    if (job_.diagonal_flag == 1) step.keep_matrix_diagonal();
    if (pass_.loads) step.load();
    int status = 0;
    step.apply_updates(pass_.descendants, status, [this](int other) { return await(other); });
    if (status != 0) result_.publish(-1);
    return !has_failed();
  }

  /// A failure is published before the supernode is ready, lest an ancestor fail on its remains and
  /// report another column.
  bool factor(const supernode_step<T>& step, int supernode, pivot_counts& counts) const {
    int status = 0;
    step.factor(counts, status);
    if (status != 0) result_.publish(step.error_of(status));
    ready_count(supernode).fetch_add(1, std::memory_order_release);
    if (status == 0 && job_.diagonal_flag == 1) step.keep_factor_diagonal();
    return status == 0;
  }

  const factorization<T>& job_;
  const queue_pass& pass_;
  queue_result& result_;
  alignas(64) std::atomic<std::size_t> next_item_ = 0;
};

}  // namespace zeb::direct_solver
