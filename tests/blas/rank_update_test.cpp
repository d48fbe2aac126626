/*
 * Compares the layer's rank-k and rank-2k updates with one plain OpenBLAS call and checks how the
 * work is cut up. The definitions at the top stand in for the float kernels, the version query and
 * the nothrow operator new; what they do depends on dry_run::current, version_answered and
 * refuse_next_object. Those three are globals, so a test that changes one has to put it back
 * before the next test runs. The typed tests look at results, while the split tests also look at
 * slab requests and the block sizes given to the kernels.
 */
#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <utility>

#include "tests/blas/rank_update_problem.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/blas/kernel_interface.hpp"

namespace {

int version_answered = zeb::kernel_api_version;

/// While it lives, the calls of the rank-k kernel for floats are recorded and not carried out, and
/// so are those of the product.
struct dry_run {
  // Null lets the kernels do their work. One pointer serves all threads, so just one dry_run may
  // live at a time: a second would take over the calls and leave null behind.
  static inline dry_run* current = nullptr;
  dry_run() { current = this; }
  ~dry_run() { current = nullptr; }

  // Kernels may come here from several threads at once, hence the lock. Inserting at the upper
  // bound keeps the list ascending with duplicates retained, so the outcome does not depend on
  // which thread is first.
  void record(std::vector<int>& sizes, int size) {
    const std::scoped_lock lock(mutex);
    sizes.insert(std::ranges::upper_bound(sizes, size), size);
  }

  std::mutex mutex;
  std::vector<int> square_orders, rectangle_rows;  ///< Both ascending.
};

// Works once: the first nothrow allocation after it is set is refused and clears it in the same
// atomic step.
std::atomic<bool> refuse_next_object = false;

}  // namespace

int zeb_blas_get_kernel_api_version() noexcept { return version_answered; }

