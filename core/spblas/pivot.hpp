/// The last step of a row in a substitution.
#pragma once

#include "core/reciprocal.hpp"

namespace zeb::core::spblas {

/// rest / pivot. The pivot is known long before the rest, so by way of its reciprocal only a
/// product lies between one unknown and the next.
template <class Rest, class T>
Rest divided_by_pivot(const Rest& rest, T pivot) {
  const T reciprocal = T{1} / pivot;
  if (is_usable_reciprocal(reciprocal)) [[likely]] {
    return reciprocal * rest;
  }
  return rest / pivot;
}

}  // namespace zeb::core::spblas
