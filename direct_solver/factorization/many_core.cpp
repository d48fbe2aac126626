/// The factorization level by level over a tree of at most two parts. The tables have room for many
/// teams of workers, but the calling thread is the only one: worker 0 of part 0, to which the core
/// gives all leaves. Whatever runs in parallel does so inside the kernels.

#include <algorithm>
#include <array>
#include <cstdlib>

#include "direct_solver/factorization/arguments.hpp"
#include "direct_solver/factorization/position_counter.hpp"
#include "zeb/direct_solver/factorization.h"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

constexpr supernode_range empty_range = {2, 1};

/// The arguments beyond the factorization that do not depend on the element type.
struct many_core_record {
  int worker_count, nsuper, part_count, msglvl;
  offset work_total;
  const int *node_range, *super_parent, *pdist_input_a, *pdist_input_b;
  int *order, *ready;
  int *row_map, *int_work;
  factor_outputs outputs;
};

/// The one range that covers the leaves from `first` to before `end`.
supernode_range merged_leaves(const int* node_range, int first, int end) {
  while (first < end && pair_at(node_range, first).empty()) ++first;
  if (first == end || pair_at(node_range, first).first == 0) return empty_range;
  while (pair_at(node_range, end - 1).empty()) --end;
  return {pair_at(node_range, first).first, pair_at(node_range, end - 1).last};
}

/// The caller's tree folded to two leaves and the node above them, which stands there twice.
std::array<int, 8> folded_tree(const int* node_range, int parts) {
  std::array<int, 8> table = {2, 1, 2, 1, 2, 1, 2, 1};
  if (parts <= 2) {
    std::copy_n(node_range, 4 * parts, table.begin());
    return table;
  }
  const supernode_range upper = merged_leaves(node_range, parts / 2, parts);
  const supernode_range lower = merged_leaves(node_range, 0, parts / 2);
  const supernode_range top = pair_at(node_range, parts);
  return {upper.first, upper.last, lower.first, lower.last,
          top.first,   top.last,   top.first,   top.last};
}

/// The levels of the folded tree, and the words of its workers.
class level_plan {
 public:
  /// Counts below the least that makes sense are raised to it.
  explicit level_plan(const many_core_record& record)
      : tree_table_(folded_tree(record.node_range, std::max(record.part_count, 1))),
        parts_(std::clamp(record.part_count, 1, 2)),
        workers_(std::max(record.worker_count, parts_)) {}

  bool has_memory() const {
    return team_word_array_ && part_counter_ && team_slots_ && level_table_ && part_bounds_;
  }

  int levels() const { return levels_; }
  int* team_words() const { return team_word_array_.data() + workers_ / parts_ * parts_; }
  int* part_counter() const { return part_counter_.data(); }
  int* team_slot() const { return team_slots_.data(); }

  /// Has the core deal the supernodes to the parts.
  void distribute(const many_core_record& record, const factor_layout& layout,
                  const int* column_super) {
    const int zero = 0, one = 1, no_limit = -1, last_part = parts_ - 1;
    zeb_kiv_new_pdist_calc(&one, &last_part, &one, &parts_, level_table_.data(),
                           &tree_table_[2 * (parts_ + 1)], &levels_, &levels_, record.outputs.error,
                           layout.value_start, layout.super_start, tree_table_.data(), &workers_,
                           part_bounds_.data(), &one, &one, record.pdist_input_a,
                           record.pdist_input_b, column_super, &no_limit, &zero);
    part_bounds_[0] = 0;
    part_bounds_[1] = last_part;
    for (int* pair = level_table_.data(); pair < &level_table_[2 * parts_ * levels_]; pair += 2) {
      if (pair[1] >= pair[0]) continue;
      pair[0] = empty_range.first;
      pair[1] = empty_range.last;
    }
  }

  /// Part 0's supernodes at a level; false if the core has no bounds for it.
  bool find_range(int level, supernode_range& range) const {
    const int first_part = 0;
    range = pair_at(level_table_.data(), 0);
    return level == 0 || zeb_kiv_get_ddist_bounds(&range.first, &range.last, tree_table_.data(),
                                                  &first_part, &parts_, &level, &levels_) == 0;
  }

 private:
  std::array<int, 8> tree_table_;
  int parts_, workers_;
  int levels_ = tree_levels_of(parts_);
  malloc_scratch<int> team_word_array_{elements(2, workers_)};
  malloc_scratch<int> part_counter_{elements(1, workers_)}, team_slots_{elements(1, workers_)};
  malloc_scratch<int> level_table_{elements(2 * parts_, levels_)};
  malloc_scratch<int> part_bounds_{elements(4, parts_)};
};

/// Writes the range's part of `order`: the supernodes without a child in it, negated, and then each
/// other one as soon as its last child has had its turn.
void order_children_first(const many_core_record& record, supernode_range range) {
  int* const open_children = record.int_work;
  const auto parent_in_range = [&](int supernode) {
    const int parent = record.super_parent[supernode - 1];
    return parent <= range.last ? parent : 0;
  };
  int* next = record.order + range.first - 1;
  std::fill(open_children + range.first - 1, open_children + range.last, 0);
  std::fill(next, record.order + range.last, -1);
  for (int supernode = range.first; supernode <= range.last; ++supernode) {
    if (const int parent = parent_in_range(supernode)) ++open_children[parent - 1];
    if (open_children[supernode - 1] == 0) *next++ = -supernode;
  }
  for (int position = range.first; position <= range.last; ++position) {
    const int parent = parent_in_range(std::abs(record.order[position - 1]));
    if (parent != 0 && --open_children[parent - 1] == 0) *next++ = parent;
  }
}

