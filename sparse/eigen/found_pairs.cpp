/*
 * Lets a search run as if known pairs had another eigenvalue, and cleans new pairs of what the
 * known ones leave in them. Shares of the known vectors are measured in the metric of B, through
 * `dual()`, which is X itself for a plain matrix. Nearly every method puts its coefficients in the
 * shared `h_`, even the const ones, so calls on one object must not overlap.
 */
#include "sparse/eigen/found_pairs.hpp"

#include <cmath>
#include <limits>

#include "sparse/eigen/projected.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::sparse::eigen {

template <class T>
found_pairs<T>::found_pairs(linear_operator<T>& op, const eigenpairs<T>& pairs, int count,
                            T elsewhere)
    : op_(op),
      elsewhere_(elsewhere),
      vectors_(op.length(), count),
      x_(elements(vectors_.stride(), count)),
      bx_(op.factor() != nullptr ? x_.size() : 0),
      values_(count),
      h_(count) {
  for (int i = 0; i < count; ++i) set(i, pairs, i);
}

template <class T>
void found_pairs<T>::set(int place, const eigenpairs<T>& pairs, int index) {
  values_[place] = pairs.values[index];
  std::copy_n(pairs.vector(index), pairs.length, vector(x_, place));
  // The stored B x must change together with x, or later projections would measure shares of the
  // vector that was replaced.
  if (!bx_.empty()) op_.apply_metric(pairs.vector(index), vector(bx_, place));
}

template <class T>
void found_pairs<T>::form_ritz_pairs(double allowed_skew, spectrum_end end,
                                     eigenpairs<T>& result) const {
  const int k = count();
  // Column j of `b` is X^T B x_j and that of `a` is X^T A x_j. `b` is not taken to be the
  // identity, which is what lets the new pairs be orthonormal where the old ones were not quite.
  const array<T> a(elements(k, k)), b(a.size()), z(a.size()), image(op_.length());
  for (int j = 0; j < k; ++j) {
    vectors_.project(vector(dual(), j), x_.data(), k, at(b.data(), k, 0, j));
    op_.subtract_from_image(vector(x_, j), 0, image.data());
    vectors_.project(image.data(), x_.data(), k, at(a.data(), k, 0, j));
  }
  require(solve_symmetric_pencil(k, a.data(), b.data(), allowed_skew, end, z.data()));
  for (int i = 0; i < k; ++i) result.values[i] = *at(a.data(), k, i, i);
  vectors_.combine_columns(x_.data(), k, z.data(), k, result.vectors.data());
}

template <class T>
double found_pairs<T>::remove_from(T* v, multiple<T> known) const {
  // What is known comes off before the projection, so the coefficients belong to the vector that
  // remains.
  vectors_.subtract_and_project(known, v, dual().data(), count(), h_.data());
  return vectors_.subtract_columns(x_.data(), count(), h_.data(), v);
}

template <class T>
void found_pairs<T>::hide(const T* v, const array<T>& directions, T* image) const {
  vectors_.project(v, dual().data(), count(), h_.data());
  // For v = x_i with value 5 and `elsewhere` 1, the coefficient 1 becomes 4, and 5 x_i - 4 x_i
  // leaves the image x_i. Vectors orthogonal to the known ones in the metric pass unchanged.
  for (int i = 0; i < count(); ++i) h_[i] *= values_[i] - elsewhere_;
  vectors_.subtract_columns(directions.data(), count(), h_.data(), image);
}

template <class T>
void found_pairs<T>::purify(T* x, T value, const T* r) const {
  // With r = A x - value B x, the product x_i^T r is the share of x_i in x times (values_[i] -
  // value), so a division recovers the share. If the values are equal, the quotient is infinite or
  // NaN, the comparison below fails and nothing is taken out.
  vectors_.project(r, x_.data(), count(), h_.data());
  for (int i = 0; i < count(); ++i) {
    // To take out more than `hide` has let in makes x less orthogonal. Of an equal value any share
    // is good.
    const T share = h_[i] / (values_[i] - value), let_in = h_[i] / (values_[i] - elsewhere_);
    const bool stays_apart =
        std::abs(share - let_in) < std::sqrt(std::numeric_limits<T>::epsilon());
    h_[i] = stays_apart ? share : 0;
  }
  vectors_.subtract_columns(x_.data(), count(), h_.data(), x);
}

template <class T>
void found_pairs<T>::remove_from_residual(T* r) const {
  // Residuals are combinations of B x_i, not of x_i, so the two bases swap the roles they have in
  // `remove_from`.
  vectors_.project(r, x_.data(), count(), h_.data());
  vectors_.subtract_columns(dual().data(), count(), h_.data(), r);
}

template <class T>
bool found_pairs<T>::is_other(const T* x) const {
  constexpr double largest_share = 0.1;
  vectors_.project(x, dual().data(), count(), h_.data());
  // The norm of the coefficients is the part of x inside the known space: 0.03 and 0.04 give 0.05
  // and pass, 0.6 and 0.8 give 1 and do not.
  return core::nrm2(count(), h_.data(), 1) < largest_share;
}

template class found_pairs<float>;
template class found_pairs<double>;

}  // namespace zeb::sparse::eigen
