/*
 * Chooses once between two sets of memory functions: one passes requests on to zeb_serv, the other
 * cuts pieces from an arena by moving its cursor. An atomic pointer, null until then, publishes
 * the choice. Requests without an arena go to the first set, whatever was chosen.
 */
#include "dft/allocators.hpp"

#include <atomic>
#include <cstring>

#include "zeb_core/serv.hpp"
#include "zeb_core/split.hpp"

namespace zeb::dft {
namespace {

constexpr allocator_set core_backed{
    .malloc = [](size_t bytes, int alignment, arena*) { return zeb_serv_malloc(bytes, alignment); },
    .calloc = [](size_t count, size_t size, int alignment,
                 arena*) { return zeb_serv_calloc(count, size, alignment); },
    .allocate = [](size_t bytes, int alignment,
                   arena*) { return zeb_serv_allocate(bytes, alignment); },
    .free = [](void* block) { zeb_serv_free(block); },
    .deallocate = [](void* block) { zeb_serv_deallocate(block); }};

// Releasing does nothing, since pieces come from a cursor that is only moved forward here.
constexpr allocator_set arena_backed{.malloc = zeb_dft_arena_malloc,
                                     .calloc = zeb_dft_arena_calloc,
                                     .allocate = zeb_dft_arena_allocate,
                                     .free = [](void*) {},
                                     .deallocate = [](void*) {}};

constinit std::atomic<const allocator_set*> installed = nullptr;
constinit int installation_lock_word = 0;

const allocator_set& set_without_arena() {
  // The arena functions would follow the null arena passed here. As every state leads to
  // core_backed, a block obtained before the installation is still released by the matching
  // function after it.
  const allocator_set* const set = installed_allocators();
  return set == nullptr || set == &arena_backed ? core_backed : *set;
}

}  // namespace

void* zeb_dft_arena_allocate(std::size_t bytes, int, arena* source) {
  const std::uintptr_t piece = source->cursor;
  // 100 bytes move the cursor by 128, so one that starts on a multiple of 64 stays on such
  // multiples; the alignment argument has no effect.
  source->cursor += round_up(bytes, 64);
  return reinterpret_cast<void*>(piece);
}

void* zeb_dft_arena_malloc(std::size_t bytes, int alignment, arena* source) {
  void* const piece = zeb_dft_arena_allocate(bytes, alignment, source);
  // With an inactive arena the caller gets null, yet the cursor has already moved and so still
  // adds up the sizes.
  return source->active ? piece : nullptr;
}

void* zeb_dft_arena_calloc(std::size_t count, std::size_t size, int alignment, arena* source) {
  std::size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const piece = zeb_dft_arena_malloc(bytes, alignment, source);
  return piece != nullptr ? std::memset(piece, 0, bytes) : nullptr;
}

void zeb_dft_install_allocators(int choice) {
  if (installed_allocators() != nullptr) return;
  const core::word_lock lock(installation_lock_word);
  // Another thread may have installed a set while this one waited for the lock; the first choice
  // stays.
  if (installed_allocators() != nullptr) return;
  installed.store(choice != 0 ? &arena_backed : &core_backed, std::memory_order_release);
}

const allocator_set* installed_allocators() { return installed.load(std::memory_order_acquire); }

void* allocate_without_arena(std::size_t bytes, int alignment) {
  return set_without_arena().allocate(bytes, alignment, nullptr);
}

void deallocate_without_arena(void* block) { set_without_arena().deallocate(block); }

}  // namespace zeb::dft
