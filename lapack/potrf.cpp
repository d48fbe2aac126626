/// Cholesky factorization by tiles. A task does one operation on one block, reports it to the
/// core's scheduler and makes a task of each block that it gets in return. Nobody waits for a
/// block: a task that gets none ends, and the last one to end has finished the factorization.

#include "zeb_core/lapack/potrf.hpp"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <optional>

#include "common/task_group.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/dag1st.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

// A diagonal block keeps its callees on its thread from this order on, or on wide vectors.
constexpr int least_serial_order = 6000;
constexpr int least_wide_processor = 8;

// What the last two sizes of a query for the block size select.
constexpr int of_a_tile[] = {-1, 1}, of_a_wide_block[] = {-3, -1};

/// An operation as the scheduler names it: the steps from step_k on, for the block of tile_count
/// tiles a side at tile (tile_i, tile_j) of the lower triangle. All count from 1.
struct potrf_tile_block {
  int tile_j, tile_i, step_k, tile_count;
};

/// The matrix of one call, and the arithmetic on its blocks. An upper triangle holds the conjugate
/// transposes of the lower one's blocks.
template <class T>
struct potrf_record {
  int nb;
  int nb_cap;  ///< The greatest width of a block of several tiles.
  char uplo;
  T* a;
  int n, lda;
  int* info;
  std::atomic<bool> stop = false;  ///< Set by a diagonal block that fails.

  void compute(const potrf_tile_block& block) {
    const share j = span_from(block.tile_j, block.tile_count, n);
    const share i = span_from(block.tile_i, block.tile_count, n);
    const share k = span_from(block.step_k, block.tile_count, j.first);
    const bool finishes = block.step_k == block.tile_j;
    if (block.tile_i == block.tile_j) {
      finishes ? factor_diagonal(j) : update_diagonal(j, k);
    } else {
      finishes ? solve(i, j) : update(i, j, k);
    }
  }

 private:
  static constexpr real_t<T> one = 1;

  bool is_upper() const { return zeb_serv_lsame(&uplo, "U") != 0; }

  share span_from(int tile, int tiles, int end) const {
    const int first = (tile - 1) * nb;
    return {first, static_cast<int>(std::min<std::int64_t>(std::int64_t{tiles} * nb, end - first))};
  }

  /// Where the block with these rows and columns of the lower triangle is stored.
  T* block_at(share rows, share columns) const {
    return at(is_upper() ? 'C' : 'N', a, lda, rows.first, columns.first);
  }

  void factor_diagonal(share j) {
    std::optional<thread_override> serial;
    if (n >= least_serial_order || zeb_serv_cpu_detect() >= least_wide_processor) serial.emplace(1);
    int minor = 0;
    const int result =
        core::potrf_local(uplo, j.count, block_at(j, j), lda, &minor, 1, j.first - 1);
    if (result == 0 && minor == 0) return;
    *info = minor != 0 ? j.first + minor : ZEB_INFO_KERNEL_FAILED;
    stop = true;
  }

  void update_diagonal(share j, share k) const {
    core::herk(is_upper() ? 'U' : 'L', is_upper() ? 'C' : 'N', j.count, k.count, -one,
               block_at(j, k), lda, one, block_at(j, j), lda);
  }

  void solve(share i, share j) const {
    if (is_upper()) {
      core::trsm('L', 'U', 'C', 'N', j.count, i.count, T{1}, block_at(j, j), lda, block_at(i, j),
                 lda);
    } else {
      core::trsm('R', 'L', 'C', 'N', i.count, j.count, T{1}, block_at(j, j), lda, block_at(i, j),
                 lda);
    }
  }

  void update(share i, share j, share k) const {
    if (is_upper()) {
      core::gemm('C', 'N', j.count, i.count, k.count, T{-1}, block_at(j, k), lda, block_at(i, k),
                 lda, T{1}, block_at(i, j), lda);
    } else {
      core::gemm('N', 'C', i.count, j.count, k.count, T{-1}, block_at(i, k), lda, block_at(j, k),
                 lda, T{1}, block_at(i, j), lda);
    }
  }
};

/// The tasks of one call, and their dealings with the scheduler.
struct potrf_tile_state {
  int nthreads;
  int* dag;
  std::atomic<int> busy_tasks = 0;  ///< Those whose block is not yet committed.
  std::atomic<int> live_tasks = 0;  ///< Those that have not yet ended.

  void register_task() {
    ++live_tasks;
    ++busy_tasks;
  }

