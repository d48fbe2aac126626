#include "common/region.hpp"

#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/partitioner.h>
#include <oneapi/tbb/task_arena.h>

#include <new>

#include "common/sanitizer.hpp"

namespace zeb {

struct region_affinity_partitioner : tbb::affinity_partitioner {};

region_affinity_partitioner* region_partitioner_create() noexcept {
  return new (std::nothrow) region_affinity_partitioner;
}

void region_partitioner_release(region_affinity_partitioner* partitioner) noexcept {
  delete partitioner;
}

void zeb_blas_run_region(int nthr, parallel_region_fn fn, const void* arg,
                         region_affinity_partitioner* partitioner) noexcept {
  if (nthr <= 0) return;
  if (nthr == 1) return fn(0, 1, arg);

  handover start, finish;
  const tbb::blocked_range indices(0, nthr, 1);
  const auto region_body = [&](const tbb::blocked_range<int>& piece) {
    start.observe();
    for (int ithr = piece.begin(); ithr < piece.end(); ++ithr) fn(ithr, nthr, arg);
    finish.publish();
  };

  start.publish();
  tbb::this_task_arena::isolate([&] {
    tbb::task_group_context context(tbb::task_group_context::isolated);
    if (partitioner != nullptr) {
      tbb::affinity_partitioner& affinity = *partitioner;
      tbb::parallel_for(indices, region_body, affinity, context);
    } else {
      tbb::parallel_for(indices, region_body, tbb::simple_partitioner{}, context);
    }
  });
  finish.observe();
}

}  // namespace zeb
