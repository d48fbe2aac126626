/// Work memory that may be refused.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "zeb_core/serv.hpp"

namespace zeb {

/// Owns `count` uninitialised elements, or nothing: ask it before use.
template <class T, auto allocate = zeb_serv_allocate, auto deallocate = zeb_serv_deallocate>
class scratch {
 public:
  scratch() = default;

  explicit scratch(std::size_t count, int alignment = 128)
      : data_(count > PTRDIFF_MAX / sizeof(T)
                  ? nullptr
                  : static_cast<T*>(allocate(count * sizeof(T), alignment))) {}

  scratch(scratch&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}

  scratch& operator=(scratch other) noexcept {
    std::swap(data_, other.data_);
    return *this;
  }

  ~scratch() {
    if (data_ != nullptr) deallocate(data_);
  }

  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_; }
  T& operator[](std::ptrdiff_t index) const { return data_[index]; }

  /// Whether the memory was granted; if not, the core prints a warning that names the routine.
  bool granted_or_warn(const char* routine) const {
    return zeb_serv_check_ptr_and_warn(data_, routine) == 0;
  }

 private:
  T* data_ = nullptr;
};

/// The same from the core's other pair of memory services.
template <class T>
using malloc_scratch = scratch<T, zeb_serv_malloc, zeb_serv_free>;

/// The number of elements in a matrix, which need not fit an int.
constexpr std::size_t elements(std::size_t rows, std::size_t columns) { return rows * columns; }

}  // namespace zeb
