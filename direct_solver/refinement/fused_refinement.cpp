/// Iterative refinement on the fused route. The residual and the correction lie in the work array,
/// which the entry has made large enough, and each correction is a phase 33 of a fused routine or a
/// chunk solve.

#include <cmath>
#include <complex>

#include "zeb/direct_solver/threads.h"
#include "zeb/spblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/fused_rows.hpp"
#include "zeb_core/direct_solver/work_array.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

// Bound on the norm of the residual relative to that of b, both taken over all columns together.
// One poor column can thus be hidden by large entries of b in another.
constexpr double tolerance = 1e-9;
// The tolerance is not consulted until this many corrections have been applied.
constexpr int least_corrections = 2;

/// y := op(A) x, by the classic sparse BLAS.
template <class T>
class matrix_product {
 public:
  // The pattern has to be settled before the descriptor is filled, because is_one_based looks at
  // ia_.
  matrix_product(const fused_arguments<T>& call, int n, int type)
      : n_(n), ia_(call.row_ptr), ja_(call.col_idx), values_(call.values) {
    if (call.params[ZEB_KIV_ZERO_BASED] != 0) {
      // For a zero-based call the row and column indices come from the copy in the handle, while
      // the values remain the caller's. The copy must therefore list the entries in the caller's
      // order.
      const auto& copy = *static_cast<const matrix_pattern*>(call.handle[handle_entry::pattern]);
      ia_ = copy.ia.data();
      ja_ = copy.ja.data();
    }
    const int system = call.params[ZEB_KIV_SYSTEM];
    trans_ = system == 1 ? 'C' : system == 2 ? 'T' : 'N';
    descriptor_[0] = is_unsymmetric(type) ? 'G' : is_hermitian(type) ? 'H' : 'S';
    // In these descriptors F means indices from 1 and C indices from 0. The letter follows the
    // arrays actually used, not the caller's setting.
    descriptor_[3] = is_one_based() ? 'F' : 'C';
  }

  /// The zero-based driver for several columns would take them as row-major.
  void multiply(int nrhs, bool as_one_matrix, const T* x, T* y) const {
    // With one-based indices the driver takes x and y column by column, with n_ as the leading
    // dimension. Otherwise each column is multiplied on its own below.
    if (as_one_matrix && is_one_based()) {
      layer::csrmm(trans_, n_, nrhs, n_, T{1}, descriptor_, values_, ja_, ia_, ia_ + 1, x, n_, T{0},
                   y, n_);
      return;
    }
    for (int j = 0; j < nrhs; ++j) {
      layer::csrmv(trans_, n_, n_, T{1}, descriptor_, values_, ja_, ia_, ia_ + 1, at(x, n_, 0, j),
                   T{0}, at(y, n_, 0, j));
    }
  }

 private:
  bool is_one_based() const { return ia_[0] != 0; }

  int n_;
  const int *ia_, *ja_;
  const T* values_;
  char trans_;
  // The constructor replaces the first and fourth letters. U and N stay: for symmetric and
  // Hermitian types the upper triangle is read, with its diagonal as stored.
  char descriptor_[6] = {'G', 'U', 'N', 'F'};
};

// The squared modulus without a root, for real and complex T alike.
template <class T>
double square_of(T z) {
  return std::real(z) * std::real(z) + std::imag(z) * std::imag(z);
}

template <class T>
double norm_of(std::size_t count, const T* b) {
  double sum = 0;
  for (std::size_t i = 0; i < count; ++i) sum += square_of(b[i]);
  return std::sqrt(sum);
}

/// y -= b; returns the norm of the result.
template <class T>
double subtract_and_measure(std::size_t count, const T* b, T* y) {
  double sum = 0;
  // Subtracts and sums in one pass. As y holds op(A) x on entry, the result is op(A) x - b, the
  // residual with its sign reversed.
  for (std::size_t i = 0; i < count; ++i) sum += square_of(y[i] -= b[i]);
  return std::sqrt(sum);
}

// The plan has to be that of the routine which will do the corrections, so refine hands the same
// goes_by_chunks to both choices.
work_plan plan_of(const fused_state& state, int nrhs, bool goes_by_chunks) {
  if (!goes_by_chunks) return work_plan::of_frame(state, nrhs);
  int threads = 1;
  return work_plan::of_chunks(state, nrhs, zeb_kiv_kiv_get_num_threads(&threads));
}

