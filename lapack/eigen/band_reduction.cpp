/// Reduction of a symmetric or Hermitian band matrix to real tridiagonal form, by bulge chasing.
///
/// A line is a column of the lower triangle or a row of the upper one. Sweep a clears line a beyond
/// its first off-diagonal entry with a reflector. That raises a bulge kd lines further down, whose
/// first line the sweep's next step clears, and so on to the end of the band. The sweeps run
/// side by side, each at least three steps behind the one before it. All are counted from 0.

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "common/arrival_numbers.hpp"
#include "common/spin_wait.hpp"
#include "common/task_group.hpp"
#include "zeb/lapack.hpp"
#include "zeb/serv.h"
#include "zeb_core/array.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

constexpr int cache_line = 64, page = 4096;

/// Step b of a sweep waits for step b + lead of the sweep before it.
constexpr int lead = 2;

/// The caller's band, and the results.
template <class T>
struct band_matrix {
  bool upper;
  int n, kd;
  T* ab;
  int ldab;
  real_t<T>* d;
  real_t<T>* e;

  /// Any rectangle of the band is an ordinary matrix with this leading dimension.
  int ld() const { return ldab - 1; }

  /// The entry of a line in row (lower) or column (upper) `position`, and the way to the next one.
  T* entry(int line, int position) const {
    return upper ? at(ab + std::max(2 * kd - 1, 0), ld(), line, position)
                 : at(ab, ld(), position, line);
  }
  int increment() const { return upper ? ld() : 1; }

  /// The last off-diagonal entry needs a sweep only to be made real.
  int sweeps() const { return n - (is_complex<T> ? 1 : 2); }
  int steps_of(int sweep) const { return (n - sweep - 2) / kd + 1; }
};

/// Reads d and e from line `first` on, where the band is tridiagonal.
template <class T>
void copy_tridiagonal(const band_matrix<T>& band, int first) {
  for (int line = first; line < band.n; ++line) band.d[line] = std::real(*band.entry(line, line));
  for (int line = first; line < band.n - 1; ++line) {
    // A diagonal unitary similarity turns a complex entry into its modulus.
    const T beside = band.kd > 0 ? *band.entry(line, line + 1) : T{0};
    band.e[line] = std::imag(beside) == 0 ? std::real(beside) : std::abs(beside);
  }
}

template <class T>
void clear_bulge_rows(const band_matrix<T>& band) {
  const int kd = band.kd;
  if (band.n <= kd) return;
  T* const corner = band.upper ? at(band.ab, band.ldab, 0, kd) : band.ab + kd + 1;
  layer::laset('A', kd - 1, band.n - kd, T{0}, T{0}, corner, band.ldab);
}

struct band_sweep_item {
  int sweep, step;
};

/// Makes the reflector that clears one line within a window of kd positions, and applies it to the
/// rest of the bulge, to the window's diagonal block and to the block beyond.
template <class T>
void band_step(const band_matrix<T>& band, band_sweep_item item, T* w) {
  const int kd = band.kd, first = item.sweep + 1 + item.step * kd;
  const int order = std::min(kd, band.n - first), beyond = std::min(kd, band.n - first - kd);
  const int source = item.step == 0 ? item.sweep : first - kd;
  T* const v = band.entry(source, first);
  const int incv = band.increment();

  // A row of the upper triangle is the conjugate of the column that the reflector must clear.
  if (is_complex<T> && band.upper) {
    for (std::ptrdiff_t i = 0; i < order; ++i) v[i * incv] = conjugate(v[i * incv]);
  }
  T tau{0};
  core::larfg(order, v, order > 1 ? v + incv : v, incv, &tau);
  const real_t<T> beta = std::real(*v);
  *v = T{1};

  // A := H' A H. A block beside the diagonal meets the reflector from one side only.
  const auto reflect = [&](bool from_left, int others, T* block) {
    core::larf(from_left ? 'L' : 'R', from_left ? order : others, from_left ? others : order, v,
               incv, from_left ? conjugate(tau) : tau, block, band.ld(), w);
  };
  if (item.step > 0) reflect(!band.upper, kd - 1, band.entry(source + 1, first));
  core::larfy(band.upper ? 'U' : 'L', order, v, incv, conjugate(tau), band.entry(first, first),
              band.ld(), w);
  if (beyond > 0) reflect(band.upper, beyond, band.entry(first, first + kd));

  if (item.step == 0) {
    band.d[source] = std::real(*band.entry(source, source));
    band.e[source] = beta;
  } else {
    *v = beta;
    for (std::ptrdiff_t i = 1; i < order; ++i) v[i * incv] = T{0};
  }
}

