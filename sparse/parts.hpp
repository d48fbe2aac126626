/// A pass over rows in a fixed number of parts: the rows of each part, and its work memory.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "zeb_core/sparse/ownership.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {

/// Shares that differ by at most one row, the longer ones spread among the shorter.
constexpr share even_share(int part, int parts, int rows) {
  const auto bound = [=](std::int64_t t) { return static_cast<int>(t * rows / parts); };
  return {bound(part), bound(part + 1) - bound(part)};
}

/// One work array, of which each part has a slice.
template <class T>
class part_slices {
 public:
  part_slices() = default;

  /// Throws when it is refused.
  part_slices(int parts, std::size_t length, int alignment = record_alignment)
      : length_(length), elements_(array<T>::aligned(parts * length, alignment)) {}

  /// Null if there is no array.
  T* operator[](int part) const { return elements_ ? elements_.data() + part * length_ : nullptr; }

  T* filled(int part, T value) const {
    std::fill_n((*this)[part], length_, value);
    return (*this)[part];
  }

 private:
  std::size_t length_ = 0;
  array<T> elements_;
};

}  // namespace zeb::sparse
