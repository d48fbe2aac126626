/*
 * Runs a set of tasks that may grow while it runs. Its state lies on the stack of the thread that
 * waits, and tasks hold references to it, which stay valid because the wait ends only after the
 * last task.
 */
#include "common/task_group.hpp"

#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include "common/sanitizer.hpp"

namespace zeb {

struct task_group::state {
  // Declared before `tasks`, which is constructed from it.
  tbb::task_group_context context{tbb::task_group_context::isolated};
  tbb::task_group tasks{context};
  handover start, finish;

  struct member {
    state& group;
    task_body<> body;

    void operator()() const {
      group.start.observe();
      body();
      group.finish.publish();
    }
  };
};

void task_group::run_and_wait(const task_body<task_group&>& root) noexcept {
  tbb::this_task_arena::isolate([&] {
    state shared;
    task_group group(shared);
    root(group);
    shared.tasks.wait();
    shared.finish.observe();
  });
}

void task_group::run_and_wait_on(int threads, const task_body<task_group&>& root) noexcept {
  // The current arena already keeps within the limit.
  if (threads >= tbb::this_task_arena::max_concurrency()) return run_and_wait(root);
  tbb::task_arena(threads).execute([&] { run_and_wait(root); });
}

void task_group::run(const task_body<>& task) noexcept {
  state_.start.publish();
  state_.tasks.run(state::member{state_, task});
}

}  // namespace zeb
