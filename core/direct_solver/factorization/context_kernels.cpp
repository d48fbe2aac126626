/// The kernels of the context drivers.

#include "core/direct_solver/factorization/engine.hpp"
#include "core/direct_solver/factorization/inverse.hpp"
#include "core/direct_solver/factorization/panel_ranges.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/context_solve.hpp"

namespace zeb::direct_solver {
namespace {

// The cast is unchecked: the owner must be set, and must be a state of the same scalar type as the
// context.
template <class T>
const solver_state<T>& owner_of(const solver_context<T>& context) {
  return static_cast<const solver_state<T>&>(*context.owner);
}

template <class T>
factorization<T> factorization_of(const solver_context<T>& context) {
  // This calls the overload that takes a state and values. Variable blocks have their values in an
  // array of the context, which then replaces the matrix values.
  return factorization_of(owner_of(context), context.vbsr_flag != 0 ? context.vbsr_values.data()
                                                                    : context.matrix_values);
}

/// On disk the range from `first` on lies in the buffers.
template <class T>
factorization<T> factorization_from(const solver_context<T>& context, int first) {
  factorization<T> job = factorization_of(context);
  if (is_on_disk(context)) job.factor = in_buffers(job.factor, context.ooc, first);
  return job;
}

/// The first Schur pass has applied the updates of all leading supernodes, and only those.
template <class T>
void fct_right_single(zeb_kiv_context* handle, int, int threads, void*, const int*, int first,
                      int last, int, int*, int& status) {
  solver_context<T>& context = context_of<T>(handle);
  // After a failure the remaining ranges are skipped, and `status` is not written.
  if (context.failure != 0) return;
  const solver_state<T>& state = owner_of(context);
  // Without a Schur complement the bound lies behind the range, so that the minimum below is
  // `first` and all earlier supernodes count.
  const int trailing = state.settings.schur != 0 ? state.first_marked_supernode() : last + 1;
  const bool is_first_pass = context.schur_pass == 0;
  // If the marked supernodes begin at 8, the range 10 to 12 receives the updates of 1 to 7 in the
  // first pass and those of 8 and 9 in the second. A second-pass range that begins at 8 itself
  // gets 8 to 7, which is empty.
  const supernode_range earlier = is_first_pass ? supernode_range{1, std::min(first, trailing) - 1}
                                                : supernode_range{trailing, first - 1};
  status = context.failure = assemble_range(context, factorization_from(context, first),
                                            {first, last}, is_first_pass, earlier, threads);
}

template <class T>
void fct_single(zeb_kiv_context* handle, int, int threads, void*, const int*, int first, int last,
                int, int* counters, int& status) {
  solver_context<T>& context = context_of<T>(handle);
  if (context.failure != 0) return;
  const solver_state<T>& state = owner_of(context);
  // In the second pass and on disk the engine is told that the range is assembled already, so the
  // assembly of fct_right_single must come before this.
  engine_request request{.range = {first, last},
                         .threads = threads,
                         .is_assembled = context.schur_pass != 0 || is_on_disk(context)};
  // The first pass stops short of the marked supernodes; the second sets no such bound.
  if (context.schur_pass == 0 && state.settings.schur != 0) {
    request.first_unfactored = state.first_marked_supernode();
  }

  pivot_counts counts;
  const factorization<T> job = factorization_from(context, first);
  status = run_factor_engine(state, job, request, counts);
  // The two results differ for a bad pivot: `status` keeps the engine's -1, while the context
  // records the error code.
  context.failure = status == -1 ? ZEB_KIV_BAD_PIVOT : status;
  if (context.failure == 0 && is_on_disk(context)) {
    // The range's factor is at hand in the buffers here, so its pivots enter the spread now.
    // Supernodes that were left unfactored are excluded: for the range 5 to 9 with 8 as the first
    // of them, 5 to 7 are added, and a range wholly behind the bound adds none.
    const int end = std::min(last + 1, request.first_unfactored);
    for (int k = first; k < end; ++k) {
      const supernode_view<T> s = job.factor.supernode(k);
      context.factor().spread.add(s.width, s.l, s.height, s.pivots);
    }
  }
  // The caller's counters accumulate over the ranges, in the order perturbed, positive, negative,
  // and also take the counts of a failed range.
  counters[0] += counts.perturbed;
  counters[1] += counts.positive;
  counters[2] += counts.negative;
}

// Works on the whole factor at once, so the range in the arguments is ignored. The result goes to
// the context's own arrays, which must have been sized before.
template <class T>
void inverse_single(zeb_kiv_context* handle, int, int threads, void*, const int*, int, int, int,
                    int*, int& status) {
  solver_context<T>& context = context_of<T>(handle);
  if (context.failure != 0) return;
  // A refusal of memory becomes an error code, recorded both for the caller and in the context.
  status = context.failure = unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    find_inverse_blocks(owner_of(context), factorization_of(context), threads,
                        context.inv_block_offsets.data(), context.inv_block_values.data());
    return 0;
  });
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_FCT_SINGLE(sp, field, T, R)                                           \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_fct_single##field, 10, zeb::direct_solver::fct_single<T>) \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_fct_right_single##field, 10, zeb::direct_solver::fct_right_single<T>)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_FCT_SINGLE)
ZEB_DEFINE(zeb_kiv_kiv_inverse_single_real, 10, zeb::direct_solver::inverse_single<double>)
ZEB_DEFINE(zeb_kiv_sp_kiv_inverse_single_real, 10, zeb::direct_solver::inverse_single<float>)
