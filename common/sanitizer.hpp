/// Tells the thread sanitizer of the order that oneTBB, which it cannot see into, gives to tasks.
#pragma once

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace zeb {

/// Whatever precedes a `publish` happens before whatever follows a later `observe`.
class handover {
 public:
#ifdef __SANITIZE_THREAD__
  void publish() { __tsan_release(this); }
  void observe() { __tsan_acquire(this); }
#else
  void publish() {}
  void observe() {}
#endif
};

}  // namespace zeb
