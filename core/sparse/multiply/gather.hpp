/// Elements of x from any columns, side by side in one register, by one load each. Not every
/// instruction set has a gather instruction, and where it was measured it took twice as long.
#pragma once

#include <immintrin.h>

#include <type_traits>
#include <utility>

#include "zeb_core/pack.hpp"

namespace zeb::core::multiply {
namespace detail {

template <class Half, int... lane>
auto side_by_side(Half low, Half high, std::integer_sequence<int, lane...>) {
  return __builtin_shufflevector(low, high, lane...);
}

/// Given all lanes at once, the compiler would make each load wait for all earlier ones.
template <int count, class T>
pack<T, count> gathered_by_halves(const T* x, const int* columns) {
  using result = pack<T, count>;
  if constexpr (count == 1) {
    return result::load(x + columns[0]);
  } else if constexpr (result::lanes == 2) {
    return {decltype(result::values){x[columns[0]], x[columns[1]]}};
  } else {
    constexpr int half = count / 2;
    return {side_by_side(gathered_by_halves<half>(x, columns).values,
                         gathered_by_halves<half>(x, columns + half).values,
                         std::make_integer_sequence<int, result::lanes>{})};
  }
}

/// As fast as by halves while x is in the nearest caches, and 1.5 times as fast beyond them.
template <int count>
[[gnu::target("arch=x86-64-v4")]] void gather_under_masks(const double* x, const int* columns,
                                                          pack<double, count>& result) {
  for (int lane = 0; lane < count; ++lane) {
    const double element = x[columns[lane]];
    if constexpr (count == 4) {
      const __m256d everywhere = _mm256_set1_pd(element);
      result.values =
          lane == 0 ? everywhere : _mm256_mask_mov_pd(result.values, 1 << lane, everywhere);
    } else {
      const __m512d everywhere = _mm512_set1_pd(element);
      result.values =
          lane == 0 ? everywhere : _mm512_mask_mov_pd(result.values, 1 << lane, everywhere);
    }
  }
}

}  // namespace detail

/// For a kernel that is compiled for registers of so many bytes.
template <int count, int bytes, class T>
pack<T, count> gathered(const T* x, const int* columns) {
  if constexpr (bytes == 64 && std::is_same_v<T, double>) {
    pack<T, count> result;
    detail::gather_under_masks(x, columns, result);
    return result;
  } else {
    return detail::gathered_by_halves<count>(x, columns);
  }
}

}  // namespace zeb::core::multiply
