/// The sort of one row by its indices, in place and without memory. All it does to a row is to
/// exchange entries, so it serves whatever an index carries along.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <type_traits>
#include <utility>

namespace zeb::sparse {

/// The size of an entry that is known to be one element.
using one_element = std::integral_constant<std::ptrdiff_t, 1>;

/// Indices, each with `size` elements in every one of `arrays` arrays, `stride` elements apart.
template <class T, int arrays, class Size = one_element>
struct sortable_entries {
  int* keys;
  std::array<T*, arrays> values = {};
  Size size = {}, stride = {};

  void exchange(std::ptrdiff_t a, std::ptrdiff_t b) const {
    std::swap(keys[a], keys[b]);
    for (T* const v : values)
      std::swap_ranges(v + a * stride, v + a * stride + size, v + b * stride);
  }
};

using sortable_indices = sortable_entries<void*, 0>;

namespace detail {

template <class Entries>
void insertion_sort(const Entries& e, int begin, int end) {
  for (int next = begin + 1; next < end; ++next) {
    for (int k = next; k > begin && e.keys[k - 1] > e.keys[k]; --k) e.exchange(k - 1, k);
  }
}

/// Moves [middle, end) before [begin, middle), by exchanging stretches of equal length.
template <class Entries>
void rotate(const Entries& e, int begin, int middle, int end) {
  while (begin < middle && middle < end) {
    const int length = std::min(middle - begin, end - middle);
    const std::ptrdiff_t left = middle - length, right = middle;
    for (std::ptrdiff_t k = 0; k < length; ++k) e.exchange(left + k, right + k);
    if (left == begin) {
      begin = middle;
      middle += length;
    } else {
      middle -= length;
      end -= length;
    }
  }
}

/// Up to this length a stretch is sorted by insertion.
constexpr int short_stretch = 16;

/// Merges two sorted neighbours. A rotation brings the lower parts of both before their upper
/// parts, which leaves two smaller merges.
template <class Entries>
void merge(const Entries& e, int begin, int middle, int end) {
  const int* const keys = e.keys;
  if (begin == middle || middle == end || keys[middle - 1] <= keys[middle]) return;
  if (end - begin <= short_stretch) return insertion_sort(e, begin, end);

  int left_cut = begin + (middle - begin) / 2, right_cut = middle + (end - middle) / 2;
  if (middle - begin > end - middle) {
    right_cut = std::lower_bound(keys + middle, keys + end, keys[left_cut]) - keys;
  } else {
    left_cut = std::upper_bound(keys + begin, keys + middle, keys[right_cut]) - keys;
  }
  rotate(e, left_cut, middle, right_cut);
  const int new_middle = left_cut + (right_cut - middle);
  merge(e, begin, left_cut, new_middle);
  merge(e, new_middle, right_cut, end);
}

}  // namespace detail

/// Up to this length, exchanging neighbours is the fastest way to sort a row.
constexpr int short_row = 64;

/// Sorts the entries [begin, end); those with equal indices keep their order.
template <class Entries>
void stable_sort(const Entries& e, int begin, int end) {
  if (end - begin <= short_row) return detail::insertion_sort(e, begin, end);
  const int middle = begin + (end - begin) / 2;
  stable_sort(e, begin, middle);
  stable_sort(e, middle, end);
  detail::merge(e, begin, middle, end);
}

/// Sorts the entries [begin, end). From five on they are first parted around the middle one, which
/// may exchange entries with equal indices.
template <class Entries>
void sort_row(const Entries& e, int begin, int end) {
  if (end - begin < 5) return stable_sort(e, begin, end);
  const int pivot = e.keys[begin + (end - begin) / 2];
  int low = begin, high = end - 1;
  while (low <= high) {
    while (e.keys[low] < pivot) ++low;
    while (e.keys[high] > pivot) --high;
    if (low > high) break;
    if (low < high) e.exchange(low, high);
    ++low;
    --high;
  }
  stable_sort(e, begin, high + 1);
  stable_sort(e, low, end);
}

/// Sorts the blocks [begin, end) stably; `values` may be null.
template <class T>
void sort_blocks(int* keys, T* values, std::ptrdiff_t area, std::ptrdiff_t stride, int begin,
                 int end) {
  if (values == nullptr) return stable_sort(sortable_indices{keys}, begin, end);
  stable_sort(sortable_entries<T, 1, std::ptrdiff_t>{keys, {values}, area, stride}, begin, end);
}

}  // namespace zeb::sparse
