/// Input that is aligned as the transforms like it.
#pragma once

#include "tests/support/matrix.hpp"
#include "zeb_core/array.hpp"

namespace zeb::bench {

template <class T>
array<T> random_array(std::size_t size) {
  array<T> values(size);
  test::random_numbers numbers(1);
  for (T& value : values) value = numbers.next<T>();
  return values;
}

}  // namespace zeb::bench
