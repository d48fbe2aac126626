/// For input that threads may share: a write to it, even one that is undone, ends the test.
#pragma once

#include <sys/mman.h>

#include <cstring>

#include "tests/support/test.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::test {

/// A copy of a matrix in memory that cannot be written.
template <class T>
class read_only {
 public:
  explicit read_only(const matrix<T>& a)
      : bytes_(elements(a.ld(), a.columns() + 1) * sizeof(T)),
        pages_(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) {
    std::memcpy(pages_, a.data(), bytes_);
    EXPECT_EQ(mprotect(pages_, bytes_, PROT_READ), 0);
  }
  ~read_only() { munmap(pages_, bytes_); }

  const T* data() const { return static_cast<const T*>(pages_); }

 private:
  std::size_t bytes_;
  void* pages_;
};

}  // namespace zeb::test
