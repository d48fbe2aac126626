#include <atomic>
#include <thread>

#include "zeb_core/serv.hpp"

void zeb_serv_lock(int* word) noexcept {
  const std::atomic_ref held(*word);
  while (held.exchange(1, std::memory_order_acquire) != 0) held.wait(1, std::memory_order_relaxed);
}

void zeb_serv_unlock(int* word) noexcept {
  const std::atomic_ref held(*word);
  held.store(0);
  held.notify_one();
}

void zeb_serv_thread_yield() noexcept { std::this_thread::yield(); }

void zeb_serv_inspector_suppress() noexcept {}
void zeb_serv_inspector_unsuppress() noexcept {}
