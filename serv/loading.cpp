/// What happens when the library is loaded and unloaded.
///
/// The loader itself looks for the core beside the layer first and binds its functions on their
/// first call; CMakeLists.txt asks for both.

#include <chrono>
#include <thread>

#include "common/scheduler.hpp"
#include "platform/library.hpp"
#include "serv/cleanup.hpp"

namespace zeb::serv {
namespace {

/// The worker that ends a region wakes the caller a few instructions before it leaves our code, and
/// may lose its processor just then. oneTBB offers no way to wait for it.
constexpr std::chrono::milliseconds time_for_workers_to_leave{50};

/// Whether `on_unload` is called because the process ends.
constinit bool stays_until_the_end = false;

/// In a library that was loaded late, a static object is destroyed before `on_unload` when the
/// process ends, and after it when the library is unloaded.
const struct witness {
  ~witness() { stays_until_the_end = true; }
} end_of_process;

__attribute__((constructor)) void on_load() {
  stays_until_the_end = platform::is_loaded_with_program("zeb_serv_get_thread_layer");
  // oneTBB's workers outlive the layer, so their own code must too.
  platform::keep_loaded(scheduler_code_address());
}

__attribute__((destructor)) void on_unload() {
  if (stays_until_the_end) return;
  run_cleanups();
  std::this_thread::sleep_for(time_for_workers_to_leave);
}

}  // namespace
}  // namespace zeb::serv
