/// The forms that optimize builds for the products, the choice among them, and their kernels on
/// every instruction set.

#include "sparse/multiply/dia.hpp"
#include "sparse/multiply/esb.hpp"
#include "sparse/multiply/executors.hpp"
#include "sparse/multiply/format_choice.hpp"
#include "tests/sparse/multiply.hpp"
#include "tests/support/fenced.hpp"
#include "tests/support/instruction_sets.hpp"

namespace zeb::test {
namespace {

using zeb::sparse::any_function;
using zeb::sparse::mv_format;
using zeb::sparse::source;

ZEB_TYPED_SUITE(forms, all_types);

// Announced as the expected number of calls, these values ask for one particular form instead of
// leaving the choice to the shape of the matrix.
constexpr int esb_calls = ZEB_SPARSE_CALLS_FOR_ESB, dia_calls = ZEB_SPARSE_CALLS_FOR_DIA;

template <class T>
std::vector<T> elements_of(const T* first, int count) {
  return {first, first + count};
}

/// With entries in the corners, whose diagonals reach beyond both ends of x.
template <class T>
sparse<T> with_corners(int rows, int columns) {
  sparse<T> a = integer_sparse<T>(rows, columns, rows, 2);
  // In a 13 x 29 matrix these two lie on the diagonals 28 and -12. Forms work on blocks of 8 rows:
  // followed through row 7, the first would reach column 35, and the second would start row 8 at
  // column -4.
  a.entries.push_back({0, columns - 1, T{1}});
  a.entries.push_back({rows - 1, 0, T{2}});
  return a;
}

/// Diagonals that stay inside x for all blocks but the outer ones.
template <class T>
sparse<T> tridiagonal(int order) {
  sparse<T> a{order, order};
  for (int i = 0; i < order; ++i) {
    // The first and the last row have two entries, the others three. No value is zero, as 1 + i %
    // 3 is at least 1.
    for (int j = std::max(0, i - 1); j <= std::min(order - 1, i + 1); ++j) {
      a.entries.push_back({i, j, number<T>(1 + i % 3, j % 2)});
    }
  }
  return a;
}

/// x lies against an unreadable page on either side in turn, and then holds a NaN.
template <class T>
void check_padded_form(const sparse<T>& model, int calls) {
  SCOPED_TRACE(describe(model.rows, 'x', model.columns, "calls", calls));
  const stored_matrix<T> a(model, {sparse_format::csr, 1});
  optimize_products(a, op::plain, general, calls);
  const auto& data = *a->own_record->opt_data;
  EXPECT_EQ(bool(data.esb), calls == esb_calls);
  // With fewer than 8 rows or columns no diagonals are built even on request. The products below
  // must be right for such a model too.
  EXPECT_EQ(bool(data.dia), calls == dia_calls && std::min(model.rows, model.columns) >= 8);

  const product_case<T> product(model, true);
  // The x of the case may be longer than the matrix has columns. The fenced one below has exactly
  // as many elements as there are columns, so a read past either end hits the unreadable page.
  EXPECT_TRUE(product.dotmv(a, op::plain, general));
  for (const int side : {-1, 1}) {
    const fenced_ones<T> x(model.columns, side);
    std::copy_n(product.x.data(), model.columns, x.data());
    matrix<T> y = product.y;
    // With a beta other than 0 each product adds to what Y holds, so Y is reset before every call.
    const auto multiply = [&] {
      y = product.y;
      layer::sparse_mv(op::plain, product.alpha, a.a.get(), general, x.data(), product.beta,
                       y.data());
    };
    multiply();
    EXPECT_TRUE(same(y, product.expected));

    // Padding in a slice points to column 0 with a value of 0, and 0 * NaN is NaN, so a NaN there
    // would reach rows that have no entry in that column. The middle column does the same for
    // places inside x that a diagonal passes without an entry.
    const int spoiled = side < 0 ? 0 : model.columns / 2;
    x.data()[spoiled] = not_a_number<T>;
    matrix<T> expected = product.expected;
    // Only rows with a real entry in the spoiled column may turn into NaN; all others keep their
    // result.
    for (const entry<T>& e : model.entries) {
      if (e.column == spoiled) expected(e.row, 0) = not_a_number<T>;
    }
    multiply();
    EXPECT_TRUE(same(y, expected));
  }
}

TYPED_TEST(forms, padding_reads_nothing_outside_x_and_passes_on_no_nan) {
  using T = TypeParam;
  // 43 rows make five full blocks of 8 and a rest of 3. The row counts below cover less than a
  // block, exactly one, and one or two followed by a partial one.
  std::vector<sparse<T>> models{tridiagonal<T>(43)};
  for (const int rows : {7, 8, 13, 17}) {
    for (const int columns : {8, 29}) models.push_back(tidied(with_corners<T>(rows, columns)));
  }
  for (sparse<T>& model : models) {
    // A stored zero has the same value as padding, yet the check expects a NaN from every entry.
    // The zeros are removed after tidied, since adding up duplicates can produce new ones.
    std::erase_if(model.entries, [](const entry<T>& e) { return e.value == T{0}; });
  }
  // The handles are made and optimized inside the body, so each instruction set also converts the
  // matrix anew.
  on_each_instruction_set([&] {
    for (const sparse<T>& model : models) {
      for (const int calls : {esb_calls, dia_calls}) check_padded_form(model, calls);
    }
  });
}

TYPED_TEST(forms, general_kernels_serve_every_block_size_and_width) {
  using T = TypeParam;
  on_each_instruction_set([] {
    // A size of 0 stands for CSR with a 20 x 9 matrix. Any other size gives 3 x 4 blocks, so 5
    // means 15 x 20 elements.
    for (const int size : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 15, 17}) {
      const int base = size % 2;
      const sparse<T> model = integer_sparse<T>(3 * size + 20 * !size, 4 * size + 9 * !size, 1, 12);
      const auto form_with = [&](int layout) {
        return size == 0 ? storage_form{}
                         : storage_form{sparse_format::bsr, base, {}, size, layout};
      };
      // Adding and subtracting the base swaps the two layouts for odd sizes, which relies on their
      // constants being neighbours. So `a` and `odd` have opposite layouts at every block size.
      const stored_matrix<T> a(model, form_with(dense_layout::row_major + base));
      const stored_matrix<T> odd(model, form_with(dense_layout::column_major - base));
      SCOPED_TRACE(a.form);
      const product_case<T> vector(model, true);
      EXPECT_TRUE(vector.mv(a, op::plain, general));
      EXPECT_TRUE(vector.mv(odd, op::plain, general));
      for (const int columns : {1, 15, 127}) {
        // Only the width of 15 has a beta; the other two must overwrite a Y full of NaN.
        const product_case<T> dense(model, columns == 15, columns);
        EXPECT_TRUE(dense.mm(a, op::plain, general, dense_layout::row_major));
        EXPECT_TRUE(dense.mm(a, op::plain, general, dense_layout::column_major));
      }
    }
  });
}

/// Slices of a height that the conversion never makes.
struct hand_made_slices {
  // Every slice stores all columns, zeros included, one column after the other with `height`
  // values each. For 13 rows, 15 columns and a height of 4 that is 60 elements a slice, with
  // starts at 0, 60, 120, 180 and 240.
  hand_made_slices(const sparse<double>& a, int slice_height) : height(slice_height) {
    const matrix<double> full = dense_of(a);
    for (int first = 0; first < a.rows; first += height) {
      for (int j = 0; j < a.columns; ++j) {
        for (int i = first; i < first + height; ++i) {
          columns.push_back(j);
          // The last slice may extend below the matrix; its extra rows hold zeros but valid column
          // numbers.
          values.push_back(i < a.rows ? full(i, j) : 0);
        }
      }
      starts.push_back(columns.size());
    }
  }

