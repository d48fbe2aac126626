/*
 * Checks sparse matrix products against a dense model. expect_products stores a matrix in the
 * format that the letters name, runs mv on one column and mm on n, and compares both with
 * expected_product, which holds the rules for unknown types. Integer data make the results exact,
 * so they are compared bit by bit; the test on random data allows a tolerance. The later tests fix
 * edge cases such as empty inner sizes, refused memory and arguments that must not be read.
 */
#include "tests/spblas/letters.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

/// Reaches a panel of every width.
constexpr int many_columns = 15;

/// What a product leaves in C. The formats differ in whether an unknown type still applies beta.
template <class T>
matrix<T> expected_product(const options& letters, const sparse<T>& a, bool is_mv, T alpha,
                           const matrix<T>& b, T beta, const matrix<T>& c) {
  const format f = letters.storage();
  if (letters.known_type() || f == format::bsr || f == format::sky) {
    return times(alpha, model_of(a, letters.in_product()), b, beta, c);
  }
  // With an unknown type, DIA and the mv of COO still leave beta * C, written here as a product
  // with alpha zero. Otherwise, as in the mm of COO, C stays as it was.
  const bool applies_beta = f == format::dia || (f == format::coo && is_mv);
  return applies_beta ? times(T{0}, matrix<T>(c.rows(), b.rows()), b, beta, c) : c;
}

/// Checks mv, and mm with n columns.
template <class T>
void expect_products(const options& letters, const sparse<T>& a, int n, T beta) {
  const T alpha = number<T>(2, -1);
  const bool row_major = letters.zero_based(), plain = upper_case(letters.transa()) == 'N';
  const stored_matrix<T> stored(letters.storage(), a, row_major, letters.in_product().lower);
  const auto input = [&](int columns) {
    // For a 9 by 6 matrix, N reads 6 rows and writes 9, while the other letters read 9 and write
    // 6.
    return integer_matrix<T>(plain ? a.columns : a.rows, columns, 2);
  };
  const auto output = [&](int columns) {
    const int rows = plain ? a.rows : a.columns;
    // A zero beta forbids reading C, so it starts as NaN, which would spread into the result.
    // Minus zero compares equal to zero and takes the same branch.
    return beta == T{0} ? matrix<T>(rows, columns, not_a_number<T>, 5)
                        : integer_matrix<T>(rows, columns, 3);
  };

  auto y = output(1);
  // input and output build the same numbers at every call, so the expected value below comes from
  // fresh copies and not from the y that this call overwrites.
  stored.mv(letters.transa(), alpha, letters.descriptor(), input(1).data(), beta, y.data());
  EXPECT_TRUE(same(y, expected_product(letters, a, true, alpha, input(1), beta, output(1))));

  const auto b = in_layout(input(n), row_major);
  auto c = in_layout(output(n), row_major);
  stored.mm(letters.transa(), n, alpha, letters.descriptor(), b.data(), b.ld(), beta, c.data(),
            c.ld());
  const auto expected = expected_product(letters, a, false, alpha, input(n), beta, output(n));
  EXPECT_TRUE(same(c, in_layout(expected, row_major)));
}

ZEB_TYPED_SUITE(sparse_product, all_types);

TYPED_TEST(sparse_product, follows_every_letter_in_every_format) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(12, 12);
  in_every_format(every_word(), [&](const options& letters) {
    expect_products(letters, a, many_columns, number<T>(-3, 1));
  });
}

TYPED_TEST(sparse_product, does_not_read_the_output_if_beta_is_zero_and_keeps_it_if_one) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(9, 9);
  in_every_format(words_of({"NC", "GSTADX", "L", "NU", "FC"}), [&](const options& letters) {
    for (const T beta : {T{0}, -T{0}, T{1}}) expect_products(letters, a, 1, beta);
    expect_products(letters, a, 5, T{0});
  });
}

