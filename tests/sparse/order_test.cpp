/// Sorting the rows: on request in the caller's arrays, and for an inspector in a copy.

#include <random>
#include <string>

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"

namespace zeb::test {
namespace {

/// The inspector of trsm only sorts for this operation.
int inspect_conjugated(sparse_matrix_handle* a) {
  sparse_hint_record hint;
  hint.operation = ZEB_SPARSE_CONJUGATE_TRANSPOSED;
  return zeb_sparse_optimize_bsr_trsm_i4(a, &hint, 0);
}

ZEB_TYPED_SUITE(sparse_order, all_types);

TYPED_TEST(sparse_order, sorts_the_callers_arrays_with_or_without_values) {
  using T = TypeParam;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    if (form.format == sparse_format::coo) return;
    // The pattern is sorted in the same way as the handle with values. Their indices must agree
    // afterwards, so the order may not depend on whether values are moved along.
    const stored_matrix<T> a(model, form), pattern(model, form, false);
    ASSERT_EQ(zeb_sparse_order_i4(a), 0);
    ASSERT_EQ(zeb_sparse_order_i4(pattern), 0);
    // The record still points to the caller's array, so the sort worked in place and made no copy.
    EXPECT_EQ(a->own_record->col_indx, a.indices.data());
    EXPECT_FALSE(a->own_record->sorted);
    EXPECT_TRUE(has_sorted_rows(a));
    EXPECT_EQ(pattern.indices, a.indices);
    EXPECT_TRUE(holds(a, dense_of(model)));
  });
}

TYPED_TEST(sparse_order, inspector_sorts_a_copy) {
  using T = TypeParam;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    const stored_matrix<T> a(model, form);
    // Has to be asked before the inspector runs, since has_sorted_rows() looks through the handle
    // and would find the sorted copy afterwards.
    const bool needs_copy = form.format != sparse_format::coo && !has_sorted_rows(a);
    ASSERT_EQ(inspect_conjugated(a), 0);
    // The caller's indices are held against freshly built ones, which shows that only the copy was
    // sorted.
    EXPECT_EQ(a.indices, sparse_arrays<T>(model, form).indices);
    if (form.format == sparse_format::coo) return;
    EXPECT_TRUE(a->own_record->sorted && has_sorted_rows(a));
    EXPECT_EQ(a->own_record->owns_arrays, needs_copy);
    EXPECT_TRUE(holds(a, dense_of(model)));
  });
}

TEST(sparse_order_of_csc, moves_the_conjugates_too) {
  const auto model = integer_sparse<zeb_complex_float>(12, 6);
  const stored_matrix a(model, {sparse_format::csc});
  // Checked before the sort as well as after it, so that conjugates left in their old places would
  // show as a difference.
  EXPECT_TRUE(holds(a, dense_of(model, 12), 12));
  zeb_sparse_order_i4(a);
  EXPECT_TRUE(holds(a, dense_of(model, 12), 12));
}

/// Sorts one row whose values are the letters from A on, and returns them.
std::string letters_after_order(const std::vector<int>& columns) {
  sparse<float> row{1, 10};
  for (const int column : columns)
    row.entries.push_back({0, column, 'A' + float(row.entries.size())});
  const stored_matrix a(row);
  zeb_sparse_order_i4(a);
  // Each letter marks the place its entry had before the sort, so the string also shows how
  // entries of equal columns were moved.
  return {a.values.begin(), a.values.end()};
}

TEST(sparse_order_of_one_row, parts_it_once_from_five_entries_on) {
  // Four entries keep equal columns in order: B and C both have column 1 and stay B, C. From five
  // on they may change places, as in the third line, where B, C and D share column 2 and come out
  // as D, C, B. The exact order is pinned.
  EXPECT_EQ(letters_after_order({2, 1, 1, 0}), "DBCA");
  EXPECT_EQ(letters_after_order({5, 4, 3, 2, 1}), "EDCBA");
  EXPECT_EQ(letters_after_order({1, 2, 2, 2, 3}), "ADCBE");
  EXPECT_EQ(letters_after_order({7, 3, 9, 3, 1, 3}), "EFDBAC");
}

TEST(sparse_order_of_one_row, takes_a_million_shuffled_entries) {
  sparse<double> row{1, 1'000'000};
  for (int k = 0; k < row.columns; ++k) row.entries.push_back({0, k, double(k)});
  // Built before the shuffle, while the entries are still in order. As each value equals its
  // column, a value parted from its index would show.
  const sparse_arrays<double> expected(row, {});
  std::shuffle(row.entries.begin(), row.entries.end(), std::mt19937());
  const stored_matrix a(row);
  zeb_sparse_order_i4(a);
  EXPECT_TRUE(a.indices == expected.indices && a.values == expected.values);
}

TEST(sparse_order_check, finds_a_descent_in_the_last_of_many_rows) {
  sparse<double> model{20'000, 3};
  for (int row = 0; row < model.rows; ++row) {
    // The repeated 1 is no descent: equal neighbours count as sorted.
    for (const int column : {1, 1, 2}) model.entries.push_back({row, column, 1});
  }
  for (const bool descends : {false, true}) {
    // The last row becomes 1, 1, 0, so the only descent lies between the last two of 60,000
    // entries. The change stays in the model, which is why the sorted case must come first.
    if (descends) model.entries.back().column = 0;
    const stored_matrix a(model);
    ASSERT_EQ(inspect_conjugated(a), 0);
    // Arrays that are already sorted are used as they are, and a copy is made only for the
    // descent.
    EXPECT_EQ(a->own_record->owns_arrays, descends);
    EXPECT_TRUE(has_sorted_rows(a));
  }
}

TEST(sparse_order_check, sorts_nothing_when_the_copy_is_refused) {
  const stored_matrix a(integer_sparse<double>(6, 6));
  const core_watch refusing(core_watch::all);
  EXPECT_EQ(inspect_conjugated(a), 2);
  // The flag must stay false with the rows: set before the copy is there, it would pass off
  // unsorted rows as sorted.
  EXPECT_FALSE(a->own_record->sorted || has_sorted_rows(a));
}

}  // namespace
}  // namespace zeb::test
