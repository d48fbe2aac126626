/*
 * Compares complex axpy with OpenBLAS on each instruction set, using small integers so that
 * results can match exactly.
 */
#include "core/openblas.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(complex_axpy, complex_types);

TYPED_TEST(complex_axpy, adds_each_element_once_at_every_length_and_alignment) {
  using T = TypeParam;
  const auto x = integer_matrix<T>(120, 1, 1);
  on_each_instruction_set([&] {
    for (int n = 46; n <= 112; ++n) {
      for (int first = 0; first < 8; ++first) {
        auto y = integer_matrix<T>(120, 1, 2), expected = y;
        // Only y shifts, by up to 7; with 112 elements that ends at 119 of 120, and stray writes
        // show.
        core::axpy(n, T(2, -3), x.data(), 1, &y(first, 0), 1);
        openblas::axpy(n, T(2, -3), x.data(), 1, &expected(first, 0), 1);
        ASSERT_TRUE(same(y, expected)) << describe(n, first);
      }
    }
  });
}

}  // namespace
}  // namespace zeb::test
