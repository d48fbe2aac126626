/// What other callers than the drivers rely on: the tables, both layouts for each index base, the
/// flag for the other base, and ranges that are not the whole.

#include "spblas/thunks.hpp"
#include "tests/spblas/formats.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

using spblas::csr_kernels;

// The order is a multiple of lb, so the same matrix also divides into 4 block rows. The differing
// column count exposes swapped dimensions.
constexpr int order = 12, columns = 5;

std::string text_of(kernel_letters l) {
  return {l.base, l.operation, l.type, l.triangle, l.diagonal, l.layout};
}

// Translates a kernel's letters into the terms of the dense model. For type 'a' the model leaves
// out the transposition even when the letters ask for it.
meaning meaning_of(kernel_letters letters) {
  return {.type = upper_case(letters.type),
          .lower = letters.triangle == 'l',
          .unit = letters.diagonal == 'u',
          .transposes = letters.transposes() && letters.type != 'a',
          .conjugates = letters.conjugates()};
}

ZEB_TYPED_SUITE(csr_table, all_types);

TYPED_TEST(csr_table, has_products_in_both_layouts_for_each_base) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(order, order);
  const auto b = integer_matrix<T>(order, columns, 2), start = integer_matrix<T>(order, columns, 3);
  const T alpha = number<T>(2, -1), beta = number<T>(-3, 1);
  const auto& table = csr_kernels<T>().mm;
  // Gives 154 rows for complex types and 68 for real ones. The loop below checks just the rows it
  // finds, so a lost one would go unnoticed without this count.
  EXPECT_EQ(table.rows.size(), is_complex<T> ? 2 * (71u + 6) : 2 * (30u + 4));
  // Looking up letters that have no kernel must yield null.
  EXPECT_EQ(table[spelled("1nal_c")], nullptr);
  for (const auto& row : table.rows) {
    SCOPED_TRACE(text_of(row.letters));
    const bool row_major = row.letters.layout == 'c';
    // The base letter is a digit, so subtracting '0' gives 0 or 1. Unpacked rows make the kernel
    // use both pointer arrays.
    const auto stored = by_rows(a, row.letters.base - '0', false);
    const auto input = in_layout(b, row_major);
    auto c = in_layout(start, row_major);
    // One leading dimension serves input and result, which have the same shape and layout.
    const int ld = c.ld();
    // Goes through the lookup instead of the row's own pointer, so the search by letters is tested
    // too.
    table[row.letters](&order, &columns, &order, &alpha, stored.val.data(), stored.indx.data(),
                       stored.pntrb.data(), stored.pntre.data(), input.data(), &ld, c.data(), &ld,
                       &beta);
    const auto expected = times(alpha, model_of(a, meaning_of(row.letters)), b, beta, start);
    EXPECT_TRUE(same(c, in_layout(expected, row_major)));
  }
}

TYPED_TEST(csr_table, has_solves_that_take_the_other_base_when_told) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(order, order);
  const auto solutions = integer_matrix<T>(order, columns);
  const T alpha{2};
  const int other_base = 1;
  for (const auto& [letters, solve] : csr_kernels<T>().sm.rows) {
    SCOPED_TRACE(text_of(letters));
    const bool row_major = letters.layout == 'c';
    // Stores the matrix in the base that the letters do not name: '1' - '0' is 1 and '1' - '1' is
    // 0. The flag passed to the kernel has to make up for the difference.
    const auto stored = by_rows(a, '1' - letters.base, false);
    // The right-hand side is the model times known solutions, and the kernel replaces it in place.
    auto c = in_layout(times(model_of(a, meaning_of(letters)), solutions), row_major);
    const int ld = c.ld();
    solve(&order, &columns, &alpha, stored.val.data(), stored.indx.data(), stored.pntrb.data(),
          stored.pntre.data(), c.data(), &ld, &other_base);
    // Kernels of type 'd' apply alpha and return twice the solutions; the others leave the scaling
    // out, though they receive alpha as well.
    EXPECT_TRUE(
        same(c, in_layout(times(letters.type == 'd' ? alpha : T{1}, solutions), row_major)));
  }
}