ZEB_SYRK(zeb_blas_xssyrk, float, float) noexcept {
  // A dry run reads no argument but n, so the matrices may be dummies.
  if (dry_run* const run = dry_run::current) return run->record(run->square_orders, *n);
  ZEB_CORES_OWN(zeb_blas_xssyrk)(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}

ZEB_GEMM(zeb_blas_xsgemm, float, float) noexcept {
  if (dry_run* const run = dry_run::current) return run->record(run->rectangle_rows, *m);
  ZEB_CORES_OWN(zeb_blas_xsgemm)(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  return refuse_next_object.exchange(false) ? nullptr : operator new(bytes);
}

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(rank_update, all_types);

TYPED_TEST(rank_update, equals_one_plain_call_on_every_split) {
  // With n = 0 there is nothing to write, and with k = 0 only the scaling by beta is left.
  const std::pair<int, int> sizes[] = {{0, 5},     {1, 1},      {3, 9},     {10, 0},
                                       {33, 7},    {15, 5000},  {16, 287},  {16, 288},
                                       {16, 5000}, {101, 2003}, {450, 288}, {451, 20}};
  for (const update_family family : update_families<TypeParam>()) {
    for (const auto& [n, k] : sizes) {
      in_each_form<TypeParam>(family, n, k, expect_exact_update<TypeParam>);
    }
  }
}

TYPED_TEST(rank_update, is_accurate_on_random_data) {
  using T = TypeParam;
  for (const update_family family : update_families<T>()) {
    // With beta = 0 each run overwrites the triangle, so C need not be reset between thread
    // counts.
    update_problem<T> problem{family, 'L', false, 70, 3000, T{0}};
    SCOPED_TRACE(problem.description());
    problem.a = random_matrix<T>(problem.n, problem.k, 1);
    problem.b = random_matrix<T>(problem.n, problem.k, 2);
    problem.c = matrix<T>(problem.n, problem.n);
    const matrix<T> expected = problem.expected();
    on_each_thread_count([&] {
      problem.run_layer();
      EXPECT_TRUE(close(problem.c, expected, 30));
    });
  }
}

TYPED_TEST(rank_update, only_scales_c_where_alpha_is_0) {
  using T = TypeParam;
  for (const update_family family : update_families<T>()) {
    for (const int k : {30, 2500}) {
      update_problem<T> problem{family, 'U', false, 40, k, T{2}, T{0}};
      SCOPED_TRACE(problem.description());
      // NaN in both operands would spread into C if a product with them were added, even one
      // multiplied by alpha = 0.
      problem.a = problem.b = matrix<T>(problem.n, k, not_a_number<T>);
      expect_exact_update(problem);
    }
  }
}

TYPED_TEST(rank_update, warns_once_and_goes_on_when_the_slabs_are_refused) {
  using T = TypeParam;
  const thread_override threads(8);
  for (const update_family family : update_families<T>()) {
    update_problem<T> problem{family, 'L', false, 20, 5000};
    const matrix<T> expected = problem.expected();
    const core_watch watch(core_watch::all);
    problem.run_layer();
    EXPECT_TRUE(same(problem.c, expected));
    EXPECT_EQ(watch.warnings, std::vector<std::string>{+routine_name<T>(family.name)});
  }
}

TYPED_TEST(rank_update, direct_entry_is_one_kernel_call) {
  using T = TypeParam;
  update_problem<T> problem{syrk, 'u', true, 20, 5000};
  const matrix<T> expected = problem.expected();
  const thread_override threads(8);
  const core_watch watch;
  const overloads<ZEB_ALL(zeb_blas_, syrk_direct)> direct;
  // The family is SYRK, so through() calls just the first routine; the other three only fill its
  // parameters.
  problem.through(direct, layer::herk, layer::syr2k, layer::her2k, problem.c);
  EXPECT_TRUE(same(problem.c, expected));
  EXPECT_EQ(watch.requests, 0);
}

TEST(rank_update_split, cuts_k_only_with_several_threads_and_the_known_interface) {
  struct setting {
    int threads, version, slab_requests;
  };
  // With 1000 threads every part but the last is empty.
  for (const auto [threads, version, slab_requests] :
       {setting{2, 2, 1}, setting{1000, 2, 1}, setting{1, 2, 0}, setting{8, 1, 0},
        setting{8, 3, 0}}) {
    SCOPED_TRACE(describe(threads, "threads, version", version));
    const thread_override count(threads);
    version_answered = version;
    for (const update_family family : {syrk, syr2k}) {
      update_problem<double> problem{family, 'U', true, 34, 900};
      const matrix<double> expected = problem.expected();
      // Made after expected(), so that of the two updates only the layer's falls within its life.
      const core_watch watch;
      problem.run_layer();
      EXPECT_TRUE(same(problem.c, expected));
      EXPECT_EQ(watch.requests, slab_requests);
    }
  }
  // Later tests need the true version again.
  version_answered = kernel_api_version;
}

TEST(rank_update_split, leaves_a_hermitian_diagonal_real_when_part_0_has_no_depth) {
  const thread_override threads(1000);
  for (const update_family family : {herk, her2k}) {
    // k = 900 is less than the 1000 threads, so some parts get no depth. A Hermitian update with k
    // = 0 and beta = 1 may return without touching C, and the NaN that initial_c() puts into the
    // imaginary parts of the diagonal would then survive.
    update_problem<zeb_complex_double> problem{family, 'L', false, 16, 900, 1.0};
    const auto expected = problem.expected();
    problem.run_layer();
    EXPECT_TRUE(same(problem.c, expected)) << problem.description();
  }
}

TEST(rank_update_split, reaches_elements_beyond_32_bits) {
  const thread_override threads(8);
  for (const int k : {20, 3000}) {
    in_each_form<float>(syr2k, 40, k, [](const update_problem<float>& problem) {
      wide_spaced a(problem.a), b(problem.b), c(problem.c);
      layer::syr2k(problem.uplo, problem.trans, problem.n, problem.k, problem.alpha, a.data(),
                   a.ld(), b.data(), b.ld(), problem.beta, c.data(), c.ld());
      EXPECT_TRUE(same(c.gathered(), problem.expected()));
    });
  }
}

TEST(rank_update_split, goes_on_without_a_partitioner) {
  update_problem<double> problem{syrk, 'L', false, 30, 2000};
  const matrix<double> expected = problem.expected();
  const thread_override threads(4);
  const core_watch watch;
  // Set last, so that the refusal meets an allocation of run_layer() and not one of the
  // preparations.
  refuse_next_object = true;
  problem.run_layer();
  // False shows that the refusal was used up. The exchange also clears the flag, so a failure here
  // cannot spill into a later test.
  EXPECT_FALSE(refuse_next_object.exchange(false));
  EXPECT_TRUE(same(problem.c, expected));
}

TEST(rank_update_split, gives_the_kernels_these_blocks) {
  struct split {
    int threads;
    char uplo;
    int n;
    std::vector<int> square_orders, rectangle_rows;
  };
  // The cuts give each thread about the same area. For n = 100 and 4 threads the squares 49, 21,
  // 16 and 14 go with rectangles of 0, 49, 70 and 86 rows, which makes 1225, 1260, 1256 and 1309
  // elements of 5050. The first cut, 49, is the largest x with x (x + 1) <= 10100 / 4. The strip
  // at the tip of the triangle still makes a product call, with 0 rows.
  const split splits[] = {
      {1, 'U', 100, {100}, {0}},
      {4, 'U', 100, {14, 16, 21, 49}, {0, 49, 70, 86}},
      {4, 'L', 100, {14, 16, 21, 49}, {0, 49, 70, 86}},
      {8, 'L', 10, {4, 6}, {0, 6}},
      {8, 'L', 3, {3}, {0}},
      {8, 'L', 0, {}, {}},
      {8, 'U', -5, {}, {}},
      // Four times the threads, and n (n + 1), do not fit an int.
      {1 << 30, 'U', 10, {4, 6}, {0, 6}},
      {2, 'U', 46341, {13574, 32767}, {0, 32767}},
      {2, 'L', 100000, {29290, 70710}, {0, 70710}},
  };
  // With both leading dimensions 1, element (i, j) lies at i + j, which stays below 200000 for the
  // largest n of 100000. Pointers to the blocks thus stay inside the array, though nothing is
  // read.
  std::vector<float> never_touched(200000);
  for (const split& expected : splits) {
    SCOPED_TRACE(describe(expected.threads, "threads", expected.uplo, expected.n));
    const thread_override threads(expected.threads);
    dry_run run;
    layer::syrk(expected.uplo, 'N', expected.n, 1, 1.0f, never_touched.data(), 1, 0.0f,
                never_touched.data(), 1);
    EXPECT_EQ(run.square_orders, expected.square_orders);
    EXPECT_EQ(run.rectangle_rows, expected.rectangle_rows);
  }
}

}  // namespace
}  // namespace zeb::test
