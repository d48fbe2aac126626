/// The factorization of an analysed matrix; `values` lie as the borrowed column indices do.
#pragma once

#include "sparse/qr/context.hpp"

namespace zeb::sparse::qr {

/// Sets what the detection of dead columns needs: `max_col_norm`, over the columns with at least
/// two entries, and `roundings`.
template <class T>
void column_norms(sparse_qr_context& context, const T* values);

/// Factorizes all fronts. False if no worker got its buffers.
template <class T>
bool numeric(sparse_qr_context& context, const T* values);

}  // namespace zeb::sparse::qr
