/// The work buffers of the dense kernels. A thread nearly always gets the one that was last used on
/// its processor, and then takes no lock.
#pragma once

#include <sched.h>
#include <sys/mman.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

#include "zeb_core/spin_mutex.hpp"

namespace zeb::core {

class buffer_pool {
 public:
  static constexpr unsigned parking_places = 256;

  constexpr explicit buffer_pool(std::size_t buffer_bytes) : buffer_bytes_(buffer_bytes) {}

  /// When the system refuses a new buffer, this waits for one that is in use; so the caller must
  /// hold none. Null only if no buffer exists at all.
  void* take() {
    if (void* const buffer = parked_here().exchange(nullptr, std::memory_order_acquire)) {
      return buffer;
    }
    if (void* const buffer = take_spare()) return buffer;
    for (;; std::this_thread::sleep_for(std::chrono::microseconds(100))) {
      const std::scoped_lock lock(mapping_mutex_);
      if (void* const buffer = map()) return buffer;
      if (void* const buffer = take_any()) return buffer;
      if (mapped_ == 0) return nullptr;
    }
  }

  /// The buffer's first bytes may be overwritten.
  void give_back(void* buffer) {
    void* const displaced = parked_here().exchange(buffer, std::memory_order_acq_rel);
    if (displaced == nullptr) return;
    const std::scoped_lock lock(spares_mutex_);
    spares_ = new (displaced) spare{spares_};
  }

  /// Returns the buffers that nobody uses to the system.
  void unmap_idle() {
    const std::scoped_lock lock(mapping_mutex_);
    while (void* const buffer = take_any()) {
      munmap(buffer, buffer_bytes_);
      --mapped_;
    }
  }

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

  void* take_spare() {
    const std::scoped_lock lock(spares_mutex_);
    return spares_ == nullptr ? nullptr : std::exchange(spares_, spares_->next);
  }

  void* take_any() {
    for (parking_place& place : places_) {
      if (void* const buffer = place.buffer.exchange(nullptr, std::memory_order_acquire)) {
        return buffer;
      }
    }
    return take_spare();
  }

  void* map() {
    void* const buffer =
        mmap(nullptr, buffer_bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (buffer == MAP_FAILED) return nullptr;
    ++mapped_;
    return buffer;
  }

  parking_place places_[parking_places];
  std::size_t buffer_bytes_;
  spin_mutex spares_mutex_;
  spare* spares_ = nullptr;
  std::mutex mapping_mutex_;
  int mapped_ = 0;
};

}  // namespace zeb::core
