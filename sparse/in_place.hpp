/// Calls whose result takes the place of a dense operand.
#pragma once

#include <algorithm>

#include "zeb_core/array.hpp"
#include "zeb_core/sparse/codes.hpp"

namespace zeb::sparse {

/// Calls body(copy) with a copy of `count` elements; `no_memory` if that is refused.
template <class T, class Body>
int with_copy_of(const T* elements, std::size_t count, Body body) {
  const auto copy = array<T>::if_granted(count);
  if (!copy) return status::no_memory;
  std::copy_n(elements, count, copy.data());
  return body(copy.data());
}

}  // namespace zeb::sparse
