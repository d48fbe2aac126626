/// A dense matrix in LAPACK's other storage schemes, each in a frame.
#pragma once

#include <vector>

#include "tests/support/matrix.hpp"

namespace zeb::test {

constexpr bool in_triangle(char uplo, int i, int j) {
  return upper_case(uplo) == 'U' ? i <= j : i >= j;
}

/// The triangle, column after column, as one column.
template <class T>
matrix<T> packed(char uplo, const matrix<T>& a) {
  const int n = a.rows();
  matrix<T> ap(n * (n + 1) / 2, 1);
  T* next = ap.data();
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      if (in_triangle(uplo, i, j)) *next++ = a(i, j);
    }
  }
  return ap;
}

/// A copy with zeros, or another value, outside the band.
template <class T>
matrix<T> band_of(int kl, int ku, matrix<T> a, T elsewhere = T{0}) {
  return a.fill([&](int i, int j) { return i - j <= kl && j - i <= ku ? a(i, j) : elsewhere; });
}

/// The diagonals of a square matrix as rows, the highest first.
template <class T>
matrix<T> band_storage(int kl, int ku, const matrix<T>& a) {
  return matrix<T>(kl + ku + 1, a.columns()).fill([&](int row, int j) {
    const int i = j + row - ku;
    return i >= 0 && i < a.rows() ? a(i, j) : T{0};
  });
}

/// The diagonal of a square matrix that lies `offset` above the main one.
template <class T>
std::vector<T> diagonal_of(const matrix<T>& a, int offset = 0) {
  std::vector<T> diagonal(a.rows() - std::abs(offset));
  for (int k = 0; T & element : diagonal) {
    element = a(k + std::max(0, -offset), k + std::max(0, offset));
    ++k;
  }
  return diagonal;
}

}  // namespace zeb::test
