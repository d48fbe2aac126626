/// The counter from which the serial schedules draw the positions of their supernodes.
#pragma once

namespace zeb::direct_solver {

/// Stores counter `slot` (from 1) in `position` and then raises it. For one thread: not atomic.
inline void zeb_kiv_fetch_and_increment(int slot, int* position, int* counters) {
  *position = counters[slot - 1]++;
}

}  // namespace zeb::direct_solver
