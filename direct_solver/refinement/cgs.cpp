/// The three steps of the CGS recurrence, and the whole iteration for complex systems.

#include "zeb_core/direct_solver/cgs.hpp"

#include <algorithm>
#include <complex>

#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"

namespace zeb::direct_solver {
namespace {

/// A quotient beyond these bounds is a breakdown.
constexpr double largest_quotient = 1e15, smallest_beta = 1e-45, smallest_alpha = 1e-10;

// Going through std::complex<double> gives real and complex T the same bounds tests, always in
// double.
template <class T>
double modulus(T z) {
  return std::abs(std::complex<double>(z));
}

/// One column of the iteration.
template <class T>
struct cgs_column {
  int n;
  const T* r;
  const T* shadow;
  // A reference, so the const methods still leave beta, alpha and rho_prev for the next step.
  cgs_scalars<T>& scalars;

  /// A residual that is all zero cannot be improved, and every quotient would be 0 / 0.
  bool is_finished() const {
    // The scan of r runs only when rho is 0. A zero rho alone is not enough, since a nonzero
    // residual may be orthogonal to the shadow.
    return scalars.rho == T{0} && std::all_of(r, r + n, [](T entry) { return entry == T{0}; });
  }

  /// The next search direction. Returns the code of a breakdown, or 0.
  int turn(const T* q, T* p) const {
    // A finished column gets a zero direction and no error, so the other columns can go on
    // iterating.
    if (is_finished()) {
      scalars.beta = T{0};
      std::fill_n(p, n, T{0});
      return 0;
    }
    // Multiplying instead of dividing also catches rho_prev = 0 when rho is not 0. With rho_prev =
    // 1e-15 the bound is about 1, so rho = 2 is a breakdown.
    if (modulus(scalars.rho) > largest_quotient * modulus(scalars.rho_prev)) {
      return cgs_error::beta_too_large;
    }
    // Stored as well as used, because advance needs the same beta to form u.
    const T beta = scalars.beta = quotient(scalars.rho, scalars.rho_prev);
    if (modulus(beta) < smallest_beta) return cgs_error::beta_too_small;
    // With u = r + beta * q this is u + beta * (q + beta * p), written out so that u needs no
    // vector of its own. For r = 1, q = 2, p = 1 and beta = 3 it gives 1 + 3 * (4 + 3) = 22, the
    // same as 7 + 3 * (2 + 3).
    for (int i = 0; i < n; ++i) p[i] = r[i] + beta * (q[i] + q[i] + beta * p[i]);
    return 0;
  }

