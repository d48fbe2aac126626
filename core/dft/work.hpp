/// The work memory of one transform.
#pragma once

#include "zeb_core/scratch.hpp"

namespace zeb::dft {

/// Calls body(block) with so many bytes, or returns false if they are refused. A short transform is
/// over sooner than the heap would answer, and gets them from the stack.
template <class Body>
bool with_work_memory(std::size_t bytes, Body body) {
  alignas(64) std::byte on_stack[20 << 10];
  const bool fits = bytes <= sizeof on_stack;
  const auto on_heap = fits ? malloc_scratch<std::byte>() : malloc_scratch<std::byte>(bytes);
  if (!fits && !on_heap) return false;
  body(fits ? on_stack : on_heap.data());
  return true;
}

}  // namespace zeb::dft
