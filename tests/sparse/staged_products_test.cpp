/// spmm, sypr and syrk on handles.

#include <functional>

#include "tests/sparse/products.hpp"

namespace zeb::test {
namespace {

// As run_sequence checks, count leaves a result without own_record, and pattern adds the record
// but no values, except in syrk, which computes them at once. Finish supplies the values after
// either.
constexpr int full = ZEB_SPARSE_STAGE_FULL, count = ZEB_SPARSE_STAGE_COUNT;
constexpr int finish = ZEB_SPARSE_STAGE_FINISH, pattern = ZEB_SPARSE_STAGE_PATTERN;
constexpr int finish_pattern = ZEB_SPARSE_STAGE_FINISH_PATTERN;

constexpr sparse_matrix_descr hermitian(int fill, int diag = ZEB_SPARSE_NON_UNIT) {
  return {ZEB_SPARSE_HERMITIAN, fill, diag};
}

/// Forms a product by one request.
using product = std::function<int(int request, sparse_matrix_handle** c)>;

/// What a product must give.
template <class T>
struct expectation {
  // In single entries, while `terms` has one element for each block. Their row counts differ by
  // the block size.
  matrix<T> values;
  /// Above 0 for the entries or blocks that are stored.
  matrix<double> terms;
};

template <class T>
expectation<T> upper_part(expectation<T> whole) {
  // The block size follows from the two row counts: 6 rows of values over 3 rows of terms give 2.
  // Without rows it is 1, which avoids a division by zero.
  const int size = whole.terms.rows() > 0 ? whole.values.rows() / whole.terms.rows() : 1;
  // Whole diagonal blocks stay. With size 2, entry (1, 0) is kept although it is below the
  // diagonal, and (2, 1) is cleared.
  whole.values.fill([&](int i, int j) { return i / size <= j / size ? whole.values(i, j) : T{0}; });
  whole.terms.fill([&](int i, int j) { return i <= j ? whole.terms(i, j) : 0; });
  return whole;
}

template <class T>
expectation<T> spmm_of(const operand<T>& a, const operand<T>& b) {
  // The product of the counts says how many terms meet in each place. It stays above 0 where the
  // values cancel, and such an entry must still be stored.
  return {times(a.dense, b.dense), times(entry_counts(a), entry_counts(b))};
}

/// M B M^H, where M is A or A^H.
template <class T>
expectation<T> between(int operation, const operand<T>& a, const expectation<T>& b) {
  const matrix<T> m = operation == plain ? a.dense : transposed(a.dense, true);
  const matrix<double> entries = applied(operation, entry_counts(a));
  // Only the values are conjugated, as counts are real. The full product is formed first and its
  // lower part dropped, since these routines store only the upper one.
  return upper_part<T>({times(times(m, b.values), transposed(m, true)),
                        times(times(entries, b.terms), transposed(entries))});
}

template <class T>
expectation<T> syrk_of(int operation, const operand<T>& a) {
  // The identity stands between M and M^H, so its order is the number of columns of M. That is the
  // columns of A when plain, else the rows of A.
  const int blocks = operation == plain ? record_of(a).cols : record_of(a).rows;
  const int order = blocks * record_of(a).block_size;
  const auto identity = [](int i, int j) { return i == j; };
  return between<T>(
      operation, a,
      {matrix<T>(order, order).fill(identity), matrix<double>(blocks, blocks).fill(identity)});
}

template <class T>
expectation<T> sypr_of(int operation, const operand<T>& a, sparse_matrix_handle* b,
                       sparse_matrix_descr descr) {
  // Only fill matters for the pattern of B. The type and diag of descr affect the values, so the
  // counts are mirrored as hermitian with a unit diagonal for every descriptor.
  const sparse_matrix_descr pattern_descr = hermitian(descr.fill, ZEB_SPARSE_UNIT);
  return between<T>(
      operation, a,
      {mirrored(image_of<T>(b), descr, true), mirrored(entry_counts(b), pattern_descr, true)});
}

/// It has the Boolean product's entries, each once.
template <class T>
void expect_result(const handle& c, const expectation<T>& expected) {
  // Turns the counts into 0 and 1: three terms in one place must give one entry. An entry stored
  // twice would count as 2 in the result and fail.
  matrix<double> once = expected.terms;
  EXPECT_TRUE(same(entry_counts(c), once.fill([&](int i, int j) { return once(i, j) > 0; })));
  EXPECT_TRUE(same(image_of<T>(c), expected.values));
}

/// The same arrays on any number of threads, in one stage or with the values in a second one.
template <class T>
void expect_product(const product& multiply, const expectation<T>& expected,
                    sparse_matrix_handle* a, sparse_matrix_handle* b) {
  // Formed on the number of threads that the caller has set. It is the reference for the runs on
  // fewer threads below.
  handle first;
  ASSERT_EQ(multiply(full, first.out()), ZEB_SPARSE_OK);
  expect_result(first, expected);
  EXPECT_TRUE(has_common_form(first, a, b));
  for (const int threads : {1, 3}) {
    const thread_override fewer(threads);
    handle c;
    // One thread makes everything in one stage, three threads stop at the pattern. The second
    // stage then gets the same handle and fills in the values.
    ASSERT_EQ(multiply(threads == 1 ? full : pattern, c.anew()), ZEB_SPARSE_OK);
    if (threads != 1) {
      ASSERT_EQ(multiply(finish, c.out()), ZEB_SPARSE_OK);
    }
    // Compares the stored arrays themselves and not only the matrix they stand for, so the order
    // of entries within a row may not depend on threads or stages.
    EXPECT_TRUE(arrays_of<T>(c) == arrays_of<T>(first)) << threads << " threads";
  }
}

ZEB_TYPED_SUITE(staged_product, all_types);

TYPED_TEST(staged_product, spmm_on_every_pair_of_forms) {
  using T = TypeParam;
  const thread_override threads(8);
  for_each_pair_of_forms([&](const storage_form& left, const storage_form& right) {
    // Rows, inner size and columns all differ, so a mix-up of two dimensions cannot go unnoticed.
    const operand<T> a(left, 10, 13, 1), b(right, 13, 9, 2);
    expect_product<T>([&](int request, auto c) { return zeb_sparse_spmm_i4(a, b, request, c); },
                      spmm_of(a, b), a, b);
  });
}

TYPED_TEST(staged_product, syrk_on_every_form) {
  using T = TypeParam;
  const thread_override threads(8);
  for (const storage_form& stored : product_forms()) {
    const operand<T> a(stored, 7, 12, 1);
    for (const int operation : operations) {
      SCOPED_TRACE(describe(stored, "operation", operation));
      expect_product<T>(
          [&](int request, auto c) { return zeb_sparse_syrk_i4(operation, a, request, c); },
          syrk_of(operation, a), a, a);
    }
  }
}

/// One handle of B serves all descriptors in turn, so none may get the expansion of another.
TYPED_TEST(staged_product, sypr_on_every_pair_of_forms) {
  using T = TypeParam;
  const thread_override threads(8);
  // Triangular and symmetric descriptors are accepted as well. Fill and diag vary along with the
  // type, so each one asks for a different full matrix from the same stored B.
  const sparse_matrix_descr descriptors[] = {
      hermitian(ZEB_SPARSE_UPPER),
      hermitian(ZEB_SPARSE_LOWER, ZEB_SPARSE_UNIT),
      {ZEB_SPARSE_TRIANGULAR, ZEB_SPARSE_UPPER, ZEB_SPARSE_UNIT},
      {ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_LOWER, ZEB_SPARSE_NON_UNIT}};
  int turn = 0;
  for_each_pair_of_forms([&](const storage_form& left, const storage_form& right) {
    const operand<T> b(right, 7, 7, 2);
    for (const sparse_matrix_descr descr : descriptors) {
      // Four descriptors against three operations: the first descriptor meets operations 0, 1 and
      // 2 on the first three pairs of forms. After twelve turns every descriptor has met every
      // operation.
      const int operation = operations[turn++ % 3];
      SCOPED_TRACE(describe("operation", operation, "fill", descr.fill, "diag", descr.diag));
      // M needs 7 columns to fit B, so the shape of A itself depends on the operation.
      const operand<T> a = operand_for<T>(operation, left, 5, 7, 1);
      expect_product<T>(
          [&](int request, auto c) {
            return zeb_sparse_sypr_i4(operation, a, b, descr, request, c);
          },
          sypr_of(operation, a, b, descr), a, b);
    }
  });
}

using complex = zeb_complex_double;

/// The three products of two square operands.
struct three_products {
  explicit three_products(const storage_form& stored, int order = 9)
      : a(stored, order, order, 1), b(stored, order, order, 2) {}

