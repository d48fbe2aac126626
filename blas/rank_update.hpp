/// The records of the rank-k and rank-2k updates.
#pragma once

#include <cstddef>

#include "blas/spin_barrier.hpp"
#include "zeb_core/blas/kernel_interface.hpp"
#include "zeb_core/scalar.hpp"

namespace zeb::blas {

/// The arguments of one call, shared by the indices of its regions.
template <class T>
struct syrk_region_args {
  operation_kind kind;
  char trans, uplo;
  int n, k;
  T alpha, beta;  ///< A real scalar of a Hermitian update has the imaginary part 0.
  const T* a;
  T* c;
  int lda, ldc;

  // Only for the split along k.
  T* scratch = nullptr;
  std::ptrdiff_t slab_size = 0;
  int slab_ld = 0;

  // Only for the synchronised body, which writes them.
  mutable void* sync_scratch = nullptr;
  mutable spin_barrier sync_barrier{};

  /// The option for that factor of a product which is not read as stored.
  char transposed() const { return is_hermitian(kind) ? 'C' : 'T'; }

  /// The option for the right factor of a product.
  char transb() const { return trans == 'N' ? transposed() : 'N'; }
};

template <class T>
struct syr2k_region_args : syrk_region_args<T> {
  const T* b;
  int ldb;

  /// The scalar of the second product, in which A and B have changed places.
  T second_alpha() const { return is_hermitian(this->kind) ? conjugate(this->alpha) : this->alpha; }
};

/// The name under which a warning knows an update.
template <class T>
routine_name<T> rank_update_name(operation_kind kind) {
  if (is_rank_2k(kind)) return routine_name<T>(is_hermitian(kind) ? "HER2K" : "SYR2K");
  return routine_name<T>(is_hermitian(kind) ? "HERK" : "SYRK");
}

}  // namespace zeb::blas
