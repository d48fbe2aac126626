/// The context drivers and, through them, the core's sweeps; the Bunch-Kaufman kernels on their
/// own.

#include "tests/direct_solver/hand_factor.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dirty_memory.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"

namespace {

// Where the read hook below finds the values. Whoever sets it has to keep the array alive while a
// driver runs.
const void* values_on_disk = nullptr;

}  // namespace

// Serves the drivers' disk reads from memory. The position and the count are in values and not in
// bytes: position 10, count 4 and size 16 copy bytes 160 to 223.
ZEB_API ZEB_KIV_OOC_TRANSFER(zeb_kiv_kiv_ooc_read) noexcept {
  EXPECT_TRUE(context != nullptr && stream == 0);
  std::memcpy(buffer, static_cast<const char*>(values_on_disk) + position * size, count * size);
}

namespace zeb::test {
namespace {

using namespace direct_solver;

template <class T>
std::vector<factor_plan> context_plans() {
  return factor_plans<T>({block_storage::point, block_storage::variable});
}

/// The driver for several columns serves one too, if asked.
template <class T>
int drive(hand_factor<T>& f, matrix<T>& x, int trans, int phase = 33, bool as_several = false) {
  solver_context<T>& context = f.context;
  // The driver works in place: x holds the right-hand side before the call and the result after
  // it, so calls for successive phases can share one x.
  context.work_rhs = x.data();
  context.nrhs = x.columns();
  context.transpose = f.params[ZEB_KIV_SYSTEM] = other_transpose_coding(trans);
  context.phase = phase;
  // With a Schur complement, phase 332 is given mode 0 in place of the mode that belongs to the
  // phase. The other two steps keep theirs.
  context.solve_mode = f.params[ZEB_KIV_SCHUR] == 2 && phase == 332 ? 0 : solve_mode_of(phase);
  return (x.columns() == 1 && !as_several ? slv_omp_driver<T> : slv_omp_driver_nrhs<T>)(&context);
}

template <class T>
void expect_solved(hand_factor<T>& f, int columns, int trans, std::vector<int> phases = {33}) {
  // The range table must be the same after the run as before it, since the next call starts from
  // it.
  const std::vector<int> ranges(f.context.range_table_a.begin(), f.context.range_table_a.end());
  // The right-hand side is made from a known solution, and the comparison is exact, so the
  // hand-made factor has to keep the arithmetic free of rounding.
  matrix<T> x = f.times(trans, f.solution(columns));
  for (const int phase : phases) EXPECT_EQ(drive(f, x, trans, phase), 0);
  EXPECT_TRUE(same(x, f.solution(columns)));
  EXPECT_TRUE(f.is_intact());
  EXPECT_TRUE(std::ranges::equal(ranges, f.context.range_table_a));
}

ZEB_TYPED_SUITE(context_drivers, all_types);

TYPED_TEST(context_drivers, solve_every_system_whole_in_steps_and_round_a_complement) {
  for (const factor_plan& plan : context_plans<TypeParam>()) {
    hand_factor<TypeParam> f(plan);
    for (const int trans : {0, 1, 2}) {
      for (const int columns : {1, 3}) {
        SCOPED_TRACE(describe(plan, "trans", trans, "columns", columns));
        // The round before has left this at 2.
        f.params[ZEB_KIV_SCHUR] = 0;
        expect_solved(f, columns, trans);
        expect_solved(f, columns, trans, {331, 332, 333});
        f.params[ZEB_KIV_SCHUR] = 2;
        // Without marked rows the complement is empty.
        for (const int marked : {f.nsuper - 2, f.nsuper + 1}) {
          // Supernodes count from one. Marking from nsuper - 2 takes the last three, and from
          // nsuper + 1 none.
          f.mark_from(marked);
          expect_solved(f, columns, trans, {331, 332, 333});
        }
      }
    }
  }
}

// Large enough for the sweeps to go parallel, with ranges that end inside a leaf and inside an
// inner node.
TYPED_TEST(context_drivers, sweep_level_by_level) {
  const dirty_memory dirty;
  for (factor_plan plan : context_plans<TypeParam>()) {
    plan.parts = plan.storage == block_storage::point ? 8 : 4;
    // The parts times their supernodes stay at 104: 8 parts of 13 or 4 parts of 26.
    plan.supernodes_in_a_node = 104 / plan.parts;
    hand_factor<TypeParam> f(plan);
    // A smaller plan could pass without ever running the parallel sweeps.
    ASSERT_GT(f.l_size(), 60'000);
    for (const auto& [columns, threads] : {std::pair{1, 8}, {1, 3}, {9, 8}}) {
      SCOPED_TRACE(describe(plan, "columns", columns, "threads", threads));
      const thread_override count(threads);
      f.params[ZEB_KIV_SCHUR] = 0;
      // 8 threads give system 2 and 3 threads give system 0. System 1 is left for the steps round
      // the complement.
      expect_solved(f, columns, threads % 3);
      f.params[ZEB_KIV_SCHUR] = 2;
      f.mark_from(threads == 3 ? f.nsuper - 3 : f.nsuper / 3);
      expect_solved(f, columns, 1, {331, 332, 333});
    }
  }
}

TYPED_TEST(context_drivers, solve_for_the_marked_rows) {
  using T = TypeParam;
  for (const factor_plan& plan : context_plans<T>()) {
    SCOPED_TRACE(describe(plan));
    hand_factor<T> f(plan);
    const int marked = f.nsuper - 3, first = f.first_row_of(marked);
    f.mark_from(marked);
    f.params[ZEB_KIV_PARTIAL] = 3;
    matrix<T> x = f.times(0, f.solution(1));
    drive(f, x, 0);
    EXPECT_TRUE(same(rows_from(first, x), rows_from(first, f.solution(1))));
    // The leading rows must not be right, or the driver has done work that the partial solve
    // should skip.
    EXPECT_FALSE(same(x, f.solution(1)));

    // With both sides partial, the leading rows are neither read nor written.
    f.params[ZEB_KIV_PARTIAL] = 1;
    // Any read of a leading row would carry its NaN into the zeros of the marked rows, and any
    // write would replace it.
    x.fill([&](int i, int) { return i < first ? not_a_number<T> : T{0}; });
    const matrix<T> before = x;
    drive(f, x, 0);
    EXPECT_TRUE(same(x, before));
  }
}

TYPED_TEST(context_drivers, report_refused_memory_and_restore_the_factor) {
  using T = TypeParam;
  hand_factor<T> f(
      {.type = is_complex<T> ? -4 : -2, .bunch_kaufman = true, .supernodes_in_a_node = 26});
  const thread_override count(4);
  for (const int columns : {1, 2}) {
    // A driver may leave x half done when it fails, so each attempt starts from a copy of b.
    const matrix<T> b = f.times(1, f.solution(columns));
    int failures = 0;
    const int requests = refusing_each_request([&](const core_watch&) {
      matrix<T> x = b;
      const int status = drive(f, x, 1);
      failures += status != 0;
      EXPECT_TRUE(status == -2 || (status == 0 && same(x, f.solution(columns))));
      EXPECT_TRUE(f.is_intact());
      EXPECT_EQ(f.context.range_table_a[0], 0);
    });
    // The barriers and the scratch of the two sweeps; without the rest they run serially.
    EXPECT_EQ(failures, 3);
    // More requests than failures means that some refusals were survived with a correct result.
    EXPECT_GT(requests, failures);
  }
}

TEST(context_drivers, read_the_panels_of_the_diagonal_step_from_disk) {
  using T = zeb_complex_double;
  for (const factor_plan& plan : context_plans<T>()) {
    for (const int columns : {1, 2}) {
      SCOPED_TRACE(describe(plan, "columns", columns));
      hand_factor<T> f(plan);
      const int trans = is_hermitian(plan.type) ? 1 : 2;
      matrix<T> expected = f.solution(columns), x = expected;
      // The same step with the panels in memory gives the values to compare with.
      drive(f, expected, trans, 332);

      // Moving the values out leaves the factor without them, so a right result can only come
      // through the read hook.
      const array<T> values = std::move(f.fact_cur->factor_values);
      values_on_disk = values.data();
      // The buffer has room for the largest panel, so any one panel fits.
      f.context.ooc.l_buffer = array<T>(f.largest_panel);
      f.params[ZEB_KIV_OUT_OF_CORE] = ZEB_KIV_PANEL_RANGES;
      EXPECT_EQ(drive(f, x, trans, 332), 0);
      EXPECT_TRUE(same(x, expected));
    }
  }
}

TEST(context_drivers, divide_by_a_pivot_whose_square_overflows) {
  using T = zeb_complex_float;
  // The square of its absolute value is 2e40, beyond the 3.4e38 that a float can hold. A division
  // by way of that square would fail, though penalty / penalty is exactly 1.
  constexpr T penalty{1e20f, 1e20f};
  hand_factor<T> f({6});
  for (int number = 1; number <= f.nsuper; ++number) {
    const supernode_view<T> s = f.view().supernode(number);
    for (int j = 0; j < s.width; ++j) s.diagonal(j) = penalty;
  }
  for (const int columns : {1, 2}) {
    matrix<T> x(f.nrows, columns, penalty, 0);
    EXPECT_EQ(drive(f, x, 0, 332), 0);
    EXPECT_TRUE(same(x, matrix<T>(f.nrows, columns, T{1})));
  }
}

TEST(context_drivers, wait_for_nobody_and_clear_their_work_vectors) {
  hand_factor<double> f({-2});
  solver_context<double>& context = f.context;
  context.thread_parts = 2;
  context.range_table_b = array<int>(4, 0);
  const int top_rows = f.nrows - f.first_row_of(f.ddist[2 * f.parts]);
  // One value more than the driver should clear. Exactly top_rows zeros afterwards show that it
  // stops at the end and leaves the last 7.
  context.work1 = array<double>(top_rows + 1, 7);
  context.work2 = array<double>(3, 7);
  expect_solved(f, 1, 0);
  EXPECT_EQ(std::ranges::count(context.work1, 0), top_rows);
  EXPECT_EQ(std::ranges::count(context.work2, 0), 3);
  EXPECT_EQ(std::ranges::count(context.range_table_b, 0), 4);

  context.work1.fill(7);
  // A range from 0 to -1 is empty, so nothing of work1 may be cleared this time, and the solve
  // must still be right.
  context.range_table_a[2 * f.parts] = 0;
  context.range_table_a[2 * f.parts + 1] = -1;
  expect_solved(f, 1, 0);
  EXPECT_EQ(std::ranges::count(context.work1, 0), 0);

  // No columns at all is a valid request and returns 0.
  matrix<double> none(f.nrows, 0);
  EXPECT_EQ(drive(f, none, 0), 0);
}

TEST(context_drivers, leave_the_interchanges_applied_in_a_later_part) {
  hand_factor<double> f({-2, true});
  matrix<double> undone = f.times(0, f.solution(1)), applied = undone;
  drive(f, undone, 0, 331, true);
  f.context.part_index = 1;
  drive(f, applied, 0, 331, true);
  EXPECT_FALSE(same(applied, undone));
  // Both hold the same values in a different order, so the interchanges are the only difference.
  EXPECT_TRUE(std::is_permutation(applied.data(), applied.data() + f.nrows, undone.data()));
}

TYPED_TEST(context_drivers, permute_all_rows_or_the_marked_ones) {
  using T = TypeParam;
  using values = std::vector<T>;
  // Gathering takes b[perm[i]], so position 0 gets b[2] = 30. Scattering takes work[iperm[i]], so
  // row 0 gets work[1] = 2. A partial gather puts zeros in the first ns = 2 positions, and a
  // partial scatter writes only rows with iperm[i] >= 2, here 1 and 3.
  struct {
    int partial;
    values gathered, scattered;
  } const cases[] = {{0, {30, 10, 40, 20}, {2, 4, 1, 3}},
                     {1, {0, 0, 40, 20}, {9, 4, 9, 3}},
                     {2, {0, 0, 40, 20}, {2, 4, 1, 3}},
                     {3, {30, 10, 40, 20}, {9, 4, 9, 3}}};
  const int perm[] = {2, 0, 3, 1}, iperm[] = {1, 3, 0, 2};
  for (const auto& expected : cases) {
    for (const bool in_blocks : {false, true}) {
      solver_params params = {};
      params[ZEB_KIV_PARTIAL] = expected.partial;
      params[ZEB_KIV_OVERWRITE_RHS] = in_blocks;
      solver_context<T> context;
      values b{10, 20, 30, 40}, x(4, 9), work(4, 9);
      context.params = params.data();
      context.vbsr_flag = in_blocks;
      (in_blocks ? context.node_n : context.n) = 4;
      (in_blocks ? context.node_order : context.perm) = array<int>(perm);
      (in_blocks ? context.vbsr_iperm : context.iperm) = array<int>(iperm);
      context.ns = 2;
      context.nrhs = 1;
      context.rhs = b.data();
      context.sol = x.data();
      context.work_rhs = work.data();

      // Any part but the first must leave the work vector alone, so the 9s remain.
      context.part_index = 1;
      fwd_perm_sol<T>(&context);
      EXPECT_EQ(work, values(4, 9));
      context.part_index = 0;
      fwd_perm_sol<T>(&context);
      EXPECT_EQ(work, expected.gathered);
      work = {1, 2, 3, 4};
      // Both vectors now hold 9s, so a write to the wrong one shows. In blocks the result goes to
      // b, otherwise to x.
      b = x;
      bwd_perm_sol<T>(&context);
      EXPECT_EQ(in_blocks ? b : x, expected.scattered);
      EXPECT_EQ(in_blocks ? x : b, values(4, 9));
    }
  }
}

TEST(context_drivers, count_panels_downwards) {
  int panel = -1, counter = 5;
  zeb_kiv_get_inv_panel(&panel, &counter, 2);
  // A last argument of 2 changes nothing. With 0 and 1 the panel takes the counter, which then
  // goes down by one: 5 and then 4 are handed out, and 3 is left.
  EXPECT_EQ(std::pair(panel, counter), std::pair(-1, 5));
  zeb_kiv_get_inv_panel(&panel, &counter, 0);
  zeb_kiv_sp_get_inv_panel(&panel, &counter, 1);
  EXPECT_EQ(std::pair(panel, counter), std::pair(4, 3));
}

// The pair's determinant, 10^50, is no float.
TEST(bunch_kaufman, takes_a_packed_diagonal_with_a_huge_pair) {
  using T = zeb_complex_float;
  const float huge = 0x1p83f;
  // Two values for each column: the diagonal and the one below it. The 7s are imaginary parts that
  // a Hermitian diagonal must ignore, and the NaN lies below the end of the pair, where nothing
  // may be read.
  const T d[] = {{huge / 2, 7}, {0, huge}, {huge, 7}, not_a_number<T>, {-2, 7}};
  const int pivots[] = {-2, -2, 3}, n = 3, one = 1;
  // This is the diagonal times (1, 2, 3). The first row is huge / 2 * 1 + (-i * huge) * 2, and the
  // last is -2 * 3.
  T x[] = {{huge / 2, -2 * huge}, {2 * huge, huge}, {-6, 0}};
  int info = 99;
  zeb_kiv_sp_zhetrs_bkl_scal_vortane("left", &n, &one, d, &one, pivots, x, &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(std::vector(x, x + 3), (std::vector<T>{1, 2, 3}));
}

// The reciprocal of the first is no float, and that of the second has lost digits.
TEST(bunch_kaufman, divides_several_columns_by_pivots_at_the_ends_of_the_range) {
  using T = zeb_complex_float;
  for (const T pivot : {T{0x1p-140f, 0x1p-140f}, T{0x1.cp127f, 0x1p126f}}) {
    const T d[] = {{0, 2}, not_a_number<T>, pivot};
    const int pivots[] = {1, 2}, two = 2, one = 1;
    // Two columns of two rows. By hand, 6i / 2i = 3 and -2 / 2i = i, while the pivot and its
    // negative must give exactly 1 and -1.
    T x[] = {{0, 6}, pivot, {-2, 0}, -pivot};
    int info = 99;
    zeb_kiv_sp_zsytrs_bkl_scal_vortane("left", &two, &two, d, &one, pivots, x, &two, &info);
    EXPECT_EQ(std::vector(x, x + 4), (std::vector<T>{3, 1, {0, 1}, -1}));
  }
}

}  // namespace
}  // namespace zeb::test
