/*
 * Checks the inversion of a triangular matrix in place, against OpenBLAS and by multiplying the
 * inverse with the original. Most inputs carry NaN wherever the routine may not look, so a
 * forbidden read spoils the result and a forbidden write removes a NaN. Two double precision
 * kernels of the core are replaced by ones that log the call and forward it, which lets a test
 * read the path through the blocks.
 */
#include "zeb_core/lapack/trtri.hpp"

#include <tuple>

#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"
#include "tests/support/tuning.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"

ZEB_OPENBLAS_ALL(ZEB_TRTRI, trtri)

namespace {

/// The kernels of double precision, as "trsm L 4 2".
zeb::test::call_log<std::string> kernels;

}  // namespace

ZEB_TRTRI(zeb_lapack_dtrti2, double, double) noexcept {
  kernels.add("trti2 " + std::to_string(*n));
  ZEB_CORES_OWN(zeb_lapack_dtrti2)(uplo, diag, n, a, lda, info);
}

ZEB_TRMM(zeb_blas_xdtrsm, double, double) noexcept {
  // The text from describe ends in a space, so n can follow directly.
  kernels.add(zeb::test::describe("trsm", *side, *m) + std::to_string(*n));
  ZEB_CORES_OWN(zeb_blas_xdtrsm)(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

namespace zeb::test {
namespace {

/// Well conditioned with either diagonal, and NaN wherever nothing may be read or written.
template <class T>
matrix<T> stored_triangle(char uplo, char diag, int n) {
  auto a = random_matrix<T>(n, n);
  a.fill([&](int i, int j) {
    // Dividing by root(n), which is 10 for n = 100, keeps the sum of squares along a row from
    // growing with the order.
    if (i != j) return a(i, j) / number<T>(std::sqrt(n));
    return upper_case(diag) == 'U' ? not_a_number<T> : a(i, j) + T{3};
  });
  return triangle_of(upper_case(uplo), a, not_a_number<T>);
}

template <class T>
int invert(char uplo, char diag, matrix<T>& a) {
  int info = 77;
  layer::trtri(uplo, diag, a.rows(), a.data(), a.ld(), &info);
  return info;
}

template <class T>
void expect_inverse(char uplo, char diag, int n) {
  SCOPED_TRACE(describe(uplo, diag, n));
  auto actual = stored_triangle<T>(uplo, diag, n), expected = actual;
  int info = 0;
  openblas::trtri(uplo, diag, n, expected.data(), expected.ld(), &info);
  EXPECT_EQ(invert(uplo, diag, actual), 0);

  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      // Only NaN differs from itself. Where the reference still holds NaN the core must as well;
      // both are then set to 0, since close could not compare them.
      if (expected(i, j) == expected(i, j)) continue;
      ASSERT_NE(actual(i, j), actual(i, j)) << describe("element", i, j, "was written");
      actual(i, j) = expected(i, j) = 0;
    }
  }
  EXPECT_TRUE(close(actual, expected, 10));
}

template <class T>
void expect_each_inverse(int n) {
  for (const char uplo : {'u', 'L'}) {
    for (const char diag : {'n', 'U'}) expect_inverse<T>(uplo, diag, n);
  }
}

ZEB_TYPED_SUITE(trtri, all_types);

TYPED_TEST(trtri, agrees_with_lapack_with_and_without_a_remainder) {
  // With blocks of 12, order 48 is four whole blocks, while 13, 53 and 59 leave remainders of 1, 5
  // and 11.
  const tuned blocks(tuning{.block_size = 12});
  on_each_thread_count([] {
    for (const int n : {1, 12, 13, 48, 53, 59}) expect_each_inverse<TypeParam>(n);
  });
}

TYPED_TEST(trtri, agrees_with_lapack_at_the_cores_own_block_sizes) {
  for (const int n : {16, 17, 100, 801}) expect_each_inverse<TypeParam>(n);
}

TEST(trtri_accuracy, lasts_for_the_factor_of_a_smooth_covariance) {
  for (const int n : {60, 420}) {
    for (const char uplo : {'U', 'L'}) {
      auto covariance = matrix<double>(n, n).fill([n](int i, int j) {
        const double distance = double(i - j) / (n - 1);
        // Neighbouring columns are almost equal: for n = 420 the entries next to the diagonal are
        // about 0.9997. Without the 1e-10 on the diagonal, rounding could make the matrix
        // indefinite and potrf fail.
        return std::exp(-50 * distance * distance) + (i == j ? 1e-10 : 0);
      });
      int info = 77;
      layer::potrf(uplo, n, covariance.data(), covariance.ld(), &info);
      ASSERT_EQ(info, 0);
      const auto factor = triangle_of(uplo, covariance);
      auto inverse = factor;
      EXPECT_EQ(invert(uplo, 'N', inverse), 0);
      // The bound is on inverse times factor, in this order; for an ill-conditioned factor the
      // other product can have a different error.
      EXPECT_LT(relative_error(product('N', inverse, 'N', factor), identity<double>(n)), 1e-9)
          << describe(uplo, n);
    }
  }
}

TYPED_TEST(trtri, names_the_first_zero_on_the_diagonal_and_changes_nothing) {
  using T = TypeParam;
  auto a = stored_triangle<T>('L', 'N', 6);
  a(0, 0) = not_a_number<T>;
  // In the complex case this is i, whose real part alone is zero, so it must not count as a zero.
  // NaN before it must not either, but -0.0 does, and its position counted from 1 is 3. The later
  // zero at 5 goes unnamed.
  a(1, 1) = is_complex<T> ? number<T>(0, 1) : T{1};
  a(2, 2) = number<T>(-0.0);
  a(4, 4) = 0;
  const auto before = a;
  EXPECT_EQ(invert('L', 'N', a), 3);
  EXPECT_TRUE(same(a, before));
  // With a unit diagonal the stored one is not read, so the same matrix can be inverted.
  EXPECT_EQ(invert('L', 'U', a), 0);
}

TYPED_TEST(trtri, reports_the_first_wrong_argument) {
  using T = TypeParam;
  // Each of the first three cases has later errors as well, and only the first may be named. lda
  // must be at least 1 even for order 0.
  for (const auto& [uplo, diag, n, lda, position] : {std::tuple{'X', 'X', -1, 0, 1},
                                                     {'U', 'X', -1, 0, 2},
                                                     {'L', 'U', -1, 0, 3},
                                                     {'U', 'N', 0, 0, 5},
                                                     {'U', 'N', 3, 2, 5},
                                                     {'U', 'N', 0, 1, 0}}) {
    const core_watch watch;
    int info = 77;
    layer::trtri(uplo, diag, n, static_cast<T*>(nullptr), lda, &info);
    EXPECT_EQ(info, -position);
    EXPECT_TRUE(watch.has_reported(routine_name<T>("TRTRI"), position));
  }
}

TEST(trtri_path, follows_the_block_size) {
  using calls = std::vector<std::string>;
  const auto calls_for = [](char uplo, int n, int nb) {
    // One thread makes the order of the logged calls definite.
    const thread_override serial(1);
    const tuned blocks(tuning{.block_size = nb});
    auto a = stored_triangle<double>(uplo, 'N', n);
    return kernels.during([&] { invert(uplo, 'N', a); });
  };
  EXPECT_EQ(calls_for('U', 8, 1), calls{"trti2 8"});
  EXPECT_EQ(calls_for('U', 8, 8), calls{"trti2 8"});
  // A block size of 1, or one that reaches n, leaves everything to trti2. Otherwise a diagonal
  // block is used by trsm before trti2 overwrites it with its inverse, so these calls cannot be
  // swapped.
  EXPECT_EQ(calls_for('L', 8, 4), (calls{"trsm R 4 4", "trti2 4", "trsm L 4 4", "trti2 4"}));
  // The remainder is solved in pieces of its own order.
  EXPECT_EQ(calls_for('U', 8, 5), (calls{"trti2 5", "trsm R 3 3", "trsm R 2 3", "trti2 3"}));
  // Below the block of 5 lies a 3 x 5 part, solved as 3 and then 2 columns.
  EXPECT_EQ(calls_for('L', 8, 5), (calls{"trti2 5", "trsm L 3 3", "trsm L 3 2", "trti2 3"}));
}

TEST(trtri_offsets, may_exceed_an_int) {
  const tuned blocks(tuning{.block_size = 20});
  for (const char uplo : {'U', 'L'}) {
    // The NaNs of the unused triangle have to go, because the product below reads the whole of a.
    auto a = triangle_of(uplo, stored_triangle<float>(uplo, 'N', 70));
    wide_spaced spaced(a);
    int info = 77;
    layer::trtri(uplo, 'N', a.rows(), spaced.data(), spaced.ld(), &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(close(product('N', a, 'N', spaced.gathered()), identity<float>(70), 10));
  }
}

}  // namespace
}  // namespace zeb::test
