/// The work memory of a pass over rows in a fixed number of parts.
#pragma once

#include <algorithm>
#include <cstddef>

#include "zeb_core/sparse/ownership.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {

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
