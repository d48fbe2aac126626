/// The one frame of all fused routines, and what the chunk solve shares with it.
#pragma once

#include "direct_solver/fused/members.hpp"

namespace zeb::direct_solver {

template <class T>
void factor_and_solve(const fused_arguments<T>& call, const fused_member<T>& member,
                      fused_form form);

/// Leaves in the state, for the kernels, which matrix the call has and how it was prepared.
template <class T>
void announce_matrix(solver_state<T>& state, const fused_arguments<T>& call) {
  state.last_matrix = *call.matrix_number;
  state.match_used = state.control[control_entry::matched];
  state.scaling_used = call.params[ZEB_KIV_MATCHING] > 0 ? state.control[control_entry::scaled] : 0;
}

/// Reads the time only at message level 1.
class report_clock {
 public:
  explicit report_clock(int msg_level) : is_running_(msg_level == 1) {}

  bool is_running() const { return is_running_; }
  double now() const { return is_running_ ? zeb_serv_dsecnd() : 0; }

 private:
  bool is_running_;
};

}  // namespace zeb::direct_solver
