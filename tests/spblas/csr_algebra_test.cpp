/*
 * Runs sparse sums and products through the layer calls and compares the results with a dense
 * model. An operation bundles one call with its expected matrix; for_each_operation has it count
 * entries with request 1, then hands the row pointers to a test body, which makes a result of a
 * chosen size and runs the operation again. Two kernels for double are defined here and pass their
 * arguments on to the core's own. Two variables shared with the tests count the calls of one and
 * alter the answer of the other, so a test that uses them has to reset them itself.
 */
#include "zeb_core/spblas/csr_algebra.hpp"

#include <functional>
#include <numeric>

#include "tests/spblas/formats.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"

namespace {

// Grows with each call of zeb_spblas_dmultcsr_trom. A test sets it to 0 before the call it
// measures.
int calls_for_many_rows = 0;
// While true, zeb_spblas_dmcsr_notr stores 0 in the caller's request after its work.
bool asks_to_be_called_again = false;

}  // namespace

void zeb_spblas_dmultcsr_trom(const int* conjugated, const int* m, const int* n, const int* k,
                              const int* request, const int* sort, const int* hint,
                              ZEB_CSR_A(double), ZEB_CSR_B(double), ZEB_CSR_RESULT(double),
                              const int* second_hint, int* info) noexcept {
  ++calls_for_many_rows;
  ZEB_CORES_OWN(zeb_spblas_dmultcsr_trom)
  (conjugated, m, n, k, request, sort, hint, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, second_hint,
   info);
}

ZEB_MCSR_NOTR(zeb_spblas_dmcsr_notr, double, double) noexcept {
  ZEB_CORES_OWN(zeb_spblas_dmcsr_notr)
  (hint, m, k, request, sort, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, second_hint, third_hint,
   info);
  // Written after the core's kernel has returned, so that kernel still sees the request it was
  // given and just the caller sees the change.
  if (asks_to_be_called_again) *request = 0;
}

namespace zeb::test {
namespace {

/// A one-based CSR matrix in three arrays.
template <class T>
struct csr {
  // Packed rows have one pointer more than there are rows, and each row ends where the next
  // begins, so pntrb alone describes them and pntre can be dropped.
  explicit csr(const sparse<T>& a) : columns(a.columns) {
    const auto rows = by_rows(a, 1, true);
    val = rows.val;
    indx = rows.indx;
    starts = rows.pntrb;
  }

  /// Room for a result, full of marks.
  csr(int rows, int column_count, int capacity)
      : columns(column_count),
        val(capacity, not_a_number<T>),
        indx(capacity, -5),
        starts(rows + 1, -5) {}

  int rows() const { return static_cast<int>(starts.size()) - 1; }
  // The last pointer is one past the last entry, counted from 1: starts {1, 3, 4} means 3 entries.
  // It has no meaning while starts still holds the marks.
  int entries() const { return starts.back() - 1; }
  int capacity() const { return static_cast<int>(val.size()); }

  // Adds rather than assigns, so entries that repeat a column count with their sum. Columns may
  // come in any order.
  matrix<T> dense() const {
    matrix<T> full(rows(), columns);
    for (int i = 0; i < rows(); ++i) {
      for (int e = starts[i] - 1; e < starts[i + 1] - 1; ++e) full(i, indx[e] - 1) += val[e];
    }
    return full;
  }

  /// Whether in_order(column, next column) holds throughout every row.
  template <class Order = std::less_equal<>>
  bool sorted(Order in_order = {}) const {
    for (int i = 0; i < rows(); ++i) {
      // Here e is the zero-based position of a row's second entry, so rows of no or one entry
      // pass. With starts {1, 4} the pairs compared are (0, 1) and (1, 2). The default order lets
      // a column repeat, while std::less also demands that repeats were merged.
      for (int e = starts[i]; e < starts[i + 1] - 1; ++e) {
        if (!in_order(indx[e - 1], indx[e])) return false;
      }
    }
    return true;
  }