/// The sizes of the three work areas, for kd >= 1.
struct band_work_sizes {
  int nthreads;
  int step_stride;  ///< The steps of the longest sweep.
  std::int64_t pending_bytes, lock_bytes, scratch_stride;

  template <class T>
  band_work_sizes(const band_matrix<T>& band, int threads)
      : nthreads(threads),
        step_stride(band.steps_of(0)),
        pending_bytes(round_up(std::int64_t{band.sweeps()} * step_stride, cache_line)),
        lock_bytes(round_up<std::int64_t>(threads * sizeof(int), cache_line)),
        scratch_stride(round_up<std::int64_t>(band.kd * sizeof(T), page)) {}

  /// Stops growing where no heap could grant it anyway.
  std::int64_t scratch_bytes() const {
    return std::min(scratch_stride, (std::int64_t{1} << 62) / nthreads) * nthreads;
  }

  /// What work(1) receives. The locks have to fit into the allowance for alignment.
  template <class T>
  T figure() const {
    const std::int64_t bytes = pending_bytes + scratch_bytes() + page + 2 * cache_line;
    return core::whole_number<T>(
        static_cast<int>(std::min<std::int64_t>(bytes / sizeof(T) + 1, 1 << 30)));
  }
};

/// Hands out the three work areas: from the caller's array where one fits, else from the heap.
class band_workspace {
 public:
  band_workspace(void* array, std::size_t bytes) : cursor_(array), bytes_left_(bytes) {}

  /// Null when the heap refuses.
  template <class Element>
  Element* take(std::size_t bytes, int alignment) {
    void* const area = std::align(alignment, bytes, cursor_, bytes_left_);
    if (area == nullptr) {
      auto& block = owned_[owned_count_++];
      block = malloc_scratch<std::byte>(bytes, alignment);
      return reinterpret_cast<Element*>(block.data());
    }
    cursor_ = static_cast<std::byte*>(area) + bytes;
    bytes_left_ -= bytes;
    return static_cast<Element*>(area);
  }

 private:
  void* cursor_;
  std::size_t bytes_left_;
  malloc_scratch<std::byte> owned_[3];
  int owned_count_ = 0;
};

/// What all steps of one reduction share; lives on the driver's stack.
template <class T>
struct band_reduction_context {
  band_matrix<T> band;
  band_work_sizes sizes;
  std::uint8_t* pending_counts = nullptr;  ///< For each step, its unfinished predecessors.
  int* slot_locks = nullptr;
  T* thread_scratch = nullptr;  ///< One vector for each slot.
  arrival_numbers thread_slot = {};
  task_group* tasks = nullptr;

  std::uint8_t& pending(band_sweep_item item) {
    return *at(pending_counts, sizes.step_stride, item.step, item.sweep);
  }

  /// Tells a step that one of its predecessors is done. True if that was the last one.
  bool release(band_sweep_item item) {
    return std::atomic_ref(pending(item)).fetch_sub(1, std::memory_order_acq_rel) == 1;
  }
};

/// False when memory is refused.
template <class T>
bool place_areas(band_reduction_context<T>& context, band_workspace& workspace) {
  const band_work_sizes& sizes = context.sizes;
  context.pending_counts = workspace.take<std::uint8_t>(sizes.pending_bytes, cache_line);
  if (context.pending_counts == nullptr) return false;
  context.slot_locks = workspace.take<int>(sizes.lock_bytes, cache_line);
  if (context.slot_locks == nullptr) return false;
  context.thread_scratch = workspace.take<T>(sizes.scratch_bytes(), page);
  return context.thread_scratch != nullptr;
}

/// Every step has one predecessor; those that have one in each of two sweeps count both.
template <class T>
void count_predecessors(band_reduction_context<T>& context) {
  const band_matrix<T>& band = context.band;
  for (int sweep = 0; sweep < band.sweeps(); ++sweep) {
    const int steps_behind_others = sweep == 0 ? 0 : band.steps_of(sweep - 1) - lead;
    for (int step = 0, steps = band.steps_of(sweep); step < steps; ++step) {
      context.pending({sweep, step}) = step > 0 && step < steps_behind_others ? 2 : 1;
    }
  }
}

