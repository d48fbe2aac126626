/// The slabs of a product that is split along k. Part 0 works in C itself; every other part leaves
/// its share of the sum in a slab, and the slabs are added to C afterwards.
#pragma once

#include <algorithm>
#include <cstddef>

namespace zeb::blas {

constexpr int slab_alignment = 2048;

/// Adds `rows` elements of one column of every slab to `c`: the slabs in their order, C last.
template <class T>
void add_slabs(int rows, const T* first_slab, std::ptrdiff_t slab_size, int slabs, T* c) {
  constexpr int strip = 128;
  T sum[strip];
  for (int first = 0; first < rows; first += strip) {
    const int count = std::min(strip, rows - first);
    std::copy_n(first_slab + first, count, sum);
    for (int slab = 1; slab < slabs; ++slab) {
      const T* const term = first_slab + slab * slab_size + first;
      for (int i = 0; i < count; ++i) sum[i] += term[i];
    }
    for (int i = 0; i < count; ++i) c[first + i] += sum[i];
  }
}

}  // namespace zeb::blas
