/// Work buffers that wait for their next user. A thread nearly always gets the one that was last
/// used on its processor, and then takes no lock.
#pragma once

#include <sched.h>

#include <atomic>
#include <mutex>
#include <new>
#include <utility>

#include "zeb_core/spin_mutex.hpp"

namespace zeb::core {

class buffer_pool {
 public:
  /// Null if no buffer waits but for other processors.
  void* take() {
    if (void* const buffer = parked_here().exchange(nullptr, std::memory_order_acquire)) {
      return buffer;
    }
    const std::scoped_lock lock(spares_mutex_);
    return spares_ == nullptr ? nullptr : std::exchange(spares_, spares_->next);
  }

  /// The buffer's first bytes may be overwritten.
  void give_back(void* buffer) {
    void* const displaced = parked_here().exchange(buffer, std::memory_order_acq_rel);
    if (displaced == nullptr) return;
    const std::scoped_lock lock(spares_mutex_);
    spares_ = new (displaced) spare{spares_};
  }

  static constexpr unsigned parking_places = 256;

 private:
  struct alignas(128) parking_place {
    std::atomic<void*> buffer = nullptr;
  };

  struct spare {
    spare* next;
  };

  std::atomic<void*>& parked_here() {
    return places_[static_cast<unsigned>(sched_getcpu()) % parking_places].buffer;
  }

  parking_place places_[parking_places];
  spin_mutex spares_mutex_;
  spare* spares_ = nullptr;
};

}  // namespace zeb::core
