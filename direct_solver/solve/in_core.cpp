/// The block solves with a factor in memory: one driver, and the schedules by which it runs its two
/// substitutions. The diagonal step and all changes to the factor stay on the calling thread.

#include <algorithm>

#include "common/region.hpp"
#include "direct_solver/solve/kernels.hpp"
#include "zeb/direct_solver/solve.h"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/tree_levels.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

constexpr int memory_refused = 2;

/// In the first mark: the table of the tree's levels lies behind `nrhs`.
constexpr int table_marker = 777;

/// The arguments that all block solves have.
template <class T>
struct block_solve {
  factor_view<T> factor;
  solve_kind kind;
  int factor_kind;
  solve_phases phases;
  int n, nsuper;
  int nrhs;
  T* x;
  offset work_height;  ///< Of one column of scratch.

  vectors<T> columns() const { return {x, nrhs, factor.layout.first_row_of(n + 1)}; }
  supernode_range all() const { return {1, nsuper}; }

  block_kernels<T> kernels() const {
    const bool is_other_kind = kind.form == factor_form::cholesky && factor_kind != 0;
    return {.factor = factor,
            .kind = kind,
            .blocks_below_conjugated = nrhs != 1,
            .has_unit_backward_diagonal = is_other_kind && !kind.conjugated};
  }
};

/// The supernodes of each step, and those whose diagonal blocks any of them reads.
struct step_ranges {
  supernode_range forward, diagonal, backward, prepared;
};

/// Calls change(supernode) over a range, if the system is a conjugate one.
template <class T, class Change>
void if_conjugated(const block_solve<T>& job, supernode_range range, Change change) {
  for (int number = range.first; job.kind.conjugated && number <= range.last; ++number) {
    change(job.factor.supernode(number));
  }
}

/// Runs the steps that the mode asks for. The schedule has forward(range) and backward(range),
/// which store the status of their kernels in the error word, or leave it alone.
template <class T, class Schedule>
int run_steps(const block_solve<T>& job, step_ranges ranges, const Schedule& schedule) {
  const solve_kind kind = job.kind;
  const solve_phases phases = job.phases;
  const auto conjugate_blocks_below = [&] {
    if (job.nrhs == 1) return;
    if_conjugated(job, ranges.forward,
                  [&](const auto& s) { conjugate_block(forward_block(kind, s)); });
  };
  const auto interchange = [&](bool undo, bool apply) {
    blkslv_pivots(job.factor, !kind.is_bunch_kaufman(), undo, apply, ranges.diagonal.last,
                  job.columns());
  };

  if (kind.is_bunch_kaufman()) {
    if_conjugated(job, ranges.prepared, conjugate_diagonal_block<T>);
  } else if (!kind.is_lu()) {
    if_conjugated(job, ranges.prepared, fill_upper_triangle<T>);
  }

  int error = 0;
  if (phases.forward) {
    conjugate_blocks_below();
    schedule.forward(ranges.forward, error);
    conjugate_blocks_below();
  }
  if (kind.has_diagonal()) {
    interchange(phases.forward, phases.diagonal);
    if (phases.diagonal && job.nrhs > 0)
      error = job.kernels().diagonal(ranges.diagonal, job.columns());
    interchange(phases.diagonal, phases.backward);
  }
  if (phases.backward) schedule.backward(ranges.backward, error);

  if (kind.is_bunch_kaufman()) if_conjugated(job, ranges.prepared, conjugate_diagonal_block<T>);
  return error;
}

/// Groups of columns one after another, through one scratch.
template <class T>
struct serial_schedule {
  const block_solve<T>& job;
  int group_size;
  T* work;

  void forward(supernode_range range, int& error) const {
    for_each_block(job.nrhs, group_size, [&](share group) {
      error = job.kernels().forward(range, job.columns().columns(group), work);
    });
  }

  void backward(supernode_range range, int& error) const {
    for_each_block(job.nrhs, group_size, [&](share group) {
      error = job.kernels().backward(range, job.columns().columns(group), work);
    });
  }
};

/// Groups of columns side by side; each streams the whole factor.
template <class T>
struct group_schedule {
  const block_solve<T>& job;
  int groups;
  T* work;

  void forward(supernode_range range, int&) const {
    for_each_group([&](vectors<T> x, T* own_work) { job.kernels().forward(range, x, own_work); });
  }

  void backward(supernode_range range, int&) const {
    for_each_group([&](vectors<T> x, T* own_work) { job.kernels().backward(range, x, own_work); });
  }

 private:
  template <class Body>
  void for_each_group(Body body) const {
    if (groups < 1) return;
    run_region(groups, [&](int index, int) {
      const share group = balanced_share(index, groups, job.nrhs);
      body(job.columns().columns(group), work + group.first * job.work_height);
    });
  }
};

/// One column: the nodes of a level side by side, from the leaves to the root and back.
template <class T>
struct level_schedule {
  const block_solve<T>& job;
  const tree_levels& tree;
  part_vectors<T> sums;
  T* work;

  void forward(supernode_range all, int&) const {
    if (tree.parts() == 1) {
      job.kernels().forward({tree.node(0, 0).first, all.last}, job.columns(), work);
      return;
    }
    sums.clear_inner_nodes(job.factor.layout, tree);
    for (int level = 0; level < tree.count(); ++level) {
      run_region(tree.nodes_at(level), [&](int index, int) { forward_node(level, index); });
    }
  }

  void backward(supernode_range, int&) const {
    for (int level = tree.count() - 1; level >= 0; --level) {
      run_region(tree.nodes_at(level), [&](int index, int) {
        job.kernels().backward(tree.node(level, index), job.columns(), work_of(index));
      });
    }
  }

