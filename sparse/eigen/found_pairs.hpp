/// Eigenpairs that a further search is to do without. It then finds only others, with other vectors
/// even where the values are the same.
#pragma once

#include "sparse/eigen/operator.hpp"
#include "sparse/eigen/vectors.hpp"

namespace zeb::sparse::eigen {

template <class T>
class found_pairs {
 public:
  /// Copies the first `count` pairs, whose vectors are of length 1, for a pencil in the metric of
  /// B. The search will see them all at the value `elsewhere`, which must not be wanted.
  found_pairs(linear_operator<T>& op, const eigenpairs<T>& pairs, int count, T elsewhere);

  /// Copies another pair into a place.
  void set(int place, const eigenpairs<T>& pairs, int index);

  /// The Ritz pairs of the space that these pairs span, without their residuals. Pairs of several
  /// searches are orthonormal only up to their residuals; these are so up to rounding.
  void form_ritz_pairs(double allowed_skew, spectrum_end end, eigenpairs<T>& result) const;

  const array<T>& values() const { return values_; }

  /// v := v - known, then takes their share out of it and returns its norm.
  double remove_from(T* v, multiple<T> known = {}) const;

  /// Makes of Op v what the search is to see.
  void hide(const T* v, T* image) const { hide(v, x_, image); }

  /// The same of A v, where Op is B^-1 A.
  void hide_in_product(const T* v, T* product) const { hide(v, dual(), product); }

  /// These pairs are found only up to their residuals, which leave a share of them in the vector x
  /// of a new pair. Takes it out, where r is the residual of x. A value near 0 needs that.
  void purify(T* x, T value, const T* r) const;

  /// Takes out of the residual of a new pair what comes from those of these pairs.
  void remove_from_residual(T* r) const;

  /// Whether the vector x of length 1 belongs to another pair. With an ill-conditioned B, rounding
  /// may make a mixture of these look like one.
  bool is_other(const T* x) const;

 private:
  int count() const { return static_cast<int>(values_.size()); }
  T* vector(const array<T>& basis, int i) const {
    return at(basis.data(), vectors_.stride(), 0, i);
  }

  const array<T>& dual() const { return bx_.empty() ? x_ : bx_; }

  void hide(const T* v, const array<T>& directions, T* image) const;

  linear_operator<T>& op_;
  T elsewhere_;
  long_vectors<T> vectors_;
  /// B x is kept only for a pencil.
  array<T> x_, bx_, values_, h_;
};

}  // namespace zeb::sparse::eigen
