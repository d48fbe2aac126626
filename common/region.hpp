/// Parallel regions: one call for every index, and the caller waits for all of them.
///
/// The indices need not run at the same time, so none may wait for another. A region is isolated:
/// the application cannot cancel it, and a thread that waits in it takes up no foreign work.
#pragma once

namespace zeb {

using parallel_region_fn = void (*)(int ithr, int nthr, const void* arg);

/// Remembers which thread ran which index, so that a second region finds its data in the cache.
struct region_affinity_partitioner;

/// Null when memory is refused, which a region takes as no partitioner.
region_affinity_partitioner* region_partitioner_create() noexcept;
void region_partitioner_release(region_affinity_partitioner* partitioner) noexcept;

/// Owns a partitioner, for all the regions that are given it.
class region_affinity {
 public:
  region_affinity() = default;
  ~region_affinity() { region_partitioner_release(partitioner_); }

  region_affinity(const region_affinity&) = delete;
  region_affinity& operator=(const region_affinity&) = delete;

  operator region_affinity_partitioner*() const { return partitioner_; }

 private:
  region_affinity_partitioner* partitioner_ = region_partitioner_create();
};

/// Calls fn(ithr, nthr, arg) for every ithr in [0, nthr); index 0 runs on the calling thread.
void zeb_blas_run_region(int nthr, parallel_region_fn fn, const void* arg,
                         region_affinity_partitioner* partitioner) noexcept;

/// Calls body(ithr, nthr).
template <class Body>
void run_region(int nthr, const Body& body, region_affinity_partitioner* partitioner = nullptr) {
  const auto call = [](int ithr, int count, const void* arg) {
    (*static_cast<const Body*>(arg))(ithr, count);
  };
  zeb_blas_run_region(nthr, call, &body, partitioner);
}

/// Calls body(ithr, nthr, args).
template <class Args>
void run_region(int nthr, void (*body)(int, int, const Args&), const Args& args,
                region_affinity_partitioner* partitioner = nullptr) {
  run_region(
      nthr, [&](int ithr, int count) { body(ithr, count, args); }, partitioner);
}

/// Two regions over the same data, one after the other, under one affinity partitioner.
template <class Args>
void run_region_pair(int nthr, void (*first)(int, int, const Args&),
                     void (*second)(int, int, const Args&), const Args& args) {
  const region_affinity partitioner;
  run_region(nthr, first, args, partitioner);
  run_region(nthr, second, args, partitioner);
}

using loop_fn = void (*)(int begin, int end, const void* arg);

/// Covers [0, n) with pieces and calls fn(begin, end, arg) for each, isolated like a region. The
/// scheduler cuts as finely as the load asks, but no piece of `grain` (at least 1) indices or
/// fewer.
void run_loop(int n, int grain, loop_fn fn, const void* arg,
              region_affinity_partitioner* partitioner) noexcept;

/// Calls body(begin, end).
template <class Body>
void run_loop(int n, int grain, const Body& body,
              region_affinity_partitioner* partitioner = nullptr) {
  const auto call = [](int begin, int end, const void* arg) {
    (*static_cast<const Body*>(arg))(begin, end);
  };
  run_loop(n, grain, call, &body, partitioner);
}

/// Calls body(index) for every index in [0, n), in pieces of the scheduler's choice.
template <class Body>
void run_each(int n, const Body& body) {
  run_loop(n, 1, [&](int begin, int end) {
    for (int index = begin; index < end; ++index) body(index);
  });
}

}  // namespace zeb
