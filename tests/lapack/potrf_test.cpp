#include "zeb_core/lapack/potrf.hpp"

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"
#include "tests/support/test.hpp"
#include "tests/support/tuning.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/lapack/dag1st.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace {

/// How the stand-ins depart from the core; a test changes it and the fixture restores it.
struct core_variant {
  int processor = 0;         ///< In place of the detected one, unless 0.
  int failing_column = -1;   ///< The diagonal kernel fails on the block that begins here.
  int tiles_in_a_block = 1;  ///< A block is what the core's scheduler takes for one tile.
  /// Two workers that have committed wait for each other, and are then both told of no neighbour.
  bool workers_finish_together = false;
} variant;

// Atomic because several workers may run the diagonal kernel. The first counts its calls, the
// second keeps the thread count seen by the latest call.
std::atomic<int> diagonal_blocks, threads_of_diagonal_kernel;
// Kept from init, since a later reduction of the block width is handed nothing but the state and
// has to set it up anew.
int tiles_a_side, thread_count;

// Per thread: set by a commit and cleared by the next query that goes through get_block, so a
// neighbour query can tell that it directly follows a commit of its own thread.
thread_local bool has_just_committed = false;
std::atomic<int> workers_arrived;

// A meeting point for two threads. The deadline keeps a lone worker from hanging the test. The
// count is not lowered here, so once two have arrived, later callers pass at once until a test
// resets it.
void wait_for_second_worker() {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  ++workers_arrived;
  while (workers_arrived < 2 && std::chrono::steady_clock::now() < deadline)
    std::this_thread::yield();
}

// A last block may be short: 14 tiles in blocks of 4 make 4 blocks, the last with 2 tiles.
void prepare_blocks(int* state) {
  const int blocks = zeb::blocks_for(tiles_a_side, variant.tiles_in_a_block);
  ZEB_CORES_OWN(zeb_lapack_dag1st_init)(&blocks, &thread_count, state);
}

// Both count from 1. With 4 tiles in a block, tiles 1 to 4 lie in block 1 and tile 5 opens block
// 2.
int block_of(int tile) { return (tile - 1) / variant.tiles_in_a_block + 1; }
// Numbers below 1 become 0, so that a step of 0, the answer for no neighbour, is not turned into a
// tile: the formula alone would make -3 of it with 4 tiles in a block.
int first_tile_of(int block) { return block < 1 ? 0 : (block - 1) * variant.tiles_in_a_block + 1; }

void get_block(decltype(&zeb_lapack_dag1st_gettiles) query, int& tile_j, int& tile_i, int& step_k,
               int& tile_count, int* state) {
  int j = block_of(tile_j), i = block_of(tile_i), k = block_of(step_k);
  query(&j, &i, &k, &tile_count, state);
  has_just_committed = false;
  tile_j = first_tile_of(j);
  tile_i = first_tile_of(i);
  step_k = first_tile_of(k);
  // Replaces the count that the core's scheduler gave, because that one is in blocks.
  tile_count = variant.tiles_in_a_block;
}

}  // namespace

int zeb_serv_cpu_detect() noexcept {
  return variant.processor != 0 ? variant.processor : ZEB_CORES_OWN(zeb_serv_cpu_detect)();
}

ZEB_POTRF_LOCAL(zeb_lapack_dpotrf_local, double, double) noexcept {
  ++diagonal_blocks;
  threads_of_diagonal_kernel = zeb_serv_get_max_threads();
  // The number before a block's first column arrives in previous, so a failing column of 32
  // matches 31. The matrix is left untouched. The default of -1 would need -2 here and so does not
  // match the first block, where previous is -1.
  if (*previous + 1 == variant.failing_column) return 1;
  return ZEB_CORES_OWN(zeb_lapack_dpotrf_local)(uplo, n, a, lda, info, threads, previous);
}

void zeb_lapack_dag1st_init(const int* nt, const int* nthreads, int* state) noexcept {
  if (variant.tiles_in_a_block == 1)
    return ZEB_CORES_OWN(zeb_lapack_dag1st_init)(nt, nthreads, state);
  tiles_a_side = *nt;
  thread_count = *nthreads;
  prepare_blocks(state);
}

