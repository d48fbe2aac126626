/// Tasks that start other tasks: the graphs of the factorizations.
///
///   task_group::run_and_wait([&](task_group& tasks) { tasks.run([&] { ... }); });
///
/// A group is isolated like a region. No task may wait for one that has not been started.
#pragma once

#include <cstddef>
#include <new>
#include <type_traits>

namespace zeb {

/// What a task does, with its captures inside it: std::function takes memory for them, and a task
/// that is refused it has no way to say so.
template <class... Arguments>
class task_body {
 public:
  template <class Body>
  task_body(const Body& body)
      : call_([](const void* captures, Arguments... arguments) {
          (*std::launder(static_cast<const Body*>(captures)))(arguments...);
        }) {
    static_assert(std::is_trivially_copyable_v<Body>);
    static_assert(sizeof(Body) <= sizeof captures_ && alignof(Body) <= alignof(void*));
    new (captures_) Body(body);
  }

  void operator()(Arguments... arguments) const { call_(captures_, arguments...); }

 private:
  void (*call_)(const void* captures, Arguments... arguments);
  alignas(void*) std::byte captures_[48] = {};
};

class task_group {
 public:
  /// Calls `root` on the calling thread and returns when every task of the group has finished.
  static void run_and_wait(const task_body<task_group&>& root) noexcept;

  /// The same with at most so many threads at work on the group.
  static void run_and_wait_on(int threads, const task_body<task_group&>& root) noexcept;

  /// Starts a task; for the root and for other tasks of the group.
  void run(const task_body<>& task) noexcept;

 private:
  struct state;
  explicit task_group(state& shared) : state_(shared) {}

  state& state_;
};

}  // namespace zeb
