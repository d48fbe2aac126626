/// Each iteration fills the basis, solves the projected problem, and either stops or goes on from
/// the best Ritz vectors. Converged ones are not locked: they stay in the basis with the others.

#include "sparse/eigen/krylov_schur.hpp"

#include <cmath>
#include <limits>

#include "sparse/eigen/pencil_pairs.hpp"
#include "sparse/eigen/projected.hpp"

namespace zeb::sparse::eigen {
namespace {

int basis_size_for(int k0, int length, const int* parameters) {
  const std::int64_t k = k0, chosen = parameters[ZEB_SPARSE_EV_BASIS];
  const std::int64_t by_default =
      k < 200 ? std::max<std::int64_t>(2 * k + 10, 28) : k + k / 2 + k / 10;
  return static_cast<int>(std::min<std::int64_t>(chosen != 0 ? chosen : by_default, length));
}

template <class T>
class krylov_schur_iteration {
 public:
  krylov_schur_iteration(linear_operator<T>& op, spectrum_end end, int k0, const int* parameters)
      : op_(op),
        end_(end),
        k0_(k0),
        parameters_(parameters),
        m_(basis_size_for(k0, op.length(), parameters)),
        basis_(op, m_, basis_use::krylov_schur, parameters[ZEB_SPARSE_EV_TOLERANCE],
               random_stream::uniform()),
        q_(elements(m_, m_)),
        y_(is_symmetric() ? 0 : elements(m_, m_)),
        imaginary_(m_, T{0}),
        largest_of_b_(is_symmetric() ? 0 : largest_magnitude_of(op.factor()->triangle.values)),
        pairs_(eigenpairs<T>::with_room_for(m_, op.length())) {}

  eigenpairs<T> run() && {
    const int vectors = parameters_[ZEB_SPARSE_EV_VECTORS],
              always = parameters_[ZEB_SPARSE_EV_CHECK_ALWAYS];
    for (int iteration = 1;; ++iteration) {
      fill_basis();
      solve_projection(iteration == 1);
      const bool is_last = spans_everything() || iteration >= parameters_[ZEB_SPARSE_EV_ITERATIONS];
      const int converged = estimate_residuals(is_last);
      const bool checks = always == 1 || ((converged == k0_ || is_last) && vectors == 1);
      if (checks || (is_last && vectors != 0)) form_vectors();
      const bool is_done =
          checks ? true_residuals_pass() : converged == k0_ && always == 0 && vectors == 0;
      if (is_done || is_last) break;
      restart(converged);
    }
    pairs_.count = k0_;
    return std::move(pairs_);
  }

 private:
  bool is_symmetric() const { return op_.factor() == nullptr; }

  /// Such a basis is exact; a restart could only go on from noise.
  bool spans_everything() const { return m_ == op_.length(); }

  const T* ritz_coefficients() const { return (is_symmetric() ? q_ : y_).data(); }

  /// Compared with log10 of a residual.
  double threshold() const { return 1.0 - parameters_[ZEB_SPARSE_EV_TOLERANCE]; }

  double rounding_of_values() const {
    return std::numeric_limits<T>::epsilon() * basis_.largest_image();
  }

  void fill_basis() {
    while (basis_.expand() && basis_.count() < op_.length()) basis_.repair();
  }

  void solve_projection(bool is_first) {
    T* const t = &basis_.projected(0, 0);
    if (is_symmetric()) {
      solve_symmetric_projection(m_, t, is_first, end_, q_.data());
    } else {
      solve_general_projection(m_, t, k0_, end_, q_.data(), y_.data(), imaginary_.data());
    }
    for (int i = 0; i < k0_; ++i) pairs_.values[i] = basis_.projected(i, i);
  }

  /// Of the first k0 pairs.
  void form_vectors() {
    if (is_symmetric() || !form_pencil_vectors())
      basis_.combine(ritz_coefficients(), k0_, pairs_.vectors.data());
  }

  bool form_pencil_vectors() {
    const int count = k0_ + cuts_a_block(k0_);
    const bool is_definite = form_pencil_pairs(op_, basis_, q_.data(), count, end_, pairs_);
    if (is_definite) std::fill_n(imaginary_.data(), count, T{0});
    return is_definite;
  }

  /// Whether the columns from `kept` on begin with the second of two conjugate values.
  bool cuts_a_block(int kept) const {
    return kept > 0 && kept < m_ && basis_.projected(kept, kept - 1) != 0;
  }

  static double largest_magnitude_of(const array<T>& values) {
    double largest = 0;
    for (const T value : values) largest = std::max(largest, std::abs(double{value}));
    return largest;
  }

