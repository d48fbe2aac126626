/// The two value arrays of a complex ESB or DIA form.
#pragma once

#include <algorithm>
#include <cstddef>

#include "zeb_core/sparse/product_forms.hpp"

namespace zeb::sparse {

/// Where a complex form keeps the values for an operation, and where their conjugates.
struct value_slots {
  any_elements &wanted, &other;
};

template <class T>
value_slots slots_for(int operation, any_elements& values, any_elements& values_conj) {
  if (conjugates_values<T>(operation)) return {values_conj, values};
  return {values, values_conj};
}

/// A form that was built for one transposing operation gets the `count` values of the other, if
/// they are wanted. Throws when memory is refused.
template <class T>
void complete_values(value_slots slots, std::size_t count) {
  constexpr int alignment = 512;
  if (slots.wanted) return;
  auto conjugates = array<T>::aligned(count, alignment);
  const T* const from = slots.other.as<T>();
  std::transform(from, from + count, conjugates.data(), conjugate<T>);
  slots.wanted = conjugates.release();
}

}  // namespace zeb::sparse
