/// CGS with an old factor M as preconditioner: it solves inverse(M) A x = c for c = inverse(M) b,
/// which is its shadow too.

#include "zeb_core/direct_solver/cgs.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <span>

#include "entry/direct_solver/column_call.hpp"
#include "entry/direct_solver/improvement.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"
#include "zeb_core/magnitude.hpp"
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

/// x holds c, and gets what has that for its image.
template <class T>
int iterate(solver_call<T>& call, T* x, double tolerance, int& steps) {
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
                    .tolerance = static_cast<R>(tolerance),
                    .work = work.data(),
                    .error = &breakdown,
                    .iteration = &iterations},
                   shadow.data(), work_length, m);
  steps += iterations;
  for (int j = 0; j < call.nrhs; ++j) {
    for (int i = 0; i < n; ++i) *at(x, n, i, j) *= sizes[j];
  }
  return m.error;
}

/// Runs of CGS, each for the residual that the last one has left. On a mesh the x of an old factor
/// has a small one, however far it is off. So the factor must make a small correction of it too.
/// That alone says little: where a strong link has opened, the old factor takes all that should
/// flow through it for next to nothing.
template <class T>
class cgs_refinement {
 public:
  cgs_refinement(solver_call<T>& call, accuracy<T>& check)
      : call_(call),
        check_(check),
        corrections_(elements(n_, call.nrhs)),
        best_(std::span<const T>(call.x, corrections_.size())),
        smallest_(call.nrhs, HUGE_VAL),
        first_sizes_(call.nrhs),
        columns_(call.nrhs) {
    std::iota(columns_.begin(), columns_.end(), 0);
    for (const int j : columns_) first_sizes_[j] = largest_in(call.x, j);
  }

  int run() {
    constexpr int most_idle_steps = 60;
    int error = find_corrections();
    // The first increment may be small by chance, so each run goes further than the last.
    double part = 0.1;
    while (error == 0 && !columns_.empty() && steps_ - useful_steps_ < most_idle_steps) {
      error = correct(part * share_);
      if (error == 0) error = find_corrections();
      part /= 10;
    }
    for (const int j : columns_) restore_best(j);
    if (!columns_.empty()) check_.measure_and_forget();
    call_.state.params[ZEB_KIV_STEPS_DONE] = steps_;
    return error;
  }

 private:
  double largest_in(const T* block, int column) const {
    double largest = 0;
    for (int i = 0; i < n_; ++i) largest = larger(largest, cabs1(*at(block, n_, i, column)));
    return largest;
  }

  void move_column(T* block, int from, int to) const {
    if (from != to) std::copy_n(at(block, n_, 0, from), n_, at(block, n_, 0, to));
  }

  void keep_if_best(int column, double deviation) {
    constexpr double most_left = 0.01;
    if (deviation < most_left * smallest_[column]) useful_steps_ = steps_;
    if (!(deviation < smallest_[column])) return;
    smallest_[column] = deviation;
    std::copy_n(at(call_.x, n_, 0, column), n_, at(best_.data(), n_, 0, column));
  }

  void restore_best(int column) const {
    std::copy_n(at(best_.data(), n_, 0, column), n_, at(call_.x, n_, 0, column));
  }

  /// The columns that are left, from their residuals to their corrections.
  column_call<T> call_for_corrections() const {
    return {call_, static_cast<int>(columns_.size()), check_.residual(), corrections_.data()};
  }

  /// What the factor makes of the residuals. Only the columns that need another run are left.
  int find_corrections() {
    for (std::size_t k = 0; k < columns_.size(); ++k) {
      move_column(check_.residual(), columns_[k], k);
    }
    column_call<T> part = call_for_corrections();
    if (const int error = plain_solve<T>({.call = part, .b = part.b, .x = part.x})) return error;

    int left = 0;
    share_ = 1;
    for (int k = 0; k < part.nrhs; ++k) {
      const int j = columns_[k];
      // Where the values have shrunk, the factor makes as little of the residual as of b.
      const double correction =
                       largest_in(part.x, k) / std::min(largest_in(call_.x, j), first_sizes_[j]),
                   deviation = larger(correction, check_.left_of_b(j));
      if (check_.note_deviation(j, deviation, tolerance_)) continue;
      keep_if_best(j, deviation);
      share_ = std::min(share_, tolerance_ / correction);
      move_column(part.x, k, left);
      columns_[left++] = j;
    }
    columns_.resize(left);
    return ZEB_KIV_SUCCESS;
  }

  int correct(double tolerance) {
    constexpr double least = 100.0 * std::numeric_limits<real_t<T>>::epsilon();
    column_call<T> part = call_for_corrections();
    if (const int error = iterate(part, part.x, std::clamp(tolerance, least, 0.1), steps_))
      return error;
    for (std::size_t k = 0; k < columns_.size(); ++k) {
      for (int i = 0; i < n_; ++i) *at(call_.x, n_, i, columns_[k]) -= *at(part.x, n_, i, k);
    }
    check_.measure_and_forget();
    return ZEB_KIV_SUCCESS;
  }

  solver_call<T>& call_;
  accuracy<T>& check_;
  int n_ = call_.state.nrows;
  double tolerance_ = std::pow(10.0, -call_.solving.cgs_digits);
  array<T> corrections_, best_;
  array<double> smallest_;     ///< Of each column's deviations: that of its best x.
  array<double> first_sizes_;  ///< Of what the factor made of b.
  array<int> columns_;         ///< Those that need another run.
  double share_ = 1;           ///< Of their corrections that they may be off by.
  int steps_ = 0;
  int useful_steps_ = 0;  ///< Up to the last run that has left little of a column's deviation.
};

}  // namespace

template <class T>
int refine_by_cgs(solver_call<T>& call, accuracy<T>& check) {
  return cgs_refinement<T>(call, check).run();
}

#define ZEB_INSTANTIATE(p, T, R) template int refine_by_cgs(solver_call<T>&, accuracy<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver

#define ZEB_EXPORT_PLAIN_SOLVE(sp, c, T, R)                         \
  ZEB_DEFINE_LONG(ZEB_KIV_PLAIN_SOLVE(zeb_kiv_##sp##solve_vortane), \
                  zeb::direct_solver::precondition<R>(handle, control, result, rhs))
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_EXPORT_PLAIN_SOLVE)