  /// Replaces v by the increment, and adds that to x. Returns the code of a breakdown, or 0.
  int advance(bool is_first, T* q, T* v, T* x) const {
    // Must come before the loop below, which overwrites v.
    scalars.sigma = scalar_product(n, v, shadow);
    // Neither the first iteration nor a finished column is tested for breakdown.
    const bool finished = is_finished(), tested = !is_first && !finished;
    if (tested && modulus(scalars.rho) > largest_quotient * modulus(scalars.sigma)) {
      return cgs_error::alpha_too_large;
    }
    // A finished column takes alpha = 0, which makes its increment zero and leaves x as it is.
    const T alpha = scalars.alpha = finished ? T{0} : quotient(scalars.rho, scalars.sigma);
    if (tested && modulus(alpha) < smallest_alpha) return cgs_error::alpha_too_small;

    const T beta = scalars.beta;
    // Each pass reads the old q[i] and v[i] before replacing them. The new q is u - h, and the
    // increment is alpha times the sum of u and the new q. With r = 1, q = 0, v = 1 and alpha =
    // 0.5: h = 0.5, q = 0.5, v = 0.5 * 1.5 = 0.75, and x grows by 0.75.
    for (int i = 0; i < n; ++i) {
      const T u = r[i] + beta * q[i], h = alpha * v[i];
      q[i] = u - h;
      v[i] = alpha * (u + u - h);
      x[i] += v[i];
    }
    // The next turn divides by this value. A breakdown returns earlier, so rho_prev then still
    // belongs to the last completed step.
    scalars.rho_prev = scalars.rho;
    scalars.last_beta = beta;
    scalars.last_alpha = alpha;
    return 0;
  }
};

// Views the caller's flat array of T as one record per column, so the array must have room for
// nrhs whole records.
template <class T>
cgs_scalars<T>& scalars_of(T* scalars, int column) {
  return reinterpret_cast<cgs_scalars<T>*>(scalars)[column];
}

// The three steps share one list of eleven arguments, so those a step does not use stay unnamed.
template <class T>
void cgs_init(int nrhs, int n, const T*, T*, T* q, T* p, T*, const T*, int& error, int& iteration,
              T* scalars) {
  error = iteration = 0;
  // The zero q matters: in the first iteration beta holds rho, and only q = 0 keeps the term beta
  // * q out of u.
  clear_values(offset{n} * nrhs, q);
  clear_values(offset{n} * nrhs, p);
  for (int j = 0; j < nrhs; ++j) scalars_of(scalars, j).rho_prev = T{1};
}

template <class T>
void cgs_update_first(int nrhs, int n, const T* r, T*, T* q, T* p, T*, const T* shadow, int& error,
                      int& iteration, T* scalars) {
  error = 0;
  // Counted before any test, so an iteration that breaks down is included.
  ++iteration;
  // All columns get their new rho before any direction changes, so rho is up to date even in
  // columns that a breakdown keeps from turning.
  for (int j = 0; j < nrhs; ++j) {
    scalars_of(scalars, j).rho = scalar_product(n, at(r, n, 0, j), at(shadow, n, 0, j));
  }
  // There is no earlier direction to combine with, so p starts as the residual and the quotient
  // tests are skipped.
  if (iteration == 1) {
    copy_values(offset{n} * nrhs, r, p);
    for (int j = 0; j < nrhs; ++j) scalars_of(scalars, j).beta = scalars_of(scalars, j).rho;
    return;
  }
  // Stops at the first breakdown. Columns before it already have their new direction, and later
  // ones keep the old.
  for (int j = 0; j < nrhs && error == 0; ++j) {
    const cgs_column<T> column{n, at(r, n, 0, j), at(shadow, n, 0, j), scalars_of(scalars, j)};
    error = column.turn(at(q, n, 0, j), at(p, n, 0, j));
  }
}

template <class T>
void cgs_update_second(int nrhs, int n, const T* r, T* x, T* q, T*, T* v, const T* shadow,
                       int& error, int& iteration, T* scalars) {
  error = 0;
  // As in the first step, a breakdown ends the loop: earlier columns have already moved their x,
  // and later ones have not.
  for (int j = 0; j < nrhs && error == 0; ++j) {
    const cgs_column<T> column{n, at(r, n, 0, j), at(shadow, n, 0, j), scalars_of(scalars, j)};
    error = column.advance(iteration <= 1, at(q, n, 0, j), at(v, n, 0, j), at(x, n, 0, j));
  }
}

/// A step with everything by address, as the loop calls it.
template <auto step>
constexpr auto by_address = [](auto... arguments) { zeb::detail::hand_on<step>(arguments...); };

/// With `copy` not null, the converged iterate goes there too.
template <class T, class Solve>
void pre_cgs(const cgs_problem<T>& problem, offset work_length, T* copy, Solve solve) {
  int* const control = problem.control;
  // The length must match exactly; a larger work array is refused too. The failure goes to the
  // control array as well as to the error, and the iteration does not start.
  if (work_length != cgs_work_length(control, problem.n, problem.nrhs)) {
    *problem.error = cgs_error::wrong_work_length;
    control[control_entry::cgs_failed] = 1;
    control[control_entry::status] = -2;
    return;
  }
  const cgs_steps<T> steps{by_address<cgs_init<T>>, by_address<cgs_update_first<T>>,
                           by_address<cgs_update_second<T>>};
  // The export below passes the shadow's own storage as the copy, so copying has to wait until the
  // iteration no longer reads the shadow.
  if (cgs_iteration(problem, steps, solve).run() && copy != nullptr) {
    copy_values(offset{problem.n} * problem.nrhs, problem.x, copy);
  }
}

}  // namespace
}  // namespace zeb::direct_solver

// The number 11 is the count of arguments in the common list of the steps.
#define ZEB_EXPORT_STEPS(sp, c, T, R)                                          \
  ZEB_DEFINE(zeb_kiv_##sp##cgs_i, 11, zeb::direct_solver::cgs_init<T>)         \
  ZEB_DEFINE(zeb_kiv_##sp##cgs_a, 11, zeb::direct_solver::cgs_update_first<T>) \
  ZEB_DEFINE(zeb_kiv_##sp##cgs_b, 11, zeb::direct_solver::cgs_update_second<T>)
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_EXPORT_STEPS)

#define ZEB_EXPORT_ITERATION(sp, c, T, R)                                                        \
  ZEB_DEFINE_LONG(                                                                               \
      ZEB_KIV_PRE_CGS(zeb_kiv_##sp##c_pre_cgs_vortane, T, R),                                    \
      zeb::direct_solver::pre_cgs<T>(                                                            \
          {.n = *n,                                                                              \
           .nrhs = *nrhs,                                                                        \
           .a = a,                                                                               \
           .ia = ia,                                                                             \
           .ja = ja,                                                                             \
           .shadow = shadow,                                                                     \
           .x = x,                                                                               \
           .control = control,                                                                   \
           .tolerance = static_cast<R>(real_params[zeb::direct_solver::cgs_tolerance_entry]),    \
           .work = work,                                                                         \
           .error = error,                                                                       \
           .iteration = iteration},                                                              \
          *work_length, *copy_out != 0 ? shadow : nullptr, [&](T* result, T* rhs) {              \
            zeb_kiv_##sp##solve_vortane(nrhs, result, rhs, handle, u9, u10, u11, u12, u13, u14,  \
                                        u15, u16, u17, u18, u19, real_params, control, u23, u28, \
                                        u29, u30, u31, u32, u33, u34, 1024);                     \
          }))
ZEB_KIV_FOR_COMPLEX_PREFIXES(ZEB_EXPORT_ITERATION)
