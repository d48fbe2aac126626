/// The records of the rank-k and rank-2k updates.
#pragma once

#include <cstddef>

#include "blas/spin_barrier.hpp"
#include "zeb_core/scalar.hpp"

namespace zeb::blas {

/// What every index of a region reads; lives on the driver's stack.
template <class T>
struct syrk_region_args {
  bool hermitian;
  char trans, uplo;
  int n, k;
  T alpha, beta;  ///< A real scalar of a Hermitian update has the imaginary part 0.
  const T* a;
  T* c;
  int lda, ldc;

  /// The option that transposes the right factor of a product.
  char transposed() const { return hermitian ? 'C' : 'T'; }
};

template <class T>
struct syr2k_region_args : syrk_region_args<T> {
  const T* b;
  int ldb;

  /// The scalar of the second product, in which A and B have changed places.
  T second_alpha() const { return this->hermitian ? conjugate(this->alpha) : this->alpha; }
};

}  // namespace zeb::blas
