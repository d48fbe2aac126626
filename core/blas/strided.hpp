/// A vector with an increment, as the BLAS passes it.
#pragma once

#include <cstddef>

namespace zeb::core {

template <class T>
class strided {
 public:
  /// Under a negative increment the lowest address is that of the last element.
  strided(int n, T* lowest, std::ptrdiff_t increment)
      : first_(increment < 0 && n > 0 ? lowest - (n - 1) * increment : lowest), step_(increment) {}

  T& operator[](int i) const { return first_[i * step_]; }

 private:
  T* first_;
  std::ptrdiff_t step_;
};

}  // namespace zeb::core
