/*
 * Checks the compact batch routines, which work on many small matrices interleaved in packs,
 * against results computed one matrix at a time. The helpers build ordinary matrices, pack them,
 * run one routine on the whole batch, unpack the result and compare it matrix by matrix. Three
 * functions of the core are replaced for this: processor detection can be made to answer with a
 * chosen code, and two kernels note how many matrices they were given. Both pieces of state are
 * global, so a test that pretends a processor has to reset it, and a noted count has to be read
 * before the next kernel call.
 */
#include "tests/support/compact.hpp"

#include <optional>
#include <vector>

#include "tests/blas/triangular_problem.hpp"
#include "tests/support/core_watch.hpp"

namespace {

// While empty, the real processor is reported.
std::optional<int> pretended_processor;
// Written by both kernels below, so it holds the count of whichever ran last.
int matrices_given_to_kernel = 0;

}  // namespace

// Stands in for the core's function, which stays reachable through ZEB_CORES_OWN.
int zeb_serv_cpu_detect() noexcept {
  // The argument of value_or is evaluated in any case, so the real detection runs even while a
  // processor is pretended.
  return pretended_processor.value_or(ZEB_CORES_OWN(zeb_serv_cpu_detect)());
}

ZEB_GEMM_COMPACT(zeb_blas_xzgemm_compact, zeb_complex_double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xzgemm_compact)
  (layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format, nm);
  // The number that reached the kernel, which can be larger than the caller's, as
  // kernels_are_given_whole_packs shows.
  matrices_given_to_kernel = nm;
}

// The single precision partner of the kernel above. Together they cover both element widths, on
// which the size of a pack depends.
ZEB_TRSM_COMPACT(zeb_blas_xstrsm_compact, float, float) noexcept {
  ZEB_CORES_OWN(zeb_blas_xstrsm_compact)
  (layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format, nm);
  matrices_given_to_kernel = nm;
}

