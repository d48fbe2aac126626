/// Workers take the fronts in turn from one counter, each front on one thread. A worker may wait
/// for the children of its front: they came earlier, so running threads have them.

#include "sparse/qr/numeric.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>
#include <type_traits>

#include "common/region.hpp"
#include "sparse/qr/front.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/huge_pages.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse::qr {
namespace {

constexpr std::size_t cache_line = 64;

/// From the general heap; null if that is refused. It is sized for the largest front and not
/// initialised, since most workers touch little of it. All are aligned alike, so that no result
/// depends on the worker.
template <class T>
class worker_buffer {
 public:
  explicit worker_buffer(std::size_t count)
      : data_(static_cast<T*>(operator new(count * sizeof(T), alignment, std::nothrow))) {
    core::ask_for_huge_pages(data_, count * sizeof(T));
  }
  ~worker_buffer() { operator delete(data_, alignment); }

  worker_buffer(const worker_buffer&) = delete;
  worker_buffer& operator=(const worker_buffer&) = delete;

  operator T*() const { return data_; }

 private:
  static constexpr std::align_val_t alignment{cache_line};
  T* data_;
};

template <class T>
class numeric_phase {
 public:
  numeric_phase(const sparse_qr_context& context, const T* values)
      : c_(context),
        values_(values),
        owner_(work_array<int>(context.rows)),
        cb_store_(work_array<T>(context.cb_storage_size)),
        cb_noise_(work_array<noise<T>>(
            context.rank_detect ? context.col_list_total - context.live_cols() : 0)) {}

  bool run() {
    std::fill_n(done(), c_.front_count, 0);
    run_region(is_tiny() ? 1 : zeb_serv_get_max_threads(),
               [&](int, int workers) { work(workers); });
    return next_turn_ >= c_.front_count;
  }

 private:
  int* done() const { return c_.scratch.data(); }

  /// Factors of fewer values are finished before the other threads have woken up.
  bool is_tiny() const { return c_.r_storage_size + c_.v_storage_size < 32000; }

  /// A worker without buffers leaves the fronts to the others. One that comes too late asks for
  /// none.
  void work(int workers) {
    if (next_turn_ >= c_.front_count) return;
    const worker_buffer<T> work(c_.max_front_work), dense(c_.max_front_entries);
    const worker_buffer<noise<T>> column_noise(c_.rank_detect ? c_.max_front_cols : 0);
    const worker_buffer<int> keys(c_.max_front_rows), cursors(c_.front_count), map(c_.live_cols());
    if (!work || !dense || !column_noise || !keys || !cursors || !map) return;

    const front_worker<T> worker{.context = c_,
                                 .indices = {owner_.data(), done(), keys, cursors, map},
                                 .values = values_,
                                 .cb_store = cb_store_.data(),
                                 .cb_noise = cb_noise_.data(),
                                 .dense = dense,
                                 .column_noise = column_noise,
                                 .work = work};
    const thread_override serial(1);
    for (share turns = claim(workers); !turns.empty(); turns = claim(workers)) {
      for (int k = turns.first; k < turns.end(); ++k) worker.process(c_.front_in_turn(k));
    }
  }

  /// While the queue is long its fronts are tiny, and neighbours share cache lines. They are then
  /// taken in runs; the large ones at the end are taken singly.
  share claim(int workers) {
    constexpr int longest_run = 64, runs_left_for_each = 64;
    const std::int64_t left = c_.front_count - next_turn_.load(std::memory_order_relaxed);
    const auto run = std::clamp<std::int64_t>(left / workers / runs_left_for_each, 1, longest_run);
    const std::int64_t first = std::min<std::int64_t>(next_turn_.fetch_add(run), c_.front_count);
    return {static_cast<int>(first), static_cast<int>(std::min(run, c_.front_count - first))};
  }

  const sparse_qr_context& c_;
  const T* const values_;
  const array<int> owner_;
  const array<T> cb_store_;
  const array<noise<T>> cb_noise_;
  alignas(cache_line) std::atomic<std::int64_t> next_turn_ = 0;
};

void number_other_rows(sparse_qr_context& c) {
  int next = c.live_cols();
  for (int& position : c.row_position) {
    if (position < 0) position = next++;
  }
  c.r_row_count = 0;
  for (const sparse_qr_front& front : c.fronts) c.r_row_count += front.r_rows;
}

}  // namespace

template <class T>
void column_norms(sparse_qr_context& c, const T* values) {
  // Its range holds the square of any value.
  using wide = std::conditional_t<std::is_same_v<T, float>, double, long double>;
  const array<wide> squares = zeroed_array<wide>(c.cols, 64);
  int* const counts = c.scratch.data();
  std::fill_n(counts, c.cols, 0);
  const row_pattern a = c.pattern();
  for (int row = 0; row < c.rows; ++row) {
    for (int e = a.begin(row), end = a.end(row); e < end; ++e) {
      const int column = a.column(e);
      const wide value = values[e];
      ++counts[column];
      squares[column] += value * value;
    }
  }
  c.roundings = work_array<double>(c.cols, 64);
  wide largest = 0;
  for (int column = 0; column < c.cols; ++column) {
    if (counts[column] > 1) largest = std::max(largest, squares[column]);
    c.roundings[column] = static_cast<double>(rounding_in_a_step<T> * std::sqrt(squares[column]));
  }
  c.max_col_norm = static_cast<T>(std::sqrt(largest));
}

template <class T>
bool numeric(sparse_qr_context& c, const T* values) {
  c.dead_pivot_flags.fill(0);
  if (!numeric_phase<T>(c, values).run()) return false;
  number_other_rows(c);
  return true;
}

template void column_norms(sparse_qr_context&, const float*);
template void column_norms(sparse_qr_context&, const double*);
template bool numeric(sparse_qr_context&, const float*);
template bool numeric(sparse_qr_context&, const double*);

}  // namespace zeb::sparse::qr
