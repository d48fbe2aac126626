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

/// The triangle U or L with its diagonal, and zeros elsewhere.
template <class T>
matrix<T> triangle_of(char uplo, matrix<T> a) {
  return a.fill([&](int i, int j) { return (uplo == 'U' ? i <= j : i >= j) ? a(i, j) : T{0}; });
}

/// Whether the columns are orthonormal to `units` roundings.
template <class T>
testing::AssertionResult orthonormal(const matrix<T>& q, double units) {
  return close(product('C', q, 'N', q), identity<T>(q.columns()), units);
}

}  // namespace zeb::test
