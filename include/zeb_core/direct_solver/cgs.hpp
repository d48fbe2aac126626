/// The conjugate gradient squared method on the operator z -> solve(A z), for all columns at once.
/// The layer runs this loop for complex systems and the entry for real ones.
#pragma once

#include <cmath>
#include <limits>

#include "zeb_core/direct_solver/codes.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/vector_services.hpp"

namespace zeb::direct_solver {

/// What the iteration leaves in its error word, besides 0.
namespace cgs_error {
constexpr int diverged = -1, stagnated = -2, out_of_iterations = -3, wrong_work_length = -4;
constexpr int beta_too_large = 1, beta_too_small = 2, alpha_too_large = 3, alpha_too_small = 4;
}  // namespace cgs_error

/// The place of the tolerance among the solver's real parameters.
constexpr int cgs_tolerance_entry = 12;

/// The scalars of one column.
template <class T>
struct cgs_scalars {
  T rho, rho_prev, beta, alpha, last_beta, last_alpha, sigma;
};

/// The length of the work array, in reals.
inline offset cgs_work_length(const int* control, int n, int nrhs) {
  return offset{control[control_entry::reals]} * nrhs *
         (5 * offset{n} + 9 + 2 * control[control_entry::threads]);
}

template <class T>
struct cgs_problem {
  int n, nrhs;
  const T* a;
  int* ia;
  int* ja;
  const T* shadow;
  T* x;  ///< The right-hand side of the iteration at first, then the iterate.
  int* control;
  real_t<T> tolerance;
  real_t<T>* work;
  int* error;
  int* iteration;
};

template <class T>
struct cgs_steps {
  using step = ZEB_KIV_CGS_STEP((*), T, real_t<T>);
  step init, update_first, update_second;
};

/// solve(result, right-hand side) reports a failure in the control's `status`.
template <class T, class Solve>
class cgs_iteration {
  using R = real_t<T>;

 public:
  cgs_iteration(const cgs_problem<T>& problem, cgs_steps<T> steps, Solve solve)
      : problem_(problem), steps_(steps), solve_(solve) {}

  /// Whether it converged. If not, `cgs_failed` is set, and either the error word or, after a
  /// failed solve, `status`.
  bool run() {
    start();
    const outcome end = iterate();
    control_[control_entry::status] = end == outcome::solve_failed ? -3 : 0;
    if (end != outcome::converged) control_[control_entry::cgs_failed] = 1;
    return end == outcome::converged;
  }

 private:
  enum class outcome { converged, gave_up, solve_failed };

  void start() {
    const offset block_reals = block_ * reals_in<T>;
    clear_values(cgs_work_length(control_, problem_.n, problem_.nrhs) - block_reals,
                 problem_.work + block_reals);
    copy_as_reals(block_, problem_.x, r_);
    for (int j = 0; j < problem_.nrhs; ++j) initial_sizes_[j] = size_of(r_, j);
    clear_values(block_, problem_.x);
    take(steps_.init);
  }

  outcome iterate() {
    for (R best = 1e30f;;) {
      if (!take(steps_.update_first)) return outcome::gave_up;
      if (!apply_operator(p_)) return outcome::solve_failed;
      if (!take(steps_.update_second)) return outcome::gave_up;

      const R ratio = relative_increment();
      log(ratio);
      if (ratio < problem_.tolerance) return outcome::converged;

      if (!apply_operator(v_)) return outcome::solve_failed;
      update_residuals();
      if (ratio < best) best = ratio;
      *problem_.error = limit_passed(ratio, best);
      if (*problem_.error != 0) return outcome::gave_up;
    }
  }

  /// False on a breakdown.
  bool take(typename cgs_steps<T>::step step) const {
    step(&problem_.nrhs, &problem_.n, r_, problem_.x, q_, p_, v_, problem_.shadow, problem_.error,
         problem_.iteration, scalars_);
    return *problem_.error == 0;
  }

  /// v := solve(A z).
  bool apply_operator(const T* z) {
    const int options[3] = {control_[control_entry::threads],
                            100 * control_[control_entry::threads],
                            control_[control_entry::threads]};
    amuxy(control_[control_entry::transpose], problem_.n, problem_.nrhs,
          control_[control_entry::type], 0, options, problem_.ia, problem_.ja, problem_.a, z, y_,
          initial_sizes_ + problem_.nrhs * reals_in<T>, 1);
    solve_(v_, y_);
    return control_[control_entry::status] == 0;
  }

  /// A residual that is nothing but the rounding of its first value is dropped, which finishes its
  /// column: products with such noise can be exactly zero, and would end a solved system as a
  /// breakdown.
  void update_residuals() {
    constexpr R noise = 8 * std::numeric_limits<R>::epsilon();
    for (offset i = 0; i < block_; ++i) r_[i] -= v_[i];
    for (int j = 0; j < problem_.nrhs; ++j) {
      if (size_of(r_, j) / initial_sizes_[j] < noise * noise) {
        clear_values(offset{problem_.n}, at(r_, problem_.n, 0, j));
      }
    }
  }

  R size_of(const T* block, int column) const {
    return squared_norm(problem_.n, at(block, problem_.n, 0, column));
  }

  /// The largest increment against its column's first residual; NaN if any of them is.
  R relative_increment() const {
    R largest = 0;
    for (int j = 0; j < problem_.nrhs; ++j) {
      const R size = size_of(v_, j);
      const R ratio = size == 0 ? 0 : size / initial_sizes_[j];
      if (ratio > largest || std::isnan(ratio)) largest = ratio;
    }
    return std::sqrt(largest);
  }

  void log(R ratio) const {
    static constexpr char format[] = "(' cgs-iteration:',f3.0,e12.3)";
    const R values[2] = {static_cast<R>(*problem_.iteration), ratio};
    wr_test_cgs(format, 2, values, control_[control_entry::msglvl], int{sizeof format - 1});
  }

  int limit_passed(R ratio, R best) const {
    const int iteration = *problem_.iteration;
    if (ratio > static_cast<R>(control_[control_entry::cgs_bound])) return cgs_error::diverged;
    if (iteration >= control_[control_entry::cgs_stagnation] &&
        best > std::sqrt(problem_.tolerance)) {
      return cgs_error::stagnated;
    }
    return iteration < control_[control_entry::cgs_limit] ? 0 : cgs_error::out_of_iterations;
  }

  cgs_problem<T> problem_;
  cgs_steps<T> steps_;
  Solve solve_;
  int* control_ = problem_.control;

  offset block_ = offset{problem_.n} * problem_.nrhs;
  T* r_ = reinterpret_cast<T*>(problem_.work);
  T* y_ = r_ + block_;
  T* p_ = y_ + block_;
  T* q_ = p_ + block_;
  T* v_ = q_ + block_;
  T* scalars_ = v_ + block_;
  R* initial_sizes_ = reinterpret_cast<R*>(scalars_ + 7 * problem_.nrhs);
};

}  // namespace zeb::direct_solver