  /// With more entries than those have.
  static three_products with_more_entries() {
    return {integer_sparse<complex>(9, 9, 1), integer_sparse<complex>(9, 9, 2)};
  }

  // Kind 0 is A B, kind 1 is A B A^H with B given by its lower half, and kind 2 is A A^H, which
  // leaves b unused. The numbers must agree with those in expected().
  int multiply(int kind, int request, sparse_matrix_handle** c) const {
    if (kind == 0) return zeb_sparse_spmm_i4(a, b, request, c);
    if (kind == 1) return zeb_sparse_sypr_i4(plain, a, b, hermitian(ZEB_SPARSE_LOWER), request, c);
    return zeb_sparse_syrk_i4(plain, a, request, c);
  }

  expectation<complex> expected(int kind) const {
    if (kind == 0) return spmm_of(a, b);
    return kind == 1 ? sypr_of(plain, a, b, hermitian(ZEB_SPARSE_LOWER)) : syrk_of(plain, a);
  }

  operand<complex> a, b;

 private:
  three_products(const sparse<complex>& left, const sparse<complex>& right)
      : a(left, csr_form), b(right, csr_form) {}
};

/// In a sequence of requests: C is sorted.
constexpr int order = 0;

// Each sequence starts with a request that needs no earlier result. The later ones skip the
// pattern stage, sort in between, repeat finish, or go back from a full result to its pattern.
const std::vector<int> sequences[] = {{full},
                                      {count, finish},
                                      {count, finish_pattern, finish},
                                      {pattern, order, finish},
                                      {full, order, finish, finish},
                                      {full, finish_pattern, finish}};

/// Stops at the first failure.
int run_sequence(const three_products& x, int kind, const std::vector<int>& requests, handle& c) {
  for (const int request : requests) {
    const int result =
        request == order ? zeb_sparse_order_i4(c) : x.multiply(kind, request, c.out());
    if (result != ZEB_SPARSE_OK) return result;
    if (request == order) continue;
    // In {full, finish_pattern, finish} the middle step must leave spmm and sypr without values
    // again. Syrk has values after every request but count.
    const bool has_values = request == full || request == finish || (kind == 2 && request != count);
    EXPECT_EQ(c->own_record != nullptr, request != count);
    EXPECT_EQ(zeb::sparse::has_values(*c.get()), has_values);
  }
  return ZEB_SPARSE_OK;
}

TEST(stages, every_sequence_gives_the_product_or_fails_cleanly) {
  const thread_override threads(3);
  for (const storage_form& stored : {csr_form, bsr_form(2)}) {
    for (int kind = 0; kind < 3; ++kind) {
      // Computed outside the refusals, so the model gets all the memory it needs. The operands
      // come from fixed seeds and equal those built anew in each pass.
      const expectation<complex> expected = three_products(stored).expected(kind);
      for (const std::vector<int>& requests : sequences) {
        SCOPED_TRACE(describe(stored, "product", kind, testing::PrintToString(requests)));
        refusing_each_request([&](const core_watch& watch) {
          const three_products x(stored);
          // The refusal hit the construction of the operands, so there is no product to check.
          if (watch.has_refused()) return;
          handle c;
          const int result = run_sequence(x, kind, requests, c);
          if (result != ZEB_SPARSE_OK) {
            // Sypr first expands B to a full matrix, and memory refused there is reported as
            // FAILED instead of NO_MEMORY.
            const bool is_expansion = kind == 1 && result == ZEB_SPARSE_FAILED;
            EXPECT_TRUE(watch.has_refused() && (result == ZEB_SPARSE_NO_MEMORY || is_expansion));
            EXPECT_EQ(c.get(), nullptr);
            // The operands must have survived the failure: the same ones now give the product in
            // one go, and the check below applies to either outcome.
            ASSERT_EQ(x.multiply(kind, full, c.anew()), ZEB_SPARSE_OK);
          }
          expect_result(c, expected);
        });
      }
    }
  }
}

TEST(stages, finish_keeps_an_ordered_pattern_and_takes_new_values) {
  for (const int kind : {0, 1}) {
    const three_products first(csr_form), doubled(csr_form);
    const auto& record = record_of(doubled.a);
    // Both sets have equal operands until this doubles the stored values of one A in place. The
    // pattern stays, so finish may use it on a result of the other set.
    for (int e = 0; e < record.nnz; ++e) record.values.as<complex>()[e] *= 2;

    handle c;
    ASSERT_EQ(run_sequence(first, kind, {full, order}, c), ZEB_SPARSE_OK);
    // Leaves a transposed copy in the handle, which goes stale once the values change. Finish has
    // to drop it, as the last check of the loop demands.
    ASSERT_EQ(zeb_sparse_transposeMatrix_i4(c, ZEB_SPARSE_TRANSPOSED), ZEB_SPARSE_OK);
    auto expected = arrays_of<complex>(c);
    // A B is linear in A and doubles. A B A^H holds A twice, so it grows by 2 * 2 = 4.
    for (complex& value : expected.values) value *= kind == 0 ? 2 : 4;

    ASSERT_EQ(doubled.multiply(kind, finish, c.out()), ZEB_SPARSE_OK);
    // The expected arrays were taken after sorting, so finish must put each new value where its
    // column now stands and not where the first stage had it.
    EXPECT_TRUE(arrays_of<complex>(c) == expected);
    EXPECT_EQ(c->transposed_record, nullptr);
  }
}

/// Among the samples are matrices with empty rows, without entries and without rows.
TEST(staged_products, serve_every_sample_matrix) {
  const sparse_matrix_descr descr = hermitian(ZEB_SPARSE_UPPER, ZEB_SPARSE_UNIT);
  for_each_sample<complex>([&](const sparse<complex>& model, const storage_form& stored) {
    if (stored.format != sparse_format::csr && stored.format != sparse_format::bsr) return;
    // The transposed matrix fits A on both sides, whatever its shape. Forming both products also
    // turns the empty rows of a sample into empty columns.
    const operand<complex> a(model, stored), at(transposed(model), stored);
    const operand<complex> b(stored, a->cols, a->cols, 1);
    const auto multiply = [](const operand<complex>& x, const operand<complex>& y) {
      expect_product<complex>(
          [&](int request, auto c) { return zeb_sparse_spmm_i4(x, y, request, c); }, spmm_of(x, y),
          x, y);
      expect_product<complex>(
          [&](int request, auto c) { return zeb_sparse_syrk_i4(plain, x, request, c); },
          syrk_of(plain, x), x, x);
    };
    multiply(a, at);
    multiply(at, a);
    expect_product<complex>(
        [&](int request, auto c) { return zeb_sparse_sypr_i4(plain, a, b, descr, request, c); },
        sypr_of(plain, a, b, descr), a, b);
  });
}

TEST(stages, patterns_need_no_values) {
  const wrong_operands x;
  handle c;
  ASSERT_EQ(zeb_sparse_spmm_i4(x.pattern, x.pattern, pattern, c.anew()), ZEB_SPARSE_OK);
  // The values come from other operands than the pattern did: x.pattern has none, and x.square
  // supplies them in this second stage.
  ASSERT_EQ(zeb_sparse_spmm_i4(x.square, x.square, finish, c.out()), ZEB_SPARSE_OK);
  expect_result(c, spmm_of(x.square, x.square));
  EXPECT_EQ(zeb_sparse_sypr_i4(plain, x.pattern, x.square, hermitian(ZEB_SPARSE_UPPER), pattern,
                               c.anew()),
            ZEB_SPARSE_OK);
  EXPECT_EQ(zeb_sparse_syrk_i4(plain, x.pattern, count, c.anew()), ZEB_SPARSE_OK);
  // Counting needs no values, but the pattern stage of syrk already computes them, so an operand
  // without values stops it there.
  EXPECT_EQ(zeb_sparse_syrk_i4(plain, x.pattern, pattern, c.anew()), ZEB_SPARSE_UNSUPPORTED);
}

TEST(stages, wrong_operands_give_their_status) {
  const wrong_operands x;
  const sparse_matrix_descr upper = hermitian(ZEB_SPARSE_UPPER);
  const auto status_of = [&](auto entry, auto... arguments) {
    // The output starts as a valid pointer, so a null afterwards was set by the failing call. It
    // is a copy, and x.square itself remains usable for the next cases.
    sparse_matrix_handle* c = x.square;
    const int result = entry(arguments..., &c);
    EXPECT_EQ(c, nullptr);
    return result;
  };
  const auto spmm = [&](sparse_matrix_handle* a, sparse_matrix_handle* b, int request = full) {
    return status_of(zeb_sparse_spmm_i4, a, b, request);
  };
  const auto sypr = [&](sparse_matrix_handle* a, sparse_matrix_handle* b,
                        sparse_matrix_descr descr) {
    return status_of(zeb_sparse_sypr_i4, plain, a, b, descr, full);
  };
  EXPECT_EQ(spmm(nullptr, x.square), ZEB_SPARSE_NULL_ARGUMENT);
  // Called directly, as status_of always supplies a place for the result.
  EXPECT_EQ(zeb_sparse_spmm_i4(x.square, x.square, full, nullptr), ZEB_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(spmm(x.square, x.square, 95), ZEB_SPARSE_INVALID);
  EXPECT_EQ(spmm(x.wide, x.square), ZEB_SPARSE_INVALID);
  // The left operand comes from a count alone and has no entries to multiply yet.
  EXPECT_EQ(spmm(x.counted, x.square), ZEB_SPARSE_FAILED);
  EXPECT_EQ(status_of(zeb_sparse_syrk_i4, 13, x.square.get(), full), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sypr(x.square, x.wide, upper), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sypr(x.square, x.square, {ZEB_SPARSE_DIAGONAL, 0, upper.diag}), ZEB_SPARSE_INVALID);
  EXPECT_EQ(sypr(x.square, x.square, {ZEB_SPARSE_GENERAL, upper.fill, upper.diag}),
            ZEB_SPARSE_UNSUPPORTED);
  EXPECT_EQ(sypr(x.square, x.square, hermitian(ZEB_SPARSE_FULL)), ZEB_SPARSE_UNSUPPORTED);
  for (const auto& [a, b] : x.unsupported_pairs()) {
    EXPECT_EQ(spmm(a, b), ZEB_SPARSE_UNSUPPORTED);
    EXPECT_EQ(sypr(a, b, upper), ZEB_SPARSE_UNSUPPORTED);
  }
}

TEST(stages, an_earlier_result_that_does_not_fit_is_left_as_it_was) {
  const wrong_operands x;
  const operand<double> borrowing(csr_form, 4, 4, 1);
  handle none, square, wide;
  ASSERT_EQ(zeb_sparse_spmm_i4(x.square, x.square, full, square.out()), ZEB_SPARSE_OK);
  ASSERT_EQ(zeb_sparse_spmm_i4(x.square, x.wide, count, wide.out()), ZEB_SPARSE_OK);
  // Finish builds on an earlier result, so an empty handle counts as a missing argument here.
  EXPECT_EQ(zeb_sparse_spmm_i4(x.square, x.square, finish, none.out()), ZEB_SPARSE_NULL_ARGUMENT);
  // The first is also the right operand of the call below, the second has another shape and is
  // only counted, and the third is no result of a product.
  for (sparse_matrix_handle* const earlier : {square.get(), wide.get(), borrowing.get()}) {
    sparse_matrix_handle* c = earlier;
    EXPECT_EQ(zeb_sparse_spmm_i4(x.square, square, finish, &c), ZEB_SPARSE_INVALID);
    // A result refused as unfit stays with the caller, while failures in a first stage set the
    // pointer to null.
    EXPECT_EQ(c, earlier);
  }
  // Not only the pointer but also the contents must have outlived the refusals.
  expect_result(square, spmm_of(x.square, x.square));
}

/// Otherwise the later stage would write beyond the rows that the earlier one has counted.
TEST(stages, a_later_stage_is_of_the_same_product_and_of_as_many_entries) {
  const three_products x(csr_form), fuller = three_products::with_more_entries();
  for (const int request : {count, pattern, full}) {
    for (int kind = 0; kind < 3; ++kind) {
      handle c;
      ASSERT_EQ(x.multiply(kind, request, c.out()), ZEB_SPARSE_OK);
      const sparse_matrix_handle* const earlier = c.get();
      for (int other = 0; other < 3; ++other) {
        SCOPED_TRACE(describe("request", request, "product", kind, "then", other));
        // For the same product the operands are swapped for fuller ones, for another product they
        // stay the same. Each way only one thing is wrong.
        const three_products& operands = other == kind ? fuller : x;
        EXPECT_EQ(operands.multiply(other, finish, c.out()), ZEB_SPARSE_INVALID);
        EXPECT_EQ(c.get(), earlier);
      }
      // After three refusals the earlier stage must still be intact enough to be finished by the
      // operands it came from.
      EXPECT_EQ(x.multiply(kind, finish, c.out()), ZEB_SPARSE_OK);
      expect_result(c, x.expected(kind));
    }
  }
  // A sum of the same shape as the product. Finish must still refuse it, since it was not made by
  // spmm.
  handle sum;
  ASSERT_EQ(zeb_sparse_z_add_i4(plain, x.a, 1, x.b, sum.out()), ZEB_SPARSE_OK);
  EXPECT_EQ(x.multiply(0, finish, sum.out()), ZEB_SPARSE_INVALID);
}

TEST(stages, more_entries_than_an_int_counts_are_refused) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "two billion terms take too long here";
#endif
  // The smallest n whose square exceeds an int: 46341 * 46341 = 2147488281, above 2147483647. A
  // column times a row fills all n * n places from only 2 * n stored entries.
  constexpr int n = 46341;
  csr_matrix<> column{n, 1}, row{1, n};
  for (int i = 0; i < n; ++i) {
    column.append(0, 1);
    column.end_row();
    row.append(i, 1);
  }
  row.end_row();
  handle c;
  EXPECT_EQ(zeb_sparse_spmm_i4(handle_of(column), handle_of(row), count, c.anew()),
            ZEB_SPARSE_NO_MEMORY);
}

TEST(sypr, a_second_level_takes_the_unsorted_result_of_the_first) {
  const sparse_matrix_descr upper = hermitian(ZEB_SPARSE_UPPER);
  const int operation = ZEB_SPARSE_CONJUGATE_TRANSPOSED;
  for (const storage_form& stored : {csr_form, bsr_form(3)}) {
    const operand<complex> b(stored, 16, 16, 1), p(stored, 16, 9, 2), q(stored, 9, 4, 3);
    handle first, second;
    ASSERT_EQ(zeb_sparse_sypr_i4(operation, p, b, upper, full, first.out()), ZEB_SPARSE_OK);
    // The first result goes in unsorted and holds only its upper part, which is why the same
    // descriptor fits it. The sizes go from 16 to 9 to 4.
    ASSERT_EQ(zeb_sparse_sypr_i4(operation, q, first, upper, full, second.out()), ZEB_SPARSE_OK);
    expect_result(second, sypr_of(operation, q, first, upper));
  }
}

TEST(sypr, a_missing_diagonal_entry_counts_only_if_it_is_not_unit) {
  csr_matrix<> only_b01{2, 2, 0, {0, 1, 1}, {1}, {5}}, identity{2, 2, 0, {0, 1, 2}, {0, 1}, {1, 1}};
  const handle a = handle_of(identity), b = handle_of(only_b01);
  handle c;
  // The second round asks for the non-unit diagonal after the unit one has succeeded on the same
  // B. An expansion kept from the first round must not hide the missing entries.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(zeb_sparse_sypr_i4(plain, a, b, hermitian(ZEB_SPARSE_UPPER), full, c.anew()),
              ZEB_SPARSE_INVALID);
    ASSERT_EQ(zeb_sparse_sypr_i4(plain, a, b, hermitian(ZEB_SPARSE_UPPER, ZEB_SPARSE_UNIT), full,
                                 c.anew()),
              ZEB_SPARSE_OK);
    // With the identity as A the product is the upper part of B itself: 5 at (0, 1) and the
    // assumed ones on the diagonal.
    EXPECT_TRUE(
        same(image_of<double>(c), dense_of<double>({2, 2, {{0, 0, 1}, {0, 1, 5}, {1, 1, 1}}})));
  }
}