 private:
  T* work_of(int index) const { return work + index * job.work_height; }

  void forward_node(int level, int index) const {
    const supernode_range node = tree.node(level, index);
    const share rows = rows_of(job.factor.layout, node), leaves = leaves_below(level, index);
    if (level > 0) sums.collect(leaves, rows, job.columns().from_row(rows.first));
    job.kernels().forward(node, job.columns(), work_of(index),
                          sums.beyond(leaves.first, rows.end()));
  }
};

/// A partial solve widens one substitution to all supernodes: the forward one if only x is partial,
/// the backward one if only b is.
template <class T>
void solve_range(const block_solve<T>& job, supernode_range range, int partial, int nthr,
                 int* error) {
  const step_ranges ranges{.forward = partial == 3 ? job.all() : range,
                           .diagonal = range,
                           .backward = partial == 2 ? job.all() : range,
                           .prepared = partial == 1 ? range : job.all()};
  const int group_size = job.nrhs > 0 ? blocks_for(job.nrhs, std::min(nthr, job.nrhs)) : 0;
  malloc_scratch<T> work;
  if (group_size > 0) work = malloc_scratch<T>(elements(job.work_height, group_size));
  *error = group_size > 0 && !work
               ? memory_refused
               : run_steps(job, ranges, serial_schedule<T>{job, group_size, work.data()});
}

template <class T, class Schedule>
int run_everywhere(const block_solve<T>& job, const Schedule& schedule) {
  return run_steps(job, {job.all(), job.all(), job.all(), job.all()}, schedule);
}

template <class T>
int solve_by_groups(const block_solve<T>& job) {
  int threads = 1;
  zeb_kiv_kiv_get_num_threads(&threads);
  const malloc_scratch<T> work(elements(job.work_height, std::max(job.nrhs, 1)));
  if (!work) return memory_refused;
  return run_everywhere(job, group_schedule<T>{job, std::min(job.nrhs, threads), work.data()});
}

/// Unless `parts` is a power of two there is no tree, and one part holds all supernodes.
template <class T>
int solve_by_levels(const block_solve<T>& job, int parts, const int* ddist, const int* table,
                    int* marks) {
  const int whole[2] = {1, job.nsuper};
  const tree_levels tree =
      is_power_of_two(parts) ? tree_levels(parts, ddist, table) : tree_levels(1, nullptr, whole);
  if (!tree) return memory_refused;
  std::fill_n(marks, job.nsuper, -1);

  const int rows = job.columns().ld;
  const malloc_scratch<T> work(elements(job.work_height, tree.parts()));
  const malloc_scratch<T> sums(elements(rows, tree.parts()));
  if (!work || !sums) return memory_refused;
  return run_everywhere(job, level_schedule<T>{job, tree, {sums.data(), rows}, work.data()});
}

template <class T>
void solve_in_parallel(const block_solve<T>& job, const int* nrhs, int parts, const int* ddist,
                       int* marks, int* error) {
  *error = job.nrhs != 1
               ? solve_by_groups(job)
               : solve_by_levels(job, parts, ddist,
                                 marks[0] == table_marker ? nrhs : ddist + level_table, marks);
}

}  // namespace
}  // namespace zeb::direct_solver

/// The record of a call; the arguments behind `diagonal_follows` describe variable blocks.
#define ZEB_BLOCK_SOLVE(T, diagonal_follows, ...)                                                \
  {                                                                                              \
    .factor = {{super_start, index_start, row_index, value_start,                                \
                *has_u != 0 ? u_value_start : nullptr, *block_size, __VA_ARGS__},                \
               factor_values,                                                                    \
               u_values,                                                                         \
               pivots,                                                                           \
               column_pivots},                                                                   \
    .kind = solve_kind::of<T>(factor_form_of(*has_u, *factor_kind, *diagonal_pivoting),          \
                              *conj_sign, transposition_of(*trans)),                             \
    .factor_kind = *factor_kind, .phases = solve_phases::of(*mode, diagonal_follows), .n = *n,   \
    .nsuper = *nsuper, .nrhs = *nrhs, .x = x, .work_height = offset{*panel_height} * *block_size \
  }

#define ZEB_EXPORT_SCHEDULES(range_signature, level_signature, T, ...)                          \
  ZEB_DEFINE_LONG(range_signature,                                                              \
                  solve_range<T>(ZEB_BLOCK_SOLVE(T, *with_diagonal != 0, __VA_ARGS__),          \
                                 {*first, *last}, marks[1], *nthr, error))                      \
  ZEB_DEFINE_LONG(level_signature, solve_in_parallel<T>(ZEB_BLOCK_SOLVE(T, false, __VA_ARGS__), \
                                                        nrhs, *parts, ddist, marks, error))

#define ZEB_EXPORT_BLOCK_SOLVES(sp, field, T, R)                                                   \
  ZEB_EXPORT_SCHEDULES(ZEB_KIV_RANGE_SOLVE(zeb_kiv_##sp##blkslv_ll##field, T, R),                  \
                       ZEB_KIV_LEVEL_SOLVE(zeb_kiv_##sp##blkslv_omp_vyn##field, T, R), T, nullptr) \
  ZEB_EXPORT_SCHEDULES(ZEB_KIV_RANGE_SOLVE_VBSR(zeb_kiv_##sp##blkslv_ll_vbsr##field, T, R),        \
                       ZEB_KIV_LEVEL_SOLVE_VBSR(zeb_kiv_##sp##blkslv_omp_vyn_vbsr##field, T, R),   \
                       T, vbsr_starts, vbsr_xlnz, vbsr_row_offset)

using namespace zeb::direct_solver;
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_BLOCK_SOLVES)
