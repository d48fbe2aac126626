/// C := C - A B for a strip of rows that fits the registers: the inner loop of the narrow
/// factorizations and of the updates with a packed panel or a block reflector. For kernels under
/// with_widest_vectors.
#pragma once

#include <utility>

#include "zeb_core/scalar.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {

/// The part of C that stays in registers: three vectors high, and as wide as leaves four free.
template <class T, int bytes>
struct register_tile {
  static constexpr int lanes = bytes / sizeof(real_t<T>), vectors = 3;
  static constexpr int rows = vectors * bytes / sizeof(T);
  static constexpr int columns = (bytes == 64 ? 8 : 4) / reals_in<T>;
};

/// The operands of C := C - A B, where A has k columns.
template <class T>
struct strip_update {
  int k;
  const T* a;
  int lda;
  const T* b;
  int ldb;
  T* c;
  int ldc;

  /// The same from a later row and column of C on.
  strip_update from(int row, int column) const {
    return {k, a + row, lda, at(b, ldb, 0, column), ldb, at(c, ldc, row, column), ldc};
  }

  /// Updates m rows of C's first `columns`: by strips of `count` vectors of `lanes` reals while
  /// they fit, then by ever smaller ones.
  template <int lanes, int count, int columns>
  void on_rows(int m) const {
    constexpr int rows = lanes * count / reals_in<T>;
    int i = 0;
    for (; m - i >= rows; i += rows) from(i, 0).template on_strip<lanes, count, columns>();
    if (i == m) return;
    if constexpr (count > 1) {
      from(i, 0).template on_rows<lanes, count / 2, columns>(m - i);
    } else if constexpr (rows > 1) {
      from(i, 0).template on_rows<lanes / 2, 1, columns>(m - i);
    }
  }

 private:
  template <int lanes, int count, int columns>
  void on_strip() const {
    using vector = vector_of<real_t<T>, lanes>;
    const auto for_each_vector = [](auto visit) {
#pragma GCC unroll 8
      for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 4
        for (int v = 0; v < count; ++v) visit(v, j);
      }
    };
    const auto in_c = [this](int v, int j) -> vector* {
      return reinterpret_cast<vector*>(at(c, ldc, 0, j)) + v;
    };
    vector by_real[columns][count], by_imaginary[columns][count];
    for_each_vector([&](int v, int j) {
      by_real[j][v] = by_imaginary[j][v] = vector{};
      // C arrives from memory while the products are summed.
      if constexpr (columns > 1) __builtin_prefetch(in_c(v, j), 1);
    });
    for (int l = 0; l < k; ++l) {
      const vector* const left = reinterpret_cast<const vector*>(at(a, lda, 0, l));
      for_each_vector([&](int v, int j) {
        const T& right = *at(b, ldb, l, j);
        by_real[j][v] += left[v] * std::real(right);
        if constexpr (is_complex<T>) by_imaginary[j][v] += left[v] * right.imag();
      });
    }
    for_each_vector([&](int v, int j) {
      if constexpr (is_complex<T>) {
        by_real[j][v] += times_i(by_imaginary[j][v], std::make_integer_sequence<int, lanes>{});
      }
      *in_c(v, j) -= by_real[j][v];
    });
  }
};

/// y := y - A x, with A m x k.
template <int bytes, class T>
void subtract_columns(vector_bytes<bytes>, int m, int k, const T* a, int lda, const T* x, T* y) {
  if (k == 0) return;
  strip_update<T>{k, a, lda, x, 0, y, 0}.template on_rows<bytes / sizeof(real_t<T>), 4, 1>(m);
}

}  // namespace zeb::core
