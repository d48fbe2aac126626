/// How many threads a driver plans for: the calling thread's override, or one for each core.

#include <atomic>

#include "platform/thread_slot.hpp"
#include "serv/cleanup.hpp"
#include "serv/topology.hpp"
#include "zeb/serv.h"
#include "zeb_core/serv.hpp"

namespace zeb::serv {
namespace {

/// The overrides of all threads. While the system refuses a slot no thread has one, and every call
/// asks again.
class thread_override_slot {
 public:
  // Without a slot the answer is 0, which max_threads() takes as no override.
  int get() { return ready() ? slot_.get() : 0; }

  // Gives back the calling thread's previous value, so that a caller can restore it with a second
  // call. Without a slot the new value is dropped and 0 comes back. No range is checked here;
  // max_threads() ignores anything below 1.
  int exchange(int threads) {
    if (!ready()) return 0;
    const int previous = slot_.get();
    slot_.set(threads);
    return previous;
  }

 private:
  // The acquire pairs with the release store in allocate(): a thread that reads true may use the
  // slot without taking the lock.
  bool ready() { return allocated_.load(std::memory_order_acquire) || allocate(); }

  bool allocate() {
    const core::word_lock lock(lock_);
    // Another thread may have allocated while this one waited for the lock. A second allocation
    // would overwrite the first slot.
    if (allocated_) return true;
    if (!slot_.allocate()) return false;
    allocated_.store(true, std::memory_order_release);
    push_cleanup(release, this);
    return true;
  }

  // The exchange lets one caller free the slot for each allocation. A later ready() finds the flag
  // false, allocates afresh and registers the cleanup again.
  static void release(void* record) {
    auto& self = *static_cast<thread_override_slot*>(record);
    if (self.allocated_.exchange(false)) self.slot_.release();
  }

  platform::thread_slot slot_;
  int lock_ = 0;
  std::atomic<bool> allocated_ = false;
};

/// The topology as the first query found it.
class topology_cache {
 public:
  const topology& get() {
    if (need_detection_.load(std::memory_order_acquire)) fill();
    return counts_;
  }

 private:
  void fill() {
    const core::word_lock lock(lock_);
    // Threads that queued behind the first one leave here, so detection runs once.
    if (!need_detection_) return;
    // The processes per node are settled at the same moment.
    zeb_serv_mpi_get_ppn();
    counts_ = detect_topology(platform::get_affinity_masks());
    // Stored last: get() reads the counts without the lock as soon as it sees false.
    need_detection_.store(false, std::memory_order_release);
  }

  topology counts_;
  int lock_ = 0;
  std::atomic<bool> need_detection_ = true;
};

constinit thread_override_slot overrides;
constinit topology_cache machine;

int max_threads() {
  if (const int threads = overrides.get(); threads > 0) return threads;
  const topology& counts = machine.get();
  // The division in cores_per_package() rounds down. Two packages with 16 cores in all give 2 * 8
  // = 16, but with 7 cores they give 2 * 3 = 6.
  return counts.packages * counts.cores_per_package();
}

}  // namespace
}  // namespace zeb::serv

using zeb::serv::machine;
using zeb::serv::overrides;

int zeb_serv_get_max_threads() noexcept { return zeb::serv::max_threads(); }
int zeb_serv_zeb_get_max_threads() noexcept { return zeb::serv::max_threads(); }

int zeb_serv_set_num_threads_local(int n) noexcept { return overrides.exchange(n); }
int zeb_serv_zeb_set_num_threads_local(int n) noexcept { return overrides.exchange(n); }

int zeb_serv_get_ncpus() noexcept { return machine.get().packages; }
int zeb_serv_get_ncorespercpu() noexcept { return machine.get().cores_per_package(); }
int zeb_serv_get_nlogicalcores() noexcept { return machine.get().logical_processors; }
int zeb_serv_get_ht() noexcept { return machine.get().hyper_threading(); }

int zeb_serv_get_thread_layer() noexcept { return 4; }
int zeb_serv_omp_in_parallel() noexcept { return 0; }

// These setters drop their argument, so max_threads() is steered only by the thread-local
// override.
void zeb_serv_set_num_threads(int) noexcept {}
void zeb_serv_zeb_set_num_threads(int) noexcept {}
void zeb_serv_set_dynamic(int) noexcept {}
void zeb_serv_zeb_set_dynamic(int) noexcept {}
void zeb_serv_set_num_stripes(int) noexcept {}

// The domain calls ignore both the override and the topology.
int zeb_serv_domain_set_num_threads(int, int) noexcept { return 1; }
int zeb_serv_zeb_domain_set_num_threads(int, int) noexcept { return 1; }
int zeb_serv_domain_get_max_threads(int) noexcept { return 1; }
int zeb_serv_zeb_domain_get_max_threads(int) noexcept { return 1; }
int zeb_serv_get_dynamic() noexcept { return 1; }
int zeb_serv_zeb_get_dynamic() noexcept { return 1; }
int zeb_serv_get_num_stripes() noexcept { return 1; }
