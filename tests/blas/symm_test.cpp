/*
 * Checks the layer's symmetric and Hermitian products against one plain OpenBLAS call, and the way
 * they are cut into kernel calls. The definitions of the double kernels carry out each call and
 * then log its sizes and beta in the shared call log. The typed tests compare results for a range
 * of shapes and thread counts; the split test runs the layer in double and compares the sorted log
 * with a table.
 */
#include <array>
#include <tuple>
#include <vector>

#include "core/openblas.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace {

/// The sizes m, n of C in one kernel call; k of a gemm, or `diagonal` for a symm; and beta.
using call = std::tuple<int, int, int, double>;
// No product has a depth of -1, so the two kinds of call cannot be confused. It also sorts a symm
// before the gemms of the same block, which is the order used in the table below.
constexpr int diagonal = -1;

zeb::test::call_log<call> calls;

}  // namespace

ZEB_SYMM(zeb_blas_xdsymm, double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xdsymm)(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  calls.add({*m, *n, diagonal, *beta});
}

ZEB_GEMM(zeb_blas_xdgemm, double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xdgemm)(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  calls.add({*m, *n, *k, *beta});
}

namespace zeb::test {
namespace {

template <class T>
struct symmetric_product {
  /// The triangle of A that is not stored holds NaN, and so does C where beta is 0.
  symmetric_product(char side_option, char uplo_option, int m, int n, T beta_value)
      : side(side_option),
        uplo(uplo_option),
        beta(beta_value),
        a(integer_matrix<T>(upper_case(side) == 'L' ? m : n, upper_case(side) == 'L' ? m : n, 1)),
        b(integer_matrix<T>(m, n, 2)),
        c(beta == T{0} ? matrix<T>(m, n, not_a_number<T>) : integer_matrix<T>(m, n, 3)) {
    // With uplo 'L', element (2, 0) has i > j and is kept, while (0, 2) becomes NaN. A routine
    // that reads the wrong triangle therefore spoils its result visibly.
    a.fill([&](int i, int j) {
      return i == j || (i > j) == (upper_case(uplo) == 'L') ? a(i, j) : not_a_number<T>;
    });
  }

  // Works on a copy of C, so one problem can be given to several routines and thread counts in
  // turn.
  matrix<T> by(const auto& routine) const {
    matrix<T> result = c;
    routine(side, uplo, c.rows(), c.columns(), number<T>(2, -1), a.data(), a.ld(), b.data(), b.ld(),
            beta, result.data(), result.ld());
    return result;
  }

  char side, uplo;
  T beta;
  matrix<T> a, b, c;
};

ZEB_TYPED_SUITE(symm, all_types);

TYPED_TEST(symm, equals_one_plain_call_by_slices_and_by_bands) {
  using T = TypeParam;
  const std::array<int, 2> sizes[] = {{102, 10}, {10, 102}, {45, 45}, {301, 150}, {6, 3},
                                      {9, 1},    {1, 1},    {0, 40},  {40, 0},    {0, 0}};
  for (const auto& [m, n] : sizes) {
    for (const char* form : {"Ll", "lU", "rL", "Ru"}) {
      for (const T beta : {number<T>(-3, 1), T{0}}) {
        SCOPED_TRACE(describe(form, m, n, "beta", beta));
        const symmetric_product<T> product(form[0], form[1], m, n, beta);
        const auto symmetric = product.by(openblas::symm), hermitian = product.by(openblas::hemm);
        on_each_thread_count([&] {
          EXPECT_TRUE(same(product.by(layer::symm), symmetric));
          EXPECT_TRUE(same(product.by(layer::hemm), hermitian));
        });
      }
    }
  }
}

TYPED_TEST(symm, is_accurate_on_random_data) {
  using T = TypeParam;
  symmetric_product<T> product('L', 'U', 400, 50, T{1});
  product.a = random_matrix<T>(400, 400, 1);
  product.b = random_matrix<T>(400, 50, 2);
  const auto expected = product.by(openblas::hemm);
  on_each_thread_count([&] { EXPECT_TRUE(close(product.by(layer::hemm), expected, 20)); });
}

TEST(symm_split, gives_the_kernels_these_blocks) {
  struct split {
    int threads;
    const char* form;
    int m, n;
    std::vector<call> expected;
  };
  // A is cut as well where B is too narrow to be shared out. In the case of 31 rows the parts are
  // 10, 10 and 11, and each part needs a symm with its own diagonal block and gemms for the rest
  // of A: 10 + 21, 10 + 10 + 11 and 11 + 20. In each part exactly one call carries beta = 5 and
  // the others 1, since C may be scaled only once. An invalid side or triangle reaches no kernel.
  const split splits[] = {
      {2, "LL", 9, 9, {{9, 4, diagonal, 5}, {9, 5, diagonal, 5}}},
      {8, "RU", 9, 9, {{4, 9, diagonal, 5}, {5, 9, diagonal, 5}}},
      {4, "LU", 7, 2, {{7, 2, diagonal, 5}}},
      {8, "RL", 3, 11, {{3, 5, diagonal, 1}, {3, 5, 6, 5}, {3, 6, diagonal, 5}, {3, 6, 5, 1}}},
      {3,
       "LL",
       31,
       2,
       {{10, 2, diagonal, 1},
        {10, 2, diagonal, 1},
        {10, 2, 10, 1},
        {10, 2, 11, 5},
        {10, 2, 21, 5},
        {11, 2, diagonal, 5},
        {11, 2, 20, 1}}},
      {8, "LL", 0, 0, {{0, 0, diagonal, 5}}},
      {2, "XL", 9, 9, {}},
      {2, "LX", 9, 8, {}},
  };
  for (const auto& [threads, form, m, n, expected] : splits) {
    SCOPED_TRACE(describe(threads, form, m, n));
    const thread_override count(threads);
    const symmetric_product<double> product(form[0], form[1], m, n, 5);
    // Threads finish in no fixed order, so the log is sorted before it is compared.
    EXPECT_EQ(calls.sorted_during([&] { product.by(layer::symm); }), expected);
  }
}

}  // namespace
}  // namespace zeb::test
