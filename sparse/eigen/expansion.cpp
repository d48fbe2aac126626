/*
 * Builds an orthonormal basis of a Krylov space together with the operator's projection onto it.
 * expand() normalizes the residual into a new column, applies the operator, and orthogonalizes the
 * image by a Lanczos step, or by an Arnoldi step if there is a factor. What remains is the next
 * residual, and its norm is the coupling. When expand() returns true, repair() can restore or
 * replace the residual before the next call; compress() shortens the basis for a restart.
 */
#include "sparse/eigen/expansion.hpp"

#include <cmath>
#include <limits>

#include "zeb_core/blas.hpp"

namespace zeb::sparse::eigen {

template <class T>
krylov_basis<T>::krylov_basis(linear_operator<T>& op, int size, basis_use use, int tolerance,
                              random_stream numbers)
    : op_(op),
      size_(size),
      use_(use),
      threshold_(std::pow(10.0, (op.factor() != nullptr ? 1.0 : 0.0) - tolerance)),
      numbers_(numbers),
      vectors_(op.length(), size),
      columns_(elements(vectors_.stride(), size)),
      projected_(elements(size, size), T{0}),
      h_(size),
      residual_(op.length()) {
  numbers_.draw(residual_.data(), residual_.size());
  residual_norm_ = vectors_.norm(residual_.data());
}

// Keeps a pointer to `hidden`, which must outlive its use here. The largest image and coupling
// seen so far stay, so noise() does not start from nothing.
template <class T>
void krylov_basis<T>::start_anew(const found_pairs<T>& hidden) {
  hidden_ = &hidden;
  count_ = 0;
  is_chained_ = false;
  projected_.fill(T{0});
  numbers_.draw(residual_.data(), residual_.size());
  residual_norm_ = hidden.remove_from(residual_.data());
}

// Leaves the coefficients of this pass alone in h_; callers that need a sum add them up.
template <class T>
void krylov_basis<T>::orthogonalize(int columns, multiple<T> known) {
  vectors_.subtract_and_project(known, residual_.data(), column(0), columns, h_.data());
  residual_norm_ = vectors_.subtract_columns(column(0), columns, h_.data(), residual_.data());
}

// Returns the norm of the coefficients, which expand() joins with the residual's norm to get that
// of the image. Only Krylov-Schur orthogonalizes against all earlier columns.
template <class T>
double krylov_basis<T>::lanczos_step(int c) {
  const multiple<T> previous = is_chained_ ? multiple<T>{coupling_, column(c - 1)} : multiple<T>{};
  const double alpha = vectors_.subtract_and_dot(previous, residual_.data(), column(c));
  const int earlier = use_ == basis_use::krylov_schur ? c : 0;
  orthogonalize(earlier, {alpha, column(c)});
  for (int j = 0; j < earlier; ++j) {
    projected(c, j) += h_[j];
    projected(j, c) += h_[j];
  }
  // Assigned after the corrections are added, so alpha and the coupling replace them in these
  // places.
  projected(c, c) = static_cast<T>(alpha);
  if (is_chained_) projected(c, c - 1) = projected(c - 1, c) = static_cast<T>(coupling_);
  return std::hypot(alpha, previous.factor, double{core::nrm2(earlier, h_.data(), 1)});
}

template <class T>
double krylov_basis<T>::arnoldi_step(int c) {
  if (is_chained_) projected(c, c - 1) = static_cast<T>(coupling_);
  // The second pass removes what rounding left in the first, and the projection gets the sum of
  // both.
  for (int pass = 0; pass < 2; ++pass) {
    orthogonalize(c + 1);
    for (int j = 0; j <= c; ++j) projected(j, c) += h_[j];
  }
  return core::nrm2(c + 1, &projected(0, c), 1);
}

template <class T>
double krylov_basis<T>::noise() const {
  return std::sqrt(op_.length()) * std::numeric_limits<T>::epsilon() * largest_image_;
}

template <class T>
bool krylov_basis<T>::is_breakdown(double image_norm) const {
  if (use_ == basis_use::krylov_schur) {
    // A residual that is only rounding has no direction of its own.
    const double rounding = std::numeric_limits<T>::epsilon() * largest_image_;
    // A coupling of at most a tenth of the image means heavy cancellation: with an image of norm
    // 5, 0.4 stops the expansion.
    return coupling_ < threshold_ || coupling_ <= std::max(0.1 * image_norm, rounding);
  }
  // The couplings tell the width of the spectrum, wherever it lies. Judged by the operator's norm,
  // a narrow one far from 0 would end the run before its ends are found.
  return coupling_ <= std::min(noise(), threshold_) ||
         coupling_ < threshold_ * std::min(1.0, largest_coupling_);
}

template <class T>
bool krylov_basis<T>::expand() {
  while (count_ < size_) {
    const int c = count_++;
    vectors_.divide(residual_.data(), residual_norm_, column(c));
    op_.apply(column(c), residual_.data());
    if (hidden_ != nullptr) hidden_->hide(column(c), residual_.data());
    const double coefficients = op_.factor() != nullptr ? arnoldi_step(c) : lanczos_step(c);
    const double image_norm = std::hypot(coefficients, residual_norm_);
    // NaN fails every comparison in is_breakdown and would pass unnoticed.
    require(std::isfinite(image_norm));
    largest_image_ = std::max(largest_image_, image_norm);
    coupling_ = residual_norm_;
    largest_coupling_ = std::max(largest_coupling_, coupling_);
    is_chained_ = true;
    if (is_breakdown(image_norm)) return true;
  }
  return false;
}

template <class T>
void krylov_basis<T>::repair() {
  if (coupling_ > noise()) {
    // Scaled to length 1 first, so the norm left after the passes is the share that survives: a
    // coupling of 1e-4 with 0.6 left becomes 6e-5.
    vectors_.divide(residual_.data(), residual_norm_, residual_.data());
    for (int pass = 0; pass < 2; ++pass) orthogonalize(count_);
    coupling_ *= residual_norm_;
  }
  if (coupling_ > noise()) return;
  // Nothing but rounding is left, so a random direction takes over. Its coupling is 0, as it is no
  // part of the last image.
  numbers_.draw(residual_.data(), residual_.size());
  if (hidden_ != nullptr) hidden_->remove_from(residual_.data());
  for (int pass = 0; pass < 2; ++pass) orthogonalize(count_);
  coupling_ = 0;
}

template <class T>
void krylov_basis<T>::compress(const T* q, int kept, T* work) {
  vectors_.rotate_columns(column(0), count_, q, kept, work);
  count_ = kept;
  // The next column couples to all kept columns, not just the last, so it must not be treated as a
  // link of the chain.
  is_chained_ = false;
}

template <class T>
void krylov_basis<T>::combine(const T* z, int results, T* y) const {
  vectors_.combine_columns(column(0), count_, z, results, y);
}

template <class T>
void krylov_basis<T>::project(const T* x, T* h) const {
  vectors_.project(x, column(0), count_, h);
}

template class krylov_basis<float>;
template class krylov_basis<double>;

}  // namespace zeb::sparse::eigen