int zeb_lapack_dag1st_maxtiles(const int*) noexcept { return variant.tiles_in_a_block; }

// Starts the schedule over with blocks one tile narrower. It must not be called at a width of 1,
// since block_of would then divide by 0.
void zeb_lapack_dag1st_maxtilesreduce(int* state) noexcept {
  --variant.tiles_in_a_block;
  prepare_blocks(state);
}

void zeb_lapack_dag1st_committiles(const int* tile_j, const int* tile_i, const int* next_step,
                                   const int* tile_count, int* state) noexcept {
  const int j = block_of(*tile_j), i = block_of(*tile_i), next = block_of(*next_step);
  ZEB_CORES_OWN(zeb_lapack_dag1st_committiles)(&j, &i, &next, tile_count, state);
  has_just_committed = true;
}

ZEB_GETTILES(zeb_lapack_dag1st_gettiles) noexcept {
  get_block(ZEB_CORES_OWN(zeb_lapack_dag1st_gettiles), *tile_j, *tile_i, *step_k, *tile_count,
            state);
}

ZEB_GETTILES(zeb_lapack_dag1st_gettiles_neighbour) noexcept {
  if (variant.workers_finish_together && has_just_committed) {
    // Just the step is answered. The flag stays set, so this worker hears of no neighbour until it
    // has asked the general query, which clears it.
    wait_for_second_worker();
    *step_k = 0;
    return;
  }
  get_block(ZEB_CORES_OWN(zeb_lapack_dag1st_gettiles_neighbour), *tile_j, *tile_i, *step_k,
            *tile_count, state);
}

namespace zeb::test {
namespace {

tuned tiles_of(int nb, int widest_block = 1000) {
  // The question with n3 == -3 gets the widest block, all others the tile size.
  return tuned(
      [=](const tuning_question& question) { return question.n3 == -3 ? widest_block : nb; });
}

char named_triangle(char uplo) { return upper_case(uplo) == 'U' ? 'U' : 'L'; }

/// Factors one triangle of A, with NaN in the other one.
template <class T>
std::pair<matrix<T>, int> factored(char uplo, const matrix<T>& a) {
  // A kernel that reads the wrong triangle carries NaN into the factor.
  auto factor = triangle_of(named_triangle(uplo), a, not_a_number<T>);
  int info = 77;
  layer::potrf(uplo, a.rows(), factor.data(), factor.ld(), &info);
  return {factor, info};
}

template <class T>
void expect_factor_of(const matrix<T>& a, char uplo, const matrix<T>& stored) {
  // The other triangle must still hold its NaN, which shows that nothing was written there.
  EXPECT_TRUE(same(stored, triangle_of(uplo, stored, not_a_number<T>)));
  EXPECT_TRUE(close(product_of_cholesky(uplo, stored), a, 8));
  // Equality with the absolute value demands a diagonal that is real and not negative, for complex
  // types too.
  for (int j = 0; j < a.rows(); ++j) ASSERT_EQ(stored(j, j), std::abs(stored(j, j)));
}

template <class T>
void expect_factorization(char uplo, int n) {
  SCOPED_TRACE(describe(uplo, n));
  const auto a = positive_definite_matrix<T>(n, n);
  const auto [factor, info] = factored(uplo, a);
  EXPECT_EQ(info, 0);
  expect_factor_of(a, named_triangle(uplo), factor);
}

ZEB_TYPED_SUITE(potrf, all_types);

TYPED_TEST(potrf, factors_either_triangle_at_every_order_around_the_tile_size) {
  const tuned answers = tiles_of(16);
  on_each_thread_count([&] {
    for (const char uplo : {'u', 'L'}) {
      // With tiles of 16, 64 is still left to the serial routine and 65 is not. The last tile has
      // a single column at 65 and 97, and two at 210.
      for (const int n : {0, 1, 7, 32, 33, 64, 65, 96, 97, 210})
        expect_factorization<TypeParam>(uplo, n);
    }
  });
}

TYPED_TEST(potrf, factors_with_the_cores_own_tuning_on_every_instruction_set) {
  const int widest = zeb_serv_cpu_detect();
  for (const int set : {core::baseline, core::avx2, core::avx512}) {
    SCOPED_TRACE(describe("instruction set", set));
    // Capped at what the machine has, so that no kernel with foreign instructions runs.
    variant.processor = std::min(set, widest);
    for (const char uplo : {'U', 'l'}) expect_factorization<TypeParam>(uplo, 530);
  }
  // This suite lacks the fixture that restores the variant.
  variant = {};
}

TYPED_TEST(potrf, names_the_first_minor_that_is_not_positive) {
  using T = TypeParam;
  const tuned answers = tiles_of(16);
  on_each_thread_count([&] {
    for (const char uplo : {'U', 'L'}) {
      for (const int order : {1, 9, 16, 17, 48, 49, 100}) {
        auto a = positive_definite_matrix<T>(100);
        // A second bad minor at the end, which must not be reported in place of the earlier one.
        // At order 100 the next line overwrites it.
        a(99, 99) = T{-1};
        // Zero at 16, 48 and 100, NaN at the odd orders. NaN fails every ordered comparison, so a
        // plain test for a pivot <= 0 would miss it.
        a(order - 1, order - 1) = order % 2 == 0 ? T{0} : not_a_number<T>;
        const auto [factor, info] = factored(uplo, a);
        EXPECT_EQ(info, order) << uplo;
        // The columns before the failing one must already be a finished factor: at order 17, the
        // leading 16 by 16 block.
        expect_factor_of(block_of(a, order - 1, order - 1), uplo,
                         block_of(factor, order - 1, order - 1));
      }
    }
  });
}

class potrf_tiles : public testing::Test {
  void SetUp() override { diagonal_blocks = 0; }
  void TearDown() override { variant = {}; }

