#include <oneapi/tbb/scalable_allocator.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "core/serv/large_blocks.hpp"
#include "zeb_core/huge_pages.hpp"
#include "zeb_core/serv.hpp"

namespace {

constexpr int default_alignment = 64;

/// Smaller blocks get the default alignment whatever is asked for. Each would otherwise take up a
/// page of its own, and a sparse handle has several.
constexpr size_t aligned_as_asked_from = 4096;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

// A sanitizer sees only into the heap of the C library.
void* heap_allocate(size_t bytes, size_t alignment) {
  void* block = nullptr;
  return posix_memalign(&block, alignment, bytes) == 0 ? block : nullptr;
}
void heap_free(void* block) { std::free(block); }

#else

using zeb::core::huge_page;

/// The scalable heap keeps smaller blocks mapped itself; page faults on fresh scratch would cost a
/// product split along k a third of its speed. It never keeps one beyond 64 MB.
constexpr size_t large_from = 16 << 20;

constinit zeb::core::large_blocks large;

__attribute__((destructor)) void on_unload() { large.unmap_kept(); }

/// Kept pages still count against a limit of the process, where no shortage takes them back.
size_t memory_available() {
  size_t bytes = std::max(sysconf(_SC_PHYS_PAGES), 0L) * sysconf(_SC_PAGESIZE);
  for (const int resource : {RLIMIT_AS, RLIMIT_DATA}) {
    if (rlimit limit; getrlimit(resource, &limit) == 0) bytes = std::min(bytes, limit.rlim_cur);
  }
  return bytes;
}

size_t most_bytes_kept() {
  static const size_t most = std::min(memory_available() / 16, size_t{2} << 30);
  return most;
}

void* heap_allocate(size_t bytes, size_t alignment) {
  if (bytes >= large_from && alignment <= huge_page) {
    if (void* const block = large.take(bytes)) return block;
  }
  void* block = scalable_aligned_malloc(bytes, alignment);
  if (block == nullptr && large.unmap_kept()) block = scalable_aligned_malloc(bytes, alignment);
  zeb::core::ask_for_huge_pages(block, bytes);
  return block;
}

void heap_free(void* block) {
  if (!large.give_back(block, most_bytes_kept())) scalable_aligned_free(block);
}

#endif

void* allocate(size_t bytes, int alignment) {
  if (bytes < aligned_as_asked_from) alignment = default_alignment;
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

void* zeb_serv_calloc(size_t count, size_t size, int alignment) noexcept {
  size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = zeb_serv_malloc(bytes, alignment);
  return block != nullptr ? std::memset(block, 0, bytes) : nullptr;
}
