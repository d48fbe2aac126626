/// Tasks that start other tasks: the graphs of the factorizations.
///
///   task_group::run_and_wait([&](task_group& tasks) { tasks.run([&] { ... }); });
///
/// A group is isolated like a region. No task may wait for one that has not been started.
#pragma once

#include <functional>

namespace zeb {

class task_group {
 public:
  /// Calls `root` on the calling thread and returns when every task of the group has finished.
  static void run_and_wait(const std::function<void(task_group&)>& root) noexcept;

  /// The same with at most so many threads at work on the group.
  static void run_and_wait_on(int threads, const std::function<void(task_group&)>& root) noexcept;

  /// Starts a task; for the root and for other tasks of the group.
  void run(std::function<void()> task) noexcept;

 private:
  struct state;
  explicit task_group(state& shared) : state_(shared) {}

  state& state_;
};

}  // namespace zeb
