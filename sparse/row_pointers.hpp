/// The pointers of lists that are counted first and filled afterwards. Both steps throw like a
/// refusal of memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>

#include "zeb_core/sparse/codes.hpp"
#include "zeb_core/sparse/ownership.hpp"

namespace zeb::sparse {

/// One pointer more than rows, all 0.
inline array<int> zeroed_pointers(int rows) {
  auto pointers = record_array<int>(rows + std::size_t{1});
  pointers.fill(0);
  return pointers;
}

/// Turns the length of row i in element i + 1 into row pointers, of which the last must fit an int.
inline void lengths_to_pointers(array<int>& pointers, int base) {
  pointers[0] = base;
  std::int64_t sum = 0;
  for (int& pointer : pointers) {
    sum += pointer;
    pointer = static_cast<int>(sum);
  }
  if (!fits_int(sum)) throw std::bad_array_new_length();
}

}  // namespace zeb::sparse
