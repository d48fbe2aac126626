#include <oneapi/tbb/scalable_allocator.h>

#include <algorithm>
#include <cstdlib>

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

void* allocate(size_t bytes, int alignment) {
  return heap_allocate(std::max<size_t>(bytes, 1), std::max(alignment, default_alignment));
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
