/// The substitutions of the context drivers, by the sweep engine.

#include "core/direct_solver/factorization/panel_ranges.hpp"
#include "core/direct_solver/solve/sweep.hpp"
#include "zeb/direct_solver/solve.h"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/context_solve.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

enum class direction { forward, backward };

/// Round a complement, the middle step takes its supernodes and the other two steps those before
/// it. A partial solve skips the leading ones where b is zero, or where x is not wanted.
supernode_range narrowed(const context_base& context, direction way, supernode_range range) {
  const int partial = context.params[ZEB_KIV_PARTIAL], marked = first_marked_supernode(context);
  const bool is_split = goes_round_complement(context) && is_solve_step(context.phase);
  // Supernodes count from 1. If the range is 1 to 20 and the first marked one is 15, the forward
  // and backward steps take 1 to 14 and the diagonal step takes 15 to 20.
  if (is_split && context.phase != ZEB_KIV_DIAGONAL_STEP) {
    return {range.first, std::min(range.last, marked - 1)};
  }
  const bool is_partial =
      way == direction::forward ? has_partial_rhs(partial) : has_partial_solution(partial);
  // The result may be empty, with first beyond last; the sweeps then return without touching x,
  // and no run is read from disk.
  return is_split || is_partial ? supernode_range{std::max(range.first, marked), range.last}
                                : range;
}

/// Cuts a range into runs of panels that fill the buffer.
array<supernode_range> runs_of(const factor_layout& layout, supernode_range rest, offset room) {
  array<supernode_range> runs;
  // Each run starts right behind the one before, so together they cover the range without gaps.
  // They are measured by the L panels, and the same runs serve the U panels.
  for (; !rest.empty(); rest.first = runs.back().last + 1) {
    runs.push_back(leading_run(layout, l_stream, rest, room));
  }
  return runs;
}

/// Sweeps one run after another. The U panels are read only for the direction that uses them.
template <class T>
int sweep_from_disk(const solver_context<T>& context, direction way, sweep<T> job) {
  const bool forward = way == direction::forward;
  // For LU, a plain forward sweep and a transposed backward one read a single stream. A transposed
  // forward sweep and a plain backward one need both.
  const int streams = job.kind.is_lu() && job.kind.transposed == forward ? 2 : 1;
  const array<supernode_range> runs = runs_of(context.layout, job.range, context.ooc.panel_limit);
  const int count = static_cast<int>(runs.size());
  const auto extent = [&](int stream, int run) {
    return file_extent_of(context.layout, stream, runs[run], sizeof(T));
  };
  const auto is_run = [count](int run) { return run >= 0 && run < count; };
  const panel_files& files = files_of(context);

  // With no runs at all, both starting values fail the test at once. A backward sweep ends when
  // next becomes -1.
  for (int run = forward ? 0 : count - 1, next; is_run(run); run = next) {
    next = forward ? run + 1 : run - 1;
    for (int stream = 0; stream < streams; ++stream) {
      const array<T>& buffer = stream == l_stream ? context.ooc.l_buffer : context.ooc.u_buffer;
      // A failed read ends the sweep midway: the runs before it have already changed x.
      if (!files.read(extent(stream, run), buffer.data())) return ZEB_KIV_DISK;
      if (is_run(next)) files.announce(extent(stream, next));
    }
    job.range = runs[run];
    // The job is this function's own copy, so its range and factor can move from run to run. The
    // factor must be set anew each time, as the buffers now hold panels that start at another
    // supernode.
    job.factor = in_buffers(job.factor, context.ooc, job.range.first);
    forward ? job.forward() : job.backward();
  }
  return ZEB_KIV_SUCCESS;
}

template <class T, direction way, bool one_column>
void context_sweep(zeb_kiv_context* opaque, int, int, slv_sync_record*, int, int first, int last,
                   int, int* error) {
  solver_context<T>& context = context_of<T>(opaque);
  const vectors<T> x{context.work_rhs, one_column ? 1 : context.nrhs, context.rows()};
  // Room for the rows of the tallest panel in all columns, which is enough for the calling thread;
  // a parallel sweep allocates its own.
  const malloc_scratch<T> work(elements(context.owner->tallest_panel, x.count));
  const auto fail_with = [&](int failure) {
    *error = failure;
    // The context keeps the first failure of a solve, while *error gets that of this call.
    if (context.failure == 0) context.failure = failure;
  };
  if (!work) return fail_with(ZEB_KIV_NO_MEMORY);
  const bool are_conjugated = !one_column && conjugates_all_blocks(context);
  const sweep<T> job{
      .structure = *context.owner,
      .factor = factor_of(context),
      .kind = kind_of(context, context.transpose),
      .range = narrowed(context, way, {first, last}),
      .x = x,
      .work = work.data(),
      .threads = zeb_serv_get_max_threads(),
      .blocks = are_conjugated ? diagonal_blocks::conjugated : diagonal_blocks::as_factorized};
  if (!is_on_disk(context)) return way == direction::forward ? job.forward() : job.backward();
  // Listing the runs allocates memory, and a refusal there comes back as a code like a disk
  // failure does.
  const int failure =
      unless_refused(ZEB_KIV_NO_MEMORY, [&] { return sweep_from_disk(context, way, job); });
  if (failure != 0) fail_with(failure);
}

}  // namespace
}  // namespace zeb::direct_solver

// The 9 is the number of parameters of context_sweep, unnamed ones included, and must change with
// them.
#define ZEB_EXPORT_SWEEP(name, T, way, one_column) \
  ZEB_DEFINE(name, 9,                              \
             zeb::direct_solver::context_sweep<T, zeb::direct_solver::direction::way, one_column>)
// Each type gets four kernels, one for each direction with one column or many. With one_column
// set, the sweep takes a single column whatever nrhs says.
#define ZEB_EXPORT_SWEEPS(sp, field, T, R)                                          \
  ZEB_EXPORT_SWEEP(zeb_kiv_##sp##kiv_slv_fwd_single##field, T, forward, true)       \
  ZEB_EXPORT_SWEEP(zeb_kiv_##sp##kiv_slv_bwd_single##field, T, backward, true)      \
  ZEB_EXPORT_SWEEP(zeb_kiv_##sp##kiv_slv_fwd_single_nrhs##field, T, forward, false) \
  ZEB_EXPORT_SWEEP(zeb_kiv_##sp##kiv_slv_bwd_single_nrhs##field, T, backward, false)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_SWEEPS)