  /// Stores the residual of a pair, and returns its logarithm; that of 0 if only rounding is left.
  double note_residual(int i, double norm, double rounding_of_pair = 0) {
    const double rounding = rounding_of_values();
    pairs_.residuals[i] =
        static_cast<T>(scaled_residual(norm, pairs_.values[i], rounding, parameters_));
    return norm <= 10 * std::max(rounding, rounding_of_pair)
               ? -HUGE_VAL
               : std::log10(double{pairs_.residuals[i]});
  }

  /// Returns how many of the wanted pairs seem to have converged. Rounding and a short basis make
  /// complex values of real ones for a while, but one that stays is of a B that is not definite.
  int estimate_residuals(bool is_last) {
    const auto last = [&](int i) { return double{*at(ritz_coefficients(), m_, m_ - 1, i)}; };
    double largest_value = 0;
    for (int i = 0; i < m_; ++i)
      largest_value = std::max(largest_value, std::abs(double{basis_.projected(i, i)}));

    int converged = 0;
    for (int i = 0; i < k0_; ++i) {
      const double imaginary = std::abs(imaginary_[i]);
      const int other = i + (imaginary_[i] > 0) - (imaginary_[i] < 0);
      const double size = other == i ? std::abs(last(i)) : std::hypot(last(i), last(other));
      const double estimate = basis_.coupling() * size;
      if (imaginary > 0.001 * largest_value)
        require(!is_last && note_residual(i, estimate) >= threshold());
      converged += note_residual(i, estimate + imaginary) < threshold();
    }
    return converged;
  }

  bool true_residuals_pass() {
    const array<T> r(op_.length());
    bool all_pass = true;
    for (int i = 0; i < k0_; ++i) {
      const T* x = pairs_.vector(i);
      op_.apply_metric(x, r.data());
      // The vectors of a pencil have any length, and B any unit.
      const double length = is_symmetric() ? 1 : basis_.vectors().norm(r.data());
      op_.subtract_from_image(x, pairs_.values[i], r.data());
      const double largest = basis_.vectors().largest_magnitude(r.data()) / length;
      require(!std::isnan(largest));
      all_pass &= note_residual(i, largest, rounding_in_metric(i, length)) <= threshold();
    }
    return all_pass;
  }

  /// What a B x of this length, far shorter than B allows, has lost as x was rounded.
  double rounding_in_metric(int i, double length) const {
    if (is_symmetric()) return 0;
    const double relative = std::numeric_limits<T>::epsilon() * largest_of_b_ / length;
    return relative * basis_.vectors().norm(pairs_.vector(i)) * std::abs(pairs_.values[i]);
  }

  /// The basis is rotated by Q, since it is Q^T T Q that the projected matrix keeps.
  void restart(int converged) {
    int kept = std::min(m_ - 2, std::max(1, converged / 2) + std::max(converged, m_ / 2));
    if (cuts_a_block(kept)) ++kept;
    std::fill_n(&basis_.projected(0, kept), elements(m_, m_ - kept), T{0});
    // Lanczos finds this row again as it orthogonalizes the next column.
    for (int i = 0; i < kept && !is_symmetric(); ++i) {
      basis_.projected(kept, i) = static_cast<T>(basis_.coupling() * *at(q_.data(), m_, m_ - 1, i));
    }
    basis_.compress(q_.data(), kept, pairs_.vectors.data());
  }

  linear_operator<T>& op_;
  spectrum_end end_;
  int k0_;
  const int* parameters_;
  int m_;
  krylov_basis<T> basis_;
  array<T> q_, y_, imaginary_;
  double largest_of_b_;
  /// Its vectors are also the work space of a restart.
  eigenpairs<T> pairs_;
};

}  // namespace

double scaled_residual(double residual, double eigenvalue, double rounding, const int* parameters) {
  // If all values of a tiny operator counted as 0, any vector would pass.
  const double largest_zero = std::min(0x1p-126, rounding);
  const bool is_relative =
      parameters[ZEB_SPARSE_EV_ABSOLUTE] == 0 && std::abs(eigenvalue) > largest_zero;
  return is_relative ? residual / std::abs(eigenvalue) : residual;
}

template <class T>
eigenpairs<T> krylov_schur(linear_operator<T>& op, spectrum_end end, int k0,
                           const int* parameters) {
  return krylov_schur_iteration<T>(op, end, k0, parameters).run();
}

template eigenpairs<float> krylov_schur(linear_operator<float>&, spectrum_end, int, const int*);
template eigenpairs<double> krylov_schur(linear_operator<double>&, spectrum_end, int, const int*);

}  // namespace zeb::sparse::eigen
