/// The preparation of the diagonal, through the inspector of trsm.

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"

namespace zeb::test {
namespace {

using zeb::sparse::sparse_exec_record;
using enum sparse_format;
using enum row_placement;

// Runs the inspector and returns its status. What gets prepared on the handle depends on the
// description, and repeated calls add to the same execution record.
int inspect(sparse_matrix_handle* a, sparse_matrix_descr descr, int operation = 10) {
  sparse_hint_record hint;
  hint.operation = operation;
  hint.descr = descr;
  hint.layout = ZEB_SPARSE_COLUMN_MAJOR;
  return zeb_sparse_optimize_bsr_trsm_i4(a, &hint, 0);
}

// The execution record must exist, so call this only after a successful inspection or after
// testing the pointer.
const sparse_exec_record& exec_of(sparse_matrix_handle* a) { return *a->own_record->exec_record; }

/// `lower_end`, `diag_pos` and `upper_start` of each row.
using cuts = std::vector<std::array<int, 3>>;

// Reads the handle's own record, so it suits operation 10 but not the cuts of a transposed copy.
cuts cuts_of(sparse_matrix_handle* a) {
  const sparse_exec_record& exec = exec_of(a);
  cuts result;
  for (int row = 0; row < a->rows; ++row)
    result.push_back({exec.lower_end[row], exec.diag_pos[row], exec.upper_start[row]});
  return result;
}

/// P L U of one factored block.
template <class T>
matrix<T> rebuilt_block(const sparse_exec_record& exec, int block, int size) {
  // The factors share one block stored by columns: U on and above the diagonal, L below it. The
  // ones on the diagonal of L are not stored and are put in here.
  const T* const lu = exec.block_lu.as<T>() + block * size * size;
  matrix<T> l(size, size), u(size, size);
  l.fill([&](int i, int j) { return i > j ? lu[i + j * size] : T(i == j); });
  u.fill([&](int i, int j) { return i <= j ? lu[i + j * size] : T{0}; });
  matrix<T> result = times(l, u);
  // Pivots count from 1 within the block. Factoring swapped rows from first to last, so undoing it
  // has to run from last to first.
  for (int i = size - 1; i >= 0; --i) {
    for (int j = 0; j < size; ++j)
      std::swap(result(i, j), result(exec.block_pivots[block * size + i] - 1, j));
  }
  return result;
}

/// Full and unsymmetric, with falling columns in every row.
template <class T>
sparse<T> full_matrix(int order) {
  random_numbers numbers(3);
  sparse<T> a{order, order};
  // The entries run backwards from the last one: for order 3 they begin with (2, 2), (2, 1), (2,
  // 0).
  for (int k = order * order - 1; k >= 0; --k)
    a.entries.push_back({k / order, k % order, numbers.next<T>()});
  return a;
}

ZEB_TYPED_SUITE(sparse_diagonal, all_types);

TYPED_TEST(sparse_diagonal, blocks_of_op_a_are_factored_and_their_diagonals_inverted) {
  using T = TypeParam;
  const sparse<T> model = full_matrix<T>(12);
  for (const storage_form form : all_storage_forms()) {
    if (form.format != bsr) continue;
    for (const int operation : {10, 11}) {
      SCOPED_TRACE(describe(form, operation));
      const stored_matrix a(model, form);
      // A complex copy that was made for the other operation has no values for this one yet.
      ASSERT_EQ(zeb_sparse_transposeMatrix_i4(a, 12), 0);
      for (const sparse_matrix_descr descr : {unit_lower, block_diagonal, lower})
        ASSERT_EQ(inspect(a, descr, operation), 0);

      // Operation 11 is prepared on the transposed copy kept by the handle, so positions, values
      // and factors must all be read from that record.
      const auto& record = operation == 10 ? *a->own_record : *a->transposed_record;
      const sparse_exec_record& exec = *record.exec_record;
      const matrix<T> dense = dense_of(model, operation);
      const int size = form.block_size;
      for (int b = 0; b < a->rows; ++b) {
        matrix<T> block(size, size);
        block.fill([&](int i, int j) { return dense(b * size + i, b * size + j); });
        EXPECT_TRUE(close(rebuilt_block<T>(exec, b, size), block, 10));
        // The position must lead to the block in column b, and the kept diagonal block must be an
        // exact copy of the stored one, in the layout of that record.
        EXPECT_EQ(record.pattern().column(exec.diag_pos[b]), b);
        const T* const stored = record.values.template as<T>() + exec.diag_pos[b] * size * size;
        EXPECT_TRUE(
            std::equal(stored, stored + size * size, exec.diag_values.as<T>() + b * size * size));
      }
      for (int i = 0; i < model.rows; ++i)
        EXPECT_LE(std::abs(exec.diag_inverse.as<T>()[i] * dense(i, i) - T{1}), 4 * epsilon<T>);
    }
  }
}

TEST(sparse_diagonal_inverse, survives_squares_beyond_the_range_of_the_type) {
  using complex = zeb_complex_float;
  // Dividing by the squared magnitude in float would fail here: 1e20 squared overflows, 1e-25
  // squared becomes 0, and the parts of the last number have subnormal squares, which lose digits.
  // Each inverse itself still fits.
  const complex diagonal[] = {{3, 4}, {1e20f, 0}, {0, 1e-25f}, {3e37f, -4e37f}, {3e-21f, 4e-21f}};
  for (const complex d : diagonal) {
    const stored_matrix a(sparse<complex>{1, 1, {{0, 0, d}}}, {bsr});
    ASSERT_EQ(inspect(a, block_diagonal), 0);
    // The check is done in double, so its own products neither overflow nor add to the error.
    const zeb_complex_double inverse = *exec_of(a).diag_inverse.as<complex>();
    EXPECT_LE(std::abs(inverse * zeb_complex_double(d) - 1.0), 4 * epsilon<float>) << d;
  }
}

TEST(sparse_diagonal_search, cuts_every_kind_of_row) {
  // Right of the diagonal only; around it; empty; left of it only; on both sides without it.
  const sparse<double> model{
      5,
      6,
      {{0, 2, 1}, {1, 0, 1}, {1, 1, 0}, {1, 3, 1}, {3, 0, 1}, {3, 2, 1}, {4, 1, 1}, {4, 5, 1}}};
  const stored_matrix a(model, {bsr, 1}, false);
  ASSERT_EQ(inspect(a, unit_lower), 0);
  // Positions count from 0 even though the matrix has base 1. Row 1 holds positions 1 to 3 with
  // its diagonal at 2, and that entry counts although its value is 0. Without a diagonal the
  // position is -1 and both cuts fall together, at 7 between columns 1 and 5 of row 4.
  EXPECT_EQ(cuts_of(a), (cuts{{0, -1, 0}, {2, 2, 3}, {4, -1, 4}, {6, -1, 6}, {7, -1, 7}}));
}

TEST(sparse_diagonal_search, follows_entries_that_move) {
  const sparse<double> model = full_matrix<double>(3);
  const cuts in_sorted_rows{{0, 0, 1}, {4, 4, 5}, {8, 8, 9}};

  const stored_matrix ordered(model, {bsr});
  ASSERT_EQ(inspect(ordered, unit_lower), 0);
  // Ordering has to update the cuts in place, so that the array keeps its address.
  const int* const address = exec_of(ordered).diag_pos.data();
  zeb_sparse_order_i4(ordered);
  EXPECT_EQ(cuts_of(ordered), in_sorted_rows);
  EXPECT_EQ(exec_of(ordered).diag_pos.data(), address);

  // The rows lie out of order in the arrays. Packing them moves whole rows, and the cuts must move
  // along.
  const stored_matrix packed(tidied(model), {bsr, 1, out_of_order});
  ASSERT_EQ(inspect(packed, unit_lower), 0);
  zeb_sparse_d_convert_4arrays_format_i4(packed);
  EXPECT_EQ(cuts_of(packed), in_sorted_rows);
}

TEST(sparse_diagonal_defects, are_refused_and_leave_an_earlier_success_alone) {
  struct defect {
    std::vector<entry<double>> second_block;
    sparse_matrix_descr descr;
    int expected;
  };
  // Hollow has zeros on its diagonal but can be inverted as a block. Singular is the reverse: its
  // diagonal is nonzero, but 1 * 4 - 2 * 2 = 0. So each is refused under one description and
  // accepted under another.
  const std::vector<entry<double>> hollow{{2, 3, 1}, {3, 2, 1}};
  const std::vector<entry<double>> singular{{2, 2, 1}, {2, 3, 2}, {3, 2, 2}, {3, 3, 4}};
  const std::vector<entry<double>> twice{{2, 2, 1}, {3, 3, 1}, {2, 2, 1}};
  const defect defects[] = {
      {{{2, 0, 1}}, lower, 3},    {{}, block_diagonal, 3},
      {hollow, lower, 3},         {hollow, block_diagonal, 0},
      {singular, lower, 0},       {singular, upper_half(matrix_type::block_triangular), 3},
      {twice, block_diagonal, 6}, {singular, lower_half(matrix_type::general), 6}};
  const core_watch no_leaks;
  for (int i = 0; const defect& d : defects) {
    SCOPED_TRACE(i++);
    sparse<double> model{4, 4, d.second_block};
    model.entries.insert(model.entries.end(), {{0, 0, 1}, {1, 1, 1}});
    const stored_matrix a(model, {bsr, 0, three_arrays, 2});
    EXPECT_EQ(inspect(a, d.descr), d.expected);
    if (d.expected == 0) continue;
    // A refused first inspection may leave an execution record behind, but not one marked as
    // prepared.
    EXPECT_FALSE(a->own_record->exec_record && exec_of(a).prepared);

    // A unit diagonal needs no values, so this succeeds on every defective matrix. The second
    // refusal must then keep these cuts and leave no diagonal values behind.
    ASSERT_EQ(inspect(a, unit_lower), 0);
    const cuts before = cuts_of(a);
    EXPECT_EQ(inspect(a, d.descr), d.expected);
    EXPECT_EQ(cuts_of(a), before);
    EXPECT_FALSE(exec_of(a).diag_values);
  }
}

TEST(sparse_diagonal_defects, include_missing_values_and_a_refused_execution_record) {
  const stored_matrix pattern(full_matrix<double>(2), {bsr}, false);
  EXPECT_EQ(inspect(pattern, lower), 6);
  EXPECT_EQ(inspect(stored_matrix(full_matrix<double>(2), {csc}), lower), 6);
  const core_watch refusing(core_watch::all);
  // Without the need for values the same handle gets past status 6, and the refused memory for its
  // execution record gives 5.
  EXPECT_EQ(inspect(pattern, unit_lower), 5);
}

}  // namespace
}  // namespace zeb::test
