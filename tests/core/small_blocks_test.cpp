/// The core's own loops against OpenBLAS, for every instruction set that this processor has.

#include <atomic>
#include <thread>
#include <vector>

#include "core/openblas.hpp"
#include "tests/core/same_result.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(small_blocks, all_types);

TYPED_TEST(small_blocks, gemm) {
  using T = TypeParam;
  const int m = 3, n = 4, k = 2;
  on_each_instruction_set([&] {
    for (const char transa : {'N', 'T', 'C'}) {
      for (const char transb : {'N', 'T', 'C'}) {
        for (const T beta : {T{0}, T{1}, number<T>(2, 1)}) {
          SCOPED_TRACE(describe(transa, transb, beta));
          const auto a = integer_operand<T>(transa, m, k), b = integer_operand<T>(transb, k, n, 2);
          // With a beta of 0 the output starts as NaN. BLAS must then overwrite C without reading
          // it, so a kernel that computes 0 * C would leave NaN behind.
          expect_same_result(beta == T{0} ? matrix(m, n, not_a_number<T>) : integer_matrix<T>(m, n),
                             core::gemm, openblas::gemm, [&](auto gemm, matrix<T>& c) {
                               gemm(transa, transb, m, n, k, number<T>(3, -2), a.data(), a.ld(),
                                    b.data(), b.ld(), beta, c.data(), c.ld());
                             });
        }
      }
    }
  });
}

template <class T>
void expect_same_narrow_gemm() {
  // Both long dimensions are odd, so blocks of an even size leave a remainder in the rows and in
  // the inner dimension, while n stays at 7 columns.
  const int m = 403, n = 7, k = 389;
  const auto b = integer_matrix<T>(k, n, 2);
  on_each_instruction_set([&] {
    for (const char transa : {'N', 'T', 'C'}) {
      const auto a = integer_operand<T>(transa, m, k);
      for (const T beta : {T{0}, T{-2}}) {
        SCOPED_TRACE(describe(transa, beta));
        expect_same_result(beta == T{0} ? matrix(m, n, not_a_number<T>) : integer_matrix<T>(m, n),
                           core::gemm, openblas::gemm, [&](auto gemm, matrix<T>& c) {
                             gemm(transa, 'N', m, n, k, T{3}, a.data(), a.ld(), b.data(), b.ld(),
                                  beta, c.data(), c.ld());
                           });
      }
    }
  });
}

TEST(kernels, real_gemm_with_few_columns_goes_by_slices) {
  expect_same_narrow_gemm<float>();
  expect_same_narrow_gemm<double>();
}

TYPED_TEST(small_blocks, gemm_reads_no_factor_when_alpha_is_zero) {
  using T = TypeParam;
  for (const int n : {2, 20}) {
    // Both factors are NaN, so any product with them would spoil C even after multiplication by 0.
    // What remains is beta * C = 2 * 3 = 6.
    const matrix a(n, n, not_a_number<T>);
    matrix c(n, n, T{3});
    core::gemm('N', 'N', n, n, n, T{0}, a.data(), a.ld(), a.data(), a.ld(), T{2}, c.data(), c.ld());
    EXPECT_TRUE(same(c, matrix(n, n, T{6})));
  }
}

TYPED_TEST(small_blocks, syrk_and_herk) {
  using T = TypeParam;
  // Alpha also sets the type of beta, which is twice as large: herk needs real scalars and gets -2
  // and -4, while syrk takes them in T. The letter in turned is the form besides 'N' that is tried
  // for each routine.
  const auto compare = [](auto ours, auto theirs, char turned, auto alpha, int n, int k) {
    for (const char uplo : {'U', 'L'}) {
      for (const char trans : {'N', turned}) {
        SCOPED_TRACE(describe(uplo, trans, turned, n, k));
        const auto a = integer_operand<T>(trans, n, k);
        expect_same_result(integer_matrix<T>(n, n, 2), ours, theirs, [&](auto update, auto& c) {
          update(uplo, trans, n, k, alpha, a.data(), a.ld(), alpha + alpha, c.data(), c.ld());
        });
      }
    }
  };
  on_each_instruction_set([&] {
    for (const auto& [n, k] : {std::pair{3, 4}, {16, 16}, {37, 128}}) {
      compare(core::syrk, openblas::syrk, 'T', number<T>(2, -1), n, k);
      compare(core::herk, openblas::herk, adjoint<T>, real_t<T>{-2}, n, k);
    }
  });
}

