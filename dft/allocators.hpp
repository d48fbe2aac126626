/// Where the transforms' glue takes its memory: one of two sets of entries, which the first commit
/// of the process chooses for good.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zeb::dft {

/// A block of the caller's, handed out piece by piece and never taken back. Unless it is `active`
/// there is no block, and the cursor counts the bytes that the requests would take.
struct arena {
  std::uintptr_t cursor;
  bool active;
};

struct allocator_set {
  void* (*malloc)(std::size_t bytes, int alignment, arena*);
  void* (*calloc)(std::size_t count, std::size_t size, int alignment, arena*);
  void* (*allocate)(std::size_t bytes, int alignment, arena*);
  void (*free)(void* block);
  void (*deallocate)(void* block);
};

/// Pieces begin at multiples of 64 bytes from the block's start, whatever the alignment. Without a
/// block the first two give null, and the third the count so far.
void* zeb_dft_arena_malloc(std::size_t bytes, int alignment, arena* source);
void* zeb_dft_arena_calloc(std::size_t count, std::size_t size, int alignment, arena* source);
void* zeb_dft_arena_allocate(std::size_t bytes, int alignment, arena* source);

/// Installs the core's services for a choice of 0, else the arena; only the first call counts.
void zeb_dft_install_allocators(int choice);

/// Null before the first commit.
const allocator_set* installed_allocators();

/// For a caller that has no arena: the installed set, or the core's services if that needs one.
void* allocate_without_arena(std::size_t bytes, int alignment);
void deallocate_without_arena(void* block);

}  // namespace zeb::dft
