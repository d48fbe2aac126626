/// B-orthonormal Ritz pairs of a pencil. In a Schur form the eigenvectors of a multiple value may
/// be nearly parallel; those of the small symmetric pencil on the same space are not.
#pragma once

#include "sparse/eigen/expansion.hpp"

namespace zeb::sparse::eigen {

/// The pairs of the space of the first `count` columns of V Q, ordered from the wanted end, as a
/// search sees them that does without the `hidden` ones, unless that is null. Returns false, and
/// leaves no values, if B is not positive definite there, or A not symmetric.
template <class T>
bool form_pencil_pairs(linear_operator<T>& op, const found_pairs<T>* hidden,
                       const krylov_basis<T>& basis, const T* q, int count, double allowed_skew,
                       spectrum_end end, eigenpairs<T>& pairs);

}  // namespace zeb::sparse::eigen
