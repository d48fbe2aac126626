/// The dense kernels stay inside their vectors.

#include <algorithm>
#include <cstdlib>

#include "tests/support/fenced.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

/// Calls body(n, increment, x, y) for lengths on all sides of the kernels' unrolled loops.
template <class T>
void on_fenced_vectors(auto body) {
  for (int n = 1; n <= 40; ++n) {
    for (const int increment : {1, -1, 3}) {
      SCOPED_TRACE(describe(n, increment));
      // Both temporaries live until the call of body returns, so the pointers are valid inside it
      // but must not be kept. x and y belong to separate objects.
      body(n, increment, fenced_ones<T>(n, increment).data(), fenced_ones<T>(n, increment).data());
    }
  }
}

ZEB_TYPED_SUITE(vector_ends, all_types);

TYPED_TEST(vector_ends, stop_the_dot_product) {
  using T = TypeParam;
  on_fenced_vectors<T>([](int n, int increment, const T* x, const T* y) {
    EXPECT_EQ(core::dotc(n, x, increment, y, increment), number<T>(n));
  });
}

TYPED_TEST(vector_ends, stop_gemv_and_hemv) {
  using T = TypeParam;
  on_fenced_vectors<T>([](int n, int increment, const T* x, T* y) {
    const matrix<T> a(n, n, T{1});
    core::gemv('N', n, n, T{1}, a.data(), a.ld(), x, increment, T{0}, y, increment);
    for (const char uplo : {'U', 'L'}) {
      core::hemv(uplo, n, T{1}, a.data(), a.ld(), x, increment, T{1}, y, increment);
    }
    // A beta of 0 discards the ones in y, so gemv sets each element to n, and each of the two hemv
    // calls adds n more: 5, 10, 15 for n = 5.
    for (int i = 0; i < n; ++i) EXPECT_EQ(y[i * std::abs(increment)], number<T>(3 * n));
  });
}

TYPED_TEST(vector_ends, stop_trsv) {
  using T = TypeParam;
  for (const int n : {2, 129, 130, 131, 132}) {
    SCOPED_TRACE(n);
    const matrix<T> a(n, n, T{2});
    const fenced_ones<T> x(n, 1);
    core::trsv('U', 'N', 'N', n, a.data(), a.ld(), x.data(), 1);
    // The last unknown is 1 / 2. Each row above then has 1 - 2 * 0.5 = 0 left, so its unknown is 0
    // and changes nothing further up.
    for (int i = 0; i < n; ++i) EXPECT_EQ(x.data()[i], number<T>(i == n - 1 ? 0.5 : 0));
  }
}

}  // namespace
}  // namespace zeb::test
