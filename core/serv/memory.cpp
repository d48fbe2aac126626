#include <oneapi/tbb/scalable_allocator.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "zeb_core/serv.hpp"

namespace {

constexpr int default_alignment = 64;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

// A sanitizer sees only into the heap of the C library.
void* heap_allocate(size_t bytes, size_t alignment) {
  void* block = nullptr;
  return posix_memalign(&block, alignment, bytes) == 0 ? block : nullptr;
}
void heap_free(void* block) { std::free(block); }

#else

// The scalable heap keeps freed blocks mapped; page faults on fresh scratch would cost a product
// split along k a third of its speed.
void* heap_allocate(size_t bytes, size_t alignment) {
  return scalable_aligned_malloc(bytes, alignment);
}
void heap_free(void* block) { scalable_aligned_free(block); }

#endif

/// For the huge pages that lie wholly inside a block. Touching a fresh array through small pages
/// took longer than most passes of a sparse analysis take to fill it.
void ask_for_huge_pages(void* block, size_t bytes) {
  constexpr size_t huge_page = 2 << 20;
  if (std::align(huge_page, huge_page, block, bytes) != nullptr) {
    madvise(block, bytes / huge_page * huge_page, MADV_HUGEPAGE);
  }
}

void* allocate(size_t bytes, int alignment) {
  void* const block =
      heap_allocate(std::max<size_t>(bytes, 1), std::max(alignment, default_alignment));
  if (block != nullptr) ask_for_huge_pages(block, bytes);
  return block;
}

}  // namespace

void* zeb_serv_allocate(size_t bytes, int alignment) noexcept { return allocate(bytes, alignment); }
void zeb_serv_deallocate(void* block) noexcept { heap_free(block); }

void* zeb_serv_malloc(size_t bytes, int alignment) noexcept { return allocate(bytes, alignment); }
void zeb_serv_free(void* block) noexcept { heap_free(block); }

int zeb_serv_memcpy_unbounded_s(void* to, size_t room, const void* from, size_t bytes) noexcept {
  if (bytes > room) return 1;
  std::memcpy(to, from, bytes);
  return 0;
}

void* zeb_serv_calloc(size_t count, size_t size, int alignment) noexcept {
  size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = zeb_serv_malloc(bytes, alignment);
  return block != nullptr ? std::memset(block, 0, bytes) : nullptr;
}
