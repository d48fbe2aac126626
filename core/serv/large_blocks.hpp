/// Blocks of many megabytes. The system clears every fresh page, which takes longer than most
/// sparse passes take to fill it, so the pages of a freed block are kept for the next ones.
///
/// What is kept is bounded: it stays under a limit, it never raises the peak of what the blocks
/// themselves have needed at once, and the system may take the pages of the largest blocks back
/// when memory runs short.
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "zeb_core/huge_pages.hpp"

namespace zeb::core {

class large_blocks {
 public:
  /// Of the blocks in use, and of the stretches kept.
  static constexpr int most_stretches = 512;

  /// Whole huge pages, or null: refused, or too many blocks are in use.
  void* take(std::size_t bytes) {
    if (bytes > PTRDIFF_MAX) return nullptr;
    bytes = in_whole_pages(bytes);
    const std::scoped_lock lock(mutex_);
    if (in_use_.is_full()) return nullptr;
    char* start = cut_from_kept(bytes);
    if (start == nullptr) {
      unmap_oldest(bytes);
      start = map(bytes);
    }
    if (start != nullptr) in_use_.append({start, bytes});
    return start;
  }

  /// False for a block that is not from here. At most `limit` bytes stay kept.
  bool give_back(void* block, std::size_t limit) {
    if (block == nullptr || reinterpret_cast<std::uintptr_t>(block) % huge_page != 0) return false;
    const std::scoped_lock lock(mutex_);
    const stretch freed = in_use_.remove_if([&](stretch used) { return used.start == block; });
    if (freed.bytes == 0) return false;
    if (freed.bytes > offered_above) madvise(freed.start, freed.bytes, MADV_FREE);
    keep(freed);
    if (const std::size_t kept = kept_.bytes(); kept > limit) unmap_oldest(kept - limit);
    return true;
  }

  /// Returns all that is kept to the system; false if there was nothing.
  bool unmap_kept() {
    const std::scoped_lock lock(mutex_);
    const std::size_t kept = kept_.bytes();
    unmap_oldest(kept);
    return kept > 0;
  }

 private:
  /// Offering pages to the system interrupts every thread: at 16 MB, for several times as long as
  /// they take to fill the block.
  static constexpr std::size_t offered_above = 64 << 20;

  struct stretch {
    char* start = nullptr;
    std::size_t bytes = 0;

    char* end() const { return start + bytes; }
  };

  /// The oldest comes first.
  class stretch_list {
   public:
    stretch* begin() { return items_; }
    stretch* end() { return items_ + count_; }
    bool is_empty() const { return count_ == 0; }
    bool is_full() const { return count_ == most_stretches; }
    void append(stretch item) { items_[count_++] = item; }

    std::size_t bytes() {
      std::size_t sum = 0;
      for (const stretch& item : *this) sum += item.bytes;
      return sum;
    }

    /// Takes that many bytes off an item's front, and returns their start.
    char* cut(stretch* item, std::size_t bytes) {
      char* const start = item->start;
      *item = {start + bytes, item->bytes - bytes};
      if (item->bytes == 0) {
        std::copy(item + 1, end(), item);
        --count_;
      }
      return start;
    }

    /// Takes out the first item that is wanted; an empty stretch if there is none.
    template <class Predicate>
    stretch remove_if(Predicate is_wanted) {
      stretch* const item = std::find_if(begin(), end(), is_wanted);
      if (item == end()) return {};
      const std::size_t bytes = item->bytes;
      return {cut(item, bytes), bytes};
    }

   private:
    stretch items_[most_stretches];
    int count_ = 0;
  };

  static std::size_t in_whole_pages(std::size_t bytes) {
    return (bytes + huge_page - 1) / huge_page * huge_page;
  }

  /// From the smallest stretch that is large enough.
  char* cut_from_kept(std::size_t bytes) {
    stretch* best = nullptr;
    for (stretch& kept : kept_) {
      if (kept.bytes >= bytes && (best == nullptr || kept.bytes < best->bytes)) best = &kept;
    }
    return best != nullptr ? kept_.cut(best, bytes) : nullptr;
  }

  /// Neighbours are joined, so that what was cut in pieces can serve a large block again.
  void keep(stretch freed) {
    const stretch below = kept_.remove_if([&](stretch kept) { return kept.end() == freed.start; });
    const stretch above = kept_.remove_if([&](stretch kept) { return kept.start == freed.end(); });
    if (kept_.is_full()) unmap_oldest(kept_.begin()->bytes);
    kept_.append({freed.start - below.bytes, below.bytes + freed.bytes + above.bytes});
  }

  /// At least that many bytes, or all.
  void unmap_oldest(std::size_t bytes) {
    bytes = in_whole_pages(bytes);
    while (bytes > 0 && !kept_.is_empty()) {
      const std::size_t part = std::min(bytes, kept_.begin()->bytes);
      munmap(kept_.cut(kept_.begin(), part), part);
      bytes -= part;
    }
  }

  /// Maps a huge page too many, and trims both ends to their boundaries.
  static char* map(std::size_t bytes) {
    void* const mapping = mmap(nullptr, bytes + huge_page, PROT_READ | PROT_WRITE,
                               MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapping == MAP_FAILED) return nullptr;
    const std::size_t head = huge_page - reinterpret_cast<std::uintptr_t>(mapping) % huge_page;
    char* const start = static_cast<char*>(mapping) + head;
    munmap(mapping, head);
    if (head < huge_page) munmap(start + bytes, huge_page - head);
    madvise(start, bytes, MADV_HUGEPAGE);
    return start;
  }

  std::mutex mutex_;
  stretch_list in_use_, kept_;
};

}  // namespace zeb::core
