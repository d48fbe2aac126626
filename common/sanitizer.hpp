/// Tells the thread sanitizer of the order that oneTBB, which it cannot see into, gives to tasks.
///
/// A source that includes oneTBB's headers is compiled without that sanitizer's instrumentation
/// (cmake/sanitizer.cmake), or half of the scheduler's bookkeeping would show as races. So such a
/// source holds no synchronisation of its own, and marks each task's start and end by a `handover`.
#pragma once

#ifdef ZEB_THREAD_SANITIZER
#include <sanitizer/tsan_interface.h>
#endif

namespace zeb {

/// Whatever precedes a `publish` happens before whatever follows a later `observe`.
class handover {
 public:
#ifdef ZEB_THREAD_SANITIZER
  void publish() { __tsan_release(this); }
  void observe() { __tsan_acquire(this); }
#else
  void publish() {}
  void observe() {}
#endif
};

}  // namespace zeb