  int columns;
  std::vector<T> val;
  std::vector<int> indx, starts;
};

template <class T>
matrix<T> op(char trans, const sparse<T>& a) {
  // Any letter but N transposes, a stray X included, and C alone conjugates as well.
  const char letter = upper_case(trans);
  return model_of(a, {.type = 'G', .transposes = letter != 'N', .conjugates = letter == 'C'});
}

/// An operation with a sparse result: run(request, C) returns info.
template <class T>
struct operation {
  std::string name;
  std::function<int(int, csr<T>&)> run;
  matrix<T> expected;

  // The values and row pointers hold marks, so what a call fails to write shows up in a
  // comparison.
  csr<T> room_for(int capacity) const { return {expected.rows(), expected.columns(), capacity}; }
};

template <class T>
int multiply(char trans, int request, int sort, csr<T>& a, csr<T>& b, csr<T>& c) {
  // Neither success nor an expected error here, so a call that leaves info alone is noticed.
  int info = 99;
  layer::csrmultcsr(trans, request, sort, a.rows(), a.columns, b.columns, a.val.data(),
                    a.indx.data(), a.starts.data(), b.val.data(), b.indx.data(), b.starts.data(),
                    c.val.data(), c.indx.data(), c.starts.data(), c.capacity(), &info);
  return info;
}

template <class T>
operation<T> product_with(char trans, int m, int n, int k) {
  // B needs as many rows as op(A) has columns: n for N, m for the other letters.
  const auto a = integer_sparse<T>(m, n, 1, 2);
  const auto b = integer_sparse<T>(upper_case(trans) == 'N' ? n : m, k, 2, 3);
  return {describe("product", trans, m, n, k),
          [trans, left = csr(a), right = csr(b)](int request, csr<T>& c) mutable {
            // Option 8 sorts the result and leaves both inputs as they were, so an operation can
            // run many times on the same captured matrices. The lambda is mutable because multiply
            // takes its inputs by non-const reference.
            return multiply(trans, request, 8, left, right, c);
          },
          times(op(trans, a), dense_of(b))};
}

template <class T>
operation<T> sum_with(char trans, int m, int n) {
  const T beta = number<T>(2, -1);
  const auto a = integer_sparse<T>(m, n, 1, 2);
  // op(B) must have the shape of A, so B is stored as n by m whenever the letter transposes.
  const auto b = upper_case(trans) == 'N' ? integer_sparse<T>(m, n, 2) : integer_sparse<T>(n, m, 2);
  auto expected = dense_of(a);
  // Each element is read from the dense A before the sum replaces it, so one matrix serves as
  // input and output.
  expected.fill(
      [&, op_b = op(trans, b)](int i, int j) { return expected(i, j) + beta * op_b(i, j); });
  return {describe("sum", trans, m, n),
          [=, left = csr(a), right = csr(b)](int request, csr<T>& c) {
            int info = 99;
            layer::csradd(trans, request, 0, m, n, left.val.data(), left.indx.data(),
                          left.starts.data(), beta, right.val.data(), right.indx.data(),
                          right.starts.data(), c.val.data(), c.indx.data(), c.starts.data(),
                          c.capacity(), &info);
            return info;
          },
          expected};
}

/// Calls body(operation, row pointers of its result) for sums and products with every kind of
/// `trans`.
template <class T, class Body>
void for_each_operation(int m, int n, Body body) {
  for (const char trans : {'N', 'n', 'T', 'c', 'X'}) {
    for (const operation<T>& each : {sum_with<T>(trans, m, n), product_with<T>(trans, m, n, 40)}) {
      SCOPED_TRACE(each.name);
      // Counting needs no room for entries, just for the row pointers, hence capacity 0.
      csr<T> counted = each.room_for(0);
      ASSERT_EQ(each.run(1, counted), 0);
      ASSERT_EQ(counted.starts[0], 1);
      body(each, counted);
    }
  }
}

ZEB_TYPED_SUITE(csr_algebra, all_types);

TYPED_TEST(csr_algebra, builds_a_sorted_result_in_one_call_or_two) {
  using T = TypeParam;
  // The last two shapes have no rows or no columns, so empty inputs and results are covered too.
  for (const auto& [m, n] : {std::pair{9, 14}, {30, 7}, {0, 4}, {4, 0}}) {
    for_each_operation<T>(m, n, [](const operation<T>& each, const csr<T>& counted) {
      for (const int request : {0, -1, 2, 3}) {
        csr<T> c = each.room_for(counted.entries());
        // Requests 2 and 3 rely on row pointers from an earlier count; 0 and -1 get marks and must
        // compute the pointers themselves.
        if (request > 1) c.starts = counted.starts;
        ASSERT_EQ(each.run(request, c), 0);
        ASSERT_EQ(c.starts, counted.starts);
        EXPECT_TRUE(c.sorted(std::less{}));
        EXPECT_TRUE(same(c.dense(), each.expected));
      }
    });
  }
}

TYPED_TEST(csr_algebra, names_the_row_that_does_not_fit) {
  using T = TypeParam;
  for_each_operation<T>(9, 9, [](const operation<T>& each, const csr<T>& counted) {
    // One place short, so the last of the 9 rows is the first that does not fit. The pointers then
    // close after row 8.
    csr<T> c = each.room_for(counted.entries() - 1);
    EXPECT_EQ(each.run(0, c), 9);
    EXPECT_EQ(c.entries(), counted.starts[8] - 1);

    // The second case shortens the range of row 9 in pointers the caller supplies, and the same
    // row must be named.
    c.starts = counted.starts;
    --c.starts.back();
    EXPECT_EQ(each.run(2, c), 9);
  });
}

TYPED_TEST(csr_algebra, reports_refused_memory_and_leaves_an_empty_result) {
  using T = TypeParam;
  for_each_operation<T>(9, 9, [](const operation<T>& each, const csr<T>& counted) {
    for (const int request : {0, 1}) {
      const int requests = refusing_each_request([&](const core_watch& watch) {
        csr<T> c = each.room_for(counted.entries());
        const int info = each.run(request, c);
        EXPECT_EQ(info, watch.has_refused() ? -1 : 0);
        // Ten pointers equal to 1 describe 9 empty rows. As room_for left -5 there, the ones must
        // come from the call itself.
        EXPECT_EQ(c.starts, watch.has_refused() ? std::vector<int>(10, 1) : counted.starts);
      });
      // Without a single request for memory the refusal would go untested.
      EXPECT_GT(requests, 0);
    }
  });
}

TYPED_TEST(csr_algebra, overwrites_a_dense_result) {
  using T = TypeParam;
  const int m = 9, n = 14, k = 6;
  for (const char trans : {'n', 'T', 'C', 'X'}) {
    const auto a = integer_sparse<T>(m, n, 1), b = integer_sparse<T>(trans == 'n' ? n : m, k, 2);
    const csr left(a), right(b);
    // Filled with NaN, so a call that added to the old contents instead of overwriting them would
    // fail.
    matrix<T> c(trans == 'n' ? m : n, k, not_a_number<T>);
    layer::csrmultd(trans, m, n, k, left.val.data(), left.indx.data(), left.starts.data(),
                    right.val.data(), right.indx.data(), right.starts.data(), c.data(), c.ld());
    EXPECT_TRUE(same(c, times(op(trans, a), dense_of(b)))) << trans;
  }
}

TEST(csr_product, sorts_what_its_option_names) {
  // Indexed by the sort option: A and B are the inputs, C the result. Option 3 sorts the three of
  // them and option 7 none.
  const std::string sorted_by[] = {"C", "AC", "BC", "ABC", "A", "B", "AB", "", "C"};
  for (const char trans : {'N', 'T'}) {
    const auto a = integer_sparse<double>(9, 14, 1);
    const auto b = integer_sparse<double>(trans == 'N' ? 14 : 9, 200, 2, 60);
    for (int sort = 0; sort <= 8; ++sort) {
      SCOPED_TRACE(describe(trans, sort));
      const auto names = [&](char name) { return sorted_by[sort].find(name) != std::string::npos; };
      // Built anew for each option, since sorting an input reorders it in place. The capacity
      // covers a full result of the larger shape, 14 by 200.
      csr<double> left(a), right(b), c(trans == 'N' ? 9 : 14, 200, 14 * 200);
      ASSERT_EQ(multiply(trans, 0, sort, left, right, c), 0);
      EXPECT_EQ(left.sorted(), names('A'));
      EXPECT_EQ(right.sorted(), names('B'));
      // A transposed product comes out sorted whatever the option says.
      EXPECT_EQ(c.sorted(), names('C') || trans == 'T');
      EXPECT_TRUE(same(c.dense(), times(op(trans, a), dense_of(b))));
    }
  }
}

TEST(csr_product, does_not_sort_a_result_that_did_not_fit) {
  csr<double> a(sparse<double>{1, 1, {{0, 0, 1}}});
  csr<double> b(sparse<double>{1, 3, {{0, 2, 1}, {0, 1, 1}, {0, 0, 1}}}), c(1, 3, 2);
  // The pointers grant the row two places, yet the product has three entries, met in the column
  // order 3, 2, 1. The first two stay in that order; sorting would have made them 2, 3.
  c.starts = {1, 3};
  EXPECT_EQ(multiply('N', 2, 8, a, b, c), 1);
  EXPECT_EQ(c.indx, (std::vector{3, 2}));
}

TEST(csr_product, changes_its_transposed_kernel_at_28000_rows) {
  for (const int n : {27'999, 28'000}) {
    // A single entry in the last column of A puts 2 * 3 = 6 in the last row of the result, so the
    // kernel has to reach the end of its range.
    csr<double> a(sparse<double>{1, n, {{0, n - 1, 2}}}), b(sparse<double>{1, 1, {{0, 0, 3}}});
    csr<double> c(n, 1, 1);
    calls_for_many_rows = 0;
    EXPECT_EQ(multiply('T', 0, 7, a, b, c), 0);
    // Gives 0 calls for 27999 rows and 1 for 28000.
    EXPECT_EQ(calls_for_many_rows, n - 27'999);
    EXPECT_EQ(c.dense()(n - 1, 0), 6);
  }
}

TEST(csr_product, calls_a_kernel_again_that_turns_the_request_into_0) {
  const auto product = product_with<double>('N', 9, 14, 40);
  csr<double> c = product.room_for(9 * 40);
  asks_to_be_called_again = true;
  // Starts as a mere count. When the kernel turns the request into 0, a second call has to fill
  // the result, which has room for each of its 9 * 40 cells.
  const int info = product.run(1, c);
  // Reset before the assertion, which would leave the test on failure and let the flag reach later
  // ones.
  asks_to_be_called_again = false;
  ASSERT_EQ(info, 0);
  EXPECT_TRUE(c.sorted());
  EXPECT_TRUE(same(c.dense(), product.expected));
}

/// A full column times a full row: 2^31 entries, two more than a row pointer can follow.
TEST(csr_product, reports_more_entries_than_a_row_pointer_can_count) {
  const int m = 1 << 19, k = 1 << 12;
  // A is a column of ones in the index array and B a single row. The values stay NaN, which does
  // no harm as request 1 just counts.
  csr<float> a(m, 1, m), b(1, k, k), c(m, k, 0);
  std::ranges::fill(a.indx, 1);
  std::iota(a.starts.begin(), a.starts.end(), 1);
  std::iota(b.indx.begin(), b.indx.end(), 1);
  b.starts = {1, k + 1};
  EXPECT_EQ(multiply('N', 1, 7, a, b, c), m);
  EXPECT_TRUE(std::ranges::is_sorted(c.starts));
  // The pointers stop at the last row that could be counted: 2^31 - 4096 entries, which still fits
  // an int, whereas m * k would not.
  EXPECT_EQ(c.entries(), (m - 1) * k);
}

}  // namespace
}  // namespace zeb::test
