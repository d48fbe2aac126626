/// Results with more entries than an int counts are refused. Real ones would fill the memory, so
/// the counting passes get their figures in other ways.

#include <climits>
#include <new>

#include "sparse/multiply/dia.hpp"
#include "sparse/products/sum.hpp"
#include "sparse/products/tri_struct.hpp"
#include "tests/support/test.hpp"

namespace zeb::sparse {
namespace {

TEST(counts, the_last_pointer_of_a_sum_must_fit) {
  const int pointers[] = {0, 2, 3}, a_columns[] = {0, 1, 2}, b_columns[] = {1, 2, 0};
  const row_pattern a{0, pointers, pointers + 1, a_columns};
  const row_pattern b{0, pointers, pointers + 1, b_columns};
  // A high first pointer stands for the entries of earlier rows. These two have five.
  const auto last_pointer_from = [&](int first) {
    return products::count_sum(a, b, {.index_base = first, .rows = 2, .cols = 3}).rows_ptr.back();
  };
  EXPECT_EQ(last_pointer_from(INT_MAX - 5), INT_MAX);
  EXPECT_THROW(last_pointer_from(INT_MAX - 4), std::bad_alloc);
}

TEST(counts, the_values_of_all_diagonals_must_fit) {
  const auto fit = [](int first_block, int second_block) {
    const int counts[] = {0, first_block, second_block};
    return diagonals_to_starts(array<int>(counts));
  };
  EXPECT_TRUE(fit(1 << 27, (1 << 27) - 1));
  EXPECT_FALSE(fit(1 << 27, 1 << 27));
  EXPECT_FALSE(fit(1 << 28, 1 << 28));  // Eight times their sum wraps to 0.
}

TEST(counts, a_triangle_must_fit_with_its_mirror_image) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a billion entries take too long here";
#endif
  // The lower half of the rows all lie on one stretch of columns. In full that makes 2^32 entries.
  constexpr int order = 1 << 17, length = (1 << 15) - 1;
  std::vector<int> starts(order, 0), ends(order, 0), columns(length);
  std::fill(ends.begin() + order / 2, ends.end(), length);
  for (int k = 0; k < length; ++k) columns[k] = length - k;

  const auto source = storage_record_create({.rows = order, .cols = order});
  source->owns_arrays = false;
  source->rows_start = starts.data();
  source->rows_end = ends.data();
  source->col_indx = columns.data();
  sparse_storage_record full;
  EXPECT_EQ(tri_struct<float>(source.get(), &full, {0, fill_mode::lower, diag_type::unit}, false),
            1);
  EXPECT_EQ(full.rows_start, nullptr);
}

}  // namespace
}  // namespace zeb::sparse
