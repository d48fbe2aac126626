/// sp2md, spmmd, syprd and syrkd.

#include "tests/sparse/products.hpp"

namespace zeb::test {
namespace {

/// Unlike the other entries, sp2md reads the diagonal option of a general matrix.
constexpr sparse_matrix_descr non_unit_general{ZEB_SPARSE_GENERAL, 0, ZEB_SPARSE_NON_UNIT};
constexpr int by_rows = ZEB_SPARSE_ROW_MAJOR, by_columns = ZEB_SPARSE_COLUMN_MAJOR;

// One call's layout, factors and padding, together with C before and after it. A matrix by rows is
// kept as its transpose, so element (i, j) of C is found at (j, i).
template <class T>
struct dense_update {
  /// C before the call, as the routine wants it. It must not be read under a beta of 0.
  matrix<T> initial(int rows, int columns) const {
    if (row_major()) std::swap(rows, columns);
    const matrix<T> numbers = integer_matrix<T>(rows, columns, 5);
    // Under a beta of 0 C starts as not-a-number, so a routine that multiplies it by 0 instead of
    // ignoring it spoils its result.
    return matrix<T>(rows, columns, T{}, padding).fill([&](int i, int j) {
      return beta == T{0} ? not_a_number<T> : numbers(i, j);
    });
  }

  /// alpha A B + beta C, in the same layout.
  matrix<T> expected(const matrix<T>& a, const matrix<T>& b) const {
    // C is built afresh here and not taken from the caller, so initial() must give the same
    // numbers for the same sizes. The result is computed in the usual orientation and then put
    // back into the layout.
    const matrix<T> c = in_layout(initial(a.rows(), b.columns()), row_major());
    return in_layout(times(alpha, a, b, beta, c), row_major());
  }

  bool row_major() const { return layout == by_rows; }

