#include "zeb_core/lapack/packed_triangle.hpp"

#include <array>
#include <climits>

#include "tests/lapack/storage.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/lapack.hpp"

namespace {

/// First row and column (from 1), rows and columns.
using block = std::array<int, 4>;

zeb::test::call_log<block> pack_kernel;

}  // namespace

ZEB_PPPACK(zeb_lapack_dpppack, double, double) noexcept {
  pack_kernel.add({*i, *j, *m, *k});
  ZEB_CORES_OWN(zeb_lapack_dpppack)(uplo, ap, n, i, j, m, k, a, lda);
}

namespace zeb::test {
namespace {

constexpr int n = 90;

/// The array that holds a block of `whole`, with NaN for what lies outside the triangle.
template <class T>
matrix<T> held(char uplo, char trans, const matrix<T>& whole, block part) {
  // The NaN serves both directions: packing would carry it into the triangle if it took an element
  // from outside, and unpacking must leave it where it was.
  const auto element = [&](int p, int q) {
    const int i = part[0] - 1 + p, j = part[1] - 1 + q;
    if (!in_triangle(uplo, i, j)) return not_a_number<T>;
    return upper_case(trans) == 'C' ? conjugate(whole(i, j)) : whole(i, j);
  };
  if (upper_case(trans) == 'N') return matrix<T>(part[2], part[3]).fill(element);
  // A transposed block is stored with its rows as columns, so the array is cols by rows and the
  // indices swap before the lookup.
  return matrix<T>(part[3], part[2]).fill([&](int q, int p) { return element(p, q); });
}

/// Calls body(uplo, trans, block) for blocks on, across, at a corner of and far from the diagonal.
void for_each_case(auto body) {
  // For the upper triangle, {2, 25, 24, 24} covers rows 2 to 25 and columns 25 to 48 and meets the
  // diagonal only at (25, 25); starting at column 26 it misses it. The lower triangle gets the
  // mirror image, with i and j and the two sizes swapped.
  for (const auto [i, j, rows, cols] : {block{1, 1, n, n},
                                        {3, 40, 30, 51},
                                        {2, 25, 24, 24},
                                        {2, 26, 24, 24},
                                        {5, 9, 80, 7},
                                        {n, n, 1, 1},
                                        {4, 6, 0, 30},
                                        {4, 6, 30, 0}}) {
    for (const char trans : {'n', 'T', 'c'}) {
      SCOPED_TRACE(describe(trans, i, j, rows, cols));
      body('u', trans, block{i, j, rows, cols});
      body('L', trans, block{j, i, cols, rows});
    }
  }
}

ZEB_TYPED_SUITE(packed_triangle, all_types);

TYPED_TEST(packed_triangle, packing_writes_the_part_of_the_block_that_lies_in_the_triangle) {
  using T = TypeParam;
  // Different seeds make an element that was wrongly overwritten, or wrongly left, visible.
  const auto before = random_matrix<T>(n, n, 1), source = random_matrix<T>(n, n, 2);
  for_each_case([&](char uplo, char trans, block part) {
    const auto [i, j, rows, cols] = part;
    const auto a = held(uplo, trans, source, part);
    auto ap = packed(uplo, before), expected = before;
    int info = 77;
    layer::tppack(uplo, trans, n, ap.data(), i, j, rows, cols, a.data(), a.ld(), &info);

    // The whole block is copied, even what lies outside the triangle, because `packed` drops that
    // part afterwards. The source goes in unconjugated for 'c' too, since packing undoes the
    // conjugation made by `held`.
    for (int q = j - 1; q < j - 1 + cols; ++q)
      std::copy_n(&source(i - 1, q), rows, &expected(i - 1, q));
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(same(ap, packed(uplo, expected))) << uplo;
  });
}

TYPED_TEST(packed_triangle, unpacking_leaves_what_lies_outside_the_triangle_alone) {
  using T = TypeParam;
  const auto source = random_matrix<T>(n, n);
  for_each_case([&](char uplo, char trans, block part) {
    const auto [i, j, rows, cols] = part;
    const auto expected = held(uplo, trans, source, part);
    matrix<T> a(expected.rows(), expected.columns(), not_a_number<T>);
    int info = 77;
    layer::tpunpack(uplo, trans, n, packed(uplo, source).data(), i, j, rows, cols, a.data(), a.ld(),
                    &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(same(a, expected)) << uplo;
  });
}

TEST(packed_triangle_path, goes_by_pieces_of_columns_or_down_the_tiles) {
  const auto calls_for = [](char trans, int rows, int cols) {
    matrix<double> a(n, n), ap = packed('U', a);
    int info = 0;
    return pack_kernel.during([&] {
      layer::tppack('U', trans, n, ap.data(), 2, 3, rows, cols, a.data(), a.ld(), &info);
    });
  };
  using calls = std::vector<block>;
  // Untransposed, 50 columns are cut into 24 + 24 + 2 at full height. Transposed, 30 rows by 25
  // columns become tiles of 24 + 6 by 24 + 1, going down the rows first.
  EXPECT_EQ(calls_for('N', 30, 50), (calls{{2, 3, 30, 24}, {2, 27, 30, 24}, {2, 51, 30, 2}}));
  EXPECT_EQ(calls_for('T', 30, 25),
            (calls{{2, 3, 24, 24}, {26, 3, 6, 24}, {2, 27, 24, 1}, {26, 27, 6, 1}}));
}

TEST(packed_triangle_checks, name_the_first_wrong_argument_in_info_alone) {
  struct call {
    char uplo, trans;
    int order, i, j, rows, cols, lda, info;
  };
  const core_watch watch;
  for (const auto [uplo, trans, order, i, j, rows, cols, lda, expected] : {
           // The result is minus the position of the argument: order is 3, i is 5, j is 6, rows 7,
           // cols 8 and lda 10. Several may be wrong at once, as in this row, and the first
           // counts. With i = 3 and order 9, 7 rows fit but 8 would end at row 10.
           call{'X', 'X', -1, 1, 1, 1, 1, 1, -1},
           {'U', 'R', -1, 1, 1, 1, 1, 1, -2},
           {'U', 'N', -1, 1, 1, 1, 1, 1, -3},
           {'U', 'N', 0, 1, 1, 0, 0, 1, -5},
           {'L', 'N', 9, 0, 1, 0, 0, 1, -5},
           {'U', 'N', 9, 3, 2, 0, 0, 1, -6},
           {'U', 'N', 9, 3, 10, 0, 0, 1, -6},
           {'L', 'N', 9, 3, 4, 0, 0, 1, -6},
           {'L', 'N', 9, 3, 0, 0, 0, 1, -6},
           {'L', 'N', 9, 3, 3, -1, 0, 1, -7},
           {'L', 'N', 9, 3, 3, 8, 0, 8, -7},
           {'L', 'N', 9, 3, 3, 0, -1, 1, -8},
           {'L', 'N', 9, 3, 3, 0, 8, 1, -8},
           // The last row or column would lie beyond the largest int.
           {'L', 'N', 9, 3, 3, INT_MAX, 1, INT_MAX, -7},
           {'U', 'N', 9, 3, 3, 1, INT_MAX, 1, -8},
           {'U', 'N', 9, 3, 3, 0, 0, 0, -10},
           {'U', 'N', 9, 3, 3, 7, 0, 6, -10},
           {'U', 'T', 9, 3, 3, 0, 7, 6, -10},
           {'U', 'T', 9, 3, 3, 7, 0, 1, 0},
       }) {
    SCOPED_TRACE(describe(uplo, trans, order, i, j, rows, cols, lda));
    // Null arrays are enough, even in the last case with info 0, because a block without columns
    // touches no element.
    double* const untouched = nullptr;
    int pack_info = 77, unpack_info = 77;
    layer::tppack(uplo, trans, order, untouched, i, j, rows, cols, untouched, lda, &pack_info);
    layer::tpunpack(uplo, trans, order, untouched, i, j, rows, cols, untouched, lda, &unpack_info);
    EXPECT_EQ(pack_info, expected);
    EXPECT_EQ(unpack_info, expected);
  }
  EXPECT_TRUE(watch.bad_arguments.empty());
}

TEST(packed_triangle_offsets, may_exceed_an_int) {
  const int order = 70000;
  // This is 2,450,035,000, above the largest int of 2,147,483,647. The last diagonal element has
  // index count - 1 in both triangles.
  const std::size_t count = std::size_t{order} * (order + 1) / 2;
  // Room for 3 * 2^30 elements, of which only those that are written take memory.
  wide_spaced ap(matrix<float>(1, 3));
  for (const char uplo : {'U', 'L'}) {
    // The letter's code differs between the two passes, so a value left by the first cannot
    // satisfy the second.
    const float last = uplo;
    int info = 77;
    layer::tppack(uplo, 'N', order, ap.data(), order, order, 1, 1, &last, 1, &info);
    EXPECT_EQ(ap.data()[count - 1], last);
  }
}

}  // namespace
}  // namespace zeb::test
