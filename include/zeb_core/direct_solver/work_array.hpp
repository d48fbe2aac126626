/// The work array of the fused route, which the core and the layer both obtain and lay out:
///
///   a head | a mark for each supernode | counters | a record for each thread | areas | two blocks
///
/// The areas take the solves' partial sums, the blocks the residual and the correction of a
/// refinement. Nobody uses the head and the records.
#pragma once

#include <algorithm>
#include <cstddef>

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

/// The threads that a fused routine plans for, when the library allows `allowed`.
constexpr int fused_threads_for(int n, int allowed, bool is_dynamic) {
  const int most = !is_dynamic || n >= 10000 ? 64 : n >= 1000 ? 8 : 1;
  return std::min(allowed, most);
}

/// What lies before the two blocks.
struct work_plan {
  int records;
  offset area_vectors;
  int nrhs;

  /// An area of all columns for each thread that the fused frame may ever have.
  static work_plan of_frame(const fused_state& state, int nrhs) {
    return {state.thread_slots, offset{state.thread_slots} * nrhs, nrhs};
  }

  /// A vector for each chunk.
  static work_plan of_chunks(const fused_state& state, int nrhs, int threads) {
    const int chunks = std::min(nrhs, threads);
    return nrhs == 1 ? of_frame(state, 1) : work_plan{chunks, chunks, nrhs};
  }
};

template <class T>
class work_array {
 public:
  explicit work_array(solver_state<T>& state) : state_(state) {}

  int* marks() const { return at_byte<int>(head_bytes); }
  int* counters() const { return at_byte<int>(head_bytes + mark_bytes()); }
  T* areas(int records) const { return at_byte<T>(mark_bytes() + bytes_around_marks(records)); }

  /// The correction follows it.
  T* residual(const work_plan& plan) const {
    return areas(plan.records) + plan.area_vectors * state_.n;
  }

  /// Replaces the array if it is too small. False if that is refused: there is then none.
  bool make_room(const work_plan& plan) const {
    const offset vectors = (plan.area_vectors + 2 * offset{plan.nrhs}) * state_.work_factor;
    const std::size_t bytes = vectors * state_.n * sizeof(T) + mark_bytes() +
                              std::max(spare_bytes, bytes_around_marks(plan.records));
    if (plan.nrhs <= state_.work_capacity && bytes <= state_.work.bytes()) return true;
    state_.work.reset();
    state_.work = array<std::byte>::if_granted(bytes);
    state_.work_capacity = state_.work ? plan.nrhs : 0;
    return static_cast<bool>(state_.work);
  }

 private:
  static constexpr offset head_bytes = 96, counter_bytes = 4096, record_bytes = 40;
  static constexpr offset spare_bytes = 24673;

  static offset bytes_around_marks(int records) {
    return head_bytes + counter_bytes + record_bytes * records;
  }

  /// An even number of marks, so that the values behind them are aligned.
  offset mark_bytes() const { return (offset{state_.nsuper} + state_.nsuper % 2) * sizeof(int); }

  template <class Element>
  Element* at_byte(offset position) const {
    return reinterpret_cast<Element*>(state_.work.data() + position);
  }

  solver_state<T>& state_;
};

/// Whether the entry has made a handle ready for the fused routines, which it does when their route
/// is first taken, and knows this matrix number.
template <class T>
bool is_ready_for_fused(void* const* handle, int matrix_number) {
  if (state_of(handle) == nullptr || state_of(handle)->thread_slots == 0) return false;
  return 1 <= matrix_number && matrix_number <= std::ssize(state_of<T>(handle).factors);
}

/// The state's `fact_iwork` has two series of a block for each thread slot, and behind them a copy
/// of `update_start`.
inline offset iwork_series_length(const solver_state_base& state) {
  return offset{state.n} * state.thread_slots;
}

inline int* update_starts_in_iwork(const solver_state_base& state) {
  return state.fact_iwork.data() + 2 * iwork_series_length(state);
}

}  // namespace zeb::direct_solver
