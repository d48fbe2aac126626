/// The core's product of large blocks of doubles against OpenBLAS. The sizes leave a rest of every
/// kind: of a register, a tile, a block of rows, of the inner dimension and of the columns.

#include <utility>

#include "core/openblas.hpp"
#include "tests/core/same_result.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/blas/gemm_variants.hpp"

namespace zeb::test {
namespace {

// Seed 3 sets C apart from the factors, and a beta of 0 gets an output of NaN that the product
// must replace, not scale.
matrix<double> output_for(double beta, int m, int n) {
  return beta == 0 ? matrix(m, n, not_a_number<double>) : integer_matrix<double>(m, n, 3);
}

void expect_same_gemm(char transa, char transb, int m, int n, int k, double beta) {
  SCOPED_TRACE(describe(transa, transb, m, n, k, beta));
  const auto a = integer_operand<double>(transa, m, k),
             b = integer_operand<double>(transb, k, n, 2);
  expect_same_result(output_for(beta, m, n), core::gemm, openblas::gemm, [&](auto gemm, auto& c) {
    gemm(transa, transb, m, n, k, 3.0, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(), c.ld());
  });
}

TEST(tiled_product, gemm) {
  on_each_instruction_set([] {
    // For doubles 'C' means the same as 'T', so the last form is the one with both factors
    // transposed.
    for (const char* form : {"NN", "NT", "TN", "CC"}) {
      expect_same_gemm(form[0], form[1], 157, 43, 531, 0);
      expect_same_gemm(form[0], form[1], 56, 40, 1030, -2);
      expect_same_gemm(form[0], form[1], 149, 1029, 27, 1);
    }
  });
}

void expect_same_symm(char side, char uplo, int order, int others, double beta) {
  SCOPED_TRACE(describe(side, uplo, order, others));
  // The triangle has the size of the side on which it stands. An order of 531 with 19 others gives
  // a C of 531 by 19 on the left and of 19 by 531 on the right.
  const int m = side == 'L' ? order : others, n = side == 'L' ? others : order;
  const auto a = only_triangle(integer_matrix<double>(order, order), uplo);
  const auto b = integer_matrix<double>(m, n, 2);
  expect_same_result(output_for(beta, m, n), core::symm, openblas::symm, [&](auto symm, auto& c) {
    symm(side, uplo, m, n, 3.0, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(), c.ld());
  });
}

TEST(tiled_product, symm) {
  for (const char* form : {"LU", "LL", "RU", "RL"}) {
    expect_same_symm(form[0], form[1], 531, 19, 0);
    expect_same_symm(form[0], form[1], 101, 157, 2);
  }
}

void expect_same_rank_updates(char uplo, char trans, int n, int k, double beta) {
  SCOPED_TRACE(describe(uplo, trans, n, k));
  const auto a = integer_operand<double>(trans, n, k), b = integer_operand<double>(trans, n, k, 2);
  auto output = output_for(beta, n, n);
  // Outside the triangle that uplo names the output holds 7, so a stray write there shows in the
  // comparison. For 'L' the element (0, 1) has i < j, lies in the other triangle and becomes 7.
  // With a beta of 0 the NaN fills just the part that has to be overwritten.
  output.fill([&](int i, int j) { return i == j || (i < j) == (uplo == 'U') ? output(i, j) : 7; });
  expect_same_result(output, core::syrk, openblas::syrk, [&](auto syrk, auto& c) {
    syrk(uplo, trans, n, k, 3.0, a.data(), a.ld(), beta, c.data(), c.ld());
  });
  auto by_syrk = output, by_gemmt = output;
  openblas::syrk(uplo, trans, n, k, 3.0, a.data(), a.ld(), beta, by_syrk.data(), by_syrk.ld());
  // Here gemmt gets A as both factors with opposite transpositions, so its product is the
  // symmetric one of syrk, and OpenBLAS's syrk can serve as the reference. Both results start from
  // the same output, including the triangle that neither may touch.
  core::gemmt(uplo, trans, trans == 'N' ? 'T' : 'N', n, k, 3.0, a.data(), a.ld(), a.data(), a.ld(),
              beta, by_gemmt.data(), by_gemmt.ld());
  EXPECT_TRUE(same(by_gemmt, by_syrk));
  expect_same_result(output, core::syr2k, openblas::syr2k, [&](auto syr2k, auto& c) {
    syr2k(uplo, trans, n, k, 3.0, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(), c.ld());
  });
}

TEST(tiled_product, updates_of_a_triangle) {
  for (const char* form : {"UN", "UT", "LN", "LT"}) {
    expect_same_rank_updates(form[0], form[1], 157, 531, 0);
    expect_same_rank_updates(form[0], form[1], 301, 27, -2);
  }
  for (const char uplo : {'U', 'L'}) expect_same_rank_updates(uplo, 'N', 1029, 24, 2);
}

TEST(tiled_product, trmm_and_trsm) {
  for (const auto& [order, others] : {std::pair{101, 157}, {512, 16}, {531, 19}}) {
    for (const char* form : {"LU", "LL", "RU", "RL"}) {
      // The letters are the transposition and the kind of diagonal. With the four forms this makes
      // 16 calls for each pair of sizes.
      for (const char* triangle : {"NN", "NU", "TN", "TU"}) {
        expect_product_and_solve<double>(form[0], form[1], triangle[0], triangle[1], order, others);
      }
    }
  }
}

}  // namespace
}  // namespace zeb::test
