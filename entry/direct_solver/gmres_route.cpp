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

constexpr correction_limits most = {
    .steps = 30, .idle_steps = 10, .most_left = 0.9, .are_joint = true};

/// Of the residual. A correction that takes less of it leaves nine tenths.
constexpr double least_share = 0.4;

/// The corrections of one column so far. Their images under the matrix are orthonormal, so that
/// each step is the best that all of them together can do.
template <class T>
class joint_corrections {
 public:
  joint_corrections(solver_call<T>& call, const accuracy<T>& check) : call_(call), check_(check) {}

  /// Corrects x by one more. If its image is nothing but rounding beside the earlier ones, x stays.
  /// If there are none, as where the matrix is singular, x would only grow, and the error is
  /// ZEB_KIV_INACCURATE.
  int add(T* residual) {
    const int n = call_.state.nrows;
    direction next = {array<T>(n), array<T>(n)};
    T* const correction = next.correction.data();
    T* const image = next.image.data();
    // After replaced pivots a good x may have a residual that stays, and would bring the same
    // correction again. The last image brings a new one.
    const bool goes_on =
        was_in_vain_ && call_.factor().perturbed > 0 && check_.verdict() == ZEB_KIV_SUCCESS;
    const array<T> last_image(goes_on ? n : 0);
    for (std::size_t i = 0; i < last_image.size(); ++i) {
      last_image[i] = known_.back().image[i] / static_cast<R>(check_.weights()[i]);
    }
    T* const source = goes_on ? last_image.data() : residual;
    const int error = plain_solve<T>({.call = call_, .b = source, .x = correction, .spare = image});
    if (error != 0) return error;
    multiply_by_matrix(call_, correction, image);
    double noise = rounding * check_.size_of_terms(correction);
    weigh(image);
    weigh(residual);

    take_out_known(next);
    // Where the matrix is singular, that leaves a null vector, whose own terms tell its rounding.
    if (goes_on) noise = rounding * check_.size_of_terms(correction);
    const R size = core::nrm2(n, image, 1);
    if (!(size > noise)) {
      if (known_.empty()) return ZEB_KIV_INACCURATE;
      // The next one comes from the residual again. If this did too, only without the earlier ones
      // can that bring something new.
      if (!goes_on) known_.clear();
      was_in_vain_ = false;
      return ZEB_KIV_SUCCESS;
    }
    for (int i = 0; i < n; ++i) {
      image[i] /= size;
      correction[i] /= size;
    }
    known_.push_back(std::move(next));
    correct_by_known(residual);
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

  /// What little the first pass leaves may still lie along the earlier images.
  void take_out_known(direction& next) const {
    const int n = call_.state.nrows;
    for (int pass = 0; pass < 2; ++pass) {
      for (const direction& known : known_) {
        const T share = core::dotc(n, known.image.data(), 1, next.image.data(), 1);
        core::axpy(n, -share, known.image.data(), 1, next.image.data(), 1);
        core::axpy(n, -share, known.correction.data(), 1, next.correction.data(), 1);
      }
    }
  }

  /// Rounding has left something of the residual along the earlier images too.
  void correct_by_known(const T* residual) {
    const int n = call_.state.nrows;
    T share = 0;
    for (const direction& known : known_) {
      share = core::dotc(n, known.image.data(), 1, residual, 1);
      core::axpy(n, -share, known.correction.data(), 1, call_.x, 1);
    }
    was_in_vain_ = std::abs(share) < least_share * core::nrm2(n, residual, 1);
  }

  solver_call<T>& call_;
  const accuracy<T>& check_;
  array<direction> known_;
  bool was_in_vain_ = false;  ///< The last correction.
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
