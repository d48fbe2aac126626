/// The factor engine: the core's one way to factor a range of supernodes. It works as the task
/// queue does, and gives the same bits on any number of threads.
#pragma once

#include <climits>

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/supernode_queue.hpp"

namespace zeb::direct_solver {

/// The factorization of `values` into the state's current factor, with its pivot thresholds and
/// the pivoting of its private parameters. The values are those that the assembly lists name.
template <class T>
factorization<T> factorization_of(const solver_state<T>& state, const T* values);

struct engine_request {
  supernode_range range;  ///< Its descendants before it are finished.
  int threads;            ///< With 1 everything stays on the calling thread.

  /// The panels are loaded, and have had the updates from before the range.
  bool is_assembled = false;
  /// Supernodes from here on get the updates of those before, and are not factored.
  int first_unfactored = INT_MAX;
  /// If not null, a supernode whose entry is 0 keeps its panels and pivots; it still updates
  /// others.
  const int* changed = nullptr;
};

/// Adds to the counts. Returns 0, the caller's (block) column at which Cholesky failed, -1 for any
/// other pivot that cannot serve, or -2 for memory.
template <class T>
int run_factor_engine(const factor_structure& structure, const factorization<T>& job,
                      const engine_request& request, pivot_counts& counts) noexcept;

}  // namespace zeb::direct_solver
