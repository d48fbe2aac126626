/*
 * Checks the matrix-vector routines, triangular solves and rank updates for exact results, and
 * checks how gemv splits its work and where symv keeps its copy of x. The single-precision gemv
 * kernel and the double-precision symv kernel are replaced by wrappers that run the core's own and
 * then log the block or increment they got. The processor counts are replaced too, so the expected
 * splits do not depend on the machine. Each helper runs one call and compares it with a reference,
 * and the split and gather tests run the same helpers while reading the logs.
 */
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <vector>

#include "core/openblas.hpp"
#include "tests/blas/strided_vector.hpp"
#include "tests/blas/triangular_problem.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace {

/// The sizes m, n of A in one kernel call.
using block = std::array<int, 2>;

zeb::test::call_log<block> gemv_blocks;
zeb::test::call_log<int> symv_increments;
// With the two packages reported below this makes 8 cores; a test that changes it must put it
// back.
int cores_per_package = 4;

}  // namespace

int zeb_serv_get_ncpus() noexcept { return 2; }
int zeb_serv_get_ncorespercpu() noexcept { return cores_per_package; }

ZEB_GEMV(zeb_blas_xsgemv, float, float) noexcept {
  ZEB_CORES_OWN(zeb_blas_xsgemv)(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  gemv_blocks.add({*m, *n});
}

ZEB_SYMV(zeb_blas_xdsymv, double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xdsymv)(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  symv_increments.add(*incx);
}

namespace zeb::test {
namespace {

constexpr overloads<ZEB_REAL(zeb_blas_, symv)> symv;
constexpr overloads<ZEB_REAL(zeb_blas_, syr)> syr;
constexpr overloads<ZEB_REAL(zeb_blas_, syr2)> syr2;

// results and depth are the lengths of y and x whatever trans is, so a transposed A is stored as
// depth by results.
template <class T>
void expect_exact_gemv(char trans, int results, int depth, int incx, int incy, T beta) {
  SCOPED_TRACE(describe(trans, results, depth, "increments", incx, incy, "beta", beta));
  const auto a = integer_operand<T>(trans, results, depth, 1);
  const strided_vector<T> x(depth, incx, 2);
  const T alpha = number<T>(2, -1);
  strided_vector<T> y(results, incy, 3), expected = y;
  // As in every BLAS, an empty A leaves y as it is.
  for (int i = 0; i < results && depth > 0; ++i) {
    expected[i] *= beta;
    for (int l = 0; l < depth; ++l) {
      const T element = *at(upper_case(trans), a.data(), a.ld(), i, l);
      expected[i] += alpha * (upper_case(trans) == 'C' ? conjugate(element) : element) * x[l];
    }
    // With beta 0 the old y must not be read: 0 times NaN would stay NaN. The expected values come
    // from a copy made before this.
    if (beta == T{0}) y[i] = not_a_number<T>;
  }
  layer::gemv(trans, a.rows(), a.columns(), alpha, a.data(), a.ld(), x.data(), incx, beta, y.data(),
              incy);
  EXPECT_TRUE(same<T>(y, expected));
}

// Only the triangle named by uplo is meant to count. OpenBLAS's hemv serves as reference, since
// for real elements it is the same product.
template <class T>
void expect_exact_symv(char uplo, int n, int incx) {
  SCOPED_TRACE(describe(uplo, n, "increment", incx));
  const auto a = integer_triangle<T>({'L', uplo, 'N', 'N'}, n, 1);
  const strided_vector<T> x(n, incx, 2);
  strided_vector<T> y(n, -2, 3), expected = y;
  symv(uplo, n, T{2}, a.data(), a.ld(), x.data(), incx, T{-3}, y.data(), -2);
  openblas::hemv(uplo, n, T{2}, a.data(), a.ld(), x.data(), incx, T{-3}, expected.data(), -2);
  EXPECT_TRUE(same<T>(y, expected));
}

ZEB_TYPED_SUITE(level2, all_types);
ZEB_TYPED_SUITE(real_level2, real_types);

TYPED_TEST(level2, gemv_is_exact_on_every_split) {
  using T = TypeParam;
  // The pairs are results and depth; 199 and 200 results lie on either side of the point where the
  // split test below sees gemv start to divide.
  const block sizes[] = {{199, 300}, {200, 300}, {200, 5}, {1003, 41}, {250, 0}, {0, 250}};
  for (const auto& [results, depth] : sizes) {
    for (const char trans : {'n', 'T', 'c'}) {
      expect_exact_gemv(trans, results, depth, 1, 1, T{0});
      expect_exact_gemv(trans, results, depth, -2, 3, number<T>(-3, 1));
      expect_exact_gemv(trans, results, depth, 2, -1, T{1});
      expect_exact_gemv(trans, results, depth, -1, -3, T{0});
    }
  }
}

TYPED_TEST(real_level2, gemv_keeps_an_infinity_in_any_row) {
  using T = TypeParam;
  for (int m = 1; m <= 40; ++m) {
    for (int row = 0; row < m; ++row) {
      matrix<T> a(m, 3, T{1});
      // Everything else is 1, so the sum must stay infinite; a kernel that multiplied this element
      // by a zero, as from padding, would give NaN.
      a(row, 1) = INFINITY;
      T y[] = {0, 0, 0};
      layer::gemv('T', m, 3, T{1}, a.data(), a.ld(), matrix<T>(m, 1, T{1}).data(), 1, T{1}, y, 1);
      ASSERT_EQ(y[1], INFINITY) << describe(m, row);
    }
  }
}

TEST(gemv_split, follows_the_cores_and_ignores_the_override) {
  struct split {
    int cores;
    char trans;
    int results, depth;
    std::size_t calls;
    block smallest, largest;
  };
  // The blocks are sizes of the stored A, so for 'T' the results come second: 300 over 8 cores
  // makes 37 or 38 columns. With 256 cores and 200 rows some calls get no row at all.
  const split splits[] = {
      {8, 'N', 199, 1000, 1, {199, 1000}, {199, 1000}},
      {8, 'N', 200, 1000, 8, {25, 1000}, {25, 1000}},
      {8, 'T', 300, 1000, 8, {1000, 37}, {1000, 38}},
      {8, 'N', 400, 12, 1, {400, 12}, {400, 12}},
      {8, 'N', 200, 99, 7, {28, 99}, {29, 99}},
      {256, 'N', 200, 3200, 256, {0, 3200}, {1, 3200}},
  };
  // A limit of one thread is in force throughout, yet the number of blocks must still follow the
  // cores.
  const thread_override one_thread(1);
  for (const split& expected : splits) {
    cores_per_package = expected.cores / 2;
    // The blocks may finish in any order, so they are sorted before the first and last are taken
    // as smallest and largest.
    const auto seen = gemv_blocks.sorted_during(
        [&] { expect_exact_gemv(expected.trans, expected.results, expected.depth, 1, -2, 2.0f); });
    // The count is restored before the assertion, which leaves the test when it fails and would
    // pass the changed count on to later ones.
    cores_per_package = 4;
    ASSERT_EQ(seen.size(), expected.calls);
    EXPECT_EQ(seen.front(), expected.smallest);
    EXPECT_EQ(seen.back(), expected.largest);
  }
}

TEST(gemv_split, counts_elements_beyond_32_bits) {
  // A has 2^32 elements, or 16 GiB. The last of the eight blocks starts at element 7 * 8192 *
  // 65536 = 3758096384, beyond a signed 32-bit index.
  constexpr int n = 1 << 16;
  // With alpha = 0 the matrix is never read, so address space is all that it needs.
  const std::size_t bytes = sizeof(float) * n * n;
  void* const a =
      mmap(nullptr, bytes, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(a, MAP_FAILED);
  matrix<float> x(n, 1, 1), y(n, 1, 1);
  const auto seen = gemv_blocks.during([&] {
    layer::gemv('T', n, n, 0.0f, static_cast<float*>(a), n, x.data(), 1, 2.0f, y.data(), 1);
  });
  munmap(a, bytes);
  EXPECT_EQ(seen, std::vector(8, block{n, n / 8}));
  EXPECT_TRUE(same(y, matrix<float>(n, 1, 2)));
}

TEST(symv_gather, takes_the_stack_up_to_64_elements_and_then_the_heap) {
  struct gather {
    int n, incx, increment_of_kernel, requests;
  };
  // Seven elements are read in place with their increment of 2. From eight on the kernel sees a
  // gathered copy with increment 1, and only the 65th element makes it ask for memory.
  const gather gathers[] = {
      {100, 1, 1, 0}, {7, 2, 2, 0}, {8, 2, 1, 0}, {64, -3, 1, 0}, {65, -1, 1, 1}};
  for (const gather& expected : gathers) {
    // A new watch for each case starts the count of requests at zero.
    const core_watch watch;
    EXPECT_EQ(
        symv_increments.during([&] { expect_exact_symv<double>('L', expected.n, expected.incx); }),
        std::vector{expected.increment_of_kernel});
    EXPECT_EQ(watch.requests, expected.requests);
  }
}

TYPED_TEST(real_level2, symv_warns_and_goes_on_when_memory_is_refused) {
  using T = TypeParam;
  const int requests = refusing_each_request([](const core_watch& watch) {
    expect_exact_symv<T>('u', 65, -2);
    // The list holds the routine's name once if a request was refused and is empty otherwise; the
    // product must be exact either way.
    EXPECT_EQ(watch.warnings,
              std::vector<std::string>(watch.has_refused(), +routine_name<T>("SYMV")));
  });
  EXPECT_EQ(requests, 1);
}

TYPED_TEST(level2, triangular_product_and_solve_undo_each_other) {
  using T = TypeParam;
  for (const triangular_form form : triangular_forms()) {
    // A vector can only stand to the right of the matrix, so forms with the matrix on the right do
    // not apply.
    if (!form.is_left()) continue;
    SCOPED_TRACE(form.name());
    const triangular_problem<T> problem(form, 20, 1);
    auto x = problem.x;
    layer::trmv(form.uplo, form.transa, form.diag, 20, problem.a.data(), problem.a.ld(), x.data(),
                1);
    EXPECT_TRUE(same(x, problem.b));
    // The solve starts from the product just computed and has to return to the original x exactly.
    layer::trsv(form.uplo, form.transa, form.diag, 20, problem.a.data(), problem.a.ld(), x.data(),
                1);
    EXPECT_TRUE(same(x, problem.x));
  }
}

TYPED_TEST(level2, rank_updates_follow_their_definitions) {
  using T = TypeParam;
  const int n = 9;
  const T alpha = number<T>(2, -1);
  const strided_vector<T> x(n, 2, 1), y(n, -1, 2);
  auto a = integer_matrix<T>(n, n, 3), expected = a;
  // The updates pile up in a and expected alike, so each check builds on the one before, and their
  // order must match the calls.
  const auto expect_added = [&](auto term) {
    EXPECT_TRUE(
        same(a, expected.fill([&](int i, int j) { return expected(i, j) + alpha * term(i, j); })));
  };
  layer::geru(n, n, alpha, x.data(), 2, y.data(), -1, a.data(), a.ld());
  expect_added([&](int i, int j) { return x[i] * y[j]; });
  layer::gerc(n, n, alpha, x.data(), 2, y.data(), -1, a.data(), a.ld());
  expect_added([&](int i, int j) { return x[i] * conjugate(y[j]); });
  if constexpr (!is_complex<T>) {
    syr('L', n, alpha, x.data(), 2, a.data(), a.ld());
    // The term is 0 outside the named triangle, so the comparison also shows that the other half
    // of a stays as it was.
    expect_added([&](int i, int j) { return i >= j ? x[i] * x[j] : 0; });
    syr2('u', n, alpha, x.data(), 2, y.data(), -1, a.data(), a.ld());
    expect_added([&](int i, int j) { return i <= j ? x[i] * y[j] + y[i] * x[j] : 0; });
  }
}

}  // namespace
}  // namespace zeb::test