TYPED_TEST(small_blocks, trmm_and_trsm) {
  on_each_instruction_set([] {
    // The first number is the order of the triangle, the second the other dimension of the block
    // it acts on. Four forms, three transpositions and two kinds of diagonal make 24 calls for
    // each pair.
    for (const auto& [order, others] : {std::pair{1, 1}, {4, 3}, {23, 35}, {128, 5}, {275, 9}}) {
      for (const char* form : {"LU", "LL", "RU", "RL"}) {
        for (const char trans : {'N', 'T', 'C'}) {
          expect_product_and_solve<TypeParam>(form[0], form[1], trans, 'N', order, others);
          expect_product_and_solve<TypeParam>(form[0], form[1], trans, 'U', order, others);
        }
      }
    }
  });
}

template <class T>
void expect_same_hemv(char uplo, int n, int incx, int incy, T beta) {
  SCOPED_TRACE(describe(uplo, n, incx, incy, beta));
  const auto a = only_triangle(integer_matrix<T>(n, n), uplo);
  // A vector of n * |increment| elements covers the 1 + (n - 1) * |increment| that BLAS touches:
  // 14 stored and 13 spanned for n = 7 and an increment of -2. With a negative increment BLAS
  // starts at the far end by itself, so the start of the storage is passed either way.
  const auto x = integer_matrix<T>(n * std::abs(incx), 1, 2);
  const matrix y(n * std::abs(incy), 1, beta == T{0} ? not_a_number<T> : number<T>(1, 3));
  expect_same_result(y, core::hemv, openblas::hemv, [&](auto hemv, matrix<T>& result) {
    hemv(uplo, n, number<T>(3, 1), a.data(), a.ld(), x.data(), incx, beta, result.data(), incy);
  });
}

// For real types hemv computes what symv does, so one helper serves both names. The increments
// cover adjacent elements, a reversed x with gaps in both vectors, and a reversed y.
TYPED_TEST(small_blocks, symv_and_hemv) {
  using T = TypeParam;
  on_each_instruction_set([] {
    for (const int n : {1, 2, 7, 16, 71}) {
      for (const char uplo : {'U', 'L'}) {
        for (const T beta : {T{0}, number<T>(2, 1)}) {
          expect_same_hemv(uplo, n, 1, 1, beta);
          expect_same_hemv(uplo, n, -2, 3, beta);
          expect_same_hemv(uplo, n, 1, -1, beta);
        }
      }
    }
  });
}

// The serial build of OpenBLAS fails this, and so would two calls that share a work buffer.
TEST(kernels, give_exact_results_to_many_threads_at_once) {
  using T = zeb_complex_float;
  const int n = 24;
  std::atomic<int> wrong = 0;
  const auto multiply_and_solve = [&](int seed) {
    const auto a = integer_matrix<T>(n, n, seed), x = integer_matrix<T>(n, n, seed + 100);
    auto u = a;
    // Spells out the triangle that trsm is to see in a: the part above the diagonal, ones on it
    // and zeros below. As trsm gets a itself, it has to ignore the stored diagonal and the lower
    // half for b to return to x.
    u.fill([&](int i, int j) { return i < j ? a(i, j) : T(i == j); });
    for (int round = 0; round < 1000; ++round) {
      matrix<T> b(n, n);
      core::gemm('N', 'N', n, n, n, T{1}, u.data(), u.ld(), x.data(), x.ld(), T{0}, b.data(),
                 b.ld());
      core::trsm('L', 'U', 'N', 'U', n, n, T{1}, a.data(), a.ld(), b.data(), b.ld());
      // Integers that fit a float and a unit diagonal leave nothing to round, so the solution must
      // equal x exactly. The count is atomic because eight threads add to it.
      wrong += !same(b, x);
    }
  };
  std::vector<std::thread> threads;
  for (int seed = 0; seed < 8; ++seed) threads.emplace_back(multiply_and_solve, seed);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace zeb::test