class kernel_ranges : public testing::Test {
 protected:
  /// Two calls that share the range from 1 to `extent` must do the whole product, and one not.
  template <class Kernel>
  void expect_in_two_calls(int extent, meaning m, double beta, bool row_major, int n,
                           Kernel kernel) {
    const auto b = integer_matrix<double>(order, n, 2), start = integer_matrix<double>(order, n, 3);
    const auto expected = in_layout(times(alpha, model_of(a, m), b, beta, start), row_major);
    const auto input = in_layout(b, row_major);
    auto c = in_layout(start, row_major);
    // Ranges count from 1 and include both ends: the first call takes 1 to 2, the second 3 to
    // extent. Extent must therefore be at least 3.
    const int ld = c.ld(), ends[] = {1, 2, 3, extent};
    kernel(&ends[0], &ends[1], input.data(), c.data(), &ld, &beta);
    // A kernel that ignored its range would have finished the product already and fails here.
    EXPECT_FALSE(same(c, expected));
    // Continues on the same result, so a second scaling by beta of what the first call finished
    // would show.
    kernel(&ends[2], &ends[3], input.data(), c.data(), &ld, &beta);
    EXPECT_TRUE(same(c, expected));
  }

  const double alpha = 2;
  const sparse<double> a = integer_sparse<double>(order, order);
};

TEST_F(kernel_ranges, count_rows_or_columns_in_csr) {
  const auto s = by_rows(a, 1, false);
  // Adapts a vector kernel to the signature that expect_in_two_calls uses; the leading dimension
  // has no use there and is left unnamed.
  const auto mv = [&](auto kernel) {
    return [&, kernel](const int* first, const int* last, const double* x, double* y, const int*,
                       const double* beta) {
      kernel(first, last, &order, &order, &alpha, s.val.data(), s.indx.data(), s.pntrb.data(),
             s.pntre.data(), x, y, beta);
    };
  };
  const auto mm = [&](auto kernel) {
    return [&, kernel](const int* first, const int* last, const double* b, double* c, const int* ld,
                       const double* beta) {
      // The same leading dimension goes in twice, for the input and for the result.
      kernel(first, last, &order, &columns, &order, &alpha, s.val.data(), s.indx.data(),
             s.pntrb.data(), s.pntre.data(), b, ld, c, ld, beta);
    };
  };
  const meaning general{'G'}, unit_symmetric{.type = 'S', .unit = true};
  // The extent tells what a kernel's range counts. It is rows for both vector kernels and the
  // general row-major product, but columns for the column-major product and for the symmetric one,
  // even though that is row-major.
  expect_in_two_calls(order, general, 3, false, 1, mv(zeb_spblas_dcsr1ng__f__mvout_par));
  expect_in_two_calls(order, unit_symmetric, 3, false, 1, mv(zeb_spblas_dcsr1nsuuf__mvout_par));
  expect_in_two_calls(order, general, 3, true, columns, mm(zeb_spblas_dcsr1ng__c__mmout_par));
  expect_in_two_calls(columns, general, 3, false, columns, mm(zeb_spblas_dcsr1ng__f__mmout_par));
  expect_in_two_calls(columns, unit_symmetric, 3, true, columns,
                      mm(zeb_spblas_dcsr1nsuuc__mmout_par));
}

TEST_F(kernel_ranges, count_block_rows_in_bsr) {
  const auto s = by_block_rows(a, 0, false);
  // 12 / 3 = 4 block rows, so the two calls take 1 to 2 and 3 to 4.
  const int m = order / lb;
  expect_in_two_calls(m, {'G'}, 3, false, 1,
                      [&](const int* first, const int* last, const double* x, double* y, const int*,
                          const double* beta) {
                        zeb_spblas_dbsr0ng__c__gemvout_par(
                            first, last, &m, &lb, &alpha, s.val.data(), s.indx.data(),
                            s.pntrb.data(), s.pntre.data(), x, beta, y);
                      });
}

TEST(bsr_kernels, take_the_other_base_when_told) {
  const auto a = integer_sparse<double>(order, order);
  auto s = by_block_rows(a, 0, false);
  // Shifts the columns alone. Building with base 1 would also turn the blocks to column order,
  // while these kernels are to read row order with indices from 1.
  for (int& column : s.indx) ++column;
  const auto x = integer_matrix<double>(order, 1);
  matrix<double> y(order, 1);
  // Multiplies by the lower triangle, although the full matrix is stored, so the kernel must skip
  // what lies above the diagonal.
  core::cspblas_bsrmmtr(1, 1, 1, order / lb, 1, lb, 1.0, s.val.data(), s.indx.data(),
                        s.pntrb.data(), s.pntre.data(), x.data(), 1, y.data(), 1, 1);
  EXPECT_TRUE(same(y, times(model_of(a, {.type = 'T', .lower = true}), x)));
  // Solves in place with the same triangle, which undoes the product and must bring back x.
  core::bsr_cspblas_gauss(1, 1, order / lb, 1, lb, s.val.data(), s.indx.data(), s.pntrb.data(),
                          s.pntre.data(), y.data(), 1, 1);
  EXPECT_TRUE(same(y, x));
}

}  // namespace
}  // namespace zeb::test