namespace zeb::test {
namespace {

constexpr overloads<ZEB_ALL(zeb_blas_, gemm_compact)> gemm_compact;
constexpr overloads<ZEB_ALL(zeb_blas_, trsm_compact)> trsm_compact;

/// More than the widest pack holds, and a multiple of no width.
constexpr int count = 19;

// Accepts either case. Every letter other than N and T counts as the conjugate transpose.
int transpose_option(char trans) {
  const char letter = upper_case(trans);
  return letter == 'N' ? ZEB_NO_TRANSPOSE : letter == 'T' ? ZEB_TRANSPOSE : ZEB_CONJUGATE_TRANSPOSE;
}

/// Calls body() on every instruction set that this processor has.
template <class Body>
void on_each_instruction_set(Body body) {
  // Has to be read before a processor is pretended, or it would return the pretended code.
  const int widest = zeb_serv_cpu_detect();
  // One code for each of the formats 181, 182 and 183. They ascend, so the first one beyond the
  // real processor ends the loop.
  for (const int processor : {5, 6, 10}) {
    if (processor > widest) break;
    SCOPED_TRACE(describe("processor", processor));
    pretended_processor = processor;
    body();
  }
  // Otherwise the tests that follow would still run as the last pretended processor.
  pretended_processor.reset();
}

template <class T>
void expect_same(const compact_matrices<T>& packed, const std::vector<matrix<T>>& expected) {
  const auto actual = packed.unpacked();
  for (std::size_t i = 0; i < expected.size(); ++i) ASSERT_TRUE(same(actual[i], expected[i])) << i;
}

// The operands hold small integers, so the products carry no rounding and can be compared for
// equality with one plain OpenBLAS call per matrix.
template <class T>
void expect_exact_products(compact_storage storage, char transa, char transb, int k, T alpha,
                           T beta) {
  SCOPED_TRACE(describe(transa, transb, "k", k, "alpha", alpha, "beta", beta));
  const int m = 5, n = 3;
  std::vector<matrix<T>> a, b, c, expected;
  for (int i = 0; i < count; ++i) {
    // The seeds differ for each matrix and each operand, so that matrices swapped within a pack
    // show up as a wrong result.
    a.push_back(integer_operand<T>(transa, m, k, i));
    b.push_back(integer_operand<T>(transb, k, n, 100 + i));
    // With beta zero, C must be overwritten without being read; a NaN that is read would spread
    // into the result.
    c.push_back(beta == T{0} ? matrix<T>(m, n, not_a_number<T>) : integer_matrix<T>(m, n, 200 + i));
    expected.push_back(c[i]);
    openblas::gemm(transa, transb, m, n, k, alpha, a[i].data(), a[i].ld(), b[i].data(), b[i].ld(),
                   beta, expected[i].data(), expected[i].ld());
    // With alpha zero, A must not be read either. The NaNs are put in only after the expected
    // result has been computed.
    if (alpha == T{0}) a[i].fill([](int, int) { return not_a_number<T>; });
  }
  compact_matrices<T> ap(storage, a), bp(storage, b), cp(storage, c);
  // Passes the true count of 19, so the last pack is only partly filled: with two numbers to a
  // pack, the tenth holds one matrix.
  gemm_compact(storage.layout, transpose_option(transa), transpose_option(transb), m, n, k, alpha,
               ap.data(), ap.ld(), bp.data(), bp.ld(), beta, cp.data(), cp.ld(), storage.format,
               count);
  expect_same(cp, expected);
}

// The solve overwrites the packed copy, so the caller's b stays as it was. Sizes are taken from
// b[0]; b must not be empty, and all its matrices must have the same size.
template <class T>
std::vector<matrix<T>> solutions(compact_storage storage, triangular_form form, T alpha,
                                 const std::vector<matrix<T>>& a, const std::vector<matrix<T>>& b) {
  compact_matrices<T> ap(storage, a), bp(storage, b);
  trsm_compact(storage.layout, form.is_left() ? ZEB_LEFT : ZEB_RIGHT,
               upper_case(form.uplo) == 'L' ? ZEB_LOWER : ZEB_UPPER, transpose_option(form.transa),
               upper_case(form.diag) == 'U' ? ZEB_UNIT : ZEB_NON_UNIT, b[0].rows(), b[0].columns(),
               alpha, ap.data(), ap.ld(), bp.data(), bp.ld(), storage.format,
               static_cast<int>(b.size()));
  return bp.unpacked();
}

template <class T>
void expect_exact_solutions(compact_storage storage, triangular_form form, T alpha) {
  SCOPED_TRACE(describe(form.name(), "alpha", alpha));
  std::vector<matrix<T>> a, b, expected;
  for (int i = 0; i < count; ++i) {
    const triangular_problem<T> problem(form, 6, 4, 2 * i);
    // With alpha zero, A must not be read. The 6 by 6 matrix fits only a form with A on the left,
    // which is the one used with a zero alpha.
    a.push_back(alpha == T{0} ? matrix<T>(6, 6, not_a_number<T>) : problem.a);
    b.push_back(problem.b);
    // The problem is built from a known x, so the solution for alpha * b is alpha * x, without
    // calling another solver.
    expected.push_back(scaled(alpha, problem.x));
  }
  const auto x = solutions(storage, form, alpha, a, b);
  for (int i = 0; i < count; ++i) ASSERT_TRUE(same(x[i], expected[i])) << i;
}

ZEB_TYPED_SUITE(compact, all_types);

TYPED_TEST(compact, products_equal_plain_calls) {
  using T = TypeParam;
  on_each_instruction_set([] {
    on_each_compact_storage([](compact_storage storage) {
      // The cases take turns at the special paths: beta zero, both scalars one, alpha zero, and k
      // = 0, where C is only scaled by beta.
      expect_exact_products(storage, 'N', 'N', 4, number<T>(2, -1), number<T>(-3, 1));
      expect_exact_products(storage, 'T', 'C', 7, number<T>(2, -1), T{0});
      expect_exact_products(storage, 'C', 'T', 4, T{1}, T{1});
      expect_exact_products(storage, 'N', 'C', 4, T{0}, T{2});
      expect_exact_products(storage, 'N', 'N', 0, T{1}, T{2});
    });
  });
}

TYPED_TEST(compact, solves_are_exact_in_every_form) {
  using T = TypeParam;
  on_each_instruction_set([] {
    on_each_compact_storage([](compact_storage storage) {
      for (const auto form : triangular_forms())
        expect_exact_solutions(storage, form, number<T>(2, 1));
      expect_exact_solutions(storage, {'L', 'L', 'N', 'N'}, T{0});
    });
  });
}

TYPED_TEST(compact, divides_by_numbers_whose_squares_are_out_of_range) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_t<T>>;
  const T quotient = number<T>(3, -2);
  std::vector<matrix<T>> a, b;
  // In float the smallest size is about 7.5e-37 and the largest about 5.3e36. Their squares
  // underflow to zero and overflow, so dividing by way of the squared modulus would fail.
  for (const real_t<T> size : {limits::min() * 64, real_t<T>{1}, limits::max() / 64}) {
    a.emplace_back(1, 1, number<T>(0.3, -0.7) * size);
    // The right-hand side itself stays in range: (0.3 - 0.7i)(3 - 2i) = -0.5 - 2.7i, and the
    // largest size leaves a factor of 64. These products are rounded, hence the tolerance below.
    b.emplace_back(1, 1, a.back()(0, 0) * quotient);
  }
  on_each_compact_storage([&](compact_storage storage) {
    for (const auto& x : solutions(storage, {'L', 'U', 'N', 'N'}, T{1}, a, b)) {
      EXPECT_TRUE(close(x, matrix<T>(1, 1, quotient), 4));
    }
  });
}

TEST(compact_format, interleaves_parts_and_repeats_the_last_matrix) {
  const zeb_complex_double first[] = {{1, -1}, {2, -2}}, second[] = {{3, -3}, {4, -4}},
                           third[] = {{5, -5}, {6, -6}};
  const zeb_complex_double* const matrices[] = {first, second, third};
  // Three rows of leading dimension, two parts, two numbers to a vector and two packs make 24. The
  // zeros show that the padding row is left alone.
  std::vector<double> packed(24);
  zeb_blas_zgepack_compact(ZEB_COLUMN_MAJOR, 2, 1, matrices, 2, packed.data(), 3,
                           ZEB_COMPACT_128_BITS, 3);
  // Each element has its real parts first and then its imaginary parts. The third matrix fills
  // both places of the second pack.
  EXPECT_EQ(packed, (std::vector<double>{1, 3, -1, -3, 2, 4, -2, -4, 0, 0, 0, 0,
                                         5, 5, -5, -5, 6, 6, -6, -6, 0, 0, 0, 0}));
}

TEST(compact_format, kernels_are_given_whole_packs) {
  struct rounding {
    int format, nm, in_double, in_single;
  };
  // The count is rounded up to whole packs. Format 182 holds 4 doubles or 8 floats, so 9 becomes
  // 12 or 16, while 8 fits both. For 180 and 184 the count goes through unchanged.
  const rounding roundings[] = {{181, 9, 10, 12},  {182, 9, 12, 16}, {182, 8, 8, 8},
                                {183, 17, 24, 32}, {180, 9, 9, 9},   {184, 9, 9, 9}};
  const zeb_complex_double one = 1;
  for (const auto& [format, nm, in_double, in_single] : roundings) {
    // With sizes of zero the null pointers are never followed, yet the kernel is still called and
    // notes its count.
    zeb_blas_zgemm_compact(ZEB_COLUMN_MAJOR, ZEB_NO_TRANSPOSE, ZEB_NO_TRANSPOSE, 0, 0, 0, &one,
                           nullptr, 1, nullptr, 1, &one, nullptr, 1, format, nm);
    EXPECT_EQ(matrices_given_to_kernel, in_double);
    zeb_blas_strsm_compact(ZEB_COLUMN_MAJOR, ZEB_LEFT, ZEB_LOWER, ZEB_NO_TRANSPOSE, ZEB_UNIT, 0, 0,
                           1, nullptr, 1, nullptr, 1, format, nm);
    EXPECT_EQ(matrices_given_to_kernel, in_single);
  }
}

TEST(compact_format, follows_the_processor_code) {
  std::vector<int> formats;
  for (int processor = 5; processor <= 12; ++processor) {
    pretended_processor = processor;
    formats.push_back(zeb_blas_get_format_compact());
  }
  pretended_processor.reset();
  // Codes 6 and 7 give 182 and codes 8 to 11 give 183; 12, beyond them, gets 181 like 5.
  EXPECT_EQ(formats, (std::vector{181, 182, 182, 183, 183, 183, 183, 181}));
}

}  // namespace
}  // namespace zeb::test
