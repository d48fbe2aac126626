/// The clean-up stack, and what happens when the library is loaded and unloaded.
///
/// The loader itself looks for the core beside the layer first and binds its functions on their
/// first call; CMakeLists.txt asks for both.

#include "serv/cleanup.hpp"

#include <array>

#include "common/scheduler.hpp"
#include "platform/library.hpp"
#include "zeb_core/serv.hpp"

namespace zeb::serv {
namespace {

constexpr int exit_code_stack_full = 3;

struct cleanup_stack {
  struct entry {
    cleanup_fn fn;
    void* argument;
  };

  std::array<entry, 8> entries{};
  int count = 0;
  /// Two words, so that an entry may push another.
  int push_lock = 0, run_lock = 0;

  bool try_push(entry added) {
    const core::word_lock lock(push_lock);
    if (count == std::ssize(entries)) return false;
    entries[count++] = added;
    return true;
  }
};

constinit cleanup_stack stack;
constinit bool process_is_ending = false;

/// A static object is destroyed before `on_unload` when the process ends, and after it when the
/// library is unloaded. That holds only for an object made once the program runs, not for one made
/// while a library that the program links is loaded.
void watch_for_end_of_process() {
  static const struct witness {
    ~witness() { process_is_ending = true; }
  } end_of_process;
}

/// oneTBB's workers outlive the layer, so their code must too.
__attribute__((constructor)) void on_load() { platform::keep_loaded(scheduler_code_address()); }

__attribute__((destructor)) void on_unload() {
  if (stack.count > 0 && !process_is_ending) run_cleanups();
}

}  // namespace

void push_cleanup(cleanup_fn fn, void* argument) {
  watch_for_end_of_process();
  if (!stack.try_push({fn, argument})) zeb_serv_exit(exit_code_stack_full);
}

void run_cleanups() {
  const core::word_lock lock(stack.run_lock);
  while (stack.count > 0) {
    const auto [fn, argument] = stack.entries[--stack.count];
    fn(argument);
  }
}

}  // namespace zeb::serv
