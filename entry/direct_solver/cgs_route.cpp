/// CGS with an old factor M as preconditioner: it solves inverse(M) A x = c for c = inverse(M) b,
/// which is its shadow too.

#include "zeb_core/direct_solver/cgs.hpp"

#include <algorithm>
#include <cmath>

#include "entry/direct_solver/improvement.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// What the drivers pass on to the solve as its handle.
struct preconditioner {
  call_plan& call;
  int error = 0;

  template <class T>
  void solve(T* result, T* rhs) {
    auto& whole = static_cast<solver_call<T>&>(call);
    error = plain_solve<T>({.call = whole, .b = rhs, .x = result});
    whole.state.control[control_entry::status] = error;
  }
};

template <class R>
void precondition(void* handle, const int* control, void* result, void* rhs) {
  const auto solve = [&]<class T>(T) {
    static_cast<preconditioner*>(handle)->solve(static_cast<T*>(result), static_cast<T*>(rhs));
  };
  control[control_entry::reals] == 1 ? solve(R{}) : solve(std::complex<R>{});
}

template <class T>
void run_iteration(const cgs_problem<T>& problem, T* shadow, offset work_length,
                   preconditioner& m) {
  if constexpr (is_complex<T>) {
    double real_params[cgs_tolerance_entry + 1] = {};
    real_params[cgs_tolerance_entry] = problem.tolerance;
    void* const none = nullptr;
    overloads<ZEB_KIV_PRECISIONS(c_pre_cgs_vortane)>{}(
        problem.n, problem.nrhs, problem.a, problem.ia, problem.ja, shadow, problem.x, &m, none,
        none, none, none, none, none, none, none, none, none, none, problem.error, problem.control,
        real_params, none, problem.work, work_length, problem.iteration, 0, none, none, none, none,
        none, none, none);
  } else {
    const cgs_steps<T> steps{member_for<T, ZEB_KIV_PRECISIONS(cgs_i)>,
                             member_for<T, ZEB_KIV_PRECISIONS(cgs_a)>,
                             member_for<T, ZEB_KIV_PRECISIONS(cgs_b)>};
    cgs_iteration(problem, steps, [&](T* result, T* rhs) { m.solve(result, rhs); }).run();
  }
}

/// Brings the column's largest part to about 1 by a power of two, which it returns: the iteration
/// squares its vectors, and would lose one that is very small or large.
template <class T>
real_t<T> normalize(T* column, int n) {
  using R = real_t<T>;
  R largest = 0;
  for (int i = 0; i < n; ++i) {
    largest =
        std::max({largest, std::abs(std::real(column[i])), std::abs(R(std::imag(column[i])))});
  }
  const R size = std::isnormal(largest) ? std::ldexp(R{1}, std::ilogb(largest)) : 1;
  for (int i = 0; i < n; ++i) column[i] /= size;
  return size;
}

}  // namespace

template <class T>
int iterate_cgs(solver_call<T>& call, T* x) {
  using R = real_t<T>;
  solver_state<T>& state = call.state;
  int* const control = state.control.data();
  const int n = state.nrows;
  const offset work_length = cgs_work_length(control, n, call.nrhs);
  const array<R> work(work_length), sizes(call.nrhs);
  const array<T> shadow(elements(n, call.nrhs));
  const T* const values = call.values();

  for (int j = 0; j < call.nrhs; ++j) sizes[j] = normalize(at(x, n, 0, j), n);
  std::copy_n(x, shadow.size(), shadow.data());
  preconditioner m{call};
  int breakdown = 0, iterations = 0;
  run_iteration<T>({.n = n,
                    .nrhs = call.nrhs,
                    .a = values,
                    .ia = state.pattern.ia.data(),
                    .ja = state.pattern.ja.data(),
                    .shadow = shadow.data(),
                    .x = x,
                    .control = control,
                    .tolerance = static_cast<R>(std::pow(10.0, -call.solving.cgs_digits)),
                    .work = work.data(),
                    .error = &breakdown,
                    .iteration = &iterations},
                   shadow.data(), work_length, m);
  state.params[ZEB_KIV_STEPS_DONE] += iterations;
  for (int j = 0; j < call.nrhs; ++j) {
    for (int i = 0; i < n; ++i) *at(x, n, i, j) *= sizes[j];
  }
  return m.error;
}

#define ZEB_INSTANTIATE(p, T, R) template int iterate_cgs(solver_call<T>&, T*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver

#define ZEB_EXPORT_PLAIN_SOLVE(sp, c, T, R)                         \
  ZEB_DEFINE_LONG(ZEB_KIV_PLAIN_SOLVE(zeb_kiv_##sp##solve_vortane), \
                  zeb::direct_solver::precondition<R>(handle, control, result, rhs))
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_EXPORT_PLAIN_SOLVE)
