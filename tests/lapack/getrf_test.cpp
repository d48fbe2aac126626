/*
 * Checks the LU factorization with pivoting, the row exchanges of laswp and the factorization
 * without pivoting, getrfnpi. Factors are judged against the original matrix, and laswp against
 * OpenBLAS. Local objects set the block size, the thread count and the memory requests to refuse,
 * and they have to be alive during the call they steer. The path tests also reset the shared
 * kernel counters just before the factorization that they count.
 */
#include "tests/lapack/lu_checks.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/lapack.hpp"

ZEB_OPENBLAS_ALL(ZEB_LASWP, laswp)

namespace zeb::test {
namespace {

struct shape {
  int m, n;
};

ZEB_TYPED_SUITE(getrf, all_types);

TYPED_TEST(getrf, factors_every_shape_around_the_block_size) {
  const shape shapes[] = {{9, 9},    {16, 16},  {17, 17}, {64, 64}, {65, 65}, {150, 33}, {33, 150},
                          {32, 200}, {200, 32}, {8, 90},  {1, 40},  {40, 1},  {190, 190}};
  for (const int blocks_in_a_task : {1, 3}) {
    const tuned answers = parallel_with_blocks_of(8, blocks_in_a_task);
    on_each_thread_count([&] {
      for (const auto& [m, n] : shapes)
        expect_factorization(random_matrix<TypeParam>(m, n, m + n), layer::getrf);
    });
  }
}

TYPED_TEST(getrf, factors_with_the_cores_own_tuning_on_every_instruction_set) {
  const shape shapes[] = {{400, 400}, {700, 290}, {290, 700}, {3, 3}, {20, 5}, {5, 14}};
  on_each_instruction_set([&] {
    for (const auto& [m, n] : shapes) {
      expect_factorization(random_matrix<TypeParam>(m, n), layer::getrf);
    }
  });
}

TYPED_TEST(getrf, names_the_first_zero_pivot_and_goes_on) {
  const tuned answers = parallel_with_blocks_of(8);
  on_each_thread_count([&] {
    // Columns count from 1 and blocks have 8 of them: 8 ends the first block and 9 begins the
    // second, 20 and 43 lie in blocks three and six, and 59 and 60 are the last two columns. Info
    // has to name the first of each pair.
    for (const auto& [first, second] : {std::pair{1, 30}, {8, 9}, {20, 43}, {41, 42}, {59, 60}}) {
      const auto a = with_zero_columns<TypeParam>(70, 60, {first, second});
      const lu_result result(a, layer::getrf);
      EXPECT_EQ(result.info, first);
      expect_factors_of(a, result);
    }
  });
}

TYPED_TEST(getrf, takes_the_first_of_equal_pivots_and_divides_by_a_tiny_one) {
  using T = TypeParam;
  // A subnormal number. For float it is 2^-132, so the pivot of twice that size has a reciprocal
  // of 2^131, which overflows. Scaling the column by the reciprocal would therefore fail, while a
  // division gives the -0.5 checked below.
  const T tiny = std::numeric_limits<real_t<T>>::min() / 64;
  matrix<T> a(300, 1, tiny);
  a(130, 0) = a(131, 0) = a(299, 0) = number<T>(-2) * tiny;
  const lu_result result(a, layer::getrf);
  EXPECT_EQ(result.ipiv[0], 131);
  EXPECT_EQ(result.factors(1, 0), number<T>(-0.5));
}

TEST(getrf_paths, an_empty_matrix_sets_only_info) {
  for (const auto& [m, n] : {shape{0, 5}, {5, 0}, {-1, 5}, {6000, -2}}) {
    int info = 77;
    // The null pointers make any access to the matrix or the pivots crash. Negative counts have to
    // pass as empty too, even with a leading dimension that is negative like m.
    zeb_lapack_dgetrf(&m, &n, nullptr, &m, nullptr, &info);
    EXPECT_EQ(info, 0);
  }
}

TEST(getrf_paths, call_these_kernels) {
  struct path {
    const char* name;
    int threads, nb, refused;
    lu_kernel_calls calls;
  };
  // All paths factor 40 rows and 50 columns, so 40 pivots. Blocks of 8 make five panels, matching
  // 3 + 2 kernel calls; blocks of 39 make two, the second of one column; a block of 40 covers
  // everything and goes to getf2.
  const path paths[] = {
      {"one thread", 1, 8, core_watch::none, {.xgetrf_local = 1}},
      {"no block size", 4, 1, core_watch::none, {.getf2 = 1}},
      {"one block", 4, 40, core_watch::none, {.getf2 = 1}},
      {"no memory", 4, 8, core_watch::all, {.xgetrf = 1}},
      {"no panel for the workers", 4, 39, core_watch::none, {.getrf_local = 2}},
      {"five panels", 4, 8, core_watch::none, {.xgetrf_local = 3, .getrf_local = 2}},
      {"more threads than blocks",
       1 << 30,
       8,
       core_watch::none,
       {.xgetrf_local = 3, .getrf_local = 2}},
  };
  for (const path& expected : paths) {
    SCOPED_TRACE(expected.name);
    const tuned answers = parallel_with_blocks_of(expected.nb);
    const thread_override threads(expected.threads);
    const core_watch watch(expected.refused);
    kernel_calls = {};
    expect_factorization(random_matrix<double>(40, 50), layer::getrf);
    EXPECT_EQ(kernel_calls, expected.calls);
    EXPECT_TRUE(watch.warnings.empty());
  }
}

TEST(getrf_paths, a_small_matrix_stays_on_its_thread) {
  const thread_override threads(4);
  kernel_calls = {};
  expect_factorization(random_matrix<double>(60, 60), layer::getrf);
  EXPECT_EQ(kernel_calls, lu_kernel_calls{.xgetrf_local = 1});
}

TEST(getrf_failure, of_any_panel_kernel_is_reported_over_a_zero_pivot) {
  const tuned answers = parallel_with_blocks_of(8);
  const auto a = with_zero_columns<double>(64, 64, {3});
  for (const auto& [threads, offset] : {std::pair{1, 0}, {4, 0}, {4, 8}, {4, 48}, {4, 56}}) {
    const thread_override count(threads);
    EXPECT_EQ(info_after_failure_at(offset, a, layer::getrf), -1002) << describe(threads, offset);
  }
}

TEST(getrf_callers, may_be_parallel_tasks_or_have_one_thread) {
  const tuned answers = parallel_with_blocks_of(8, 2);
  expect_factorization_for_any_caller(random_matrix<double>(120, 100), layer::getrf);
}

TEST(getrf_offsets, may_exceed_an_int) {
  const tuned answers = parallel_with_blocks_of(8);
  on_each_thread_count([] {
    const auto a = random_matrix<float>(60, 60);
    wide_spaced<float> spaced(a);
    // Leaves the matrix it is given alone and factors the widely spaced copy instead, so the
    // factors have to be gathered from there before the check.
    lu_result result(a, [&](int m, int n, float*, int, int* ipiv, int* info) {
      layer::getrf(m, n, spaced.data(), spaced.ld(), ipiv, info);
    });
    result.factors = spaced.gathered();
    expect_factors_of(a, result);
  });
}

TEST(laswp, exchanges_as_lapack_does_in_either_direction) {
  const int ipiv[] = {4, 9, 3, 9, 1, 2, 7, 7, 5, 8, 6, 1};
  // The third case has k1 > k2 and exchanges nothing, and the fourth runs from row 8 back to row
  // 2. The last uses every second entry, so rows 1 to 5 take the pivots 4, 3, 1, 7 and 5.
  for (const auto& [k1, k2, incx] :
       {std::array{1, 9, 1}, {3, 6, 1}, {4, 3, 1}, {2, 8, -1}, {1, 5, 2}}) {
    auto a = random_matrix<double>(9, 4), expected = a;
    layer::laswp(4, a.data(), a.ld(), k1, k2, ipiv, incx);
    openblas::laswp(4, expected.data(), expected.ld(), k1, k2, ipiv, incx);
    EXPECT_TRUE(same(a, expected)) << describe(k1, k2, incx);
  }
}

ZEB_TYPED_SUITE(getrfnpi, all_types);

TYPED_TEST(getrfnpi, leaves_the_schur_complement_beside_the_factors) {
  using T = TypeParam;
  for (const auto& [m, n, nfact] :
       {std::array{50, 50, 50}, {70, 45, 20}, {30, 80, 30}, {5, 7, 2}}) {
    SCOPED_TRACE(describe(m, n, nfact));
    // A routine that pivots would exchange the first two rows.
    auto a = dominant_matrix<T>(m, n);
    a(1, 0) = number<T>(2) * a(0, 0);
    auto factors = a;
    int info = 77;
    layer::getrfnpi(m, n, nfact, factors.data(), factors.ld(), &info);
    EXPECT_EQ(info, 0);
    // L times U of the first nfact columns and rows gives A except in the trailing part, where the
    // Schur complement has to be added. With nfact = 2, entry (3, 4) needs that addition and (1,
    // 4) does not.
    auto sum = product_of_lu(factors, nfact);
    sum.fill([&, k = nfact](int i, int j) {
      return sum(i, j) + (i >= k && j >= k ? factors(i, j) : T{0});
    });
    EXPECT_TRUE(close(sum, a, 8));
    EXPECT_TRUE(factors.frame_intact());
  }
}

TEST(getrfnpi_status, tells_of_zero_pivots_and_wrong_arguments_unless_a_count_is_zero) {
  const core_watch watch;
  const auto info_of = [](int m, int n, int nfact, int lda) {
    auto a = with_zero_columns<double>(40, 40, {35, 38});
    int info = 77;
    layer::getrfnpi(m, n, nfact, a.data(), lda, &info);
    return info;
  };
  EXPECT_EQ(info_of(40, 40, 40, 43), 35);
  // Stopping after 34 columns never meets the zero pivot in column 35. In the calls below, a zero
  // among the three counts outranks wrong arguments; otherwise nfact = 6 exceeds the smaller side
  // of 5, and a leading dimension of 4 is too short for 5 rows.
  EXPECT_EQ(info_of(40, 40, 34, 43), 0);
  EXPECT_EQ(info_of(0, -1, 5, 43), 0);
  EXPECT_EQ(info_of(-1, 0, 5, 43), 0);
  EXPECT_EQ(info_of(-1, -1, 0, 43), 0);
  EXPECT_EQ(info_of(-1, 5, 5, 43), -1);
  EXPECT_EQ(info_of(5, 9, 6, 43), -3);
  EXPECT_EQ(info_of(5, 5, 5, 4), -5);
  EXPECT_EQ(watch.bad_arguments,
            (std::vector<std::string>{"DGETRFNPI 1", "DGETRFNPI 3", "DGETRFNPI 5"}));
}

}  // namespace
}  // namespace zeb::test
