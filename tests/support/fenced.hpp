/// Vectors that end where the mapped memory does: a kernel that reads on ends the test.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "tests/support/test.hpp"

namespace zeb::test {

/// A short vector of ones against the unmapped page into which a further step would lead.
template <class T>
class fenced_ones {
 public:
  fenced_ones(int n, int increment)
      : pages_(mmap(nullptr, 3 * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) {
    const int room = page_ / sizeof(T), span = (n - 1) * std::abs(increment) + 1;
    T* const middle = static_cast<T*>(pages_) + room;
    EXPECT_EQ(mprotect(middle, page_, PROT_READ | PROT_WRITE), 0);
    std::fill_n(middle, room, T{1});
    data_ = increment < 0 ? middle : middle + room - span;
  }
  ~fenced_ones() { munmap(pages_, 3 * page_); }

  T* data() const { return data_; }

 private:
  std::size_t page_ = sysconf(_SC_PAGESIZE);
  void* pages_;
  T* data_;
};

}  // namespace zeb::test