TEST(sypr, does_not_take_the_expansion_of_a_solve) {
  const three_products x(csr_form);
  const sparse_matrix_descr lower{ZEB_SPARSE_TRIANGULAR, ZEB_SPARSE_LOWER, ZEB_SPARSE_NON_UNIT};
  // Gives B an analysis for a triangular solve. The product reads the same lower half as
  // hermitian, so taking over the triangle would lose the mirrored part.
  ASSERT_EQ(zeb_sparse_set_sv_hint_i4(x.b, plain, lower, 100), ZEB_SPARSE_OK);
  ASSERT_EQ(zeb_sparse_optimize_i4(x.b), ZEB_SPARSE_OK);
  handle c;
  ASSERT_EQ(x.multiply(1, full, c.anew()), ZEB_SPARSE_OK);
  expect_result(c, x.expected(1));
}

/// The longest rows of A and of B multiply to more than an int holds.
TEST(sypr, full_rows_need_no_more_work_memory_than_the_order_of_b) {
  // The longest rows have 50000 entries each, and their product 2500000000 is above 2147483647.
  // Work memory sized by that bound would overflow an int.
  constexpr int n = 50'000;
  csr_matrix<> ones{1, n}, arrow{n, n};
  for (int j = 0; j < n; ++j) ones.append(j, 1);
  ones.end_row();
  for (int i = 0; i < n; ++i) {
    // Row 0 is full and every other row holds just its diagonal entry, so B has only 2 * n - 1
    // stored entries.
    for (int j = i; j < (i == 0 ? n : i + 1); ++j) arrow.append(j, 1);
    arrow.end_row();
  }
  handle c;
  ASSERT_EQ(zeb_sparse_sypr_i4(plain, handle_of(ones), handle_of(arrow),
                               hermitian(ZEB_SPARSE_UPPER), full, c.anew()),
            ZEB_SPARSE_OK);
  // The product is the sum of the full B: n ones on the diagonal and n - 1 in row 0, mirrored into
  // column 0. That makes n + 2 * (n - 1) = 149998.
  EXPECT_EQ(arrays_of<double>(c).values, std::vector<double>{3 * n - 2});
}

}  // namespace
}  // namespace zeb::test
