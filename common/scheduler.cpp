/*
 * Passes questions about thread count, arena slot and library address straight to oneTBB, and
 * keeps no state of its own.
 */
#include "common/scheduler.hpp"

#include <oneapi/tbb/info.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/version.h>

namespace zeb {

int scheduler_default_threads() noexcept { return tbb::info::default_concurrency(); }

int scheduler_slot_of_this_thread() noexcept {
  return tbb::this_task_arena::current_thread_index();
}

const void* scheduler_code_address() noexcept {
  return reinterpret_cast<const void*>(&TBB_runtime_version);
}

}  // namespace zeb
