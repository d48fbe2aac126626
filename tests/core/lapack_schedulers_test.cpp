/// Plays the workers of each scheduler on one thread, finishing their tasks in a random order.

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "tests/support/test.hpp"
#include "zeb_core/lapack/dag1d.hpp"
#include "zeb_core/lapack/dag1st.hpp"

namespace zeb::test {
namespace {

/// What the column blocks of an LU factorization have been through; they count from 1.
struct lu_progress {
  // Applied is the last panel whose update the block has received, and busy lasts from the handing
  // out of a task to its finish.
  struct block {
    int applied = 0;
    bool busy = false;
  };
  struct task {
    // Waiting is the initial answer, so that a worker's first turn finishes nothing.
    int answer = core::dag1d_wait, panel_first, panel_last, block_first, block_last;
  };

  std::vector<block> blocks;
  // The first panel counts as factored before any task is handed out.
  int factored = 1;

  void start(const task& work) {
    EXPECT_LE(work.panel_last, factored);
    for (int c = work.block_first; c <= work.block_last; ++c) {
      EXPECT_FALSE(std::exchange(blocks.at(c).busy, true)) << "block " << c;
      // Updates must arrive without gaps or repeats: a task for panels 3 to 4 needs a block that
      // has had exactly 2.
      EXPECT_EQ(blocks[c].applied, work.panel_first - 1) << "block " << c;
    }
  }

  void finish(const task& work) {
    for (int c = work.block_first; c <= work.block_last; ++c) blocks[c] = {work.panel_last, false};
    if (work.answer != core::dag1d_update_and_factor) return;
    EXPECT_EQ(work.panel_last, factored);
    // The first block of such a task becomes the next panel. With 3 factored, the task must end at
    // panel 3 and start at block 4, which then counts as factored.
    EXPECT_EQ(work.block_first, ++factored);
  }
};

void play_lu(int workers, int nblk, int last, int most_blocks, int most_panels) {
  SCOPED_TRACE(describe(workers, nblk, last, most_blocks, most_panels));
  std::vector<int> state(nblk + core::dag1d_header_size);
  zeb_lapack_dag1d_init(&workers, &nblk, &last, &most_blocks, &most_panels, state.data());
  std::vector<core::dag1d_task_record> records(workers);
  for (int w = 0; w < workers; ++w)
    ASSERT_GE(zeb_lapack_dag1d_task_init(&w, state.data(), &records[w]), 0);

  lu_progress progress{std::vector<lu_progress::block>(nblk + 1)};
  std::vector<lu_progress::task> tasks(workers);
  std::minstd_rand random(nblk);
  for (int turn = 0;; ++turn) {
    // A scheduler that only ever answers wait would loop forever; the limit turns that into a
    // failure.
    ASSERT_LT(turn, 100000) << "the graph does not finish";
    const int w = random() % workers;
    auto& task = tasks[w];
    // The call below reports the old task and fetches the next in one step, so the old one must be
    // finished here first.
    if (task.answer > 0) progress.finish(task);
    task.answer = zeb_lapack_dag1d_task_commit_assign(&w, state.data(), &records[w]);
    if (task.answer < 0) break;
    if (task.answer == core::dag1d_wait) continue;
    zeb_lapack_dag1d_task_query(&records[w], &task.panel_first, &task.panel_last, &task.block_first,
                                &task.block_last);
    // Both ends are inclusive, so a difference below 4 means at most 4 blocks.
    EXPECT_LT(task.block_last - task.block_first, most_blocks);
    EXPECT_LT(task.panel_last - task.panel_first, most_panels);
    progress.start(task);
  }
  EXPECT_EQ(progress.factored, last);
  // Block c needs every panel before it, up to the last one factored: with last = 12, block 5 ends
  // at 4 and block 40 at 12.
  for (int c = 2; c <= nblk; ++c) EXPECT_EQ(progress.blocks[c].applied, std::min(c - 1, last));
}

TEST(lu_scheduler, hands_out_every_update_once_and_only_when_it_is_ready) {
  for (const int workers : {1, 3, 8}) {
    for (const auto& [nblk, last] : {std::pair{2, 1}, {9, 1}, {40, 39}, {60, 12}}) {
      play_lu(workers, nblk, last, 1, 1000);
      play_lu(workers, nblk, last, 4, 1000);
      play_lu(workers, nblk, last, 3, 2);
    }
  }
}

/// Hands out all that is ready by either query in turn, then commits one tile.
void play_cholesky(int nt, int nthreads) {
  SCOPED_TRACE(describe(nt, nthreads));
  std::vector<int> state(zeb_lapack_dag1st_dagdatasize(&nt));
  zeb_lapack_dag1st_init(&nt, &nthreads, state.data());
  matrix<double> started(nt + 1, nt + 1), committed = started;
  // Tile (i, j) goes through steps 1 to j.
  const auto is_finished = [&](int i, int j) { return committed(i, j) == j; };

  // The first step of tile (1, 1) depends on nothing and is put in by hand; all others must come
  // from a query.
  std::vector<std::array<int, 3>> out{{1, 1, 1}};
  started(1, 1) = 1;
  std::minstd_rand random(nt);
  while (!out.empty()) {
    std::swap(out[random() % out.size()], out.back());
    auto [j, i, k] = out.back();
    out.pop_back();
    int next_step = k + 1, count = 1;
    committed(i, j) = k;
    zeb_lapack_dag1st_committiles(&j, &i, &next_step, &count, state.data());

    const auto query =
        random() % 2 ? zeb_lapack_dag1st_gettiles : zeb_lapack_dag1st_gettiles_neighbour;
    while (query(&j, &i, &k, &count, state.data()), k >= 1) {
      ASSERT_TRUE(committed(i, j) == k - 1 && ++started(i, j) == k) << describe(i, j, k);
      // Step 2 of tile (5, 3) needs tiles (5, 2) and (3, 2) finished; its last step, 3, needs the
      // diagonal tile (3, 3).
      ASSERT_TRUE(k < j ? is_finished(i, k) && is_finished(j, k) : i == j || is_finished(j, j));
      out.push_back({j, i, k});
    }
  }
  // By the checks above, the last tile can finish only after all the others.
  EXPECT_TRUE(is_finished(nt, nt));
}

TEST(cholesky_scheduler, hands_out_every_step_once_and_only_when_it_is_ready) {
  for (const int nthreads : {1, 3, 8}) {
    for (const int nt : {1, 2, 5, 23}) play_cholesky(nt, nthreads);
  }
}

}  // namespace
}  // namespace zeb::test
