/// Thread control for C++.
#pragma once

#include "zeb/serv.h"

namespace zeb {

/// Sets the calling thread's override while it lives. A task holds one of 1 around whatever might
/// open a region of its own.
class thread_override {
 public:
  explicit thread_override(int threads) : previous_(zeb_serv_set_num_threads_local(threads)) {}
  ~thread_override() { zeb_serv_set_num_threads_local(previous_); }

  thread_override(const thread_override&) = delete;
  thread_override& operator=(const thread_override&) = delete;

 private:
  int previous_;
};

}  // namespace zeb
