/// Consecutive elements of a column in one register, and loops that cut any length into such packs.
/// For kernels under with_widest_vectors.
#pragma once

#include <cstring>
#include <type_traits>
#include <utility>

#include "zeb_core/scalar.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace detail {

template <class R, int lanes>
struct register_of {
  using type [[gnu::vector_size(lanes * sizeof(R))]] = R;
};

/// The compiler would keep a vector of one lane among the integers.
template <class R>
struct register_of<R, 1> : std::type_identity<R> {};

}  // namespace detail

template <class T, int count>
struct pack {
  using R = real_t<T>;
  static constexpr int size = count, lanes = count * reals_in<T>;

  typename detail::register_of<R, lanes>::type values;

  static pack load(const T* from) {
    pack x;
    std::memcpy(&x.values, from, sizeof values);
    return x;
  }
  /// For a pack that is used twice: the compiler would rather load it again, which costs most where
  /// it straddles two cache lines.
  static pack load_once(const T* from) {
    if constexpr (lanes == 1) {
      return load(from);
    } else {
      return {*reinterpret_cast<const volatile vector_of<R, lanes>*>(from)};
    }
  }
  void store(T* to) const { std::memcpy(static_cast<void*>(to), &values, sizeof values); }
  void add_to(T* to) const { (load(to) + *this).store(to); }

  friend pack operator+(pack x, pack y) { return {x.values + y.values}; }
  friend pack operator-(pack x, pack y) { return {x.values - y.values}; }
  pack& operator+=(pack y) { return *this = *this + y; }

  friend pack operator*(pack x, T factor) {
    if constexpr (is_complex<T>) {
      return {x.values * factor.real() + x.times_i().values * factor.imag()};
    } else {
      return {x.values * factor};
    }
  }

  pack times_i() const { return {core::times_i(values, std::make_integer_sequence<int, lanes>{})}; }

  R sum_of_lanes() const {
    if constexpr (lanes == 1) {
      return values;
    } else {
      using half = pack<R, lanes / 2>;
      const R* const parts = reinterpret_cast<const R*>(&values);
      return (half::load(parts) + half::load(parts + lanes / 2)).sum_of_lanes();
    }
  }

  /// The sum of conj(x) y over the elements of many packs.
  class dot_product {
   public:
    void add(pack x, pack y) {
      real_part_.values += x.values * y.values;
      if constexpr (is_complex<T>) imaginary_part_.values += x.times_i().values * y.values;
    }

    T total() const {
      if constexpr (is_complex<T>) {
        return {real_part_.sum_of_lanes(), imaginary_part_.sum_of_lanes()};
      } else {
        return real_part_.sum_of_lanes();
      }
    }

   private:
    pack real_part_ = {}, imaginary_part_ = {};
  };
};

namespace detail {

/// Covers `count` items, fewer than twice `size`, with at most one group of each power of two.
template <int size, class Body>
void for_each_short_group(int first, int count, const Body& body) {
  if constexpr (size > 0) {
    if (count & size) body(first, std::integral_constant<int, size>{});
    for_each_short_group<size / 2>(first + (count & size), count, body);
  }
}

}  // namespace detail

/// Covers [first, end) with groups of `size`, a power of two, and the rest with smaller ones: calls
/// body(first of the group, its size as a constant).
template <int size, class Body>
void for_each_group(int first, int end, const Body& body) {
  for (; end - first >= size; first += size) body(first, std::integral_constant<int, size>{});
  detail::for_each_short_group<size / 2>(first, end - first, body);
}

/// Covers [first, end) with a run of packs of `bytes`, and the rest with single smaller packs:
/// calls body(first element, number of packs, a pack of their type) for each run.
template <class T, int bytes, class Body>
void for_each_run(int first, int end, const Body& body) {
  constexpr int size = bytes / sizeof(T);
  const int packs = (end - first) / size, rest = (end - first) % size;
  if (packs > 0) body(first, packs, pack<T, size>{});
  detail::for_each_short_group<size / 2>(
      end - rest, rest, [&](int start, auto smaller) { body(start, 1, pack<T, smaller>{}); });
}

/// Covers `rows` with strips of up to four packs: calls body(first row, a pack of the strip's type,
/// the number of packs as a constant).
template <class T, int bytes, class Body>
void for_each_strip(int rows, const Body& body) {
  for_each_run<T, bytes>(0, rows, [&]<class Pack>(int first, int run, Pack kind) {
    constexpr int most_packs = sizeof(Pack) == bytes ? 4 : 1;
    for_each_group<most_packs>(
        0, run, [&](int index, auto packs) { body(first + index * Pack::size, kind, packs); });
  });
}

}  // namespace zeb::core