  void commit(const potrf_tile_block& block) {
    const int next_step = block.step_k + block.tile_count;
    zeb_lapack_dag1st_committiles(&block.tile_j, &block.tile_i, &next_step, &block.tile_count, dag);
    --busy_tasks;
  }

  std::optional<potrf_tile_block> neighbour_of(const potrf_tile_block& block) const {
    return ask(zeb_lapack_dag1st_gettiles_neighbour, block);
  }

  /// Once every thread has a task, a task looks beyond its neighbours only if so few are busy that
  /// it cannot count on them to take up what is ready.
  std::optional<potrf_tile_block> block_after(const potrf_tile_block& done) const {
    if (live_tasks >= nthreads) {
      const auto neighbour = neighbour_of(done);
      if (neighbour || busy_tasks >= std::max(3, nthreads / 4)) return neighbour;
    }
    return ask(zeb_lapack_dag1st_gettiles, done);
  }

 private:
  std::optional<potrf_tile_block> ask(decltype(&zeb_lapack_dag1st_gettiles) query,
                                      potrf_tile_block block) const {
    query(&block.tile_j, &block.tile_i, &block.step_k, &block.tile_count, dag);
    return block.step_k >= 1 ? std::optional(block) : std::nullopt;
  }
};

template <class T>
class potrf_tile_task {
 public:
  potrf_tile_task(potrf_tile_block block, potrf_record<T>& record, potrf_tile_state& state)
      : block_(block), record_(&record), state_(&state) {
    state.register_task();
  }

  /// Each successor runs on this thread, without passing through a queue.
  void run(task_group& tasks) const {
    for (std::optional task = *this; task;) {
      task = task->execute(tasks);
      --state_->live_tasks;
    }
  }

 private:
  /// Returns the task for the first block obtained, and spawns one for each further block.
  std::optional<potrf_tile_task> execute(task_group& tasks) const {
    if (!record_->stop) record_->compute(block_);
    if (record_->stop) return std::nullopt;
    state_->commit(block_);

    auto block = state_->block_after(block_);
    if (!block) return std::nullopt;
    const potrf_tile_task successor(*block, *record_, *state_);
    while ((block = state_->neighbour_of(*block))) {
      tasks.run([task = potrf_tile_task(*block, *record_, *state_), &tasks] { task.run(tasks); });
    }
    return successor;
  }

  potrf_tile_block block_;
  potrf_record<T>* record_;
  potrf_tile_state* state_;
};

/// Has the scheduler narrow its blocks to the cap, or to single tiles; returns their tile count.
/// The scheduler of this core hands out only single tiles.
int limit_block_width(int* dag, int nb, int nb_cap) {
  for (;;) {
    const int tile_count = zeb_lapack_dag1st_maxtiles(dag);
    if (tile_count == 1 || std::int64_t{nb} * tile_count <= nb_cap) return tile_count;
    zeb_lapack_dag1st_maxtilesreduce(dag);
  }
}

/// False when the scheduler's memory is refused; the matrix is then untouched.
template <class T>
bool factor_by_tiles(potrf_record<T>& record, int nthreads) {
  const int nt = blocks_for(record.n, record.nb);
  const scratch<int> dag(zeb_lapack_dag1st_dagdatasize(&nt));
  if (!dag) return false;
  zeb_lapack_dag1st_init(&nt, &nthreads, dag.data());
  const potrf_tile_block first{1, 1, 1, limit_block_width(dag.data(), record.nb, record.nb_cap)};

  potrf_tile_state state{nthreads, dag.data()};
  task_group::run_and_wait(
      [&](task_group& tasks) { potrf_tile_task(first, record, state).run(tasks); });
  return true;
}

/// A = U' U or A = L L'.
template <class T>
void potrf(char uplo, int n, T* a, int lda, int* info) {
  const routine_name<T> name("POTRF");
  const int nthreads = zeb_serv_get_max_threads();
  const auto block_size = [&](const int(&selector)[2]) {
    return core::ilaenv(core::tuning_query::block_size, name, &uplo, n, nthreads, selector[0],
                        selector[1]);
  };
  const int nb = block_size(of_a_tile);
  *info = 0;
  if (n > nb && nb > 1 && n > 64 && nthreads > 1) {
    potrf_record<T> record{nb, block_size(of_a_wide_block), uplo, a, n, lda, info};
    if (factor_by_tiles(record, nthreads)) return;
  }
  core::potrf(uplo, n, a, lda, info);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_POTRF(p, T, R) ZEB_DEFINE(zeb_lapack_##p##potrf, 5, zeb::lapack::potrf<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_POTRF)
