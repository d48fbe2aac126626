/// The scheduler of the LU factorization: the leftmost block that lacks a panel goes first, with
/// all the panels that it lacks. The next panel is always leftmost, which is the look-ahead.

#include "zeb_core/lapack/dag1d.hpp"

#include <algorithm>
#include <memory>
#include <new>

#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// The front of the state; one `column_block` for each block follows it.
struct dag1d_state {
  int workers, nblk, last;
  int most_blocks, most_panels;
  int factored;    ///< The panels up to this one may be applied.
  int first_open;  ///< The blocks before this one need nothing more.
};
static_assert(sizeof(dag1d_state) <= dag1d_header_size * sizeof(int));

struct column_block {
  unsigned applied : 31;  ///< The number of panels that it has received.
  unsigned busy : 1;
};
static_assert(sizeof(column_block) == sizeof(int));

class scheduler {
 public:
  explicit scheduler(int* words)
      : state_(*reinterpret_cast<dag1d_state*>(words)),
        blocks_(reinterpret_cast<column_block*>(words + dag1d_header_size)) {}

  void commit(const dag1d_task_record& task) {
    if (task.answer <= dag1d_wait) return;
    for (int c = task.block_first; c <= task.block_last; ++c) {
      block(c) = {static_cast<unsigned>(task.panel_last), false};
    }
    if (task.answer == dag1d_update_and_factor) state_.factored = task.block_first;
    while (state_.first_open <= state_.nblk && is_complete(state_.first_open)) ++state_.first_open;
  }

  dag1d_task_record assign() {
    if (state_.first_open > state_.nblk) return {dag1d_finished, 0, 0, 0, 0};
    for (int c = state_.first_open; c <= state_.nblk; ++c) {
      if (!block(c).busy && applied(c) < state_.factored) return claim(c);
    }
    return {dag1d_wait, 0, 0, 0, 0};
  }

 private:
  column_block& block(int c) const { return blocks_[c - 1]; }
  int applied(int c) const { return block(c).applied; }

  /// A panel is factored in the task that gives it its last update.
  bool is_complete(int c) const { return applied(c) == std::min(c - 1, state_.last); }

  dag1d_task_record claim(int first) {
    const int panel_last =
        applied(first) + std::min(state_.factored - applied(first), state_.most_panels);
    const bool is_next_panel = first == panel_last + 1 && first <= state_.last;
    const int block_last = is_next_panel ? first : end_of_group(first);
    for (int c = first; c <= block_last; ++c) block(c).busy = true;
    return {is_next_panel ? dag1d_update_and_factor : dag1d_update, applied(first) + 1, panel_last,
            first, block_last};
  }

  /// Neighbours that lack the same panels make one wider and faster product. A group stays narrow
  /// where the next panels would wait for it, and where the other workers would go short.
  int end_of_group(int first) const {
    const int open_blocks = state_.nblk - state_.factored;
    const int most =
        std::min({state_.most_blocks, open_blocks / state_.workers, first - state_.factored - 1});
    int c = first;
    while (c - first + 1 < most && c < state_.nblk && !block(c + 1).busy &&
           applied(c + 1) == applied(first)) {
      ++c;
    }
    return c;
  }

  dag1d_state& state_;
  column_block* blocks_;
};

void dag1d_init(int& nthr, int nblk, int last, int most_blocks, int most_panels, int* state) {
  nthr = std::max(1, std::min(nthr, nblk - 1));
  new (state) dag1d_state{.workers = nthr,
                          .nblk = nblk,
                          .last = last,
                          .most_blocks = most_blocks,
                          .most_panels = std::max(1, most_panels),
                          .factored = 1,
                          .first_open = 2};
  std::uninitialized_value_construct_n(reinterpret_cast<column_block*>(state + dag1d_header_size),
                                       nblk);
}

int dag1d_task_init(int worker, const int* state, dag1d_task_record& record) {
  record = {dag1d_wait, 0, 0, 0, 0};
  return worker < reinterpret_cast<const dag1d_state*>(state)->workers ? 0 : -1;
}

int dag1d_task_commit_assign(int /*worker*/, int* state, dag1d_task_record& record) {
  scheduler graph(state);
  graph.commit(record);
  record = graph.assign();
  return record.answer;
}

void dag1d_task_query(const dag1d_task_record& record, int& panel_first, int& panel_last,
                      int& block_first, int& block_last) {
  panel_first = record.panel_first;
  panel_last = record.panel_last;
  block_first = record.block_first;
  block_last = record.block_last;
}

}  // namespace
}  // namespace zeb::core

ZEB_DEFINE(zeb_lapack_dag1d_init, 6, zeb::core::dag1d_init)
ZEB_DEFINE(zeb_lapack_dag1d_task_init, 3, zeb::core::dag1d_task_init)
ZEB_DEFINE(zeb_lapack_dag1d_task_commit_assign, 3, zeb::core::dag1d_task_commit_assign)
ZEB_DEFINE(zeb_lapack_dag1d_task_query, 5, zeb::core::dag1d_task_query)
