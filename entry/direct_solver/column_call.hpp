/// Some columns of a call, or others in their place, as a call of their own.
#pragma once

#include "entry/direct_solver/phases.hpp"

namespace zeb::direct_solver {

/// While it lives, the solver's records speak of these columns, and in the end of the whole call
/// again. Only the steps that were done stay as they are.
template <class T>
class column_call : public solver_call<T> {
 public:
  column_call(const solver_call<T>& whole, int columns, T* of_b, T* of_x)
      : solver_call<T>(whole), whole_(whole) {
    this->nrhs = columns;
    this->b = of_b;
    this->x = of_x;
    publish(*this);
  }

  column_call(const column_call&) = delete;

  ~column_call() { publish(whole_); }

 private:
  static void publish(const solver_call<T>& call) {
    const int steps = call.state.params[ZEB_KIV_STEPS_DONE];
    publish_for_solve(call, call.factor(), call.state, call.state.context);
    call.state.params[ZEB_KIV_STEPS_DONE] = steps;
  }

  const solver_call<T>& whole_;
};

}  // namespace zeb::direct_solver
