/// What the core's kernels do with ranges of rows or columns.
#pragma once

#include <algorithm>

#include "zeb_core/split.hpp"

namespace zeb::core {

/// In one comparison; the count must not be negative.
constexpr bool contains(share range, int index) {
  return static_cast<unsigned>(index - range.first) < static_cast<unsigned>(range.count);
}

/// Empty, with a count of 0 or less, if the two have nothing in common.
constexpr share overlap(share x, share y) {
  const int first = std::max(x.first, y.first);
  return {first, std::min(x.end(), y.end()) - first};
}

/// Calls body(share) for the consecutive blocks of `size` that cover a range.
template <class Body>
void for_each_block_of(share range, int size, Body body) {
  for_each_block(range.count, size, [&](share block) {
    body(share{range.first + block.first, block.count});
  });
}

}  // namespace zeb::core
