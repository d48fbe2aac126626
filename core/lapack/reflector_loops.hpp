/// The two halves of a reflection from the left, on `width` columns side by side. For kernels under
/// with_widest_vectors.
#pragma once

#include "zeb_core/pack.hpp"

namespace zeb::core {

/// Adds to each sum the product of x' with a column of C, over the rows [first, end).
template <int bytes, int width, class T>
void add_products(int first, int end, const T* x, const T* c, int ldc, T* sums) {
  for_each_run<T, bytes>(first, end, [&]<class Pack>(int start, int packs, Pack) {
    typename Pack::dot_product partial[width];
    for (int i = start; packs > 0; --packs, i += Pack::size) {
      const Pack part = Pack::load(x + i);
      for (int j = 0; j < width; ++j) partial[j].add(part, Pack::load(at(c, ldc, i, j)));
    }
    for (int j = 0; j < width; ++j) sums[j] += partial[j].total();
  });
}

/// Adds a multiple of x to each column of C, over the rows [first, end).
template <int bytes, int width, class T>
void add_multiples(int first, int end, const T* x, const T* factors, T* c, int ldc) {
  for_each_run<T, bytes>(first, end, [&]<class Pack>(int start, int packs, Pack) {
    for (int i = start; packs > 0; --packs, i += Pack::size) {
      const Pack part = Pack::load(x + i);
      for (int j = 0; j < width; ++j) (part * factors[j]).add_to(at(c, ldc, i, j));
    }
  });
}

}  // namespace zeb::core
