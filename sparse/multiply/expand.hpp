/// The symmetric matrix of one stored triangle in full, for the general kernels of the products.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Puts into `full` the symmetric matrix of the lower or upper triangle of the square CSR or BSR
/// handle's own record, in the same format, base and blocks. A failure leaves `full` as it was.
template <class T>
int expand_to_full(owned<sparse_storage_record>& full, const sparse_matrix_handle& a,
                   bool lower) noexcept;

}  // namespace zeb::sparse
