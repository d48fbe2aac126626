#include <vector>

#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(complex_iamax, complex_types);

TYPED_TEST(complex_iamax, finds_the_first_largest_wherever_it_lies_and_passes_over_nan) {
  using T = TypeParam;
  const int n = 203;
  on_each_instruction_set([&] {
    for (int position = 0; position < n; ++position) {
      std::vector<T> x(n, T(-4, 0));
      for (int i = 1; i < n; i += 7) x[i] = T(NAN, 9);
      for (int i = position; i < n; i += 29) x[i] = i % 2 == 0 ? T(-2, 3) : T(3, -2);
      ASSERT_EQ(core::iamax(n, x.data(), 1), position + 1);
    }
  });
}

}  // namespace
}  // namespace zeb::test