  int count() const { return starts.size() - 1; }

  int height;
  std::vector<int> starts{0}, columns;
  std::vector<double> values;
};

TEST(forms, slices_of_any_height_and_in_several_parts) {
  const sparse<double> model = integer_sparse<double>(13, 15);
  const product_case<double> product(model, true);
  const sparse_matrix_handle handle;  // The products do not read it.
  for (const int height : {4, 8, 3, 16}) {
    SCOPED_TRACE(height);
    const hand_made_slices a(model, height);
    matrix<double> y = product.y;
    const zeb::sparse::esb_arrays<double> slices{
        13, height, a.count(), a.starts.data(), a.columns.data(), a.values.data()};
    double d;
    const zeb::sparse::dotmv_call<double> call{
        {op::plain, product.alpha, handle, general, product.x.data(), product.beta, y.data()}, &d};
    // First all slices in one go, then the same slices again in parts, with the dot product.
    zeb::sparse::esb_mv_run<double>(slices, call);
    EXPECT_TRUE(same(y, product.expected));

    // The first part is empty, the second has slice 0 and the third has the rest. At a height of
    // 16 there is one slice, so the third is empty as well.
    const zeb::sparse::sparse_slice_partition parts{{0, 0, 1, a.count()}, 3};
    // The call holds the address of the elements of y, so they are refilled in place.
    std::copy_n(product.y.data(), 13, y.data());
    zeb::sparse::esb_dotmv_serial(slices, call, &parts);
    EXPECT_TRUE(same(y, product.expected));
    EXPECT_EQ(d, product.expected_dot());
  }
}

TEST(forms, a_block_triangle_is_multiplied_part_by_part) {
  const sparse<double> model = integer_sparse<double>(20, 20);
  const auto descr = lower_half(matrix_type::block_triangular, diag_type::unit);
  const stored_matrix<double> a(model, {sparse_format::bsr, 0, {}, 2});
  // The expected result comes from the blocks below the diagonal, with ones in place of the
  // diagonal blocks.
  const product_case<double> product(model_of(model, 2, op::plain, descr), true);
  // The 20 rows are 10 rows of blocks, cut into 0 to 3, an empty part, and 3 to 10.
  const zeb::sparse::sparse_partition_block parts{{0, 3, 3, 10}, 3};
  const thread_override count(3);
  // The second round passes a null partition, which must give the same result.
  for (const auto* partition : {&parts, decltype(&parts){}}) {
    matrix<double> y = product.y;
    const zeb::sparse::mv_call<double> call{op::plain,        product.alpha, *a.a,    descr,
                                            product.x.data(), product.beta,  y.data()};
    zeb::sparse::bsr_nblt_mv_serial(*a->own_record, a.values.data(), call, partition, descr);
    EXPECT_TRUE(same(y, product.expected));
  }
}

TEST(forms, a_slice_is_padded_to_its_longest_row) {
  // Row 1 has two entries, so the slice of rows 0 to 7 is two wide and takes 16 elements. Row 8
  // alone makes the second slice, one wide with 8 elements.
  const stored_matrix<double> a({9, 9, {{1, 5, 1}, {1, 2, 2}, {8, 3, 3}}}, {sparse_format::csr, 1});
  optimize_products(a, op::plain, general, esb_calls);
  const auto& esb = *a->own_record->opt_data->esb;
  EXPECT_EQ(elements_of(esb.slice_start.data(), 3), (std::vector{0, 16, 24}));
  std::vector<int> columns(24);
  std::vector<double> values(24);
  // Row 1 is found at 1 and, a slice height further, at 1 + 8 = 9, in stored order with 5 before
  // 2. The columns count from 0 although the handle counts from 1, and padding is column 0 with
  // value 0.
  columns[1] = 5, columns[9] = 2, columns[16] = 3;
  values[1] = 1, values[9] = 2, values[16] = 3;
  EXPECT_EQ(elements_of(esb.slice_cols.data(), 24), columns);
  EXPECT_EQ(elements_of(esb.slice_values.as<double>(), 24), values);
  EXPECT_EQ(a->mv_hints->executor, any_function(zeb::sparse::esb_mv_exec<double, source::a>));
  EXPECT_EQ(a->dotmv_hints->executor, any_function(zeb::sparse::esb_dotmv_exec<double, source::a>));
}

TEST(forms, slices_with_more_entries_than_an_int_counts_are_refused) {
  stored_matrix<double> a({1, 1, {{0, 0, 1}}});
  // The handle reads this array, so its only row now claims 2^29 entries. Padded to 8 rows the
  // slice would need 2^32 elements, while an int ends at 2^31 - 1.
  a.starts[1] = 1 << 29;  // The widths come from the pointers alone.
  EXPECT_EQ(zeb::sparse::esb_convert_run<double>(*a.a, op::plain), status::no_memory);
  EXPECT_FALSE(a->own_record->opt_data->esb);
}

TEST(forms, a_block_lists_its_diagonals_and_adds_entries_that_share_a_place) {
  const stored_matrix<double> a({8, 10, {{0, 0, 1}, {0, 0, 2}, {1, 3, 5}, {1, 0, 4}, {2, 2, 6}}});
  optimize_products(a, op::plain, general, dia_calls);
  const auto& dia = *a->own_record->opt_data->dia;
  EXPECT_EQ(elements_of(dia.block_diag_start.data(), 2), (std::vector{0, 3}));
  EXPECT_EQ(elements_of(dia.diag_offset.data(), 3), (std::vector{-1, 0, 2}));
  std::vector<double> values(24);
  // An element lies at 8 times the position of its diagonal plus its row. The 4 in row 1 of
  // diagonal -1 is at 1, the sum 1 + 2 in row 0 of diagonal 0 at 8, the 6 at 8 + 2, and the 5 in
  // row 1 of diagonal 2 at 16 + 1.
  values[1] = 4, values[8] = 3, values[10] = 6, values[17] = 5;
  EXPECT_EQ(elements_of(dia.diag_values.as<double>(), 24), values);
  EXPECT_EQ(a->mv_hints->executor, any_function(zeb::sparse::dia_mv_exec<double, source::a>));
  // The diagonals serve mv alone; dotmv stays with CSR.
  EXPECT_EQ(a->dotmv_hints->executor, any_function(zeb::sparse::csr_dotmv_exec<double, source::a>));
}

TEST(forms, a_row_that_nearly_continues_the_one_above_brings_its_diagonals) {
  sparse<double> model{10, 30};
  for (int i = 0; i < model.rows; ++i) {
    model.entries.push_back({i, i, 1});
    // Row 2 is as long as row 1 and starts on the same diagonal, but its second entry moves from
    // diagonal 4 to 5. Row 5 then adds diagonal 9.
    model.entries.push_back({i, i + (i < 2 ? 4 : 5), 2});
    if (i >= 5) model.entries.push_back({i, i + 9, 3});
  }
  const stored_matrix<double> a(model, {sparse_format::csr, 1});
  optimize_products(a, op::plain, general, dia_calls);
  const auto& dia = *a->own_record->opt_data->dia;
  // A wrong count ends the test here, since the next line reads seven offsets.
  ASSERT_EQ(elements_of(dia.block_diag_start.data(), 3), (std::vector{0, 4, 7}));
  // Offsets count from the first row of their block. In the second block, which starts at row 8,
  // the diagonals 0, 5 and 9 therefore appear as 8, 13 and 17.
  EXPECT_EQ(elements_of(dia.diag_offset.data(), 7), (std::vector{0, 4, 5, 9, 8, 13, 17}));
}

TEST(forms, csr_steps_in_for_a_refused_conversion_only_on_an_unprepared_record) {
  const stored_matrix<double> a(integer_sparse<double>(7, 9));
  sparse_hint_record first, second;
  // Both hints ask for diagonals, which a matrix of 7 rows does not get. The first call falls back
  // to CSR; the second finds the record already prepared, fails and leaves its executor empty.
  for (sparse_hint_record* hint : {&first, &second}) {
    hint->operation = op::plain;
    hint->descr = general;
    hint->expected_calls = dia_calls;
  }
  EXPECT_EQ(zeb_sparse_optimize_csr_mv_i4(a, &first, 0), status::ok);
  EXPECT_EQ(first.executor, any_function(zeb::sparse::csr_mv_exec<double, source::a>));
  EXPECT_EQ(zeb_sparse_optimize_csr_mv_i4(a, &second, 0), status::failed);
  EXPECT_FALSE(second.executor);
}

TEST(forms, blocks_are_cut_into_parts_of_equal_cost) {
  const auto splits = [](int parts, int blocks, int early_diagonals, int late_diagonals) {
    std::vector<int> starts{0}, result;
    for (int b = 0; b < blocks; ++b) {
      // The starts are running totals: the first half of the blocks has `early_diagonals` each,
      // the second half `late_diagonals`.
      starts.push_back(starts.back() + (b < blocks / 2 ? early_diagonals : late_diagonals));
    }
    for (int part = 1; part < parts; ++part) {
      result.push_back(zeb::sparse::dia_find_split(part, parts, starts.data(), blocks));
    }
    return result;
  };
  // With 10 blocks the cuts expected are those of equal block counts, 10 * part / 4 rounded down,
  // however uneven the diagonals are.
  EXPECT_EQ(splits(4, 10, 1, 9), (std::vector{2, 5, 7}));
  // With 100 blocks the cut fits a cost of one per block plus one per diagonal. The total is 50 *
  // 2 + 50 * 6 = 400; the first 50 blocks bring 100 of the half, and 100 / 6 adds 16 more.
  EXPECT_EQ(splits(2, 100, 1, 5), std::vector{66});
  EXPECT_EQ(splits(2, 100, 5, 1), std::vector{33});
  EXPECT_EQ(splits(2, 100, 3, 2), std::vector{43});
}

/// Row i has length_of(i) entries, no two of which lie on one diagonal of a block.
sparse<double> scattered_rows(auto length_of) {
  sparse<double> a{16, 16 * 16 * 24};
  for (int i = 0; i < a.rows; ++i) {
    // Columns are multiples of 16 and no two entries share one, so rows less than 16 apart cannot
    // meet on a diagonal. A length may be at most 24, or the columns would run into those of the
    // next row.
    for (int k = 0; k < length_of(i); ++k) a.entries.push_back({i, 16 * (24 * i + k), 1});
  }
  return a;
}

TEST(forms, the_choice_has_five_exits) {
  // Per slice of 8 rows, the third has 80 entries padded to 192 and the last 63 padded to 112, too
  // much for slices. The fourth has 64 padded to 72, which is accepted.
  const std::pair<sparse<double>, mv_format> rows[] = {
      {tridiagonal<double>(64), mv_format::dia},
      {scattered_rows([](int) { return 3; }), mv_format::esb},  // No padding at all.
      {scattered_rows([](int i) { return i % 8 == 0 ? 24 : 8; }), mv_format::csr},
      {scattered_rows([](int i) { return 7 + 2 * (i % 2); }), mv_format::esb},
      {scattered_rows([](int i) { return i % 8 == 0 ? 14 : 7; }), mv_format::csr}};
  for (const auto& [model, format] : rows) {
    SCOPED_TRACE(model.entries.size());
    const stored_matrix<double> a(model);
    // This number of calls leaves the decision to the matrix, as the different outcomes show.
    optimize_products(a, op::plain, general, 1000);
    EXPECT_EQ(bool(a->own_record->opt_data->dia), format == mv_format::dia);
    EXPECT_EQ(bool(a->own_record->opt_data->esb), format == mv_format::esb);
  }
}

TEST(forms, the_estimates_of_the_choice_do_not_wrap) {
  // Each entry has a diagonal of its own. At 8 doubles each, 64,000,000 diagonals take
  // 4,096,000,000 bytes, more than a 32-bit int holds, and a wrapped estimate could make them look
  // cheap. The slices need no padding, so they have to win.
  constexpr std::int64_t rows = 4'000'000, nnz = 16 * rows;
  const zeb::sparse::format_statistics scattered{
      .rows = rows, .nnz = nnz, .esb_entries = nnz, .diagonals = nnz, .padded_entries = 24 * rows};
  EXPECT_EQ(zeb::sparse::format_for(scattered, sizeof(double)), mv_format::esb);
}

}  // namespace
}  // namespace zeb::test
