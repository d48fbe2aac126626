/// How the core's own dense kernels are compared with those of OpenBLAS.
#pragma once

#include "core/openblas.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {

/// NaN outside the triangle, and on the diagonal too if it counts as unit.
template <class T>
matrix<T> only_triangle(matrix<T> a, char uplo, char diag = 'N') {
  return a.fill([&](int i, int j) {
    const bool stored = i == j ? diag == 'N' : (i < j) == (uplo == 'U');
    return stored ? a(i, j) : not_a_number<T>;
  });
}

/// Runs `call` on copies of `output`, once with the core's kernel and once with OpenBLAS's.
template <class T>
void expect_same_result(const matrix<T>& output, auto ours, auto theirs, auto call) {
  matrix<T> actual = output, expected = output;
  call(ours, actual);
  call(theirs, expected);
  EXPECT_TRUE(same(actual, expected));
}

/// Multiplies by a triangle, which OpenBLAS checks, and solves with it, which must undo that.
template <class T>
void expect_product_and_solve(char side, char uplo, char trans, char diag, int order, int others) {
  SCOPED_TRACE(describe(side, uplo, trans, diag, order, others));
  const int m = side == 'L' ? order : others, n = side == 'L' ? others : order;
  auto full = integer_matrix<T>(order, order);
  for (int i = 0; i < order; ++i) full(i, i) = i % 2 == 0 ? T{2} : number<T>(-1, 1);
  const auto a = only_triangle(full, uplo, diag);
  const auto apply = [&](auto kernel, T alpha, matrix<T>& b) {
    kernel(side, uplo, trans, diag, m, n, alpha, a.data(), a.ld(), b.data(), b.ld());
  };
  const auto x = integer_matrix<T>(m, n, 2);
  auto b = x, expected = x;
  apply(core::trmm, number<T>(1, 1), b);
  apply(openblas::trmm, number<T>(1, 1), expected);
  EXPECT_TRUE(same(b, expected));
  apply(core::trsm, number<T>(2, 1), b);
  expected.fill([&](int i, int j) { return x(i, j) * number<T>(1, 1) * number<T>(2, 1); });
  EXPECT_TRUE(same(b, expected));
}

}  // namespace zeb::test
