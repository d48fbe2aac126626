/// When a rank update gains from being split along k.
#pragma once

#include "zeb_core/blas/kernel_interface.hpp"

namespace zeb::blas {

/// Whether an update on elements of type T, of a C of order n with the inner dimension k, is
/// expected to be faster by parts of k than by ranges of columns.
template <class T>
bool ksplit_pays(operation_kind kind, int n, int k);

}  // namespace zeb::blas
