/*
 * Checks triangular solves by working backwards: a dense model times a known solution gives the
 * right-hand side, and the solver has to return that solution, scaled by alpha. expect_solves does
 * this for sv and sm, first into separate arrays and then in place. Further tests take pivots of
 * extreme size, row exchanges, refused memory and null arguments. The copy routine of the core is
 * replaced so that one test can record copies too large to carry out.
 */
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "tests/spblas/letters.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace {

/// Count and increments of the copies that were asked for; while this is set, none is made.
std::vector<std::array<int, 3>>* copies_seen = nullptr;

}  // namespace

// Without a list the call goes on to the core's own routine, so the other tests copy as usual.
ZEB_COPY(zeb_blas_xscopy, float, float) noexcept {
  if (copies_seen == nullptr) return ZEB_CORES_OWN(zeb_blas_xscopy)(n, x, incx, y, incy);
  copies_seen->push_back({*n, *incx, *incy});
}

namespace zeb::test {
namespace {

/// Only the elimination inside a block rounds.
template <class T>
testing::AssertionResult solved(const matrix<T>& actual, const matrix<T>& expected, meaning m) {
  return m.type == 'B' ? close(actual, expected, 50) : same(actual, expected);
}

/// Checks sv, and sm with n columns, into other arrays and in place.
template <class T>
void expect_solves(const options& letters, const sparse<T>& a, int n, T alpha) {
  const meaning m = letters.in_solve();
  const bool row_major = letters.zero_based();
  const stored_matrix<T> stored(letters.storage(), a, row_major, m.lower);
  const matrix<T> model = model_of(a, m);

  const auto solution = integer_matrix<T>(a.rows, 1, 2);
  auto x = times(model, solution);
  matrix<T> y(a.rows, 1, not_a_number<T>);
  // The order matters: the second pass writes over x, the right-hand side that both passes read.
  for (matrix<T>* result : {&y, &x}) {
    stored.sv(letters.transa(), alpha, letters.descriptor(), x.data(), result->data());
    EXPECT_TRUE(solved(*result, times(alpha, solution), m));
  }

  const auto solutions = integer_matrix<T>(a.rows, n, 3);
  auto b = in_layout(times(model, solutions), row_major);
  // The gap of 1 gives c another leading dimension than b, so a solver that mixed up the two would
  // be noticed.
  matrix<T> c(b.rows(), b.columns(), not_a_number<T>, 1);
  for (matrix<T>* result : {&c, &b}) {
    stored.sm(letters.transa(), n, alpha, letters.descriptor(), b.data(), b.ld(), result->data(),
              result->ld());
    EXPECT_TRUE(solved(*result, in_layout(times(alpha, solutions), row_major), m));
  }
}

ZEB_TYPED_SUITE(sparse_solve, all_types);

TYPED_TEST(sparse_solve, follows_every_letter_in_every_format) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(12, 12);
  in_every_format(every_word(),
                  [&](const options& letters) { expect_solves(letters, a, 15, number<T>(2, -1)); });
}

/// A single row-major column still has its leading dimension, here 2 and 4.
TYPED_TEST(sparse_solve, takes_one_or_no_column_an_empty_matrix_and_a_trivial_alpha) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(12, 12);
  in_every_format(words_of({"NT", "TD", "LU", "NU", "FC"}), [&](const options& letters) {
    expect_solves(letters, a, 1, T{1});
    // With n = 0 the zero alpha matters to sv alone, which has to replace the NaN in y by zeros.
    expect_solves(letters, a, 0, T{0});
    expect_solves(letters, sparse<T>{0, 0}, 2, T{2});
  });
}

TYPED_TEST(sparse_solve, has_a_short_form) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(12, 12);
  const auto solution = integer_matrix<T>(12, 1);
  for (const format f : formats_with_short_forms) {
    for (const std::string& word : words_of({"NntCX", "T", "LluX", "NnUX", "FC"})) {
      SCOPED_TRACE(describe(name_of(f), word));
      const auto x = times(model_of(a, options(f, word).in_solve()), solution);
      matrix<T> y(12, 1, not_a_number<T>);
      stored_matrix<T>(f, a, word[4] == 'C', false, true)
          .trsv(word[2], word[0], word[3], x.data(), y.data());
      EXPECT_TRUE(same(y, solution));
    }
  }
}

TYPED_TEST(sparse_solve, warns_and_goes_on_without_memory_for_the_rows_of_coo) {
  using T = TypeParam;
  const auto a = integer_sparse<T>(12, 12);
  for (const std::string& word : words_of({"NC", "TD", "LU", "N", "FC"})) {
    SCOPED_TRACE(word);
    const core_watch watch(core_watch::all);
    expect_solves(options(format::coo, word), a, 5, T{2});
    // Four warnings, because expect_solves calls sv twice and sm twice; sv also reports under the
    // name COOSM. The results must be right all the same.
    EXPECT_EQ(watch.warnings, std::vector<std::string>(4, +routine_name<T>("COOSM")));
  }
}