/// With a unit diagonal, the marks around x and y show a step beyond the shorter side.
TYPED_TEST(sparse_product, takes_rectangular_general_and_diagonal_matrices) {
  using T = TypeParam;
  for (const auto& [m, k] : {std::pair{9, 6}, {3, 12}, {6, 3}}) {
    const auto a = integer_sparse<T>(m, k);
    in_every_format(words_of({"NTC", "GD", "LU", "NU", "FC"}), [&](const options& letters) {
      const format f = letters.storage();
      const bool square_only = f == format::csr || f == format::csc || f == format::coo;
      if (letters.type() == 'D' && square_only) return;
      expect_products(letters, a, 5, T{2});
    });
  }
}

TYPED_TEST(sparse_product, takes_every_type_rectangular_in_bsr_and_skyline) {
  using T = TypeParam;
  for (const auto& [m, k] : {std::pair{12, 6}, {3, 12}}) {
    const auto a = integer_sparse<T>(m, k);
    in_every_format(words_of({"NTC", "TSHA", "LU", "NU", "FC"}), [&](const options& letters) {
      const format f = letters.storage();
      if (f == format::bsr || f == format::sky) expect_products(letters, a, 5, T{2});
    });
  }
}

TYPED_TEST(sparse_product, takes_a_matrix_without_entries_and_empty_sizes) {
  using T = TypeParam;
  in_every_format(words_of({"NT", "GSTD", "L", "NU", "FC"}), [&](const options& letters) {
    expect_products(letters, sparse<T>{6, 6}, 2, T{2});
    expect_products(letters, sparse<T>{0, 0}, 2, T{2});
    expect_products(letters, integer_sparse<T>(6, 6), 0, T{2});
  });
}

TYPED_TEST(sparse_product, has_short_forms) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(12, 12);
  const auto x = integer_matrix<T>(12, 1);
  for (const format f : formats_with_short_forms) {
    for (const std::string& word : words_of({"NtCX", "LuX", "FC"})) {
      SCOPED_TRACE(describe(name_of(f), word));
      const stored_matrix<T> stored(f, a, word[2] == 'C', false, true);
      const bool blocks = f == format::bsr;
      // Of the letters tried, all but N transpose. Outside BSR those except t also conjugate, so
      // the unknown X acts like C; in BSR none of them conjugates.
      const meaning general{.type = 'G',
                            .transposes = word[0] != 'N',
                            .conjugates = !blocks && word[0] != 'N' && word[0] != 't'};
      // The unknown X selects the lower triangle in BSR and the upper one in the other formats.
      const meaning symmetric{.type = 'S', .lower = blocks ? word[1] != 'u' : word[1] == 'L'};

      // The short forms take neither alpha nor beta, so the NaN in y and z has to be overwritten
      // and never added to.
      matrix<T> y(12, 1, not_a_number<T>), z = y;
      stored.gemv(word[0], x.data(), y.data());
      EXPECT_TRUE(same(y, times(model_of(a, general), x)));
      stored.symv(word[1], x.data(), z.data());
      EXPECT_TRUE(same(z, times(model_of(a, symmetric), x)));
    }
  }
}

TYPED_TEST(sparse_product, is_accurate_on_random_data_across_its_cache_blocks) {
  using T = TypeParam;
  const int order = 1101;
  random_numbers numbers(5);
  sparse<T> a{order, order};
  for (int i = 0; i < order; ++i) {
    for (const int j : {i - 40, i, i + 2}) {
      if (j >= 0 && j < order) a.entries.push_back({i, j, numbers.next<T>()});
    }
  }
  const auto b = random_matrix<T>(order, 2);
  for (const std::string word : {"TTLNF", "NSLUF"}) {
    const auto expected = times(model_of(a, options(format::csr, word).in_product()), b);
    in_every_format({word}, [&](const options& letters) {
      const format f = letters.storage();
      if (f == format::bsr) return;
      matrix<T> c(order, 2);
      stored_matrix<T>(f, a, false, true)
          .mm(letters.transa(), 2, T{1}, letters.descriptor(), b.data(), b.ld(), T{0}, c.data(),
              c.ld());
      // The formats may add in different orders, which changes the rounding of random numbers;
      // hence a tolerance in place of equal bits.
      EXPECT_TRUE(close(c, expected, 4));
    });
  }
}

