/// The scheduler of an LU factorization by column blocks. Blocks and panels count from 1.
///
/// Panel 1 is factored before the first worker asks. The scheduler then hands out the work that
/// factors the panels 2 to `last` and applies each panel to every block on its right. No task is
/// bound to a worker, so a single one can finish the graph.
#pragma once

#include "zeb/types.h"

namespace zeb::core {

/// The ints in the state beyond one for each column block.
inline constexpr int dag1d_header_size = 7;

/// What zeb_lapack_dag1d_task_commit_assign answers.
enum dag1d_answer { dag1d_finished = -1, dag1d_wait, dag1d_update, dag1d_update_and_factor };

/// What a worker keeps between its calls; only the scheduler looks inside.
struct dag1d_task_record {
  int answer;
  int panel_first, panel_last;
  int block_first, block_last;
};

}  // namespace zeb::core

/// Prepares `state`, of nblk + dag1d_header_size ints, and lowers nthr to the number of workers
/// that can be kept busy. A task spans at most `most_blocks` blocks and `most_panels` panels.
ZEB_DECLARE(void zeb_lapack_dag1d_init(int* nthr, const int* nblk, const int* last,
                                       const int* most_blocks, const int* most_panels, int* state))

/// Prepares a worker's record. Negative: this worker takes no part.
ZEB_DECLARE(int zeb_lapack_dag1d_task_init(const int* worker, const int* state,
                                           zeb::core::dag1d_task_record* record))

/// Takes the record's task, if any, as done and assigns the next. One caller at a time.
ZEB_DECLARE(int zeb_lapack_dag1d_task_commit_assign(const int* worker, int* state,
                                                    zeb::core::dag1d_task_record* record))

/// The panels that the assigned task applies, and the blocks that it applies them to.
ZEB_DECLARE(void zeb_lapack_dag1d_task_query(const zeb::core::dag1d_task_record* record,
                                             int* panel_first, int* panel_last, int* block_first,
                                             int* block_last))
