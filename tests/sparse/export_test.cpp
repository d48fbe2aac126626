/// Export and the conversion to CSR from every format, and the copies that they rest on.

#include <random>

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"

namespace zeb::test {
namespace {

// Compares what comes out of a sparse handle with a model kept as a plain list of entries. The
// sample-driven tests build a stored_matrix from a model and a storage form, call the routine, and
// let holds compare the handle with the dense form of the model. The transposition test compares
// raw arrays instead, between runs on different thread counts. The untyped tests at the end use
// raw pointers: CSR export lends the caller's own arrays, while the conversion from COO returns
// new ones that have to be freed.
ZEB_TYPED_SUITE(sparse_export, all_types);

TYPED_TEST(sparse_export, gives_op_a_of_every_handle) {
  using T = TypeParam;
  const core_watch no_leaks;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    // Each operation gets a turn as the first one on a fresh handle, and then all of them follow
    // on that same handle. Anything the handle keeps from the first export must therefore not
    // spoil a later one.
    for (const int first : operations) {
      const stored_matrix<T> a(model, form);
      EXPECT_TRUE(holds(a, dense_of(model, first), first));
      for (const int next : operations) EXPECT_TRUE(holds(a, dense_of(model, next), next));
    }
  });
}

TYPED_TEST(sparse_export, converted_handle_outlives_its_source) {
  using T = TypeParam;
  const core_watch no_leaks;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    for (const int operation : operations) {
      handle c;
      // The source is a temporary that is destroyed with its arrays at the end of this statement,
      // so the checks below fail if the result still points into it.
      ASSERT_EQ(zeb_sparse_convert_csr_i4(stored_matrix<T>(model, form), operation, c.out()), 0);
      EXPECT_EQ(c->format, sparse_format::csr);
      EXPECT_EQ(c->indexing, form.base);
      EXPECT_TRUE(c->own_record->owns_arrays);
      EXPECT_TRUE(holds(c, dense_of(model, operation)));
    }
  });
}

TYPED_TEST(sparse_export, pattern_stays_without_values) {
  using T = TypeParam;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    if (model.entries.empty()) return;  // That is no pattern.
    const stored_matrix<T> a(model, form), pattern(model, form, false);
    for (const int operation : operations) {
      handle c;
      // COO cannot be converted without values and answers 6. The other formats pass on the bare
      // pattern, and the result has no values either.
      const bool needs_values = form.format == sparse_format::coo;
      ASSERT_EQ(zeb_sparse_convert_csr_i4(pattern, operation, c.out()), needs_values ? 6 : 0);
      if (needs_values) continue;
      EXPECT_FALSE(c->own_record->values);
      // The places come from the twin that has values, under the same operation. Each value is
      // then set to 1, which is how a handle without values is expected to read.
      sparse<T> ones = entries_of<T>(a, operation);
      for (entry<T>& e : ones.entries) e.value = 1;
      EXPECT_TRUE(holds(c, dense_of(ones)));
    }
  });
}

TYPED_TEST(sparse_export, copy_lets_the_callers_arrays_go) {
  using T = TypeParam;
  const core_watch watch;
  for_each_sample<T>([&](const sparse<T>& model, storage_form form) {
    // The copy routine refuses COO with 6.
    if (form.format == sparse_format::coo) return;
    stored_matrix<T> a(model, form);
    ASSERT_EQ(zeb_sparse_copy_sparse_matrix_i4(a), 0);
    // After the first copy the handle must no longer look at these arrays. An index of -7 is
    // invalid in either base and NAN spreads through any sum, so a late read would show.
    for (auto* array : {&a.starts, &a.ends, &a.indices}) std::ranges::fill(*array, -7);
    std::ranges::fill(a.values, T(NAN));
    // Taken after the first copy, so that an unchanged count proves the second call asks for no
    // memory.
    const int requests = watch.requests;
    EXPECT_EQ(zeb_sparse_copy_sparse_matrix_i4(a), 0);
    EXPECT_EQ(watch.requests, requests);
    EXPECT_TRUE(holds(a, dense_of(model)));
  });
}

/// Rows, columns and values of a record, as they are stored.
template <class T>
auto arrays_of(const zeb::sparse::sparse_storage_record& a, int rows, int operation = 10) {
  const T* const values = a.values_for<T>(operation);
  // Reads one pointer past the last row, so the record must hold its row pointers in one array of
  // rows + 1. Values are counted per block, hence the factor block_area().
  return std::tuple(std::vector(a.rows_start, a.rows_start + rows + 1),
                    std::vector(a.col_indx, a.col_indx + a.nnz),
                    std::vector(values, values + a.nnz * a.block_area()));
}

