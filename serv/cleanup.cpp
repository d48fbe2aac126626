/*
 * Keeps a fixed array of callbacks that push_cleanup fills from the front under push_lock and
 * run_cleanups empties from the back under run_lock.
 */
#include "serv/cleanup.hpp"

#include <array>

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

}  // namespace

void push_cleanup(cleanup_fn fn, void* argument) {
  if (!stack.try_push({fn, argument})) zeb_serv_exit(exit_code_stack_full);
}

void run_cleanups() {
  const core::word_lock lock(stack.run_lock);
  while (stack.count > 0) {
    // The entry is copied and the count lowered before the call, so a push from within fn may
    // reuse this slot and is run next.
    const auto [fn, argument] = stack.entries[--stack.count];
    fn(argument);
  }
}

}  // namespace zeb::serv
