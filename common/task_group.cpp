#include "common/task_group.hpp"

#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include <utility>

#include "common/sanitizer.hpp"

namespace zeb {

struct task_group::state {
  tbb::task_group_context context{tbb::task_group_context::isolated};
  tbb::task_group tasks{context};
  handover start, finish;
};

void task_group::run_and_wait(const std::function<void(task_group&)>& root) noexcept {
  tbb::this_task_arena::isolate([&] {
    state shared;
    task_group group(shared);
    root(group);
    shared.tasks.wait();
    shared.finish.observe();
  });
}

void task_group::run(std::function<void()> task) noexcept {
  state_.start.publish();
  state_.tasks.run([&shared = state_, body = std::move(task)] {
    shared.start.observe();
    body();
    shared.finish.publish();
  });
}

}  // namespace zeb
