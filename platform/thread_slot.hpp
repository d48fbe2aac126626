/// An int for each thread, 0 at first, in storage that is taken from the system and given back.
#pragma once

#include <pthread.h>

#include <cstdint>

namespace zeb::platform {

class thread_slot {
 public:
  /// False when the system has no slot left.
  bool allocate() { return pthread_key_create(&key_, nullptr) == 0; }
  void release() { pthread_key_delete(key_); }

  int get() const {
    return static_cast<int>(reinterpret_cast<std::intptr_t>(pthread_getspecific(key_)));
  }
  void set(int value) { pthread_setspecific(key_, reinterpret_cast<void*>(std::intptr_t{value})); }

 private:
  pthread_key_t key_{};
};

}  // namespace zeb::platform
