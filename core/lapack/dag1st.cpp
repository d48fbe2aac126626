/// The scheduler of the tiled Cholesky factorization. It hands out one step of one tile at a time.
///
/// The finished tiles of a row are always its first ones, so one count for each row says which
/// steps are ready. The leftmost ready tile goes first, since the diagonal waits for that one.

#include "zeb_core/lapack/dag1st.hpp"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <memory>
#include <mutex>
#include <new>

#include "zeb_core/define.hpp"
#include "zeb_core/spin_mutex.hpp"

namespace zeb::core {
namespace {

struct tile {
  unsigned steps : 31;  ///< The number of steps that it has had.
  unsigned busy : 1;
};
static_assert(sizeof(tile) == sizeof(int));

struct tile_index {
  int i = 0, j = 0;
  explicit operator bool() const { return j > 0; }
};

/// The front of the state. The counts of the rows follow it, then the tiles, column after column.
class scheduler {
 public:
  static std::size_t words_for(std::size_t nt) {
    return sizeof(scheduler) / sizeof(int) + nt + nt * (nt + 1) / 2;
  }

  static scheduler& in(int* state) { return *reinterpret_cast<scheduler*>(state); }

  scheduler(int nt, int nthreads) : nt_(nt), nthreads_(nthreads) {
    std::fill_n(&done(1), nt, 0);
    std::uninitialized_value_construct(&at({1, 1}), &at({nt, nt}) + 1);
    claim({1, 1});
  }

  void commit(tile_index where, int steps) {
    const std::scoped_lock hold(lock_);
    at(where) = {static_cast<unsigned>(steps), false};
    --out_;
    if (steps == where.j) done(where.i) = where.j;
    while (first_open_ <= nt_ && is_column_finished(first_open_)) ++first_open_;
  }

  /// Replaces `where` by the most urgent tile and returns its step, or 0. A tile that is asked for
  /// `sparingly` is held back while every thread has one: in a queue it would lose its rank.
  int hand_out(tile_index& where, bool sparingly) {
    const std::scoped_lock hold(lock_);
    if (sparingly && out_ >= nthreads_) return 0;
    const tile_index next = choose(where);
    if (!next) return 0;
    where = next;
    return claim(next);
  }

 private:
  int& done(int i) { return reinterpret_cast<int*>(this + 1)[i - 1]; }

  tile& at(tile_index where) {
    const std::ptrdiff_t columns_before = where.j - 1;
    const std::ptrdiff_t column_start = columns_before * (2 * nt_ - columns_before + 1) / 2;
    return reinterpret_cast<tile*>(&done(1) + nt_)[column_start + where.i - where.j];
  }

  bool is_column_finished(int j) {
    return std::all_of(&done(j), &done(nt_) + 1, [&](int tiles) { return tiles >= j; });
  }

  bool is_ready(tile_index where) {
    const auto [i, j] = where;
    const int step = at(where).steps + 1;
    if (at(where).busy || step > j) return false;
    if (step < j) return done(i) >= step && done(j) >= step;
    return i == j || done(j) >= j;
  }

  tile_index leftmost_ready() {
    for (int j = first_open_; j <= nt_; ++j) {
      for (int i = j; i <= nt_; ++i) {
        if (is_ready({i, j})) return {i, j};
      }
    }
    return {};
  }

  /// The tile that a thread has just worked on is in its cache, and keeps it unless the diagonal
  /// is waiting.
  tile_index choose(tile_index previous) {
    const tile_index leftmost = leftmost_ready();
    const bool is_urgent = leftmost.i <= leftmost.j + 1 && leftmost.j < previous.j;
    return !is_urgent && is_ready(previous) ? previous : leftmost;
  }

  int claim(tile_index where) {
    at(where).busy = true;
    ++out_;
    return at(where).steps + 1;
  }

  spin_mutex lock_;
  int nt_, nthreads_;
  int out_ = 0;         ///< The tiles handed out and not yet committed.
  int first_open_ = 1;  ///< The columns before this one are finished.
};

int dagdatasize(int nt) {
  return static_cast<int>(std::min<std::size_t>(scheduler::words_for(nt), INT_MAX));
}

void init(int nt, int nthreads, int* state) { new (state) scheduler(nt, nthreads); }

void committiles(int tile_j, int tile_i, int next_step, int /*tile_count*/, int* state) {
  scheduler::in(state).commit({tile_i, tile_j}, next_step - 1);
}

template <bool sparingly>
void gettiles(int& tile_j, int& tile_i, int& step_k, int& tile_count, int* state) {
  tile_index where{tile_i, tile_j};
  step_k = scheduler::in(state).hand_out(where, sparingly);
  tile_i = where.i;
  tile_j = where.j;
  tile_count = 1;
}

}  // namespace
}  // namespace zeb::core

int zeb_lapack_dag1st_maxtiles(const int*) noexcept { return 1; }
void zeb_lapack_dag1st_maxtilesreduce(int*) noexcept {}

ZEB_DEFINE(zeb_lapack_dag1st_dagdatasize, 1, zeb::core::dagdatasize)
ZEB_DEFINE(zeb_lapack_dag1st_init, 3, zeb::core::init)
ZEB_DEFINE(zeb_lapack_dag1st_committiles, 5, zeb::core::committiles)
ZEB_DEFINE(zeb_lapack_dag1st_gettiles, 5, zeb::core::gettiles<false>)
ZEB_DEFINE(zeb_lapack_dag1st_gettiles_neighbour, 5, zeb::core::gettiles<true>)
