/// Iterative refinement. The drivers have no test for growth, so each call of theirs is one
/// correction, and the loop round them is the same for all.

#include <algorithm>

#include "entry/direct_solver/column_call.hpp"
#include "entry/direct_solver/improvement.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// The context of a correction, apart from the one in which it may be solved.
template <class T>
class correction : public solver_context<T> {
 public:
  /// `work` has N x nrhs values.
  correction(solver_call<T>& call, T* work) : call_(call) {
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
    this->work_rhs = work;
  }

  int run() {
    this->params[ZEB_KIV_MOST_STEPS] = 1;
    if (kiv_refinement<T>(this) != 0) return ZEB_KIV_NO_MEMORY;
    memory_account& account = call_.state.context;
    account.mem_peak = std::max(account.mem_peak, this->mem_peak);
    return error_;
  }

  /// What the driver asks for: the solution for its residual, or zeros after a failure.
  int solve() {
    error_ =
        plain_solve<T>({.call = call_, .b = this->rhs, .x = this->sol, .spare = this->work_rhs});
    if (error_ != 0) std::fill_n(this->sol, elements(this->n, this->nrhs), T{0});
    return error_;
  }

 private:
  solver_call<T>& call_;
  int error_ = 0;
};

/// The same without the driver, which does not know BSR input.
template <class T>
int correct_directly(solver_call<T>& call, T* residual) {
  const array<T> correction(elements(call.state.nrows, call.nrhs));
  const int error = plain_solve<T>({.call = call, .b = residual, .x = correction.data()});
  for (std::size_t i = 0; i < correction.size() && error == 0; ++i) call.x[i] -= correction[i];
  return error;
}

template <class T>
int correct(solver_call<T>& call, T* residual) {
  if (call.state.block_size > 1) return correct_directly(call, residual);
  const bool is_fused = call.solve_by == solve_route::fused || call.solve_by == solve_route::chunks;
  return is_fused ? correct_by_fused(call) : correction<T>(call, residual).run();
}

/// Improves all columns of the call.
template <class T>
int refine_together(solver_call<T>& call, accuracy<T>& check, const correction_limits& most) {
  if (call.solving.cgs_digits > 0) return refine_by_cgs(call, check);
  int steps = 0;
  int error = correct_repeatedly(call, check, most, steps,
                                 [&](T* residual) { return correct(call, residual); });
  if (error != 0) return error;

  if (most.steps >= least_steps_for_gmres)
    error = iterate_gmres(call, check, check.inexact_columns(), steps);
  call.state.params[ZEB_KIV_STEPS_DONE] = steps;
  return error;
}

template <class R>
int solving(zeb_kiv_context* context) {
  if (is_complex_type(context_of(context).mtype)) {
    return static_cast<correction<std::complex<R>>*>(context)->solve();
  }
  return static_cast<correction<R>*>(context)->solve();
}

}  // namespace

template <class T>
int refine(solver_call<T>& call, accuracy<T>& check) {
  // What converges more slowly is better left to GMRES, whose steps gain at least as much.
  const correction_limits most = {
      .steps = call.solving.most_steps, .idle_steps = 3, .most_left = 0.1};
  if (most.steps == 0 && call.solving.cgs_digits == 0) return ZEB_KIV_SUCCESS;
  const array<int> columns = check.unfinished_columns(most);
  const int n = call.state.nrows, count = static_cast<int>(columns.size());
  if (count == 0) return ZEB_KIV_SUCCESS;
  if (count == call.nrhs) return refine_together(call, check, most);

  // A correction costs a solve of all columns of its call, so the others are left out.
  const array<T> b(elements(n, count)), x(b.size());
  for (int k = 0; k < count; ++k) {
    std::copy_n(at(call.b, n, 0, columns[k]), n, at(b.data(), n, 0, k));
    std::copy_n(at(call.x, n, 0, columns[k]), n, at(x.data(), n, 0, k));
  }
  column_call<T> part(call, count, b.data(), x.data());
  accuracy<T> check_of_part(part, check, columns);
  const int error = refine_together(part, check_of_part, most);
  for (int k = 0; k < count; ++k) {
    std::copy_n(at(x.data(), n, 0, k), n, at(call.x, n, 0, columns[k]));
  }
  check.take_over(check_of_part, columns);
  return error;
}

#define ZEB_INSTANTIATE(p, T, R) template int refine(solver_call<T>&, accuracy<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver

ZEB_DEFINE(zeb_kiv_kiv_solving, 1, zeb::direct_solver::solving<double>)
ZEB_DEFINE(zeb_kiv_sp_kiv_solving, 1, zeb::direct_solver::solving<float>)