/// Returns the error, and counts the corrections that it applies in `steps`.
template <class T>
int refine(const fused_arguments<T>& call, fused_form form, int& steps) {
  // Comes first, as everything after it relies on the state in the handle.
  if (!is_ready_for_fused<T>(call.handle, *call.matrix_number)) return ZEB_KIV_WRONG_PHASE;
  const int most_steps = call.params[ZEB_KIV_MOST_STEPS];
  // No steps asked for is a success that leaves x untouched.
  if (most_steps < 1) return ZEB_KIV_SUCCESS;
  solver_state<T>& state = state_of<T>(call.handle);
  const int type = state.control[control_entry::type], nrhs = form.has_nrhs ? state.nrhs : 1;
  const std::optional<fused_row> row = fused_row_for<T>(type, call.params);
  if (!row) return ZEB_KIV_BAD_SETTINGS;

  // Only the forms for several right-hand sides can go by chunks, and then only if the fused mode
  // is not 1.
  const bool goes_by_chunks = form.has_nrhs && state.fused_mode != 1;
  const fused_routine<T> solve =
      goes_by_chunks ? chunk_solve_for<T>(form.is_twin) : fused_routine_for<T>(*row, form);
  const std::size_t count = elements(state.n, nrhs);
  T* const residual = work_array<T>(state).residual(plan_of(state, nrhs, goes_by_chunks));
  const int solve_only = ZEB_KIV_SOLVE;
  int error = 0;
  // A copy of the call with its own phase, b, x and error. The caller's right-hand side is only
  // read, and the error of a correction stays local until refine returns it.
  fused_arguments<T> correction = call;
  correction.phase = &solve_only;
  correction.b = residual;
  // The correction follows directly after the residual, so the area must hold twice count
  // elements.
  correction.x = residual + count;
  correction.error = &error;

  const matrix_product<T> a(call, state.n, type);
  const double norm_of_b = norm_of(count, call.b);
  // With at most 5 steps, two corrections are applied regardless, and the ratio can end the loop
  // from the third pass on. When the limit is reached, the last x is not measured again.
  for (; steps < most_steps; ++steps) {
    a.multiply(nrhs, form.has_nrhs, call.x, residual);
    const double ratio = subtract_and_measure(count, call.b, residual) / norm_of_b;
    if (steps >= least_corrections && ratio <= tolerance) break;
    correction.pass_to(solve);
    // Leaves before x changes and before the step is counted, so a failed correction is neither
    // applied nor reported.
    if (error != 0) break;
    // Subtracted, because the system was solved for op(A) x - b and not for b - op(A) x.
    for (std::size_t i = 0; i < count; ++i) call.x[i] -= correction.x[i];
  }
  return error;
}

template <class T>
void iter_ref(const fused_arguments<T>& call, fused_form form) {
  int steps = 0;
  *call.error = refine(call, form, steps);
  // Written on failure too, and then gives the corrections applied before the error.
  call.params[ZEB_KIV_STEPS_DONE] = steps;
}

}  // namespace
}  // namespace zeb::direct_solver

// Each form gets a real and a complex export. The two flags become the fused_form, which also
// picks the solving routine inside refine.
#define ZEB_EXPORT_ITER_REF(form, is_twin, has_nrhs)                                              \
  ZEB_DEFINE_LONG(ZEB_KIV_FUSED(zeb_kiv_iter_ref_##form##_real, double),                          \
                  zeb::direct_solver::iter_ref<double>(ZEB_FUSED_ARGUMENTS, {is_twin, has_nrhs})) \
  ZEB_DEFINE_LONG(                                                                                \
      ZEB_KIV_FUSED(zeb_kiv_iter_ref_##form##_cmplx, zeb_complex_double),                         \
      zeb::direct_solver::iter_ref<zeb_complex_double>(ZEB_FUSED_ARGUMENTS, {is_twin, has_nrhs}))
ZEB_EXPORT_ITER_REF(par, false, false)
ZEB_EXPORT_ITER_REF(seq, true, false)
ZEB_EXPORT_ITER_REF(par_nrhs, false, true)
ZEB_EXPORT_ITER_REF(seq_nrhs, true, true)
