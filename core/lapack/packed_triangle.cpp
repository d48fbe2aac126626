/// Copies between a packed triangle and a full array, one stretch of a column at a time.

#include "zeb_core/lapack/packed_triangle.hpp"

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// Where element (row, column), counted from 0, lies in the packed array.
std::ptrdiff_t packed_offset(char uplo, std::ptrdiff_t n, int row, std::ptrdiff_t column) {
  return row + column * (uplo == 'U' ? column + 1 : 2 * n - column - 1) / 2;
}

/// The const one of the two element types is the source.
template <class Packed, class Full>
void copy_block(char uplo, Packed* ap, int n, int i, int j, int m, int k, Full* a, int lda) {
  const share rows{i - 1, m};
  for (int q = 0; q < k; ++q) {
    const int column = j - 1 + q;
    const share inside = rows_in_triangle(uplo, rows, column);
    if (inside.empty()) continue;
    Packed* const packed = ap + packed_offset(uplo, n, inside.first, column);
    Full* const full = at(a, lda, inside.first - rows.first, q);
    if constexpr (std::is_const_v<Packed>) {
      std::copy_n(packed, inside.count, full);
    } else {
      std::copy_n(full, inside.count, packed);
    }
  }
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_PACKED_KERNELS(p, T, R)                                 \
  ZEB_DEFINE(zeb_lapack_##p##pppack, 9, zeb::core::copy_block<T, const T>) \
  ZEB_DEFINE(zeb_lapack_##p##ppunpack, 9, zeb::core::copy_block<const T, T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_PACKED_KERNELS)
