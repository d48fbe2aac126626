/// What the Fourier kernel does in registers: short transforms, and the shuffles between complex
/// numbers in memory and lanes with their real and imaginary parts apart.
#pragma once

#include <utility>

#include "core/lanes.hpp"

namespace zeb::dft {

template <class R, int width>
using element = core::lanes<std::complex<R>, width>;

/// Calls body(index) for 0 to count - 1, each index a constant.
template <int count, class Body>
void unrolled(Body body) {
  [&]<int... index>(std::integer_sequence<int, index...>) {
    (body(std::integral_constant<int, index>{}), ...);
  }
  (std::make_integer_sequence<int, count>{});
}

/// Lane l of the result is lane pick(l) of x and y laid end to end.
template <class R, int width, class Pick>
core::lanes<R, width> shuffled(core::lanes<R, width> x, core::lanes<R, width> y, Pick) {
  return [&]<int... lane>(std::integer_sequence<int, lane...>) {
    return core::lanes<R, width>::of(
        __builtin_shufflevector(x.values(), y.values(), Pick{}(lane)...));
  }
  (std::make_integer_sequence<int, width>{});
}

/// `width` neighbouring complex numbers, their imaginary parts times `sign`.
template <int width, class R>
element<R, width> load(const std::complex<R>* from, R sign = 1) {
  const auto* const halves = reinterpret_cast<const core::lanes<R, width>*>(from);
  return {shuffled(halves[0], halves[1], [](int lane) { return 2 * lane; }),
          shuffled(halves[0], halves[1], [](int lane) { return 2 * lane + 1; }) * sign};
}

template <class R, int width>
void store(element<R, width> x, std::complex<R>* to, R re_factor = 1, R im_factor = 1) {
  auto* const halves = reinterpret_cast<core::lanes<R, width>*>(to);
  const auto re = real_part(x) * re_factor, im = imaginary_part(x) * im_factor;
  halves[0] = shuffled(re, im, [](int lane) { return lane / 2 + lane % 2 * width; });
  halves[1] =
      shuffled(re, im, [](int lane) { return (width + lane) / 2 + (width + lane) % 2 * width; });
}

template <class R, int width, class Pick>
element<R, width> shuffled(element<R, width> x, element<R, width> y, Pick pick) {
  return {shuffled(real_part(x), real_part(y), pick),
          shuffled(imaginary_part(x), imaginary_part(y), pick)};
}

template <class R, int width>
element<R, width> reversed(element<R, width> x) {
  return shuffled(x, x, [](int lane) { return width - 1 - lane; });
}

/// Lane l of element i becomes lane i of element l, by exchanging ever smaller blocks.
template <class R, int width, int block = width / 2>
void transpose(element<R, width> (&a)[width]) {
  if constexpr (block > 0) {
    unrolled<width>([&](int i) {
      if ((i & block) != 0) return;
      const auto x = a[i], y = a[i | block];
      a[i] = shuffled(x, y, [](int lane) { return lane & block ? width + lane - block : lane; });
      a[i | block] =
          shuffled(x, y, [](int lane) { return lane & block ? width + lane : lane + block; });
    });
    transpose<R, width, block / 2>(a);
  }
}

template <class R, int width>
element<R, width> times_minus_i(element<R, width> x) {
  return {imaginary_part(x), -real_part(x)};
}

/// The forward transform of a power of two up to 16.
template <class R, int width, int n>
void butterfly_of_two(element<R, width> (&a)[n]) {
  if constexpr (n > 1) {
    // cos(2 pi k / 16); the sine is the same from the other end.
    constexpr double cosine[] = {1, 0.92387953251128675613, 0.70710678118654752440,
                                 0.38268343236508977173, 0};
    element<R, width> even[n / 2], odd[n / 2];
    unrolled<n / 2>([&](int j) { even[j] = a[2 * j], odd[j] = a[2 * j + 1]; });
    butterfly_of_two(even);
    butterfly_of_two(odd);
    unrolled<n / 2>([&](int k) {
      const int sixteenths = 16 * k / n, turn = sixteenths % 4;
      auto turned = sixteenths < 4 ? odd[k] : times_minus_i(odd[k]);
      if (turn != 0) turned *= std::complex<R>(cosine[turn], -cosine[4 - turn]);
      a[k] = even[k] + turned;
      a[k + n / 2] = even[k] - turned;
    });
  }
}

/// The forward transform of an odd length n, given its roots of unity. Results k and n - k share
/// their products.
template <class R, int width, int room>
void butterfly_of_odd(element<R, width> (&a)[room], int n, const std::complex<R>* roots) {
  element<R, width> sums[room / 2], differences[room / 2];
  const auto first = a[0];
  for (int j = 1; j <= n / 2; ++j) {
    sums[j - 1] = a[j] + a[n - j];
    differences[j - 1] = times_minus_i(a[n - j] - a[j]);
    a[0] += sums[j - 1];
  }
  for (int k = 1; k <= n / 2; ++k) {
    auto even = first + sums[0] * roots[k].real();
    auto odd = differences[0] * roots[k].imag();
    for (int j = 2, power = k; j <= n / 2; ++j) {
      power += power + k < n ? k : k - n;
      even += sums[j - 1] * roots[power].real();
      odd += differences[j - 1] * roots[power].imag();
    }
    a[k] = even + odd;
    a[n - k] = even - odd;
  }
}

}  // namespace zeb::dft
