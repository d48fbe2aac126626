/// The dot product that goes with a product, formed while the new y is still in the cache.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "core/parallel.hpp"
#include "core/spblas/parallel.hpp"
#include "zeb_core/pack.hpp"

namespace zeb::core::multiply {

/// The sum of conj(x) y.
template <class T>
T dot_of(int n, const T* x, const T* y) {
  return with_widest_vectors([&](auto bytes) {
    T total{0};
    for_each_run<T, bytes>(0, n, [&]<class Pack>(int first, int packs, Pack) {
      typename Pack::dot_product sum;
      for (int i = first; i < first + packs * Pack::size; i += Pack::size) {
        sum.add(Pack::load(x + i), Pack::load(y + i));
      }
      total += sum.total();
    });
    return total;
  });
}

/// The sum of body(stretch) over stretches that cover `count` rows or slices. The stretches follow
/// from the matrix alone and are added in order, so the threads leave no trace in the result.
template <class T, class Body>
T sum_over_stretches(int count, const int* starts, const int* ends, Body body) {
  constexpr int enough_stretches = 32, most_stretches = 256;
  const share all{0, count};
  const std::int64_t entries = entries_in(starts, ends, all);
  if (entries < fewest_entries_for_threads) return body(all);

  // Claiming 200 short stretches took a fifth of the time of a product in the cache.
  constexpr int entries_in_short_stretch = 4096, entries_in_long_stretch = 65536;
  const int stretches =
      std::min<std::int64_t>(entries / entries_in_short_stretch,
                             std::clamp<std::int64_t>(entries / entries_in_long_stretch,
                                                      enough_stretches, most_stretches));
  T sums[most_stretches];
  share_out_pieces(zeb_serv_get_max_threads(), stretches, [&](int index) {
    sums[index] = body(share_by_entries(index, stretches, starts, ends, all));
  });
  return std::accumulate(sums, sums + stretches, T{0});
}

}  // namespace zeb::core::multiply
