/*
 * Turns a plain function pointer and its argument into a oneTBB parallel loop, either index by
 * index or in pieces. Both entry points settle the small cases by a direct call and hand the rest
 * to one isolated loop, which blocks until the last piece is done. An affinity partitioner from
 * the caller replaces the default one and carries its record from one loop to the next.
 */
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

namespace {

/// Calls body(begin, end) on pieces that `partitioner` cuts, or a `Default` one if it is null.
template <class Default, class Body>
void run_isolated(int n, int grain, const Body& body, tbb::affinity_partitioner* partitioner) {
  // `start` puts the caller's earlier writes before each piece, and `finish` puts each piece
  // before what the caller does next.
  handover start, finish;
  const tbb::blocked_range<int> indices(0, n, grain);
  const auto region_body = [&](const tbb::blocked_range<int>& piece) {
    start.observe();
    body(piece.begin(), piece.end());
    finish.publish();
  };

  start.publish();
  tbb::this_task_arena::isolate([&] {
    tbb::task_group_context context(tbb::task_group_context::isolated);
    if (partitioner != nullptr) {
      tbb::parallel_for(indices, region_body, *partitioner, context);
    } else {
      tbb::parallel_for(indices, region_body, Default{}, context);
    }
  });
  finish.observe();
}

}  // namespace

void zeb_blas_run_region(int nthr, parallel_region_fn fn, const void* arg,
                         region_affinity_partitioner* partitioner) noexcept {
  if (nthr <= 0) return;
  if (nthr == 1) return fn(0, 1, arg);
  // An affinity partitioner may hand over several indices as one piece, hence the loop.
  const auto each_index = [=](int begin, int end) {
    for (int ithr = begin; ithr < end; ++ithr) fn(ithr, nthr, arg);
  };
  run_isolated<tbb::simple_partitioner>(nthr, 1, each_index, partitioner);
}

void run_loop(int n, int grain, loop_fn fn, const void* arg,
              region_affinity_partitioner* partitioner) noexcept {
  if (n <= 0) return;
  // With n = 8 and a grain of 8 the range could not be split anyway, so the scheduler is left out.
  if (n <= grain) return fn(0, n, arg);
  const auto whole_piece = [=](int begin, int end) { fn(begin, end, arg); };
  run_isolated<tbb::auto_partitioner>(n, grain, whole_piece, partitioner);
}

}  // namespace zeb
