/// A small matrix whose element offsets do not fit an int.
#pragma once

#include <sys/mman.h>

#include <new>

#include "tests/support/matrix.hpp"

namespace zeb::test {

/// A copy of a matrix whose right third lies beyond 2^31 elements. Only its columns take memory.
template <class T>
class wide_spaced {
 public:
  explicit wide_spaced(const matrix<T>& a)
      : rows_(a.rows()),
        columns_(a.columns()),
        ld_(static_cast<int>((std::int64_t{3} << 30) / columns_)),
        data_(static_cast<T*>(mmap(nullptr, bytes(), PROT_READ | PROT_WRITE,
                                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0))) {
    if (data_ == MAP_FAILED) throw std::bad_alloc();
    madvise(data_, bytes(), MADV_NOHUGEPAGE);
    for (int j = 0; j < columns_; ++j) std::copy_n(&a(0, j), rows_, at(data_, ld_, 0, j));
  }

  ~wide_spaced() { munmap(data_, bytes()); }

  wide_spaced(const wide_spaced&) = delete;
  wide_spaced& operator=(const wide_spaced&) = delete;

  T* data() { return data_; }
  int ld() const { return ld_; }

  matrix<T> gathered() const {
    return matrix<T>(rows_, columns_).fill([&](int i, int j) { return *at(data_, ld_, i, j); });
  }

 private:
  std::size_t bytes() const { return sizeof(T) * ld_ * columns_; }

  int rows_, columns_, ld_;
  T* data_;
};

}  // namespace zeb::test
