/*
 * Checks layer::sparse_add, which forms c = alpha * op(a) + b, by its results, the order it
 * reports and its failures. Dense matrices give the expected sums for pairs of storage forms, for
 * sample matrices and for grids, while a table of single rows fixes what becomes of repeated
 * columns. The sorted flag in the record of c is compared along with the entries, since it has to
 * agree with the columns written. The last tests ask that a failing call reports a fitting status
 * and leaves a null handle.
 */
#include "tests/sparse/products.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(sum, all_types);

TYPED_TEST(sum, equals_the_dense_sum_for_every_pair_of_forms) {
  using T = TypeParam;
  const T alpha = number<T>(2, -1);
  for_each_pair_of_forms([&](const storage_form& left, const storage_form& right) {
    for (const int operation : operations) {
      SCOPED_TRACE(describe("operation", operation));
      const operand<T> a = operand_for<T>(operation, left, 9, 6, 1), b(right, 9, 6, 2);
      matrix<T> expected = applied(operation, a.dense);
      expected.fill([&](int i, int j) { return alpha * expected(i, j) + b.dense(i, j); });

      // The order matters: sorting changes the operands in place, so the sum of the unsorted rows
      // has to be taken first.
      for (const bool sorted : {false, true}) {
        if (sorted) {
          zeb_sparse_order_i4(a);
          zeb_sparse_order_i4(b);
        }
        handle c;
        ASSERT_EQ(layer::sparse_add(operation, a, alpha, b, c.out()), ZEB_SPARSE_OK);
        EXPECT_TRUE(same(image_of<T>(c), expected));
        EXPECT_TRUE(has_common_form(c, a, b));
        EXPECT_EQ(record_of(c).sorted, sorted);
      }
    }
  });
}

TEST(sum_of_samples, serves_empty_rows_and_empty_matrices) {
  for_each_sample<double>([](const sparse<double>& model, const storage_form& stored) {
    if (stored.format != sparse_format::csr && stored.format != sparse_format::bsr) return;
    const operand<double> a(transposed(model), stored), b(model, stored);
    handle c;
    // Transposing the transposed model gives the model back, so 2 * model + model is three times
    // b.
    ASSERT_EQ(layer::sparse_add(ZEB_SPARSE_TRANSPOSED, a, 2.0, b, c.out()), ZEB_SPARSE_OK);
    EXPECT_TRUE(holds(c, times(3.0, b.dense)));
  });
}

/// The one row of a sum.
struct row_sum {
  // Columns in the order they are stored. The values follow from the position: the entries of a
  // are 1, 2, 3 and those of b 10, 20, 30, so the digits of a sum tell which entries went into it.
  std::vector<int> a_cols, b_cols;
  std::vector<int> c_cols;
  std::vector<double> c_values;
  bool sorted;
};

TEST(sum_of_rows, merges_entries_of_b_only_into_those_of_a) {
  // An entry of b joins the first entry of a in its column, and entries without a partner stay
  // apart even if they repeat. In the second case a has 1 and 2 in column 4 and b has 20 and 30,
  // which gives 1 + 20 + 30 = 51 beside an untouched 2. Rows with equal columns are the exception
  // and are added place by place, so {4, 1, 4} twice gives 11, 22, 33.
  const row_sum cases[] = {
      {{1, 4}, {4, 6, 6}, {1, 4, 6, 6}, {1, 12, 20, 30}, true},
      {{4, 4}, {0, 4, 4}, {0, 4, 4}, {10, 51, 2}, true},
      {{0, 1, 1, 2, 3, 6}, {1, 4}, {0, 1, 1, 2, 3, 4, 6}, {1, 12, 3, 4, 5, 20, 6}, true},
      {{1, 1}, {0, 1, 2, 3, 4, 6}, {0, 1, 1, 2, 3, 4, 6}, {10, 21, 2, 30, 40, 50, 60}, true},
      {{0, 2, 2, 5}, {1, 2, 5, 6}, {0, 1, 2, 2, 5, 6}, {1, 10, 22, 3, 34, 40}, true},
      {{4, 1, 4}, {6, 4, 6}, {4, 1, 4, 6, 6}, {21, 2, 3, 10, 30}, false},
      {{1, 4, 4}, {1, 4, 4}, {1, 4, 4}, {11, 22, 33}, true},
      {{4, 1, 4}, {4, 1, 4}, {4, 1, 4}, {11, 22, 33}, false},
      {{}, {3, 2}, {3, 2}, {10, 20}, false},
      {{}, {}, {}, {}, true},
  };
  for (const row_sum& row : cases) {
    csr_matrix<> left{1, 7}, right{1, 7};
    for (const int j : row.a_cols) left.append(j, left.entries() + 1);
    for (const int j : row.b_cols) right.append(j, 10 * (right.entries() + 1));
    left.end_row();
    right.end_row();
    left.a.reserve(1);  // Without an array it would be a pattern.
    right.a.reserve(1);

    handle c;
    ASSERT_EQ(layer::sparse_add(plain, handle_of(left), 1.0, handle_of(right), c.out()),
              ZEB_SPARSE_OK);
    const auto arrays = arrays_of<double>(c);
    EXPECT_EQ(arrays.columns, row.c_cols);
    EXPECT_EQ(arrays.values, row.c_values);
    EXPECT_EQ(record_of(c).sorted, row.sorted);
  }
}

