/// Iterative refinement. The layer's driver has no stopping test, so the solve that it calls for
/// each correction has one.

#include <algorithm>

#include "core/direct_solver/entry/improvement.hpp"
#include "core/direct_solver/entry/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// The context of a refinement, apart from the one in which the corrections may be solved.
template <class T>
class refinement : public solver_context<T> {
 public:
  refinement(solver_call<T>& call, accuracy<T>& check) : call_(call), check_(check) {
    solver_state<T>& state = call.state;
    static_cast<memory_account&>(*this) = state.context;
    this->owner = &state;
    this->params = state.params.data();
    this->mtype = state.type;
    this->unsymmetric = has_u_of(state.type);
    this->n = this->row_count = state.nrows;
    this->row_last = state.nrows - 1;
    this->ia = state.pattern.ia.data();
    this->ja = state.pattern.ja.data();
    this->matrix_values = call.values();
    this->nrhs = call.nrhs;
    this->rhs = call.b;
    this->sol = call.x;
    this->work_rhs = check.block();
  }

  int run() {
    if (call_.state.block_size > 1) {
      run_on_blocks();
    } else {
      check_.start_over();
      if (kiv_refinement<T>(this) != 0) return ZEB_KIV_NO_MEMORY;
      if (!has_stopped_) check_.measure();
    }
    memory_account& account = call_.state.context;
    account.mem_peak = std::max(account.mem_peak, this->mem_peak);
    this->params[ZEB_KIV_STEPS_DONE] = corrections_;
    return error_;
  }

  /// What the driver asks for in each step.
  int next_correction() {
    check_.measure(this->rhs, this->work_rhs);
    has_stopped_ = check_.is_finished() || !solve(this->rhs, this->sol, this->work_rhs);
    if (has_stopped_) {
      std::fill_n(this->sol, size(), T{0});
      this->params[ZEB_KIV_MOST_STEPS] = 0;
    }
    return error_;
  }

 private:
  std::size_t size() const { return elements(this->n, this->nrhs); }

  /// A finished column is left as it is. False if the solve failed.
  bool solve(T* residual, T* correction, T* spare) {
    error_ = plain_solve<T>({.call = call_, .b = residual, .x = correction, .spare = spare});
    if (error_ != 0) return false;
    for (int j = 0; j < this->nrhs; ++j) {
      if (check_.is_finished(j)) std::fill_n(at(correction, this->n, 0, j), this->n, T{0});
    }
    ++corrections_;
    return true;
  }

  /// The same loop for BSR input, which the driver does not know.
  void run_on_blocks() {
    const array<T> correction(size());
    while (corrections_ < call_.solving.most_steps && !check_.is_finished() &&
           solve(check_.block(), correction.data(), nullptr)) {
      for (std::size_t i = 0; i < size(); ++i) call_.x[i] -= correction[i];
      check_.measure();
    }
  }

  solver_call<T>& call_;
  accuracy<T>& check_;
  int corrections_ = 0, error_ = 0;
  bool has_stopped_ = false;
};

template <class R>
int solving(zeb_kiv_context* context) {
  if (is_complex_type(context_of(context).mtype)) {
    return static_cast<refinement<std::complex<R>>*>(context)->next_correction();
  }
  return static_cast<refinement<R>*>(context)->next_correction();
}

}  // namespace

template <class T>
int refine(solver_call<T>& call, accuracy<T>& check) {
  return refinement<T>(call, check).run();
}

#define ZEB_INSTANTIATE(p, T, R) template int refine(solver_call<T>&, accuracy<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver

ZEB_DEFINE(zeb_kiv_kiv_solving, 1, zeb::direct_solver::solving<double>)
ZEB_DEFINE(zeb_kiv_sp_kiv_solving, 1, zeb::direct_solver::solving<float>)