  const thread_override threads_{4};
};

TEST_F(potrf_tiles, are_used_only_where_there_are_several_and_their_memory_is_granted) {
  // The field blocks is the expected number of diagonal kernel calls, 0 where the serial routine
  // does the work. 80 in tiles of 16 makes 5, even with far more threads than tiles; refused
  // memory brings it back to 0. The factor has to be right on either path.
  struct path {
    int n, nb, threads, refused, blocks;
  };
  const path paths[] = {{64, 16, 4, core_watch::none, 0},      {65, 64, 2, core_watch::none, 2},
                        {80, 80, 4, core_watch::none, 0},      {80, 1, 4, core_watch::none, 0},
                        {80, 16, 1, core_watch::none, 0},      {80, 16, 4, core_watch::all, 0},
                        {80, 16, 1 << 30, core_watch::none, 5}};
  for (const path& expected : paths) {
    const tuned answers = tiles_of(expected.nb);
    const thread_override threads(expected.threads);
    const core_watch watch(expected.refused);
    diagonal_blocks = 0;
    expect_factorization<double>('L', expected.n);
    EXPECT_EQ(diagonal_blocks, expected.blocks)
        << describe(expected.n, expected.nb, expected.threads);
  }
}

TEST_F(potrf_tiles, take_a_stray_letter_for_lower_where_the_serial_routine_reports_it) {
  const tuned answers = tiles_of(16);
  const core_watch watch;
  expect_factorization<double>('X', 80);
  EXPECT_EQ(factored('X', positive_definite_matrix<double>(10)).second, -1);
  double a[4] = {};
  for (const auto& [n, lda, expected] : {std::array{-1, 1, -2}, {2, 1, -4}}) {
    int info = 77;
    layer::potrf('L', n, a, lda, &info);
    EXPECT_EQ(info, expected);
  }
  // Three complaints and no more: the tiled call with 'X' at order 80 made none.
  EXPECT_EQ(watch.bad_arguments, (std::vector<std::string>{"DPOTRF 1", "DPOTRF 2", "DPOTRF 4"}));
}

TEST_F(potrf_tiles, may_come_in_blocks_up_to_the_widest) {
  for (const char uplo : {'U', 'L'}) {
    // Order 135 has 14 tiles of 10. A limit of 30 allows 3 tiles in a block and thus 5 blocks, 29
    // allows 2 and gives 7, and 5 ends at single tiles, 14 of them.
    for (const auto& [widest, blocks] : {std::pair{1000, 4}, {30, 5}, {29, 7}, {5, 14}}) {
      const tuned answers = tiles_of(10, widest);
      variant.tiles_in_a_block = 4;
      diagonal_blocks = 0;
      expect_factorization<double>(uplo, 135);
      EXPECT_EQ(diagonal_blocks, blocks) << "at most " << widest << " wide";
    }
  }
}

TEST_F(potrf_tiles, stop_and_report_when_the_diagonal_kernel_fails) {
  const tuned answers = tiles_of(16);
  for (const int column : {0, 32, 96}) {
    const core_watch frees_everything;
    variant.failing_column = column;
    diagonal_blocks = 0;
    EXPECT_EQ(factored('L', positive_definite_matrix<double>(100)).second, -1002);
    // Later diagonal blocks must not start: a failure at column 32 leaves 3 calls, for columns 0,
    // 16 and 32.
    EXPECT_EQ(diagonal_blocks, column / 16 + 1);
  }
}

TEST_F(potrf_tiles, are_all_done_when_workers_find_no_neighbour_at_the_same_time) {
  // Order 72 makes 3 tiles a side. Workers that took the missing neighbour for the end of the work
  // would leave the updates behind the first column undone.
  const tuned answers = tiles_of(24);
  variant.workers_finish_together = true;
  workers_arrived = 0;
  // The two solves of the first column are then the only tasks, and as many as there are threads.
  in_arena(2, [] {
    const thread_override threads(2);
    expect_factorization<double>('L', 72);
  });
  EXPECT_GE(workers_arrived, 2);
}

TEST_F(potrf_tiles, keep_the_diagonal_kernel_serial_on_the_newer_processors) {
  const tuned answers = tiles_of(64);
  // The first block runs on the calling thread, and fails before any kernel asks for the processor.
  variant.failing_column = 0;
  for (const auto& [processor, n, threads] : {std::array{7, 5999, 4}, {7, 6000, 1}, {8, 100, 1}}) {
    variant.processor = processor;
    double unread = 0;
    int info = 0;
    layer::potrf('L', n, &unread, n, &info);
    EXPECT_EQ(threads_of_diagonal_kernel, threads) << describe(processor, n);
    // The caller's thread count must be back in place, even after the failure.
    EXPECT_EQ(zeb_serv_get_max_threads(), 4);
  }
}

TEST_F(potrf_tiles, may_be_called_from_parallel_tasks_or_with_one_thread) {
  const tuned answers = tiles_of(16);
  const auto a = positive_definite_matrix<double>(130);
  // Each call writes its own slot, so the loop needs no lock, and a slot that was never run still
  // shows 77.
  std::vector results(101, std::pair(a, 77));
  const auto factor = [&](int index) {
    const thread_override threads(8);
    results[index] = factored('L', a);
  };
  in_application_loop(100, factor);
  in_arena(1, [&] { factor(100); });
  for (const auto& [stored, info] : results) {
    EXPECT_EQ(info, 0);
    expect_factor_of(a, 'L', stored);
  }
}

TEST_F(potrf_tiles, may_lie_beyond_the_range_of_an_int) {
  const tuned answers = tiles_of(16);
  const auto a = positive_definite_matrix<double>(100);
  for (const char uplo : {'U', 'L'}) {
    // The NaN goes in before the matrix is spread out, since expect_factor_of looks for it after
    // gathering.
    wide_spaced<double> spaced(triangle_of(uplo, a, not_a_number<double>));
    int info = 77;
    layer::potrf(uplo, a.rows(), spaced.data(), spaced.ld(), &info);
    EXPECT_EQ(info, 0);
    expect_factor_of(a, uplo, spaced.gathered());
  }
}

}  // namespace
}  // namespace zeb::test