/// The block reverses the order of the rows, so it has zeros on its own diagonal.
TYPED_TEST(sparse_solve, exchanges_rows_in_a_diagonal_block_of_any_size) {
  using T = TypeParam;
  const int indx[] = {1}, ia[] = {1, 2};
  // The largest order whose square block fits in 64 KiB: for double 65536 / 8 = 8192, whose root
  // is cut to 90. A block of order 91 then needs a request for memory.
  const int largest_on_stack = static_cast<int>(std::sqrt(64 * 1024 / sizeof(T)));
  for (const int order : {largest_on_stack, largest_on_stack + 1}) {
    auto block = matrix<T>(order, order, T{0}, 0);
    block.fill([&](int i, int j) { return i + j == order - 1 ? T{2} : T{0}; });
    const auto solution = integer_matrix<T>(order, 1), x = times(block, solution);
    const int requests = refusing_each_request([&](const core_watch& watch) {
      matrix<T> y(order, 1);
      layer::bsrsv('N', 1, order, T{1}, "DLNF", block.data(), indx, ia, ia + 1, x.data(), y.data());
      // A refused request has to leave y full of NaN and give one warning, so that the failure
      // cannot pass for a solution.
      EXPECT_TRUE(same(y, watch.has_refused() ? matrix<T>(order, 1, not_a_number<T>) : solution));
      EXPECT_EQ(watch.warnings.size(), watch.has_refused() ? 1u : 0u);
    });
    EXPECT_EQ(requests, order > largest_on_stack ? 1 : 0);
  }
}

TYPED_TEST(sparse_solve, divides_by_a_skyline_diagonal_whose_square_is_out_of_range) {
  using T = TypeParam;
  // For double this is 1024 * 3 / 4 = 768. The pivots 2^768 and 2^-768 are in range, but their
  // squares 2^1536 and 2^-1536 are not, so a complex division that goes through the squared
  // modulus would fail.
  const int exponent = std::numeric_limits<real_t<T>>::max_exponent * 3 / 4;
  const auto pivot = [](int power) {
    return number<T>(std::ldexp(1, power), std::ldexp(1, power));
  };
  const sparse<T> a{3, 3, {{0, 0, pivot(exponent)}, {1, 1, pivot(0)}, {2, 2, pivot(-exponent)}}};
  expect_solves(options(format::sky, "NDLNF"), a, 2, T{1});
}

TYPED_TEST(sparse_solve, divides_by_a_pivot_whose_reciprocal_is_out_of_range) {
  using T = TypeParam;
  // For double this is 2^-1022 / 256 = 2^-1030, which is subnormal but exact, while its reciprocal
  // 2^1030 overflows to infinity. The solver therefore has to divide by the pivot and not multiply
  // by its inverse.
  const T tiny = std::numeric_limits<real_t<T>>::min() / 256;
  const sparse<T> a{2, 2, {{0, 0, tiny}, {1, 0, tiny}, {1, 1, -tiny}}};
  for (const char* letters : {"NTLNF", "TTLNF"}) {
    expect_solves(options(format::csr, letters), a, 5, T{1});
  }
}

TEST(sparse_solve_with_zero_alpha, reads_nothing_in_bsrsv_and_skyline) {
  const matrix<double> zeros(4, 1), unknown(4, 1, not_a_number<double>);
  auto y = unknown, z = unknown, c = unknown;
  // The outputs start as NaN, so the zeros prove that they were written and not just left alone.
  layer::bsrsv('N', 2, 2, 0.0, "TLNF", nullptr, nullptr, nullptr, nullptr, nullptr, y.data());
  layer::skysv('N', 4, 0.0, "TLN", nullptr, nullptr, nullptr, z.data());
  layer::skysm('N', 4, 1, 0.0, "TLN", nullptr, nullptr, nullptr, 4, c.data(), c.ld());
  for (const auto& result : {y, z, c}) EXPECT_TRUE(same(result, zeros));
}

TEST(row_major_bsrsm, solves_right_hand_sides_without_gaps) {
  const auto a = integer_sparse<double>(6, 6);
  const auto solutions = integer_matrix<double>(6, 4);
  const auto product = times(model_of(a, {.type = 'T', .lower = true}), solutions);
  matrix<double> b(4, 6, 0.0, 0), c = b;
  b.fill([&](int i, int j) { return product(j, i); });
  stored_matrix<double>(format::bsr, a, true, true).sm('N', 4, 3, "TLNC", b.data(), 4, c.data(), 4);
  EXPECT_TRUE(same(c, transposed(times(3.0, solutions))));
}

TEST(row_major_bsrsm, copies_by_columns_what_an_int_cannot_count) {
  using copies = std::vector<std::array<int, 3>>;
  const auto copies_for = [](int m) {
    copies seen;
    // Two numbers are enough although m is huge, because while copies_seen is set the copies are
    // recorded and not made.
    float b[2], c[2];
    copies_seen = &seen;
    layer::bsrsm('N', m, 2, 4, 1.0f, "DLUC", nullptr, nullptr, nullptr, nullptr, b, 2, c, 2);
    // seen is local, so the pointer to it must be cleared before the lambda returns.
    copies_seen = nullptr;
    return seen;
  };
  // Each block row holds 4 * 2 = 8 numbers. 8 * (2^28 - 1) = 2147483640 fits in an int, so one
  // copy will do. 8 * 2^28 = 2^31 does not, so each of the 2 columns is copied by itself, 2^30
  // numbers with a stride of 2.
  const int m = 1 << 28;
  EXPECT_EQ(copies_for(m - 1), (copies{{8 * (m - 1), 1, 1}}));
  EXPECT_EQ(copies_for(m), (copies{{4 * m, 2, 2}, {4 * m, 2, 2}}));
}

}  // namespace
}  // namespace zeb::test
