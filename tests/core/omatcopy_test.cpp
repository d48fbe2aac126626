/*
 * Checks the scaled copy out of place against a result built element by element, for the four
 * operations and both storage orders.
 */
#include <limits>

#include "tests/support/test.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(omatcopy, all_types);

TYPED_TEST(omatcopy, scales_transposes_and_conjugates_in_both_orderings) {
  using T = TypeParam;
  const int m = 37, n = 70;
  const T alpha = number<T>(2, -1);
  const auto a = integer_matrix<T>(m, n);
  for (const char trans : {'n', 'T', 'C', 'r'}) {
    const bool transposed = trans == 'T' || trans == 'C', conjugated = trans == 'C' || trans == 'r';
    matrix<T> expected(transposed ? n : m, transposed ? m : n);
    expected.fill([&](int i, int j) {
      const T x = transposed ? a(j, i) : a(i, j);
      return alpha * (conjugated ? conjugate(x) : x);
    });
    matrix<T> by_columns(expected.rows(), expected.columns()), by_rows = by_columns;
    core::omatcopy('C', trans, m, n, alpha, a.data(), a.ld(), by_columns.data(), by_columns.ld());
    // Read by rows, the same storage is an n by m matrix, so the sizes swap while the expected
    // storage stays the same.
    core::omatcopy('r', trans, n, m, alpha, a.data(), a.ld(), by_rows.data(), by_rows.ld());
    EXPECT_TRUE(same(by_columns, expected)) << trans;
    EXPECT_TRUE(same(by_rows, expected)) << trans;
  }
}

TYPED_TEST(omatcopy, keeps_an_infinite_element_when_alpha_is_one) {
  using T = TypeParam;
  // A full complex product with 1 + 0i would compute infinity times 0 and turn the imaginary part
  // into NaN.
  const T infinite = number<T>(std::numeric_limits<double>::infinity(), 2);
  T copy;
  core::omatcopy('C', 'T', 1, 1, T{1}, &infinite, 1, &copy, 1);
  EXPECT_EQ(copy, infinite);
}

}  // namespace
}  // namespace zeb::test
