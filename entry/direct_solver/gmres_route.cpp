/// GMRES with the factor as preconditioner. Replaced pivots change the matrix by a low rank, of
/// which the iteration gets rid in about as many steps, where plain refinement diverges.

#include <limits>
#include <utility>

#include "entry/direct_solver/column_call.hpp"
#include "entry/direct_solver/improvement.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::direct_solver {
namespace {

constexpr correction_limits most = {.steps = 30, .idle_steps = 10, .most_left = 0.9};

/// The corrections of one column so far. Their images under the matrix are orthonormal, so that
/// each step is the best that all of them together can do.
template <class T>
class joint_corrections {
 public:
  joint_corrections(solver_call<T>& call, const accuracy<T>& check) : call_(call), check_(check) {}

  /// Corrects x by one more. If its image is nothing but rounding beside the earlier ones, they are
  /// forgotten and x stays. If it is so alone, as where the matrix is singular, x would only grow,
  /// and the error is ZEB_KIV_INACCURATE.
  int add(T* residual) {
    const int n = call_.state.nrows;
    direction next = {array<T>(n), array<T>(n)};
    T* const correction = next.correction.data();
    T* const image = next.image.data();
    const int error =
        plain_solve<T>({.call = call_, .b = residual, .x = correction, .spare = image});
    if (error != 0) return error;
    multiply_by_matrix(call_, correction, image);
    const double noise = rounding * check_.size_of_terms(correction);
    weigh(image);
    weigh(residual);

    // What little the first pass leaves may still lie along the earlier images.
    for (int pass = 0; pass < 2; ++pass) {
      for (const direction& known : known_) {
        const T share = core::dotc(n, known.image.data(), 1, image, 1);
        core::axpy(n, -share, known.image.data(), 1, image, 1);
        core::axpy(n, -share, known.correction.data(), 1, correction, 1);
      }
    }
    const R size = core::nrm2(n, image, 1);
    if (!(size > noise)) {
      if (known_.empty()) return ZEB_KIV_INACCURATE;
      known_.clear();
      return ZEB_KIV_SUCCESS;
    }
    for (int i = 0; i < n; ++i) {
      image[i] /= size;
      correction[i] /= size;
    }
    known_.push_back(std::move(next));
    // Rounding has left something of the residual along the earlier images too.
    for (const direction& known : known_) {
      const T share = core::dotc(n, known.image.data(), 1, residual, 1);
      core::axpy(n, -share, known.correction.data(), 1, call_.x, 1);
    }
    return ZEB_KIV_SUCCESS;
  }

 private:
  using R = real_t<T>;
  static constexpr R rounding = std::numeric_limits<R>::epsilon();

  struct direction {
    array<T> correction, image;
  };

  void weigh(T* rows) const {
    for (int i = 0; i < call_.state.nrows; ++i) rows[i] *= static_cast<R>(check_.weights()[i]);
  }

  solver_call<T>& call_;
  const accuracy<T>& check_;
  array<direction> known_;
};

}  // namespace

template <class T>
int iterate_gmres(solver_call<T>& call, accuracy<T>& check, const array<int>& columns, int& steps) {
  const int n = call.state.nrows;
  for (const int j : columns) {
    column_call<T> column(call, 1, at(call.b, n, 0, j), at(call.x, n, 0, j));
    accuracy<T> check_of_column(column);
    joint_corrections<T> corrections(column, check_of_column);
    const int error = correct_repeatedly(column, check_of_column, most, steps,
                                         [&](T* residual) { return corrections.add(residual); });
    check.take_over(check_of_column, array<int>(1, j));
    // A correction that is nothing but rounding ends the iteration, but is no failure.
    if (error != ZEB_KIV_SUCCESS && error != ZEB_KIV_INACCURATE) return error;
  }
  return ZEB_KIV_SUCCESS;
}

#define ZEB_INSTANTIATE(p, T, R) \
  template int iterate_gmres(solver_call<T>&, accuracy<T>&, const array<int>&, int&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
