/*
 * Builds and runs Fourier transforms as chains of Stockham passes, for lengths without a prime
 * factor above 31. The plan's constructor cuts the length into radices and fills one table of
 * roots and twiddles, into which its passes point. run_passes then takes the data through them,
 * each pass reading one buffer and writing the other, so the two must not overlap.
 */
#include "core/dft/stockham.hpp"

#include <cmath>
#include <numbers>

#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::dft {
namespace {

/// Eights and fours as far as they go, since a pass costs more than its arithmetic.
int next_radix(int n) {
  // 16 times an odd number starts with 4, since 8 would leave a pass of radix 2: 48 goes as 4, 4,
  // 3, but 32 as 8, 4.
  if (n % 8 == 0 && n % 32 != 16) return 8;
  if (n % 4 == 0) return 4;
  int radix = 2;
  while (n % radix != 0) ++radix;
  return radix;
}

/// Knows more radices at compile time than run_pass. The first pass of a line does without them: it
/// seldom has one, and was up to 5 % slower with them for lengths of 64 to 128.
template <class R, int neighbours = 1, class Source, class Target>
void run_pass_between_buffers(typename stockham_plan<R>::pass pass, const Source& from,
                              const Target& to) {
  switch (pass.radix) {
    case 7:
      return run_pass_of<7, neighbours, R>(pass, from, to);
    case 11:
      return run_pass_of<11, neighbours, R>(pass, from, to);
    case 13:
      return run_pass_of<13, neighbours, R>(pass, from, to);
    default:
      return run_pass<R, neighbours>(pass, from, to);
  }
}

template <class R>
void pass_in_lanes(typename stockham_plan<R>::pass pass, int lanes, const std::complex<R>* from,
                   std::complex<R>* to) {
  // with_lanes rounds down to a power of two, so `lanes` must be one already, or the elements
  // would not match the layout of the data.
  with_lanes<R>(lanes, [&]<int width>(std::integral_constant<int, width>) {
    const auto* const elements = reinterpret_cast<const element<R, width>*>(from);
    run_pass_between_buffers<R>(
        pass, [elements](std::ptrdiff_t j) { return elements[j]; },
        into(reinterpret_cast<element<R, width>*>(to)));
  });
}

/// Of a single line, neighbours take the place of lanes.
template <class R>
void pass_along_line(typename stockham_plan<R>::pass pass, const std::complex<R>* from,
                     std::complex<R>* to) {
  // run_pass_of starts its last group at stride - neighbours, which must not be negative. The
  // first pass, of stride 1, therefore takes single elements.
  int neighbours = widest_lanes<R>();
  while (neighbours > pass.stride) neighbours /= 2;
  with_lanes<R>(neighbours, [&]<int width>(std::integral_constant<int, width>) {
    run_pass_between_buffers<R, width>(
        pass, [from](std::ptrdiff_t j) { return load<width>(from + j); },
        [to](std::ptrdiff_t j, const element<R, width>& x) { store(x, to + j); });
  });
}

}  // namespace

zeb_complex_double root_of_unity(std::int64_t k, std::int64_t n) {
  // Whole quarter turns are exact; the angle that remains is at most an eighth of a turn.
  k %= n;
  // 4 k / n, rounded to the nearest integer. For k = 3, n = 8 it is 2, which leaves an angle of
  // -pi / 4; k = 7 gives 4, hence the remainder below.
  const std::int64_t quarters = (8 * k + n) / (2 * n);
  const double angle = std::numbers::pi / 2 * static_cast<double>(4 * k - quarters * n) / n;
  constexpr zeb_complex_double turns[] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
  return std::polar(1.0, -angle) * turns[quarters % 4];
}

template <class R>
int widest_lanes() {
  return core::with_widest_vectors([](int bytes) { return bytes; }) / sizeof(R);
}

template <class R>
bool stockham_plan<R>::serves(int n) {
  // Only primes still divide here, as smaller factors are already gone: 62 ends at 1, but 74 at
  // 37.
  for (int factor = 2; factor <= largest_radix; ++factor) {
    while (n % factor == 0) n /= factor;
  }
  return n == 1;
}

template <class R>
stockham_plan<R>::stockham_plan(int n) : length(n) {
  std::size_t entries = 0;
  for (int rest = n; rest > 1; rest = passes.back().count) {
    const int radix = next_radix(rest);
    // The stride is the product of the radices before: 48 gives radix, count and stride 4, 12, 1,
    // then 4, 3, 4, then 3, 1, 16.
    passes.push_back({radix, rest / radix, n / rest, nullptr});
    entries += radix + elements(radix - 1, rest / radix);
  }

  table = array<std::complex<R>>(entries);
  std::complex<R>* entry = table.data();
  for (pass& step : passes) {
    step.roots = entry;
    for (int k = 0; k < step.radix; ++k) *entry++ = root_of_unity(k, step.radix);
    // The row of p = 0 holds only ones, yet must be there: run_pass_of steps over it to the next.
    for (int p = 0; p < step.count; ++p) {
      for (int k = 1; k < step.radix; ++k) *entry++ = root_of_unity(p * k, step.radix * step.count);
    }
  }
}

template <class R>
std::complex<R>* run_passes(const stockham_plan<R>& plan, int first, int lanes,
                            std::complex<R>* data, std::complex<R>* spare) {
  for (int index = first; index < std::ssize(plan.passes); ++index, std::swap(data, spare)) {
    lanes == 1 ? pass_along_line<R>(plan.passes[index], data, spare)
               : pass_in_lanes<R>(plan.passes[index], lanes, data, spare);
  }
  // The buffer written last: the caller's `spare` after an odd number of passes, otherwise its
  // `data`.
  return data;
}

template <class R>
array<R> lane_twiddles(int count, int lanes, int whole) {
  array<R> table(elements(2 * lanes, count));
  for (int k = 0; k < count; ++k) {
    // Each k has the real parts of all lanes, then their imaginary parts: with 4 lanes, lane 1
    // fills places 1 and 5.
    for (int lane = 0; lane < lanes; ++lane) {
      const std::complex<R> root(root_of_unity(std::int64_t{lane} * k, whole));
      *at(table.data(), 2 * lanes, lane, k) = root.real();
      *at(table.data(), 2 * lanes, lanes + lane, k) = root.imag();
    }
  }
  return table;
}

#define ZEB_INSTANTIATE(p, T, R)                                     \
  template struct stockham_plan<R>;                                  \
  template int widest_lanes<R>();                                    \
  template T* run_passes(const stockham_plan<R>&, int, int, T*, T*); \
  template array<R> lane_twiddles<R>(int, int, int);
ZEB_FOR_COMPLEX_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::dft
