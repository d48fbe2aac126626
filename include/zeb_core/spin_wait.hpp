/// Waiting for another thread that is certain to be running.
#pragma once

#include "zeb_core/serv.hpp"

/// Non-zero if a thread that waited has just lost its processor to another program for long. Work
/// whose threads wait for each other is then done sooner by one of them.
ZEB_DECLARE(int zeb_serv_is_crowded())

namespace zeb {

/// One round of a spin wait for each call: pauses at first, and yields once the wait grows long.
class backoff {
 public:
  explicit backoff(int spin_limit = 5000) : pauses_left_(spin_limit) {}

  void operator()() {
    if (pauses_left_ > 0) {
      --pauses_left_;
      __builtin_ia32_pause();
    } else {
      zeb_serv_thread_yield();
    }
  }

 private:
  int pauses_left_;
};

template <class Condition>
void spin_until(Condition holds, backoff wait = backoff{}) {
  while (!holds()) wait();
}

}  // namespace zeb
