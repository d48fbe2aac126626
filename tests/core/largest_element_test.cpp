/*
 * Checks on each instruction set that iamax returns the position, counted from 1, of the first
 * largest complex element.
 */
#include <vector>

#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(complex_iamax, complex_types);

TYPED_TEST(complex_iamax, finds_the_first_largest_wherever_it_lies_and_passes_over_nan) {
  using T = TypeParam;
  on_each_instruction_set([&] {
    for (int n = 1; n <= 100; ++n) {
      for (int position = 0; position < n; ++position) {
        std::vector<T> x(n, T(-4, 0));
        for (int i = 1; i < n; i += 7) x[i] = T(NAN, 9);
        // Size is |re| + |im|: these elements tie at 5 and beat the 4 of T(-4, 0), although their
        // modulus, about 3.6, is smaller.
        for (int i = position; i < n; i += 1 + n % 17) x[i] = i % 2 == 0 ? T(-2, 3) : T(3, -2);
        ASSERT_EQ(core::iamax(n, x.data(), 1), position + 1) << n;
      }
    }
  });
}

TYPED_TEST(complex_iamax, stays_with_the_first_of_zeros_and_with_a_leading_nan) {
  using T = TypeParam;
  on_each_instruction_set([&] {
    std::vector<T> x(50);
    EXPECT_EQ(core::iamax(50, x.data(), 1), 1);
    // A leading NaN wins even over the later 1.
    x[0] = NAN;
    x[20] = 1;
    EXPECT_EQ(core::iamax(50, x.data(), 1), 1);
  });
}

}  // namespace
}  // namespace zeb::test