TYPED_TEST(sparse_product, buffers_a_small_general_coo_product_if_it_can) {
  using T = TypeParam;
  const auto requests = [](const char* word, int rows, int n, int nnz) {
    SCOPED_TRACE(describe(word, rows, n, nnz));
    auto a = integer_sparse<T>(rows, 5, 1, 9);
    a.entries.resize(nnz);
    return refusing_each_request([&](const core_watch& watch) {
      expect_products(options(format::coo, word), a, n, number<T>(2, 1));
      EXPECT_TRUE(watch.warnings.empty());
    });
  };
  // For 64 rows the size reaches 131072 bytes at this many columns, for double 131072 / (2 * 8 *
  // 64) = 128. So 127 columns are still buffered and 128 are not.
  const int too_many_columns = 131072 / (2 * sizeof(T) * 64);
  EXPECT_EQ(requests("NGLNF", 64, too_many_columns - 1, 193), 2);
  EXPECT_EQ(requests("TGLNF", 64, too_many_columns - 1, 193), 2);
  EXPECT_EQ(requests("NGLNF", 64, too_many_columns, 193), 0);
  // At 64 rows, 193 entries are enough for buffers, but 192, which is three for each row, are not.
  EXPECT_EQ(requests("NGLNF", 64, 2, 192), 0);
  EXPECT_EQ(requests("NGLNF", 64, 1, 193), 0);
  EXPECT_EQ(requests("NGLNC", 64, 2, 193), 0);
}

TEST(sparse_product_sizes, an_empty_inner_size_stops_only_bsr_and_skyline_before_beta) {
  in_every_format({"NGLNF"}, [](const options& letters) {
    const format f = letters.storage();
    const stored_matrix<double> stored(f, sparse<double>{6, 0}, false, true);
    // y starts at 1 and beta is 2, so a 2 shows that beta was applied and a 1 that the kernel
    // returned before it.
    const bool untouched = f == format::bsr || f == format::sky;
    const matrix<double> x(0, 1);
    matrix<double> y(6, 1, 1.0), c = y;
    stored.mv(letters.transa(), 1, letters.descriptor(), x.data(), 2, y.data());
    stored.mm(letters.transa(), 1, 1, letters.descriptor(), x.data(), 1, 2, c.data(), c.ld());
    EXPECT_TRUE(same(y, matrix<double>(6, 1, untouched ? 1 : 2)));
    EXPECT_TRUE(same(c, y));
  });
}

TEST(sparse_product_sizes, a_slice_of_rows_may_name_columns_beyond_k) {
  const double val[] = {2, 3, 4}, x[] = {1, 10, 100, 1000};
  // Row pointers count from ia[0] = 21, so row 0 takes val[0] and val[1]: 2 * 1000 + 3 * 1 = 2003.
  // Row 1 takes val[2] with column 3: 4 * 100 = 400. Columns 4 and 3 lie beyond k = 2 and are used
  // all the same.
  const int indx[] = {4, 1, 3}, ia[] = {21, 23, 24};
  double y[] = {0, 0};
  layer::csrmv('N', 2, 2, 1.0, "GLNF", val, indx, ia, ia + 1, x, 0.0, y);
  EXPECT_EQ(y[0], 2003);
  EXPECT_EQ(y[1], 400);
}

TEST(skyline_product, reads_neither_matrix_nor_input_if_alpha_is_zero) {
  double y[] = {1, 2};
  // Reading through the null pointers would crash the test; y is still scaled by beta, here 3.
  layer::skymv('N', 2, 2, 0.0, "TLN", nullptr, nullptr, nullptr, 3.0, y);
  EXPECT_EQ(y[0], 3);
  EXPECT_EQ(y[1], 6);
}

}  // namespace
}  // namespace zeb::test
