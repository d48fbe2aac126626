/// The transpose of compressed arrays, and the transposed copy that a handle keeps.
#pragma once

#include "sparse/handle/compressed.hpp"

namespace zeb::sparse {

/// op(A) for a transposing operation, in A's base and block layout and with sorted rows; the same
/// bits on any number of threads. Throws when memory is refused.
template <class T>
compressed_arrays<T> transpose_par(const compressed_view<T>& a, int operation);

/// Sees to it that `transposed_record` holds op(A), with the values that `values_for(operation)`
/// reads. It returns at once if so, and `unsupported` for COO.
int transpose_matrix(sparse_matrix_handle& a, int operation) noexcept;

/// Fills the empty one of a record's two value arrays with the conjugates of the other, if it has
/// one. Throws when memory is refused.
template <class T>
void complete_conjugates(sparse_storage_record& a);

}  // namespace zeb::sparse