  int layout;
  T alpha, beta;
  int padding;
};

/// Calls body(update) for both layouts, with and without alpha, beta and padding.
template <class T, class Body>
void for_each_update(Body body) {
  const T alpha = number<T>(-2, 1), beta = number<T>(3, -1);
  for (const int layout : {by_rows, by_columns}) {
    // Each of alpha and beta appears with its special value, 1 or 0, beside both values of the
    // other. Padding is used in two of the four, so the leading dimension is tested both equal to
    // and larger than the line length.
    const dense_update<T> updates[] = {{layout, T{1}, T{0}, 3},
                                       {layout, alpha, beta, 3},
                                       {layout, alpha, T{0}, 0},
                                       {layout, T{1}, beta, 0}};
    for (const dense_update<T>& update : updates) {
      SCOPED_TRACE(describe("layout", layout, "alpha", update.alpha, "beta", update.beta));
      body(update);
    }
  }
}

// The factor M of the products M B M^H and M M^H. Both operations other than plain give the
// conjugate transpose, so for these routines the merely transposed operation conjugates as well.
template <class T>
matrix<T> factor_of(int operation, const operand<T>& a) {
  return operation == plain ? a.dense : transposed(a.dense, true);
}

// sp2md is expected to serve a pair only if this holds for both factors, and to report it as
// unsupported otherwise.
bool blocks_suit_base(const sparse_matrix_handle* a) { return a->bsr_mode == 0; }

ZEB_TYPED_SUITE(dense_product, all_types);

TYPED_TEST(dense_product, sp2md_on_every_pair_of_forms) {
  using T = TypeParam;
  int turn = 0;
  const auto check = [&](const storage_form& left, const storage_form& right) {
    // The two operations are the base-3 digits of the turn, so any nine turns in a row run through
    // all nine pairs. For example, turn 5 gives operations[2] and operations[1].
    const int op_a = operations[turn % 3], op_b = operations[turn / 3 % 3];
    ++turn;
    SCOPED_TRACE(describe("operations", op_a, op_b));
    // The stored sizes depend on the operation, so that op(A) is 4 x 6 and op(B) is 6 x 5 whatever
    // the operations are.
    const operand<T> a = operand_for<T>(op_a, left, 4, 6, 1),
                     b = operand_for<T>(op_b, right, 6, 5, 2);
    const matrix<T> x = applied(op_a, a.dense), y = applied(op_b, b.dense);
    const bool is_served = blocks_suit_base(a) && blocks_suit_base(b);
    for_each_update<T>([&](const dense_update<T>& update) {
      matrix<T> c = update.initial(x.rows(), y.columns());
      ASSERT_EQ(layer::sparse_sp2md(op_a, non_unit_general, a, op_b, non_unit_general, b,
                                    update.alpha, update.beta, c.data(), update.layout, c.ld()),
                is_served ? ZEB_SPARSE_OK : ZEB_SPARSE_UNSUPPORTED);
      // For an unsupported pair only the status is checked, not what happened to C.
      EXPECT_TRUE(!is_served || same(c, update.expected(x, y)));
    });
  };
  for_each_pair_of_forms(check);
  // Nine more turns bring every pair of operations to two CSC factors. The two arguments meet in
  // all four combinations, as pair % 2 alternates while pair / 5 changes once, at 5.
  for (int pair = 0; pair < 9; ++pair) check(csc_form(pair % 2), csc_form(pair / 5));
}

// The bases and layouts of the two factors differ.
TYPED_TEST(dense_product, spmmd_takes_plain_arrays) {
  using T = TypeParam;
  const operand<T> a({.base = 1}, 4, 6, 1), b(csr_form, 6, 5, 2);
  const operand<T> blocks_a(bsr_form(2, 1), 4, 6, 1),
      blocks_b(bsr_form(2, 0, ZEB_SPARSE_COLUMN_MAJOR), 6, 5, 2);
  for_each_update<T>([&](const dense_update<T>& update) {
    // One body serves both drivers, as they differ only in the trailing arguments on the blocks.
    // The row ends are the starts moved by one, which holds because the rows lie without gaps.
    const auto spmmd = [&](const auto& driver, int rows, int columns, const auto& left,
                           const auto& right, auto... blocks) {
      const auto &x = left.arrays, &y = right.arrays;
      matrix<T> c = update.initial(left.dense.rows(), right.dense.columns());
      ASSERT_EQ(driver(rows, columns, x.form.base, x.values.data(), x.indices.data(),
                       x.starts.data(), x.starts.data() + 1, y.form.base, y.values.data(),
                       y.indices.data(), y.starts.data(), y.starts.data() + 1, c.data(),
                       update.layout, c.ld(), update.alpha, update.beta, blocks...),
                ZEB_SPARSE_OK);
      EXPECT_TRUE(same(c, update.expected(left.dense, right.dense)));
    };
    spmmd(layer::sparse_csr_spmmd, 4, 5, a, b);
    // The sizes still count elements and not blocks. The trailing numbers give the block layout of
    // A, that of B, and the block size 2.
    spmmd(layer::sparse_bsr_spmmd, 4, 5, blocks_a, blocks_b, 0, 1, 2);
  });
}

TYPED_TEST(dense_product, syprd_reads_all_of_b_and_writes_all_of_c) {
  using T = TypeParam;
  for_each_csr_form([&](const storage_form& stored, int operation) {
    const operand<T> a = operand_for<T>(operation, stored, 21, 10, 1);
    // B is used as generated and is not made symmetric, so a routine that read one triangle and
    // mirrored it would fail.
    const matrix<T> m = factor_of(operation, a), b = integer_matrix<T>(10, 10, 2);
    for_each_update<T>([&](const dense_update<T>& update) {
      // B has to follow the layout of C, since syprd refuses two different layouts.
      const matrix<T> given = in_layout(b, update.row_major());
      matrix<T> c = update.initial(21, 21);
      ASSERT_EQ(layer::sparse_syprd(operation, a, given.data(), update.layout, given.ld(),
                                    update.alpha, update.beta, c.data(), update.layout, c.ld()),
                ZEB_SPARSE_OK);
      EXPECT_TRUE(same(c, update.expected(times(m, b), transposed(m, true))));
    });
  });
}

TEST(dense_products, syprd_may_overwrite_b) {
  const operand<double> a(csr_form, 10, 10, 1);
  for (const int layout : {ZEB_SPARSE_ROW_MAJOR, ZEB_SPARSE_COLUMN_MAJOR}) {
    const matrix<double> b = integer_matrix<double>(10, 10, 2);
    matrix<double> apart = b, both = b;
    // The first pass writes to a copy of B, the second onto B itself. With a beta of 3 both must
    // give 2 A B A^T + 3 B, so no element of B may be overwritten while it is still needed.
    for (const auto& [from, to] : {std::pair(&b, &apart), {&both, &both}}) {
      EXPECT_EQ(zeb_sparse_d_syprd_i4(plain, a, from->data(), layout, b.ld(), 2, 3, to->data(),
                                      layout, b.ld()),
                ZEB_SPARSE_OK);
    }
    EXPECT_TRUE(same(both, apart));
  }
}

/// The lower triangle stays as it was, except that several threads add the product of the columns.
template <class T>
void expect_syrkd(int operation, const operand<T>& a, const dense_update<T>& update) {
  const matrix<T> m = factor_of(operation, a), before = update.initial(m.rows(), m.rows());
  const matrix<T> upper = update.expected(m, transposed(m, true));
  // With a beta of 0 this is alpha M M^H alone, the term that several threads leave in the lower
  // triangle.
  const matrix<T> added =
      dense_update<T>{update.layout, update.alpha, T{0}, 0}.expected(m, transposed(m, true));
  on_each_thread_count([&] {
    // Only the transposed operations add below the diagonal, and only with more than one thread. A
    // plain product leaves that triangle alone on every thread count.
    const bool adds_below = operation != plain && zeb_serv_get_max_threads() > 1;
    matrix<T> c = before, expected = before;
    expected.fill([&](int i, int j) {
      // By rows the upper triangle of C is the lower one of the stored transpose: element (0, 2)
      // sits at (2, 0). Below the diagonal beta is not applied, so not-a-number is expected to
      // stay there.
      if (update.row_major() ? i >= j : i <= j) return upper(i, j);
      return adds_below ? before(i, j) + added(i, j) : before(i, j);
    });
    ASSERT_EQ(layer::sparse_syrkd(operation, a, update.alpha, update.beta, c.data(), update.layout,
                                  c.ld()),
              ZEB_SPARSE_OK);
    EXPECT_TRUE(same(c, expected));
  });
}

TYPED_TEST(dense_product, syrkd_forms_the_upper_triangle) {
  using T = TypeParam;
  for_each_csr_form([&](const storage_form& stored, int operation) {
    // The stored matrix is 21 x 6 for every operation, so C has order 21 for the plain one and 6
    // for the others.
    const operand<T> a(stored, 21, 6, 1);
    for_each_update<T>([&](const dense_update<T>& update) { expect_syrkd(operation, a, update); });
  });
}

// Each row adds conj(1 + i)(1 + i) = 2 to the single element, 400000 in all, and alpha = 1 + 2i
// makes that 400000 + 800000i. These integers are exact in double, so the order of summation has
// no effect and one lost update breaks the equality.
TEST(dense_products, syrkd_loses_no_term_when_all_rows_meet_in_one_element) {
  using T = zeb_complex_double;
  constexpr int rows = 200'000;
  csr_matrix<T> column{rows, 1};
  for (int i = 0; i < rows; ++i) {
    column.append(0, T{1, 1});
    column.end_row();
  }
  const thread_override threads(8);
  T c = not_a_number<T>;
  ASSERT_EQ(
      layer::sparse_syrkd(ZEB_SPARSE_TRANSPOSED, handle_of(column), T{1, 2}, T{0}, &c, by_rows, 1),
      ZEB_SPARSE_OK);
  EXPECT_EQ(c, T(2 * rows, 4 * rows));
}

/// Large enough for several sections, and for several stretches of a line of B.
TEST(dense_products, syprd_gives_the_same_in_parallel_and_without_scratch) {
  constexpr int m = 150, k = 1100;
  const operand<double> a(csr_form, m, k, 1);
  const matrix<double> b = integer_matrix<double>(k, k, 2);
  const matrix<double> expected = times(times(a.dense, b), transposed(a.dense));
  const int requests = refusing_each_request([&](const core_watch& watch) {
    matrix<double> c(m, m, not_a_number<double>);
    const int result = layer::sparse_syprd(plain, a, b.data(), by_columns, b.ld(), 1.0, 0.0,
                                           c.data(), by_columns, c.ld());
    // The call makes two requests. If the first is refused it stops there with a memory status. If
    // the second is refused it must go on and reach the same product.
    const bool has_workspace = watch.requests > 1;
    EXPECT_EQ(result, has_workspace ? ZEB_SPARSE_OK : ZEB_SPARSE_NO_MEMORY);
    EXPECT_TRUE(!has_workspace || same(c, expected));
  });
  EXPECT_EQ(requests, 2);
}

TEST(dense_products, syrkd_leaves_c_alone_when_memory_is_refused) {
  refusing_each_request([&](const core_watch& watch) {
    const operand<double> a(csr_form, 5, 5, 1);
    // The refusal may hit the creation of the operand itself, which says nothing about syrkd.
    if (watch.has_refused()) return;
    matrix<double> c(5, 5, 7.0);
    const int result = layer::sparse_syrkd(plain, a, 1.0, 0.0, c.data(), by_rows, c.ld());
    EXPECT_EQ(result != ZEB_SPARSE_OK, watch.has_refused());
    // C must keep its 7s whenever a request was refused, so all memory has to be obtained before
    // the first write to C.
    EXPECT_EQ(same(c, matrix<double>(5, 5, 7.0)), watch.has_refused());
    if (watch.has_refused()) {
      // The plain product needs the transpose of A, which is kept on the handle. A refusal before
      // it exists counts as a failure, a later one as lack of memory.
      EXPECT_EQ(result, a->transposed_record ? ZEB_SPARSE_NO_MEMORY : ZEB_SPARSE_FAILED);
    }
  });
}

TEST(dense_products, a_stray_layout_is_by_columns_for_syprd_and_by_rows_for_syrkd) {
  const operand<double> a(csr_form, 4, 4, 1);
  const auto syrkd = [&](int layout) {
    matrix<double> c(4, 4);
    EXPECT_EQ(layer::sparse_syrkd(plain, a, 1.0, 0.0, c.data(), layout, c.ld()), ZEB_SPARSE_OK);
    return c;
  };
  EXPECT_TRUE(same(syrkd(7), syrkd(by_rows)));

  // Only in complex numbers does the layout of syprd show.
  using T = zeb_complex_double;
  // Read by rows, the arrays hold the transposes of B and C. In real numbers the product is then
  // the same array, since (A B A^T)^T = A B^T A^T, but in complex numbers the conjugation moves to
  // the other factor.
  const operand<T> m(csr_form, 4, 4, 1);
  const matrix<T> between = integer_matrix<T>(4, 4);
  matrix<T> c(4, 4);
  ASSERT_EQ(layer::sparse_syprd(plain, m, between.data(), 7, between.ld(), T{1}, T{0}, c.data(), 7,
                                c.ld()),
            ZEB_SPARSE_OK);
  EXPECT_TRUE(same(c, times(times(m.dense, between), transposed(m.dense, true))));
}

TEST(dense_products, wrong_arguments_give_their_status) {
  const wrong_operands x;
  // The first hundred elements serve as B or as the C of syrkd, and the second hundred as the C of
  // syprd, so the two do not overlap.
  double dense[200] = {};
  // The first factor stays plain and general in every call. The faults are put into the second
  // factor, its operation and description, or into the layout and leading dimension of C.
  const auto sp2md = [&](sparse_matrix_handle* a, sparse_matrix_handle* b, int operation = plain,
                         sparse_matrix_descr descr = non_unit_general, int layout = by_rows,
                         int ldc = 12) {
    return layer::sparse_sp2md(plain, non_unit_general, a, operation, descr, b, 1.0, 0.0, dense,
                               layout, ldc);
  };
  EXPECT_EQ(sp2md(x.square, nullptr), ZEB_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(sp2md(x.square, x.square, 13), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sp2md(x.square, x.square, plain, non_unit_general, 103), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sp2md(x.square, x.square, plain, non_unit_general, by_rows, -1), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sp2md(x.wide, x.square), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sp2md(x.square, x.counted, ZEB_SPARSE_TRANSPOSED), ZEB_SPARSE_FAILED);
  EXPECT_EQ(sp2md(x.square, x.square, plain,
                  {ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_LOWER, non_unit_general.diag}),
            ZEB_SPARSE_UNSUPPORTED);
  EXPECT_EQ(sp2md(x.square, x.square, plain, {non_unit_general.type, 0, ZEB_SPARSE_UNIT}),
            ZEB_SPARSE_UNSUPPORTED);
  for (const auto& [a, b] : x.unsupported_pairs()) {
    // These pairs are shared with other tests. sp2md does accept a CSC matrix as second factor, so
    // that case succeeds here.
    EXPECT_EQ(sp2md(a, b), b == x.csc ? ZEB_SPARSE_OK : ZEB_SPARSE_UNSUPPORTED);
  }

  // Both routines must agree on the status. The leading dimension under test belongs to B in syprd
  // but to C in syrkd.
  const auto expect_both = [&](int status, int operation, sparse_matrix_handle* a, int ld = 12) {
    EXPECT_EQ(
        layer::sparse_syprd(operation, a, dense, by_rows, ld, 1.0, 0.0, dense + 100, by_rows, 12),
        status);
    EXPECT_EQ(layer::sparse_syrkd(operation, a, 1.0, 0.0, dense, by_rows, ld), status);
  };
  expect_both(ZEB_SPARSE_INVALID, 9, x.square);
  for (const int operation : operations) {
    expect_both(ZEB_SPARSE_NULL_ARGUMENT, operation, nullptr);
    expect_both(ZEB_SPARSE_INVALID, operation, x.square, -1);
    expect_both(ZEB_SPARSE_FAILED, operation, x.counted);
    for (sparse_matrix_handle* a :
         {x.blocks_of_2.get(), x.csc.get(), x.pattern.get(), x.single.get()}) {
      expect_both(ZEB_SPARSE_UNSUPPORTED, operation, a);
    }
  }
  // Each layout is valid alone, but B by rows with C by columns is not supported.
  EXPECT_EQ(
      layer::sparse_syprd(plain, x.square, dense, by_rows, 4, 1.0, 0.0, dense + 100, by_columns, 4),
      ZEB_SPARSE_UNSUPPORTED);
}

}  // namespace
}  // namespace zeb::test
