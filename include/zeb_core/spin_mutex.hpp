/// A lock for a few instructions, where going to sleep would cost more than the work it guards.
#pragma once

#include <atomic>

#include "zeb_core/serv.hpp"

namespace zeb {

class spin_mutex {
 public:
  void lock() {
    while (held_.exchange(true, std::memory_order_acquire)) wait_until_free();
  }

  void unlock() { held_.store(false, std::memory_order_release); }

 private:
  /// A wait that outlasts the pauses means that the holder has lost its processor.
  void wait_until_free() const {
    for (int pauses_left = 500; held_.load(std::memory_order_relaxed);) {
      if (pauses_left > 0) {
        --pauses_left;
        __builtin_ia32_pause();
      } else {
        zeb_serv_thread_yield();
      }
    }
  }

  std::atomic<bool> held_ = false;
};

}  // namespace zeb
