#include "sparse/eigen/found_pairs.hpp"

#include <cmath>
#include <limits>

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
      residuals_(count),
      h_(count) {
  for (int i = 0; i < count; ++i) set(i, pairs, i);
}

template <class T>
void found_pairs<T>::set(int place, const eigenpairs<T>& pairs, int index) {
  values_[place] = pairs.values[index];
  residuals_[place] = pairs.residuals[index];
  std::copy_n(pairs.vector(index), pairs.length, vector(x_, place));
  if (!bx_.empty()) op_.apply_metric(pairs.vector(index), vector(bx_, place));
}

template <class T>
void found_pairs<T>::copy_to(eigenpairs<T>& result) const {
  std::copy(values_.begin(), values_.end(), result.values.data());
  std::copy(residuals_.begin(), residuals_.end(), result.residuals.data());
  for (int i = 0; i < count(); ++i) std::copy_n(vector(x_, i), result.length, result.vector(i));
}

template <class T>
double found_pairs<T>::remove_from(T* v, multiple<T> known) const {
  vectors_.subtract_and_project(known, v, dual().data(), count(), h_.data());
  return vectors_.subtract_columns(x_.data(), count(), h_.data(), v);
}

template <class T>
void found_pairs<T>::hide(const T* v, T* image) const {
  vectors_.project(v, dual().data(), count(), h_.data());
  for (int i = 0; i < count(); ++i) h_[i] *= values_[i] - elsewhere_;
  vectors_.subtract_columns(x_.data(), count(), h_.data(), image);
}

template <class T>
void found_pairs<T>::purify(T* x, T value, const T* r) const {
  vectors_.project(r, x_.data(), count(), h_.data());
  for (int i = 0; i < count(); ++i) {
    // Of an equal value any share is good.
    const T share = h_[i] / (values_[i] - value);
    h_[i] = std::abs(share) < std::sqrt(std::numeric_limits<T>::epsilon()) ? share : 0;
  }
  vectors_.subtract_columns(x_.data(), count(), h_.data(), x);
}

template <class T>
void found_pairs<T>::remove_from_residual(T* r) const {
  vectors_.project(r, x_.data(), count(), h_.data());
  vectors_.subtract_columns(dual().data(), count(), h_.data(), r);
}

template class found_pairs<float>;
template class found_pairs<double>;

}  // namespace zeb::sparse::eigen