TYPED_TEST(sparse_export, transposed_copy_is_sorted_and_the_same_on_any_thread_count) {
  using T = TypeParam;
  sparse<T> one_heavy_row = integer_sparse<T>(60, 90, 3, 1);
  // All entries of a second matrix land in row 7, which makes the work per row very uneven for the
  // threads.
  for (const entry<T>& e : integer_sparse<T>(90, 90, 4, 9).entries)
    one_heavy_row.entries.push_back({7, e.column, e.value});

  for (const sparse<T>& model :
       {integer_sparse<T>(90, 60), integer_sparse<T>(6, 6), one_heavy_row}) {
    for (const storage_form form : all_storage_forms()) {
      if (form.format == sparse_format::coo) continue;
      SCOPED_TRACE(form);
      const auto transpose = [&] {
        // The handle keeps its transposed record, so each run needs a fresh one to build the copy
        // anew.
        const stored_matrix<T> a(model, form);
        EXPECT_EQ(zeb_sparse_transposeMatrix_i4(a, 12), 0);
        const auto& copy = *a->transposed_record;
        // For complex types the copy made for operation 12 has no plain values, which is why
        // arrays_of is asked for those of operation 12.
        EXPECT_EQ(bool(copy.values), !is_complex<T>);
        const int rows = zeb::sparse::compressed_rows(copy, form.format);
        for (int row = 0; row < rows; ++row) {
          const int* const first = copy.col_indx + copy.pattern().begin(row);
          EXPECT_TRUE(std::is_sorted(first, first + copy.pattern().length(row)));
        }
        return arrays_of<T>(copy, rows, 12);
      };
      const auto expected = transpose();
      on_each_thread_count([&] { EXPECT_TRUE(transpose() == expected); });
    }
  }
}

TEST(sparse_export_of_csr, lends_the_callers_arrays_and_checks_its_arguments) {
  const stored_matrix<double> a(integer_sparse<double>(6, 9));
  // Starts after the matrix has its memory. With requests refused from here on, a plain export can
  // only succeed by lending arrays.
  const core_watch refusing(core_watch::all);
  int rows, cols, *pointers, *indices, are_lent;
  double* values;
  const auto export_for = [&](sparse_matrix_handle* source, int operation, int* flag) {
    return zeb_sparse_d_export_csr_data_i4(source, operation, &rows, &cols, &pointers, &indices,
                                           &values, flag);
  };
  // Operation 11 needs a transposed copy, for which there is no memory, and 9 is no operation.
  for (const auto& [operation, expected] : {std::pair(11, 2), std::pair(9, 3)}) {
    // Fills the outputs before each failing call, so that the nulls checked below must come from
    // that call.
    ASSERT_EQ(export_for(a, 10, &are_lent), 0);
    EXPECT_EQ(std::tuple(pointers, indices, values, are_lent),
              std::tuple(a.starts.data(), a.indices.data(), a.values.data(), 1));
    EXPECT_EQ(export_for(a, operation, &are_lent), expected);
    EXPECT_FALSE(pointers || indices || values || are_lent);
  }
  EXPECT_EQ(export_for(nullptr, 10, &are_lent), 1);
  EXPECT_EQ(export_for(a, 10, nullptr), 1);
  float* floats;
  EXPECT_EQ(
      layer::sparse_export_csr_data(a, 10, &rows, &cols, &pointers, &indices, &floats, &are_lent),
      6);
  EXPECT_EQ(zeb_sparse_d_convert_coo_to_csr_i4(a, &pointers, &indices, &values), 6);
}

/// Whether the conversion of these coordinates gives sorted rows with one entry in each place.
testing::AssertionResult converts_tidily(const sparse<double>& model) {
  const stored_matrix<double> a(model, {sparse_format::coo, 1});
  int *pointers, *indices;
  double* values;
  EXPECT_EQ(zeb_sparse_d_convert_coo_to_csr_i4(a, &pointers, &indices, &values), 0);
  const sparse_arrays<double> expected(tidied(model), {sparse_format::csr, 1});
  // The row pointers are compared first, and the other arrays are read only if those agree.
  const bool equal = std::equal(expected.starts.begin(), expected.starts.end(), pointers) &&
                     std::equal(expected.indices.begin(), expected.indices.end(), indices) &&
                     std::equal(expected.values.begin(), expected.values.end(), values);
  for (void* block : std::initializer_list<void*>{pointers, indices, values}) zeb_serv_free(block);
  return testing::AssertionResult(equal);
}

TEST(sparse_export_of_coo, sorts_rows_of_every_length_and_adds_up_duplicates) {
  for (const int per_row : {0, 1, 5, 30, 62, 300}) {
    for (const int columns : {3, 200, 1 << 20})
      EXPECT_TRUE(converts_tidily(integer_sparse<double>(40, columns, 1, per_row))) << per_row;
  }
  // The column count is the largest int, and in base 1 the last column is stored as exactly that
  // number. The expected row holds 1 + 2 = 3 in column 4 and 3 + 4 = 7 in the last one.
  constexpr int last = std::numeric_limits<int>::max() - 1;
  EXPECT_TRUE(converts_tidily({1, last + 1, {{0, 4, 1}, {0, 4, 2}, {0, last, 3}, {0, last, 4}}}));
}

TEST(sparse_export_of_coo, sorts_a_shuffled_row_of_a_million_and_adds_from_the_left) {
  sparse<double> arrow{2, 500'000};
  random_numbers numbers(1);
  // A million entries over 300,007 columns give each of these columns three or four duplicates.
  // The comparison is exact, so the order of addition matters wherever rounding does.
  for (int k = 0; k < 1'000'000; ++k) arrow.entries.push_back({0, k % 300'007, numbers()});
  std::shuffle(arrow.entries.begin(), arrow.entries.end(), std::mt19937());
  EXPECT_TRUE(converts_tidily(arrow));
}

}  // namespace
}  // namespace zeb::test
