#include <utility>

#include "tests/blas/rank_update_problem.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(rank_update, all_types);

TYPED_TEST(rank_update, equals_one_plain_call_on_every_split) {
  const std::pair<int, int> sizes[] = {{0, 5},     {1, 1},      {3, 9},     {10, 0},
                                       {33, 7},    {15, 5000},  {16, 287},  {16, 288},
                                       {16, 5000}, {101, 2003}, {450, 288}, {451, 20}};
  for (const update_family family : update_families<TypeParam>()) {
    for (const auto& [n, k] : sizes) {
      in_each_form<TypeParam>(family, n, k, expect_exact_update<TypeParam>);
    }
  }
}

}  // namespace
}  // namespace zeb::test
