/// The loops of the statistics and data-fitting domains, which differ only in how they cut a loop
/// for fewer threads than the limit.

#include "zeb/threader/statistics.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

#include "common/region.hpp"
#include "common/scheduler.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::serv {
namespace {

int threads_for(int requested) {
  const int limit = scheduler_default_threads();
  return requested < 1 || requested > limit ? limit : requested;
}

/// The affinity partitioner that a family keeps from call to call. It serves one loop at a time; a
/// loop that finds it lent out gets a new one.
class kept_partitioner {
 public:
  ~kept_partitioner() { give_back(nullptr); }

  region_affinity_partitioner* borrow() {
    region_affinity_partitioner* const kept = idle_.exchange(nullptr);
    return kept != nullptr ? kept : region_partitioner_create();
  }

  void give_back(region_affinity_partitioner* partitioner) {
    region_partitioner_release(idle_.exchange(partitioner));
  }

 private:
  std::atomic<region_affinity_partitioner*> idle_ = nullptr;
};

constinit kept_partitioner statistics_partitioner, data_fitting_partitioner;

/// The slots of one loop. A thread's place in its arena is only the first choice: the arena may be
/// larger than the limit, and a thread that waits in a callback may start a second piece.
class slot_pool {
 public:
  explicit slot_pool(int nslots) : taken_(nslots) {}

  std::optional<int> claim() {
    const int nslots = std::ssize(taken_), first = std::max(scheduler_slot_of_this_thread(), 0);
    for (int step = 0; step < nslots; ++step) {
      const int slot = (first + step) % nslots;
      if (!taken_[slot].exchange(true, std::memory_order_acquire)) return slot;
    }
    return std::nullopt;
  }

  void release(int slot) { taken_[slot].store(false, std::memory_order_release); }

 private:
  std::vector<std::atomic<bool>> taken_;
};

void run_in_slot(share indices, int slot, int nslots, void* arg, zeb_threader_fn fn) {
  for (int index = indices.first; index < indices.end(); ++index) fn(index, slot, nslots, arg);
}

/// A piece that finds every slot taken must not wait, for it may sit on top of a holder. It is put
/// off until the others are done.
void loop_with_thread_slots(int n, int nthr, void* arg, zeb_threader_fn fn,
                            kept_partitioner& family) {
  slot_pool slots(nthr);
  std::mutex put_off_mutex;
  std::vector<share> put_off;
  const auto run_or_put_off = [&](int begin, int end) {
    if (const auto slot = slots.claim()) {
      run_in_slot({begin, end - begin}, *slot, nthr, arg, fn);
      slots.release(*slot);
    } else {
      const std::scoped_lock lock(put_off_mutex);
      put_off.push_back({begin, end - begin});
    }
  };

  region_affinity_partitioner* const partitioner = family.borrow();
  run_loop(n, 1, run_or_put_off, partitioner);
  family.give_back(partitioner);

  if (put_off.empty()) return;
  run_each(nthr, [&](int slot) {
    for (const share piece : put_off) {
      const share part = balanced_share(slot, nthr, piece.count);
      run_in_slot({piece.first + part.first, part.count}, slot, nthr, arg, fn);
    }
  });
}

void loop_with_index_slots(int n, void* arg, zeb_threader_fn fn) {
  run_each(n, [=](int index) { fn(index, index, n, arg); });
}

void loop_with_chunk_slots(int n, int nthr, void* arg, zeb_threader_fn fn) {
  if (n <= 0) return;
  const int chunk = std::min(n / nthr, n - 1) + 1;
  const int nchunks = blocks_for(n, chunk);
  run_each(nchunks, [=](int slot) {
    const int first = slot * chunk;
    run_in_slot({first, std::min(chunk, n - first)}, slot, nchunks, arg, fn);
  });
}

void statistics_for(int n, int requested, void* arg, zeb_threader_fn fn) {
  const int nthr = threads_for(requested);
  if (nthr == scheduler_default_threads()) {
    loop_with_thread_slots(n, nthr, arg, fn, statistics_partitioner);
  } else if (n == nthr) {
    loop_with_index_slots(n, arg, fn);
  } else {
    loop_with_chunk_slots(n, nthr, arg, fn);
  }
}

void data_fitting_for(int n, int requested, void* arg, zeb_threader_fn fn) {
  const int nthr = threads_for(requested);
  if (nthr == scheduler_default_threads()) {
    loop_with_thread_slots(n, nthr, arg, fn, data_fitting_partitioner);
  } else {
    loop_with_index_slots(n, arg, fn);
  }
}

void for_ordered(int n, int, void* arg, zeb_threader_fn fn) { run_in_slot({0, n}, 0, 1, arg, fn); }

void sections(int requested, void* arg, zeb_threader_fn fn) {
  loop_with_index_slots(threads_for(requested), arg, fn);
}

int ordered(int index, int slot, int nslots, void* arg, zeb_threader_ordered_fn fn) {
  return fn(index, slot, nslots, arg);
}

}  // namespace
}  // namespace zeb::serv

#define ZEB_EXPORT_LOOPS(prefix, parallel_for)               \
  ZEB_DEFINE(prefix##for, 4, parallel_for)                   \
  ZEB_DEFINE(prefix##for_ordered, 4, zeb::serv::for_ordered) \
  ZEB_DEFINE(prefix##sections, 3, zeb::serv::sections)       \
  ZEB_DEFINE(prefix##ordered, 5, zeb::serv::ordered)         \
  int prefix##get_num_threads_limit() noexcept { return zeb::scheduler_default_threads(); }

ZEB_EXPORT_LOOPS(zeb_vsl_serv_threader_, zeb::serv::statistics_for)
ZEB_EXPORT_LOOPS(zeb_df_serv_threader_, zeb::serv::data_fitting_for)
