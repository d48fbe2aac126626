/// The product of two stored entries, which are square blocks; a number is a block of size 1.
#pragma once

#include <array>
#include <span>
#include <type_traits>

#include "core/spblas/dense.hpp"
#include "zeb_core/sparse/products/operands.hpp"

namespace zeb::sparse::products {

using core::laid_out;
using core::view;

/// A block size that the compiler knows, so that it unrolls the loops. Any other size is an int.
template <int size>
using fixed_size = std::integral_constant<int, size>;

/// Calls body(size).
template <class Body>
void with_block_size(int size, Body body) {
  switch (size) {
    case 2:
      return body(fixed_size<2>{});
    case 3:
      return body(fixed_size<3>{});
    case 4:
      return body(fixed_size<4>{});
    default:
      return body(size);
  }
}

/// An entry that is a factor of many products. A number is copied, or every store to the result
/// would have it loaded again.
template <class Size, class T>
auto held_entry(Size size, const T* entry) {
  if constexpr (std::is_same_v<Size, fixed_size<1>>) {
    return std::array{*entry};
  } else {
    return std::span(entry, block_elements(size));
  }
}

/// Calls store(i, j, element) for the elements of A B.
template <class Size, class T, class Store>
void multiply_blocks(Size size, view<const T> a, view<const T> b, Store store) {
  for (int i = 0; i < size; ++i) {
    for (int j = 0; j < size; ++j) {
      T sum = a(i, 0) * b(0, j);
      for (int k = 1; k < size; ++k) sum += a(i, k) * b(k, j);
      store(i, j, sum);
    }
  }
}

/// The layouts of the blocks of two factors, and of their product.
template <bool a_by_rows, bool b_by_rows>
struct block_layouts {
  static constexpr bool a_row_major = a_by_rows, b_row_major = b_by_rows;
  static constexpr bool c_row_major = a_by_rows || b_by_rows;

  /// C += A B.
  template <class Size, class T>
  static void add_product(Size size, const T* __restrict a, const T* __restrict b,
                          T* __restrict c) {
    const view<T> sum = laid_out(c_row_major, c, size);
    multiply_blocks(size, laid_out(a_row_major, a, size), laid_out(b_row_major, b, size),
                    [=](int i, int j, T element) { sum(i, j) += element; });
  }
};

/// Named by the letters in the names of the kernels.
namespace layouts {
using rr = block_layouts<true, true>;
using rc = block_layouts<true, false>;
using cr = block_layouts<false, true>;
using cc = block_layouts<false, false>;
}  // namespace layouts

}  // namespace zeb::sparse::products