TEST(sum_of_rows, serves_rows_that_repeat_the_one_before) {
  csr_matrix<> all = grid_matrix({.nx = 9, .ny = 5, .with_corners = true});
  csr_matrix<> near = grid_matrix({.nx = 9, .ny = 5});
  csr_matrix<> fixed = part_of(all, [](int, int column) { return column < 3; });
  // Multiplying by the unit matrix turns each CSR matrix into its dense form.
  const matrix<double> unit = matrix<double>(45, 45).fill([](int i, int j) { return i == j; });
  for (csr_matrix<>* a : {&all, &near, &fixed}) {
    for (csr_matrix<>* b : {&all, &near, &fixed}) {
      const matrix<double> left = times(*a, unit), right = times(*b, unit);
      handle c;
      ASSERT_EQ(layer::sparse_add(plain, handle_of(*a), 2.0, handle_of(*b), c.out()),
                ZEB_SPARSE_OK);
      EXPECT_TRUE(same(image_of<double>(c), matrix<double>(45, 45).fill([&](int i, int j) {
        return 2 * left(i, j) + right(i, j);
      })));
      EXPECT_TRUE(record_of(c).sorted);
    }
  }
}

TEST(sum_of_rows, adds_a_large_matrix_to_its_own_transpose) {
  const operand<double> a(csr_form, 300, 300, 1);
  matrix<double> expected(300, 300);
  expected.fill([&](int i, int j) { return a.dense(j, i) + a.dense(i, j); });
  ASSERT_EQ(zeb_sparse_set_memory_hint_i4(a, ZEB_SPARSE_MEMORY_NONE), ZEB_SPARSE_OK);
  handle c;
  ASSERT_EQ(layer::sparse_add(ZEB_SPARSE_TRANSPOSED, a, 1.0, a, c.out()), ZEB_SPARSE_OK);
  EXPECT_TRUE(same(image_of<double>(c), expected));
  EXPECT_EQ(c->memory_hint, ZEB_SPARSE_MEMORY_NONE);
}

TEST(sum_failures, wrong_arguments_give_their_status_and_null) {
  const wrong_operands x;
  const auto status_of = [&](int operation, sparse_matrix_handle* a, sparse_matrix_handle* b) {
    // Starts as a live handle, so the null check below proves that the failing call wrote to c.
    sparse_matrix_handle* c = x.square;
    const int result = layer::sparse_add(operation, a, 1.0, b, &c);
    EXPECT_EQ(c, nullptr);
    return result;
  };
  // Null operands are judged before the operation: 13 gives INVALID only once both handles are
  // there.
  EXPECT_EQ(status_of(13, nullptr, x.square), ZEB_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(status_of(plain, x.square, nullptr), ZEB_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(layer::sparse_add(plain, x.square, 1.0, x.square, nullptr), ZEB_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(status_of(13, x.square, x.blocks_of_2), ZEB_SPARSE_INVALID);
  EXPECT_EQ(status_of(plain, x.square, x.wide), ZEB_SPARSE_INVALID);
  EXPECT_EQ(status_of(ZEB_SPARSE_TRANSPOSED, x.wide, x.wide), ZEB_SPARSE_INVALID);
  EXPECT_EQ(status_of(plain, x.square, x.counted), ZEB_SPARSE_FAILED);
  for (const auto& [a, b] : x.unsupported_pairs()) {
    EXPECT_EQ(status_of(plain, a, b), ZEB_SPARSE_UNSUPPORTED);
  }
}

TEST(sum_failures, refused_memory_leaves_nothing_behind) {
  refusing_each_request([&](const core_watch& watch) {
    const operand<double> a(csr_form, 7, 5, 1), b(csr_form, 5, 7, 2);
    // The refusal can already hit the operands, and then there is no sum to check.
    if (watch.has_refused()) return;
    handle c;
    const int result = layer::sparse_add(ZEB_SPARSE_TRANSPOSED, a, 1.0, b, c.out());
    if (result == ZEB_SPARSE_OK) {
      // The loop gets by without its partitioner.
      matrix<double> expected(5, 7);
      expected.fill([&](int i, int j) { return a.dense(j, i) + b.dense(i, j); });
      EXPECT_TRUE(same(image_of<double>(c), expected));
    } else {
      EXPECT_TRUE(watch.has_refused() && result == ZEB_SPARSE_NO_MEMORY && c.get() == nullptr);
    }
  });
}

}  // namespace
}  // namespace zeb::test
