/// Memory from the core that is as unfriendly as memory may be.
#pragma once

#include <cstddef>

namespace zeb::test {

/// While it lives, every block that the core hands out has all its bits set: its numbers are NaN.
class dirty_memory {
 public:
  dirty_memory();
  ~dirty_memory();

  /// The bytes of the largest block so far.
  std::size_t largest_request() const;
};

}  // namespace zeb::test
