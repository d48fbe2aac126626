/// The sort of the sparse QR. It is not stable, but it is always the same: the order that it gives
/// equal keys decides which rows of A come to stand for those of R.
#pragma once

#include <utility>

namespace zeb::sparse::qr {

/// Sorts keys[first, end) by calls of exchange(i, j), which must exchange these two keys.
template <class Exchange>
void sort_by_exchanges(const int* keys, int first, int end, Exchange exchange) {
  constexpr int shortest_partitioned = 5;
  while (end - first >= shortest_partitioned) {
    const int pivot = keys[first + (end - first) / 2];
    int i = first, j = end - 1;
    while (i <= j) {
      while (keys[i] < pivot) ++i;
      while (keys[j] > pivot) --j;
      if (i <= j) exchange(i++, j--);
    }
    // The shorter side recurses, so that no input can exhaust the stack.
    if (j + 1 - first <= end - i) {
      sort_by_exchanges(keys, first, j + 1, exchange);
      first = i;
    } else {
      sort_by_exchanges(keys, i, end, exchange);
      end = j + 1;
    }
  }
  for (bool exchanged = true; exchanged;) {
    exchanged = false;
    for (int i = first + 1; i < end; ++i) {
      if (keys[i - 1] <= keys[i]) continue;
      exchange(i - 1, i);
      exchanged = true;
    }
  }
}

inline void sort_ints(int* keys, int count) {
  sort_by_exchanges(keys, 0, count, [=](int i, int j) { std::swap(keys[i], keys[j]); });
}

inline void sort_keys_with_values(int* values, int* keys, int count) {
  sort_by_exchanges(keys, 0, count, [=](int i, int j) {
    std::swap(keys[i], keys[j]);
    std::swap(values[i], values[j]);
  });
}

}  // namespace zeb::sparse::qr
