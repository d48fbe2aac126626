/*
 * Checks that gemm gives the result of one plain OpenBLAS call however the work is split among
 * threads. Integer operands allow a comparison for equality, and random ones are compared within a
 * tolerance. The double precision kernel of the core is replaced by one that also records the
 * sizes of its calls, from which the last test reads how a product was cut.
 */
#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

#include "core/openblas.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace {

/// The sizes m, n, k of one kernel call.
using block = std::array<int, 3>;

// Kernel calls of one product may finish on several threads at once.
std::mutex blocks_mutex;
// Fills in no fixed order and is also added to by the other tests.
std::vector<block> blocks_seen;

}  // namespace

ZEB_GEMM(zeb_blas_xdgemm, double, double) noexcept {
  ZEB_CORES_OWN(zeb_blas_xdgemm)(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  // Taken after the kernel has run, so that recording does not make the kernels wait for each
  // other.
  const std::scoped_lock lock(blocks_mutex);
  blocks_seen.push_back({*m, *n, *k});
}

namespace zeb::test {
namespace {

template <class T>
void expect_exact_product(char transa, char transb, block sizes, T beta) {
  const auto [m, n, k] = sizes;
  SCOPED_TRACE(describe(transa, transb, m, n, k, "beta", beta));
  const T alpha = number<T>(2, -1);
  const auto a = integer_operand<T>(transa, m, k, 1);
  const auto b = integer_operand<T>(transb, k, n, 2);
  // With beta zero, C starts as NaN, which shows whether it is read.
  auto c = beta == T{0} ? matrix<T>(m, n, not_a_number<T>) : integer_matrix<T>(m, n, 3);
  auto expected = c;
  openblas::gemm(transa, transb, m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), beta,
                 expected.data(), expected.ld());
  layer::gemm(transa, transb, m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(),
              c.ld());
  EXPECT_TRUE(same(c, expected));
}

ZEB_TYPED_SUITE(gemm, all_types);

TYPED_TEST(gemm, equals_one_plain_call_on_every_split) {
  using T = TypeParam;
  // The first two sizes lie on either side of the depth from which two threads cut k and not the
  // columns. The last three are empty in one dimension each.
  const block sizes[] = {{64, 64, 671}, {64, 64, 672}, {128, 256, 2100}, {129, 70, 1100},
                         {301, 5, 9},   {601, 403, 7}, {100, 20, 30},    {1, 1, 1},
                         {0, 9, 9},     {9, 0, 9},     {70, 70, 0}};
  on_each_thread_count([&] {
    for (const block size : sizes) {
      expect_exact_product('N', 'n', size, number<T>(-3, 1));
      expect_exact_product('t', 'C', size, T{0});
      expect_exact_product('c', 'N', size, T{1});
      expect_exact_product('n', 'T', size, T{0});
    }
  });
}

TYPED_TEST(gemm, is_accurate_on_random_data) {
  using T = TypeParam;
  const int m = 100, n = 90, k = 3000;
  const auto a = random_matrix<T>(m, k, 1), b = random_matrix<T>(k, n, 2);
  matrix<T> c(m, n), expected(m, n);
  openblas::gemm('N', 'N', m, n, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{0}, expected.data(),
                 expected.ld());
  on_each_thread_count([&] {
    layer::gemm('N', 'N', m, n, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{0}, c.data(),
                c.ld());
    EXPECT_TRUE(close(c, expected, 30));
  });
}

TYPED_TEST(gemm, warns_once_and_goes_on_when_the_slabs_are_refused) {
  using T = TypeParam;
  const thread_override threads(4);
  const core_watch watch(core_watch::all);
  expect_exact_product('N', 'T', {64, 80, 2000}, T{2});
  // The watch must exist before the product starts. The product must still be exact, with a single
  // warning.
  EXPECT_EQ(watch.warnings, std::vector<std::string>{+routine_name<T>("GEMM")});
}

TEST(gemm_split, gives_the_kernel_these_blocks) {
  struct split {
    int threads;
    block product;
    std::size_t calls;
    // Arrays compare by m first, then n, then k, so these are not the blocks of least and greatest
    // volume.
    block smallest, largest;
  };
  // The parts need not be equal: 1100 is cut into 366, 366 and 368, and 1003 columns into seven
  // parts of 125 and one of 128. A huge thread count still gives only 16 calls, each of 4 columns.
  const split splits[] = {
      {1, {300, 200, 5}, 1, {300, 200, 5}, {300, 200, 5}},
      {2, {64, 64, 672}, 2, {64, 64, 336}, {64, 64, 336}},
      {2, {64, 64, 671}, 2, {64, 32, 671}, {64, 32, 671}},
      {8, {64, 64, 1100}, 3, {64, 64, 366}, {64, 64, 368}},
      {8, {129, 64, 3000}, 8, {129, 8, 3000}, {129, 8, 3000}},
      {8, {1000, 1003, 2}, 8, {1000, 125, 2}, {1000, 128, 2}},
      {8, {1001, 400, 2}, 8, {500, 100, 2}, {501, 100, 2}},
      {8, {2000, 2000, 1}, 8, {500, 1000, 1}, {500, 1000, 1}},
      {3, {1000, 30, 2}, 3, {1000, 10, 2}, {1000, 10, 2}},
      {8, {100, 20, 2}, 5, {100, 4, 2}, {100, 4, 2}},
      {1 << 30, {64, 64, 700}, 16, {64, 4, 700}, {64, 4, 700}},
  };
  for (const split& expected : splits) {
    SCOPED_TRACE(describe(expected.threads, "threads", testing::PrintToString(expected.product)));
    const thread_override threads(expected.threads);
    // Drops the blocks of earlier cases and tests.
    blocks_seen.clear();
    expect_exact_product('N', 'N', expected.product, 1.0);
    // Stops here on a mismatch, as min and max need at least one block.
    ASSERT_EQ(blocks_seen.size(), expected.calls);
    EXPECT_EQ(std::ranges::min(blocks_seen), expected.smallest);
    EXPECT_EQ(std::ranges::max(blocks_seen), expected.largest);
  }
}

}  // namespace
}  // namespace zeb::test
