#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "zeb_core/serv.hpp"
#include "zeb_core/spin_wait.hpp"

namespace {

/// On the clock of zeb_serv_dsecnd.
constinit std::atomic<double> crowded_until = 0;

}  // namespace

void zeb_serv_lock(int* word) noexcept {
  const std::atomic_ref held(*word);
  while (held.exchange(1, std::memory_order_acquire) != 0) held.wait(1, std::memory_order_relaxed);
}

void zeb_serv_unlock(int* word) noexcept {
  const std::atomic_ref held(*word);
  held.store(0);
  held.notify_one();
}

int zeb_serv_is_crowded() noexcept {
  return zeb_serv_dsecnd() < crowded_until.load(std::memory_order_relaxed);
}

/// A yield takes a microsecond, but beside a busy program a whole time slice, which is 3 ms or
/// more. A sleeper is woken ahead of such a program.
void zeb_serv_thread_yield() noexcept {
  // On a free machine a yield rarely takes half of that.
  constexpr double least_slice = 1e-3;
  // In lost times: to look again may cost a slice.
  constexpr int believed_for = 20;
  // Beyond that it was the process that stood still, and the processors may be free since.
  constexpr double longest_loss = 0.1;
  if (zeb_serv_is_crowded()) return std::this_thread::sleep_for(std::chrono::microseconds(20));
  const double start = zeb_serv_dsecnd();
  std::this_thread::yield();
  const double end = zeb_serv_dsecnd(), lost = std::min(end - start, longest_loss);
  if (lost > least_slice) crowded_until = end + believed_for * lost;
}

void zeb_serv_inspector_suppress() noexcept {}
void zeb_serv_inspector_unsuppress() noexcept {}
