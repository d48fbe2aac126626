/// The drivers where 32 bits do not suffice: for offsets, and for multiples of the thread count.

#include <climits>

#include "core/openblas.hpp"
#include "tests/blas/triangular_problem.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/blas.hpp"

namespace zeb::test {
namespace {

/// Compares call(routine, a, b, c) of the layer on wide-spaced copies with the same call of
/// OpenBLAS on the matrices themselves.
template <class T>
void expect_same_when_wide(auto ours, auto theirs, const matrix<T>& a, const matrix<T>& b,
                           const matrix<T>& c, auto call) {
  // The routine writes into its last operand, so the reference result is built in a copy and
  // serves for all thread counts.
  matrix<T> expected = c;
  call(theirs, a, b, expected);
  // Even twice INT_MAX does not fit an int, so a share worked out as a multiple of the thread
  // count needs wider arithmetic.
  for (const int threads : {1, 8, INT_MAX}) {
    SCOPED_TRACE(describe(threads, "threads"));
    const thread_override count(threads);
    // Fresh copies each time, because the call before has overwritten its last operand.
    wide_spaced<T> wide_a(a), wide_b(b), wide_c(c);
    call(ours, wide_a, wide_b, wide_c);
    EXPECT_TRUE(same(wide_c.gathered(), expected));
  }
}

template <class T>
void expect_gemm(char transa, char transb, int m, int n, int k, T beta) {
  SCOPED_TRACE(describe(transa, transb, m, n, k, beta));
  // The operands keep a depth of at least 2, so that they have elements even in the case k = 0,
  // where the call itself still gets k.
  expect_same_when_wide(layer::gemm, openblas::gemm,
                        integer_operand<T>(transa, m, std::max(k, 2), 1),
                        integer_operand<T>(transb, std::max(k, 2), n, 2),
                        integer_matrix<T>(m, n, 3), [&](auto gemm, auto& a, auto& b, auto& c) {
                          gemm(transa, transb, m, n, k, T{2}, a.data(), a.ld(), b.data(), b.ld(),
                               beta, c.data(), c.ld());
                        });
}

using types = testing::Types<float, zeb_complex_double>;
ZEB_TYPED_SUITE(wide_offsets, types);

TYPED_TEST(wide_offsets, gemm) {
  using T = TypeParam;
  for (const char transa : {'N', 'T'}) {
    for (const char transb : {'N', 'T'}) {
      expect_gemm(transa, transb, 35, 17, 150, T{-1});
      // Without depth and with beta = 0, all that is left is to clear C.
      expect_gemm(transa, transb, 35, 17, 0, T{0});
      expect_gemm(transa, transb, 64, 64, 700, T{0});
    }
  }
}

TYPED_TEST(wide_offsets, symm) {
  using T = TypeParam;
  const int m = 48, n = 20;
  for (const char side : {'L', 'R'}) {
    // A is square and has the order of the side of C on which it stands.
    const int order = side == 'L' ? m : n;
    expect_same_when_wide(
        layer::symm, openblas::symm, integer_matrix<T>(order, order, 1), integer_matrix<T>(m, n, 2),
        integer_matrix<T>(m, n, 3), [&](auto symm, auto& a, auto& b, auto& c) {
          symm(side, 'L', m, n, T{2}, a.data(), a.ld(), b.data(), b.ld(), T{-1}, c.data(), c.ld());
        });
  }
}

TYPED_TEST(wide_offsets, trmm_and_trsm) {
  using T = TypeParam;
  for (const triangular_form form : {triangular_form{'L', 'U', 'T', 'N'}, {'R', 'L', 'N', 'U'}}) {
    SCOPED_TRACE(form.name());
    const triangular_problem<T> problem(form, 520, 20);
    // These routines work in place, so B goes in as the last operand, the one that is compared.
    // The third is unused and merely fills the common signature.
    const auto call = [&](auto routine, auto& a, auto&, auto& b) {
      routine(form.side, form.uplo, form.transa, form.diag, problem.m, problem.n, T{1}, a.data(),
              a.ld(), b.data(), b.ld());
    };
    // The product starts from X and the solve from B, so each has an integer result that can be
    // compared exactly.
    expect_same_when_wide(layer::trmm, openblas::trmm, problem.a, problem.x, problem.x, call);
    expect_same_when_wide(layer::trsm, openblas::trsm, problem.a, problem.b, problem.b, call);
  }
}

TYPED_TEST(wide_offsets, gemv_into_a_row) {
  using T = TypeParam;
  const int m = 100, n = 300;
  // Each vector is a matrix with a single row, so its elements are ld() apart and ld() serves as
  // the increment. Spacing the matrices widely thus makes the increments of x and y large too.
  // With 'T', x has m elements and y has n.
  expect_same_when_wide(
      layer::gemv, openblas::gemv, integer_matrix<T>(m, n, 1), integer_matrix<T>(1, m, 2),
      integer_matrix<T>(1, n, 3), [&](auto gemv, auto& a, auto& x, auto& y) {
        gemv('T', m, n, T{2}, a.data(), a.ld(), x.data(), x.ld(), T{-1}, y.data(), y.ld());
      });
}

}  // namespace
}  // namespace zeb::test
