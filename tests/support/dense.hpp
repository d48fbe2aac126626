/// Plain matrix algebra for checking a factorization: products, parts, orthogonality.
#pragma once

#include "core/openblas.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {

/// op(A) op(B).
template <class T>
matrix<T> product(char transa, const matrix<T>& a, char transb, const matrix<T>& b) {
  matrix<T> c(transa == 'N' ? a.rows() : a.columns(), transb == 'N' ? b.columns() : b.rows());
  openblas::gemm(transa, transb, c.rows(), c.columns(), transa == 'N' ? a.columns() : a.rows(),
                 T{1}, a.data(), a.ld(), b.data(), b.ld(), T{0}, c.data(), c.ld());
  return c;
}

template <class T>
matrix<T> identity(int order) {
  return matrix<T>(order, order).fill([](int i, int j) { return i == j ? T{1} : T{0}; });
}

/// A copy of the rows x columns elements from (top, left) on.
template <class T>
matrix<T> block_of(const matrix<T>& a, int rows, int columns, int top = 0, int left = 0) {
  return matrix<T>(rows, columns).fill([&](int i, int j) { return a(top + i, left + j); });
}

/// The triangle U or L with its diagonal, and zeros or another value elsewhere.
template <class T>
matrix<T> triangle_of(char uplo, matrix<T> a, T elsewhere = T{0}) {
  return a.fill(
      [&](int i, int j) { return (uplo == 'U' ? i <= j : i >= j) ? a(i, j) : elsewhere; });
}

/// L U for the first k columns and rows of factors that share an array.
template <class T>
matrix<T> product_of_lu(const matrix<T>& factors, int k) {
  auto l = triangle_of('L', block_of(factors, factors.rows(), k));
  for (int j = 0; j < k; ++j) l(j, j) = T{1};
  return product('N', l, 'N', triangle_of('U', block_of(factors, k, factors.columns())));
}

/// U' U or L L' for the factor in that triangle.
template <class T>
matrix<T> product_of_cholesky(char uplo, const matrix<T>& stored) {
  const auto factor = triangle_of(uplo, stored);
  return uplo == 'U' ? product('C', factor, 'N', factor) : product('N', factor, 'C', factor);
}

/// Whether the columns are orthonormal to `units` roundings.
template <class T>
testing::AssertionResult orthonormal(const matrix<T>& q, double units) {
  return close(product('C', q, 'N', q), identity<T>(q.columns()), units);
}

}  // namespace zeb::test
