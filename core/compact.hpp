/// How a kernel on compact matrices is written: once, as for one matrix of `lanes`.
///
///   for_each_pack<T>(layout, format, nm, [&]<class Pack>(const Pack& pack) {
///     using element = typename Pack::element;
///     const auto a = pack.matrix(ap, ldap, m, n);
///     a(1, 0) /= a(0, 0);
///   });
#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "core/lanes.hpp"
#include "core/view.hpp"
#include "zeb_core/blas/compact.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {

/// One pack of a call; it finds its own part of each compact array.
template <class T, int lane_count>
struct compact_pack {
  static constexpr int width = lane_count;
  using element = lanes<T, width>;
  using real = lanes<real_t<T>, width>;
  static_assert(sizeof(element) == width * sizeof(T) && alignof(element) == alignof(T));

  int layout;
  int index;
  int count;  ///< The lanes that hold matrices of the caller; the others are spare.

  /// The number, within the call, of the matrix in lane 0.
  int first() const { return index * width; }

  /// This pack's part of an array that has `length` elements for each pack.
  template <class Real>
  auto* vector(Real* array, std::ptrdiff_t length) const {
    using result = std::conditional_t<std::is_const_v<Real>, const element, element>;
    return reinterpret_cast<result*>(array) + index * length;
  }

  template <class Real>
  auto matrix(Real* array, int ld, int rows, int columns) const {
    const std::ptrdiff_t lines = layout == ZEB_ROW_MAJOR ? rows : columns;
    return laid_out(layout == ZEB_ROW_MAJOR, vector(array, lines * ld), ld);
  }
};

namespace detail {

template <class T, int format, class Kernel>
void for_each_pack_in(int layout, int nm, const Kernel& kernel) {
  constexpr int width = pack_width<T>(format);
  const auto all_packs = [&](auto) {
    for (int index = 0; index < blocks_for(nm, width); ++index) {
      kernel(compact_pack<T, width>{layout, index, std::min(width, nm - index * width)});
    }
  };
  if constexpr (format > ZEB_COMPACT_128_BITS) {
    with_widest_vectors(all_packs);
  } else {
    with_baseline(all_packs);
  }
}

}  // namespace detail

/// Calls kernel(pack) for the packs of `nm` matrices in turn, compiled for their width.
template <class T, class Kernel>
void for_each_pack(int layout, int format, int nm, const Kernel& kernel) {
  constexpr int not_interleaved = 0;
  switch (format) {
    case ZEB_COMPACT_128_BITS:
      return detail::for_each_pack_in<T, ZEB_COMPACT_128_BITS>(layout, nm, kernel);
    case ZEB_COMPACT_256_BITS:
      return detail::for_each_pack_in<T, ZEB_COMPACT_256_BITS>(layout, nm, kernel);
    case ZEB_COMPACT_512_BITS:
      return detail::for_each_pack_in<T, ZEB_COMPACT_512_BITS>(layout, nm, kernel);
    default:
      return detail::for_each_pack_in<T, not_interleaved>(layout, nm, kernel);
  }
}

}  // namespace zeb::core