/// The share of the work that is done, over all levels: for the application, and for the display.
class progress_report {
 public:
  progress_report(const many_core_record& record, decltype(&zeb_kiv_prints_per_cent) printer)
      : work_total_(std::max<offset>(record.work_total, 1)),
        printer_(record.msglvl != 0 ? printer : nullptr) {}

  void open() {
    if (!std::exchange(is_open_, true)) print(-1, 0);
  }

  void close() const { print(1, 100); }

  /// False if the application asks to stop.
  bool add(offset work) {
    work_done_ += work;
    const int percent = static_cast<int>(100 * work_done_ / work_total_);
    const bool stops = asks_to_stop(percent);
    if (percent > printed_percent_) print(1, printed_percent_ = percent);
    return !stops;
  }

 private:
  void print(int mode, int percent) const {
    if (printer_ != nullptr) printer_(&mode, &percent);
  }

  offset work_total_, work_done_ = 0;
  decltype(&zeb_kiv_prints_per_cent) printer_;
  int printed_percent_ = 0;
  bool is_open_ = false;
};

template <class T>
struct many_core_worker {
  const factorization<T>& job;
  const many_core_record& record;
  const level_plan& plan;
  T* update_buffer;
  progress_report progress{record, factor_kernels<T>::prints_per_cent};
  pivot_counts counts = {};
  int error = 0;

  /// Factors one range. A stop request is put into the status, and so takes effect only when the
  /// next supernode has been through its kernel.
  void omp_vyn_cholesky_body(supernode_range range) {
    order_children_first(record, range);
    supernode_step<T> step(job,
                           {update_buffer, record.row_map, record.int_work, plan.team_words()});
    int status = 0;
    *plan.part_counter() = range.first;
    for (int position; (position = take_position()) <= range.last;) {
      const int supernode = std::abs(record.order[position - 1]);
      if (error == 0) work_on(supernode, range, step, status);
      record.ready[supernode - 1] = 1;
    }
  }

  int take_position() const {
    zeb_kiv_fetch_and_increment(1, plan.team_slot(), plan.part_counter());
    return *plan.team_slot();
  }

  void work_on(int supernode, supernode_range range, supernode_step<T>& step, int& status) {
    step.begin(supernode);
    if (job.matrix.start != nullptr) step.load();
    // Nobody else could finish a descendant: one that is not ready means a broken tree.
    const auto is_finished = [&](int other) {
      return other < range.first || record.ready[other - 1] != 0;
    };
    if (!step.apply_updates({1, record.nsuper}, error, is_finished)) status = -1;
    step.factor(counts, status);
    if (status != 0) error = step.error_of(status);
    if (!progress.add(offset{step.target().list_length} * step.target().width)) status = -1;
  }

  void run_levels() {
    for (int level = 0; level < plan.levels() && error == 0; ++level) {
      supernode_range range;
      if (!plan.find_range(level, range)) {
        error = -1;
      } else if (!range.empty()) {
        progress.open();
        omp_vyn_cholesky_body(range);
        if (level == plan.levels() - 1) progress.close();
      }
    }
  }
};

template <class T>
void blkl_omp_vyn(const factorization<T>& job, T* update_buffer, const many_core_record& record) {
  level_plan plan(record);
  *record.outputs.error = plan.has_memory() ? 0 : ZEB_KIV_NO_MEMORY;
  if (!plan.has_memory()) return;
  std::fill_n(record.ready, record.nsuper, 0);
  plan.distribute(record, job.factor.layout, job.column_super);

  many_core_worker<T> worker{job, record, plan, update_buffer};
  worker.run_levels();
  record.outputs.store(worker.error, worker.counts);
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_RUN_MANY_CORE(T, job)                                      \
  zeb::direct_solver::blkl_omp_vyn<T>(job, update_buffer,              \
                                      {.worker_count = *worker_count,  \
                                       .nsuper = *nsuper,              \
                                       .part_count = *part_count,      \
                                       .msglvl = *msglvl,              \
                                       .work_total = *work_total,      \
                                       .node_range = node_range,       \
                                       .super_parent = super_parent,   \
                                       .pdist_input_a = pdist_input_a, \
                                       .pdist_input_b = pdist_input_b, \
                                       .order = order,                 \
                                       .ready = ready,                 \
                                       .row_map = row_map,             \
                                       .int_work = int_work,           \
                                       .outputs = {error, perturbed, positive, negative}})

#define ZEB_EXPORT_MANY_CORE(sp, field, T, R)                                              \
  ZEB_DEFINE_LONG(ZEB_KIV_BLKL_OMP_VYN(zeb_kiv_##sp##blkl_omp_vyn##field, T, R),           \
                  ZEB_RUN_MANY_CORE(T, (ZEB_KIV_FACTORIZATION(T))))                        \
  ZEB_DEFINE_LONG(ZEB_KIV_BLKL_OMP_VYN_VBSR(zeb_kiv_##sp##blkl_omp_vyn_vbsr##field, T, R), \
                  ZEB_RUN_MANY_CORE(T, ZEB_KIV_VBSR_FACTORIZATION(T)))
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_MANY_CORE)
