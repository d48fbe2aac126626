/*
 * Defines the core's memory and report functions in the test program itself, with the core's own
 * definitions reached through ZEB_CORES_OWN. Both allocation functions share one path and both
 * release functions another. A global pointer to the living watch decides whether requests are
 * counted or refused and reports recorded; a separate flag has granted blocks overwritten.
 */
#include "tests/support/core_watch.hpp"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "tests/support/dirty_memory.hpp"
#include "zeb/serv.h"
#include "zeb_core/serv.hpp"

namespace {

std::atomic<zeb::test::core_watch*> watch = nullptr;
std::mutex records_mutex;

std::atomic<bool> is_dirty = false;
size_t largest_dirty_block = 0;

void soil(void* block, size_t bytes) {
  // Set bits read as NaN in floating point and as -1 in signed integers. Only the shared maximum
  // needs the lock.
  std::memset(block, 0xff, bytes);
  const std::scoped_lock lock(records_mutex);
  largest_dirty_block = std::max(largest_dirty_block, bytes);
}

void* watched_request(decltype(&zeb_serv_allocate) allocate, size_t bytes, int alignment) {
  zeb::test::core_watch* const current = watch;
  // A refused request counts too but never reaches the core: with `refused` 2, the first call
  // passes and the second returns null.
  if (current != nullptr && !current->grants()) return nullptr;
  void* const block = allocate(bytes, alignment);
  if (current != nullptr && block != nullptr) ++current->blocks_held;
  if (is_dirty && block != nullptr) soil(block, bytes);
  return block;
}

void watched_release(decltype(&zeb_serv_free) release, void* block) {
  if (zeb::test::core_watch* const current = watch; current != nullptr && block != nullptr) {
    // Freeing a block from before the watch also counts, and can leave the total below zero.
    --current->blocks_held;
  }
  release(block);
}

}  // namespace

zeb::test::core_watch::core_watch(int refused) : refused_(refused) {
  // The one-time detection of the processor asks for memory too, and is not what a test watches.
  zeb_serv_get_ncpus();
  watch = this;
}

zeb::test::core_watch::~core_watch() {
  watch = nullptr;
  EXPECT_EQ(blocks_held, 0) << "blocks were not freed";
}

zeb::test::dirty_memory::dirty_memory() {
  // Reset before the flag goes up, so that no new request is lost from the maximum.
  largest_dirty_block = 0;
  is_dirty = true;
}

zeb::test::dirty_memory::~dirty_memory() { is_dirty = false; }

size_t zeb::test::dirty_memory::largest_request() const { return largest_dirty_block; }

void* zeb_serv_allocate(size_t bytes, int alignment) noexcept {
  return watched_request(ZEB_CORES_OWN(zeb_serv_allocate), bytes, alignment);
}

void* zeb_serv_malloc(size_t bytes, int alignment) noexcept {
  return watched_request(ZEB_CORES_OWN(zeb_serv_malloc), bytes, alignment);
}

void zeb_serv_deallocate(void* block) noexcept {
  watched_release(ZEB_CORES_OWN(zeb_serv_deallocate), block);
}

void zeb_serv_free(void* block) noexcept { watched_release(ZEB_CORES_OWN(zeb_serv_free), block); }

int zeb_serv_check_ptr_and_warn(const void* block, const char* routine) noexcept {
  // Even under a watch, a block that is not null goes to the core's own check.
  if (watch == nullptr || block != nullptr) {
    return ZEB_CORES_OWN(zeb_serv_check_ptr_and_warn)(block, routine);
  }
  const std::scoped_lock lock(records_mutex);
  watch.load()->warnings.emplace_back(routine);
  return 1;
}

void zeb_serv_xerbla(const char* routine, const int* position, int length) noexcept {
  if (watch == nullptr) return ZEB_CORES_OWN(zeb_serv_xerbla)(routine, position, length);
  const std::scoped_lock lock(records_mutex);
  // The name is cut by `length`, so it needs no terminating zero.
  watch.load()->bad_arguments.push_back(std::string(routine, length) + ' ' +
                                        std::to_string(*position));
}
