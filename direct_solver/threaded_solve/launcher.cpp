/*
 * Solves one right-hand side at a time through forward, diagonal and backward phases. The scratch
 * is obtained once and used again for each column, and a fresh sweep object ties it to the record
 * and to a view of that column. With a tree, each level is a region of its own, run from level 0
 * up on the way forward and back down to it afterwards; without one, the same loops make a single
 * pass with one part. The supernode marks are shared with the caller, and the sweeps write them.
 */
#include "direct_solver/threaded_solve/launcher.hpp"

#include <algorithm>

#include "common/region.hpp"
#include "direct_solver/solve/kernels.hpp"
#include "direct_solver/threaded_solve/sweep.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

constexpr int failed = 1;

/// The plain schedule is the case of one level with one part.
template <class T>
void run_phases(const sssslv_sweep<T>& sweep, solve_phases phases) {
  const sssslv_record<T>& record = sweep.record;
  const solve_kind kind = steps_of(record.kind);
  const int levels = sweep.tree != nullptr ? sweep.tree->count() : 1;
  // Halves the parts from level to level: with four levels, level 0 has 1 << 3 = 8 parts and level
  // 3, the root, has 1 << 0 = 1.
  const auto parts_at = [&](int level) { return 1 << (levels - 1 - level); };
  const auto interchange = [&](bool undo, bool apply) {
    blkslv_pivots(record.factor, !kind.is_bunch_kaufman(), undo, apply, record.range.last, sweep.x);
  };

  if (phases.forward) {
    // The previous column used the same scratch, so its leftovers must not reach this column's
    // sums.
    if (sweep.tree != nullptr) sweep.work2.clear_inner_nodes(record.factor.layout, *sweep.tree);
    for (int level = 0; level < levels; ++level) {
      run_region(parts_at(level), [&](int part, int) { sweep.forward(level, part); });
    }
  }
  if (kind.has_diagonal()) {
    // One call both undoes the interchanges of the phase just run and applies those of the next. A
    // phase that is not asked for drops its half, so x ends in its own order whichever phases run.
    interchange(phases.forward, phases.diagonal);
    if (phases.diagonal) sweep.diagonal();
    interchange(phases.diagonal, phases.backward);
  }
  if (phases.backward) {
    std::fill_n(record.supernode_marks, record.nsuper, 0);
    for (int level = levels - 1; level >= 0; --level) {
      run_region(parts_at(level), [&](int part, int) { sweep.backward(level, part); });
    }
  }
}

/// The kind of a partial solve has been read before: the sweeps overwrite the marks.
template <class T>
int launch(const sssslv_record<T>& record, const tree_levels* tree, int partial_kind) {
  const int parts = tree != nullptr ? tree->parts() : 1;
  const malloc_scratch<T> work1(elements(record.work1_len, parts));
  const malloc_scratch<T> work2(elements(record.nrows, parts));
  // Nothing has written to x yet, so a refusal leaves it as it was.
  if (!work1 || !work2) return failed;

  const vectors<T> columns{record.x, record.nrhs, record.nrows};
  for (int j = 0; j < record.nrhs; ++j) {
    run_phases<T>({record,
                   tree,
                   partial_kind,
                   columns.columns({j, 1}),
                   work1.data(),
                   {work2.data(), record.nrows}},
                  solve_phases::of(record.solve_mode, record.diag_with_forward));
  }
  return 0;
}

}  // namespace

template <class T>
int launch_plain(const sssslv_record<T>& record) {
  return launch(record, nullptr, record.supernode_marks[1]);
}

template <class T>
int launch_distributed(const sssslv_record<T>& record, int threads, int parts, const int* ddist) {
  if (parts < 1) return failed;
  sssslv_record<T> whole = record;
  whole.range = {1, record.nsuper};
  whole.diag_with_forward = false;

  // This runs before the tree is built, so the marks may be reset to -1 even when the tree then
  // fails.
  const bool keeps_marks = threads <= 1 || (record.supernode_marks[0] == 1 && record.nrhs == 1);
  if (!keeps_marks) std::fill_n(record.supernode_marks, record.nsuper, -1);
  // The partial kind 0 matches neither widening kind, so the sweeps keep the range set above.
  if (!is_power_of_two(parts)) return launch(whole, nullptr, 0);
  const tree_levels tree(parts, ddist, ddist + level_table);
  return tree ? launch(whole, &tree, 0) : failed;
}

#define ZEB_INSTANTIATE_PLAIN(p, T, R) template int launch_plain(const sssslv_record<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_PLAIN)

#define ZEB_INSTANTIATE_DISTRIBUTED(p, T, R) \
  template int launch_distributed(const sssslv_record<T>&, int, int, const int*);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_DISTRIBUTED)

}  // namespace zeb::direct_solver
