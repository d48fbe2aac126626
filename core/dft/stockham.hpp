/// Stockham's passes over elements of several lanes. They only go forward: a backward transform
/// conjugates what it loads and what it stores.
#pragma once

#include <algorithm>
#include <bit>

#include "core/dft/butterflies.hpp"
#include "core/dft/transforms.hpp"

namespace zeb::dft {

/// Calls kernel(width), with the width a constant, compiled for registers of that many lanes.
template <class R, int width = 64 / sizeof(R), class Kernel>
void with_lanes(int lanes, const Kernel& kernel) {
  if constexpr (width > 1) {
    if (lanes < width) return with_lanes<R, width / 2>(lanes, kernel);
  }
  core::with_vectors_of<width * sizeof(R)>([&] { kernel(std::integral_constant<int, width>{}); });
}

/// The second of two buffers of n numbers begins here: a distance of whole pages would make their
/// elements fight for the same places in the cache.
constexpr std::size_t second_buffer_after(std::size_t n) { return (n + 15) / 16 * 16 + 48; }

/// `room` is the radix, or for an odd one that is known only now, its bound. Each element that
/// passes through from and to holds so many neighbours of a line.
template <int room, int neighbours, class R, class Source, class Target>
void run_pass_of(typename stockham_plan<R>::pass pass, const Source& from, const Target& to) {
  const int radix = room == stockham_plan<R>::largest_radix ? pass.radix : room;
  const std::ptrdiff_t count = pass.count, stride = pass.stride;
  const std::complex<R>* twiddles = pass.roots + radix;
  const auto transform = [&](std::ptrdiff_t p, auto is_first) {
    for (std::ptrdiff_t next = 0; next < stride; next += neighbours) {
      // The last ones overlap those before them.
      const std::ptrdiff_t q = neighbours == 1 ? next : std::min(next, stride - neighbours);
      decltype(from(q)) a[room];
#pragma GCC unroll 8
      for (int j = 0; j < radix; ++j) a[j] = from(q + stride * (p + j * count));
      if constexpr (room % 2 == 0) {
        butterfly_of_two(a);
      } else {
        butterfly_of_odd(a, radix, pass.roots);
      }
#pragma GCC unroll 8
      for (int k = 0; k < radix; ++k) {
        // Multiplied in place, the elements would go through memory.
        to(q + stride * (p * radix + k), is_first || k == 0 ? a[k] : a[k] * twiddles[k - 1]);
      }
    }
    twiddles += radix - 1;
  };
  // Its twiddles are all 1.
  transform(0, std::true_type{});
  for (std::ptrdiff_t p = 1; p < count; ++p) transform(p, std::false_type{});
}

/// from(index) gives an element of the input, and to(index, element) takes one of the output.
template <class R, int neighbours = 1, class Source, class Target>
void run_pass(typename stockham_plan<R>::pass pass, const Source& from, const Target& to) {
  switch (pass.radix) {
    case 2:
      return run_pass_of<2, neighbours, R>(pass, from, to);
    case 3:
      return run_pass_of<3, neighbours, R>(pass, from, to);
    case 4:
      return run_pass_of<4, neighbours, R>(pass, from, to);
    case 5:
      return run_pass_of<5, neighbours, R>(pass, from, to);
    case 8:
      return run_pass_of<8, neighbours, R>(pass, from, to);
    default:
      return run_pass_of<stockham_plan<R>::largest_radix, neighbours, R>(pass, from, to);
  }
}

/// The target of a pass that stores elements one after the other.
template <class R, int width>
auto into(element<R, width>* to) {
  return [to](std::ptrdiff_t j, const element<R, width>& x) { to[j] = x; };
}

/// Runs the passes from `first` on, back and forth between two buffers of elements with so many
/// lanes, and returns the one that holds the result.
template <class R>
std::complex<R>* run_passes(const stockham_plan<R>& plan, int first, int lanes,
                            std::complex<R>* data, std::complex<R>* spare);

/// For k below `count`, the element whose lane b is root_of_unity(b k, whole).
template <class R>
array<R> lane_twiddles(int count, int lanes, int whole);

}  // namespace zeb::dft