/// The vector of the calling thread's slot, held while this lives. The scheduler may have more
/// threads than there are slots, and those that share one take turns.
template <class T>
class held_slot {
 public:
  explicit held_slot(band_reduction_context<T>& context) {
    const int slot = context.thread_slot.of_this_thread() % context.sizes.nthreads;
    lock_ = &context.slot_locks[slot];
    vector_ = at(context.thread_scratch, context.sizes.scratch_stride / sizeof(T), 0, slot);
    spin_until([&] { return std::atomic_ref(*lock_).exchange(1, std::memory_order_acquire) == 0; });
  }
  ~held_slot() { std::atomic_ref(*lock_).store(0, std::memory_order_release); }

  held_slot(const held_slot&) = delete;
  held_slot& operator=(const held_slot&) = delete;

  T* vector() const { return vector_; }

 private:
  int* lock_;
  T* vector_;
};

/// Runs a step, and then the following ones of its sweep for as long as they are ready: a task and
/// a turn at the slot lock for each would cost a narrow band more than the steps themselves.
template <class T>
void band_sweep_body(band_reduction_context<T>& context, band_sweep_item item) {
  const held_slot<T> slot(context);
  const int last_step = context.band.steps_of(item.sweep) - 1;
  const bool has_follower = item.sweep + 1 < context.band.sweeps();
  do {
    band_step(context.band, item, slot.vector());

    // A sweep too short to get ahead lets the next one begin when it ends.
    if (has_follower && (item.step >= lead || item.step == last_step)) {
      const band_sweep_item follower{item.sweep + 1, std::max(item.step - lead, 0)};
      if (context.release(follower)) {
        context.tasks->run([&context, follower] { band_sweep_body(context, follower); });
      }
    }
  } while (item.step++ < last_step && context.release(item));
}

/// Runs all sweeps. False when memory is refused; nothing is changed then.
template <class T>
bool chase_bulges(const band_matrix<T>& band, int nthreads, T* work, int lwork) {
  band_reduction_context<T> context{band, {band, nthreads}};
  band_workspace workspace(work + 1, elements(lwork - 1, sizeof(T)));
  if (!place_areas(context, workspace)) return false;

  std::fill_n(context.slot_locks, nthreads, 0);
  count_predecessors(context);
  clear_bulge_rows(band);
  task_group::run_and_wait([&](task_group& tasks) {
    context.tasks = &tasks;
    band_sweep_body(context, {0, 0});
  });
  return true;
}

constexpr int workspace_query = -1, out_of_memory = -100;

int check_band_arguments(char uplo, int n, int kd, int ldab, int lwork) {
  if (uplo != 'U' && uplo != 'L') return -1;
  if (n < 0) return -2;
  if (kd < 0) return -3;
  if (ldab < 2 * std::int64_t{kd}) return -5;
  if (kd > 1 && lwork < 1 && lwork != workspace_query) return -9;
  return 0;
}

template <class T>
void hbrdbn(char uplo, int n, int kd, T* ab, int ldab, real_t<T>* d, real_t<T>* e, T* work,
            int lwork, int& info) {
  info = check_band_arguments(uplo, n, kd, ldab, lwork);
  if (info != 0) return;

  const band_matrix<T> band{uplo == 'U', n, kd, ab, ldab, d, e};
  const int nthreads = zeb_serv_get_max_threads();
  work[0] = kd == 0 ? T{1} : band_work_sizes(band, nthreads).figure<T>();
  if (lwork == workspace_query) return;

  if (kd <= 1 || band.sweeps() <= 0) {
    copy_tridiagonal(band, 0);
  } else if (unless_refused(false, [&] { return chase_bulges(band, nthreads, work, lwork); })) {
    copy_tridiagonal(band, band.sweeps());
  } else {
    info = out_of_memory;
  }
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_BAND_REDUCTION(stem, T)                     \
  ZEB_DEFINE(zeb_lapack_##stem##n, 10, zeb::lapack::hbrdbn<T>) \
  ZEB_DEFINE(zeb_lapack_##stem##m, 13, zeb_lapack_##stem)
#define ZEB_EXPORT_SBRDB(p, T, R) ZEB_EXPORT_BAND_REDUCTION(p##sbrdb, T)
#define ZEB_EXPORT_HBRDB(p, T, R) ZEB_EXPORT_BAND_REDUCTION(p##hbrdb, T)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_SBRDB)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HBRDB)
