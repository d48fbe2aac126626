/// Large blocks are cheaper to touch and to walk through in huge pages.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <memory>

namespace zeb::core {

inline constexpr std::size_t huge_page = 2 << 20;

/// For the huge pages that lie wholly inside a block. Touching a fresh array through small pages
/// took longer than most passes of a sparse analysis take to fill it.
inline void ask_for_huge_pages(void* block, std::size_t bytes) {
  if (block != nullptr && std::align(huge_page, huge_page, block, bytes) != nullptr) {
    madvise(block, bytes / huge_page * huge_page, MADV_HUGEPAGE);
  }
}

}  // namespace zeb::core
