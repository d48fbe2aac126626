/// Gauss-Seidel against the textbook's loops, and the other calls that its analysis serves.

#include <array>
#include <atomic>
#include <climits>
#include <thread>

#include "tests/sparse/sweep_problems.hpp"
#include "tests/support/application.hpp"
#include "tests/support/instruction_sets.hpp"
#include "zeb_core/sparse/gauss_seidel.hpp"
#include "zeb_core/sparse/sweep_kernels.hpp"
#include "zeb_core/spin_wait.hpp"

namespace {
// Atomic because the kernels that raise them can run on several threads at once. Only kernels for
// double are replaced, so steps on other types leave these at 0.
std::atomic<int> plain_calls, regular_calls, product_calls;
// The crowd check answers no until calm_answers is used up, then yes crowded_answers times, then
// no again. With 3 and 1, the first three calls take calm_answers to 0, the fourth takes it to -1
// and crowded_answers to 0, which is a yes, and the fifth finds crowded_answers at -1. The second
// counter is not touched while the first one lasts, and the initial INT_MAX means practically
// never crowded.
std::atomic<int> calm_answers = INT_MAX, crowded_answers;
std::atomic<int> calls_elsewhere;
// Static initialisation runs on the main thread, so this names the thread that later runs the
// tests.
const std::thread::id main_thread = std::this_thread::get_id();
}  // namespace

/// Other programs come and go when so many have asked.
int zeb_serv_is_crowded() noexcept { return --calm_answers < 0 && --crowded_answers >= 0; }

// These count, and pass the call on.
#define ZEB_COUNTED_BACKWARD(name, calls)                                                      \
  ZEB_SV_BWD_KER0(name, double, double) noexcept {                                             \
    ++calls;                                                                                   \
    calls_elsewhere += std::this_thread::get_id() != main_thread;                              \
    ZEB_CORES_OWN(name)                                                                        \
    (chunk, chunks, rest, col, val, ptr, masks, in_ptr, in_col, in_val, b, x, own_x, inverse); \
  }
ZEB_COUNTED_BACKWARD(zeb_sparse_d_sv_bwd_ker0_i4, plain_calls)
ZEB_COUNTED_BACKWARD(zeb_sparse_d_sv_bwd_ker0_high_opt_i4, regular_calls)

ZEB_MV_SYMGS_KER(zeb_sparse_d_mv_symgs_ker_i4, double, double) noexcept {
  ++product_calls;
  ZEB_CORES_OWN(zeb_sparse_d_mv_symgs_ker_i4)(exec, analysis, type, fill, diag, x, y, unused);
}

namespace zeb::test {
namespace {

/// The same pattern with a dominant diagonal, so that rounding errors stay small.
template <class T>
csr_matrix<T> dominant(const csr_matrix<T>& a) {
  // The pivots of with_integers have a modulus from 1 to 4, so theirs becomes at least 96 against
  // small integers beside them.
  return with_values(a, [](int i, int j, T value) { return i == j ? T{96} * value : value; });
}

/// The matrix that a descriptor makes of the stored entries.
template <class T>
csr_matrix<T> meant_by(const csr_matrix<T>& a, sparse_matrix_descr descr) {
  // One triangle stands for both only if the type is symmetric (21) or Hermitian (22) and the fill
  // is not full (42).
  const bool mirrored = (descr.type == 21 || descr.type == 22) && descr.fill != 42;
  const bool unit = descr.type != 20 && descr.diag == 51;
  // Types 24 and 26 take the diagonal alone, while a general matrix, or a symmetric or Hermitian
  // one with full fill, takes every entry. Otherwise one triangle counts, and any fill but 40
  // selects the upper one: type 23 with fill 42 keeps (2, 5) and drops (5, 2).
  const auto counts = [&](int i, int j) {
    if (descr.type == 24 || descr.type == 26) return i == j;
    return i == j || (descr.type <= 22 && !mirrored) || (descr.fill == 40) == (j < i);
  };
  // Collected by row first, because a mirrored entry belongs to another row than the one being
  // read, and the CSR matrix can only be appended to at its end. The columns of a row may come out
  // unsorted.
  std::vector<std::vector<std::pair<int, T>>> rows(a.rows);
  for (int i = 0; i < a.rows; ++i) {
    // The 1 replaces the stored diagonal, which is passed over below and may therefore be NaN.
    if (unit) rows[i].push_back({i, T{1}});
    a.for_each_in_row(i, [&](int j, T value) {
      if (!counts(i, j) || (i == j && unit)) return;
      const bool hermitian = mirrored && descr.type == 22;
      // The diagonal of a Hermitian matrix is real, so a stored imaginary part is dropped: -1 + i
      // counts as -1.
      rows[i].push_back({j, hermitian && i == j ? T{std::real(value)} : value});
      if (mirrored && i != j) rows[j].push_back({i, hermitian ? conjugate(value) : value});
    });
  }
  csr_matrix<T> result{a.rows, a.columns};
  for (const auto& row : rows) {
    for (const auto& [column, value] : row) result.append(column, value);
    result.end_row();
  }
  return result;
}

// One symmetric Gauss-Seidel step: x is scaled by alpha, then each row is solved for its own
// unknown, first downwards and then upwards, with the newest values of the others. If x is longer
// than the matrix has rows, its tail is scaled and read but not solved for. The start comes by
// value, so the caller keeps it.
template <class T>
matrix<T> textbook_step(const csr_matrix<T>& a, T alpha, const matrix<T>& b, matrix<T> x) {
  // The zero is written out because 0 times NaN is NaN, and expect_steps starts from NaN when
  // alpha is 0.
  x.fill([&](int i, int) { return alpha == T{0} ? T{0} : alpha * x(i, 0); });
  for (int step = 0; step < 2 * a.rows; ++step) {
    // Three rows are visited as 0, 1, 2, 2, 1, 0.
    const int i = step < a.rows ? step : 2 * a.rows - 1 - step;
    T rest = b(i, 0), diagonal{0};
    // The diagonal is summed up, so an entry stored in several parts is whole before the division.
    a.for_each_in_row(
        i, [&](int j, T value) { j == i ? diagonal += value : rest -= value * x(j, 0); });
    x(i, 0) = rest / diagonal;
  }
  return x;
}

/// Both entries, from no start value, from x and from a multiple of it.
template <class T>
void expect_steps(const inspected<T>& a, sparse_matrix_descr descr) {
  const csr_matrix<T> meant = meant_by(a.arrays, descr);
  const auto b = random_matrix<T>(meant.rows, 1);
  for (const T alpha : {T{0}, T{1}, number<T>(2, -1)}) {
    SCOPED_TRACE(describe("alpha", alpha, descr.type, descr.fill, descr.diag));
    const auto start = alpha == T{0} ? matrix<T>(meant.rows, 1, not_a_number<T>)
                                     : random_matrix<T>(meant.rows, 1, 2);
    const auto expected = textbook_step(meant, alpha, b, start);
    matrix<T> x = start, y(meant.rows, 1, not_a_number<T>);
    EXPECT_EQ(layer::sparse_symgs(10, a, descr, alpha, b.data(), x.data()), 0);
    EXPECT_TRUE(close(x, expected, 30));
    x = start;
    EXPECT_EQ(layer::sparse_symgs_mv(10, a, descr, alpha, b.data(), x.data(), y.data()), 0);
    EXPECT_TRUE(close(x, expected, 30));
    // The product is that of the x just found, not of the expected one, so the rounding of the
    // sweeps does not count twice.
    EXPECT_TRUE(close(y, times(meant, x), 30));
    x = b;
    EXPECT_EQ(layer::sparse_symgs(10, a, descr, alpha, x.data(), x.data()), 0);
    EXPECT_TRUE(close(x, textbook_step(meant, alpha, b, b), 30)) << "in place";
  }
}

// Takes the same steps on an analysis for both triangles, the lower one and the upper one. NaN in
// the entries that a descriptor excludes would spread into x if a packed copy picked them up.
template <class T>
void expect_analysed_steps(const csr_matrix<T>& stored, int threads, int cpu_code, int chunk = 8) {
  for (const sparse_matrix_descr descr : {as_stored, from_lower, from_upper}) {
    SCOPED_TRACE(
        describe("order", stored.rows, threads, "threads, code", cpu_code, "chunk", chunk));
    inspected a(spoiled_outside(dominant(stored), descr));
    // The code and the chunk length have to be set before the inspector runs, so that the analysis
    // is made under them.
    a->cpu_code = cpu_code;
    a->chunk_length = chunk;
    // Without an executor the default kernel would serve, and the comparisons would pass without
    // touching the analysis.
    ASSERT_TRUE(a.inspect_symgs(descr, threads).executor);
    EXPECT_EQ(a.analysis(descr.fill)->nlevels > 1, threads > 1);
    expect_steps(a, descr);
  }
}

ZEB_TYPED_SUITE(symgs, all_types);

TYPED_TEST(symgs, on_an_analysis_for_any_number_of_threads) {
  using T = TypeParam;
  for (const auto& stored :
       {integer_cube<T>(9, 1), cube_with_longer_reach<T>(10), random_pattern<T>(500)}) {
    // The integer division comes first, so 1, 2, 8 and 17 threads go with the codes 0, 0, 3 and 6.
    for (const int threads : {1, 2, 8, 17}) expect_analysed_steps(stored, threads, threads / 8 * 3);
    expect_analysed_steps(stored, 8, 4, 5);
  }
}

TYPED_TEST(symgs, on_every_instruction_set) {
  const auto cube = integer_cube<TypeParam>(8), random = random_pattern<TypeParam>(300);
  on_each_instruction_set([&] {
    expect_analysed_steps(cube, 8, 3);
    expect_analysed_steps(random, 8, 0);
  });
}

TYPED_TEST(symgs, without_an_analysis_for_every_descriptor) {
  using T = TypeParam;
  // There is no dominant diagonal here, so the other entries shrink instead. Dividing by 16 is
  // exact in binary.
  const auto small = [](int i, int j, T value) { return i == j ? value : value / T{16}; };
  const auto stored = with_values(random_pattern<T>(60, 2, 1), small);
  for (int type = 20; type <= 26; ++type) {
    for (const int fill : {40, 41, 42}) {
      for (const int diag : {50, 51}) {
        const sparse_matrix_descr descr{type, fill, diag};
        // A general matrix has no excluded entries to spoil. For the rest, reversed rows and split
        // entries are added on top, and since no inspector runs, the default kernel has to cope
        // with them.
        const auto visible = type == 20 ? stored : spoiled_outside(stored, descr);
        const auto every_third = [](int i, int j) { return (i + j) % 3 == 0; };
        expect_steps(inspected(unsorted_and_split(visible, every_third)), descr);
      }
    }
  }
}

TEST(symgs_driver, takes_the_regular_kernels_only_for_regular_chunks_in_the_chunk_layout) {
  // Both conditions are needed: side 16 is regular but not under code 0, and code 3 does not help
  // side 9.
  for (const auto& [side, cpu_code, regular] :
       {std::tuple{16, 3, true}, {9, 3, false}, {16, 0, false}}) {
    inspected a(dominant(integer_cube<double>(side)));
    a->cpu_code = cpu_code;
    a.inspect_symgs(as_stored);
    const int nblocks = a.analysis(42)->nblocks;
    plain_calls = regular_calls = 0;
    expect_steps(a, as_stored);
    // expect_steps makes nine calls, three for each alpha, yet the count expected is 6 * nblocks,
    // so not every call runs a counted kernel once for each block.
    EXPECT_EQ(regular_calls, regular ? 6 * nblocks : 0);
    EXPECT_EQ(plain_calls, regular ? 0 : 6 * nblocks);
  }
}

TEST(symgs_driver, gives_the_same_bits_in_any_arena_and_beside_other_programs) {
  for (const auto& [shape, repeats] : {std::pair{grid{16, 16, 16, true}, 33}, {{8, 4, 2600}, 1}}) {
    inspected a(grid_matrix(shape));
    a.inspect_symgs(as_stored);
    // Guards the size of the problem. With one block for each line of the grid, 16 * 16 lines make
    // 256 blocks and 4 * 2600 lines make 10400.
    ASSERT_GE(a.analysis(42)->nblocks, repeats == 1 ? 10000 : 256);
    const auto b = random_matrix<double>(a.arrays.rows, 1);
    const auto step = [&] {
      auto x = b;
      layer::sparse_symgs(10, a, as_stored, 2.0, b.data(), x.data());
      return x;
    };
    // With no calm answers left, every question is answered with crowded, and the whole step is
    // then expected to stay on the calling thread.
    calm_answers = calls_elsewhere = 0;
    crowded_answers = INT_MAX;
    const auto first = step();
    EXPECT_EQ(calls_elsewhere, 0) << "beside other programs";
    EXPECT_TRUE(close(first, textbook_step(a.arrays, 2.0, b, b), 30));
    for (const int threads : {1, 2, 8}) {
      for (int repeat = 0; repeat < repeats; ++repeat) {
        // Moves the crowded spell later and makes it longer with each round: round 2 gives six
        // calm answers, two crowded ones and calm again. Round 0 is calm throughout.
        calm_answers = 3 * repeat;
        crowded_answers = repeat;
        in_arena(threads, [&] { EXPECT_TRUE(same(step(), first)); });
        // Turns the crowd off for the second step, and for the tests that follow.
        calm_answers = INT_MAX;
        in_arena(threads, [&] { EXPECT_TRUE(same(step(), first)); });
      }
    }
  }
}

TEST(symgs_inspector, takes_unsorted_rows_entries_in_one_place_and_no_rows) {
  // not_equal_to splits the entries off the diagonal only. A diagonal entry in two parts makes the
  // inspector decline, as `twice` shows further down.
  const auto stored = unsorted_and_split(cube_with_longer_reach<double>(9), std::not_equal_to());
  for (const int cpu_code : {0, 3}) expect_analysed_steps(stored, 8, cpu_code);

  inspected empty(with_integers<double>(0, {}));
  for (const sparse_matrix_descr descr : {as_stored, from_lower}) {
    expect_steps(empty, descr);
    EXPECT_TRUE(empty.inspect_symgs(descr).executor);
    expect_steps(empty, descr);
  }
}

TEST(symgs_inspector, packs_four_arrays) {
  inspected a(dominant(integer_cube<double>(9)), row_placement::out_of_order);
  expect_steps(a, as_stored);
  EXPECT_TRUE(a.inspect_symgs(as_stored).executor);
  expect_steps(a, as_stored);
}

TEST(symgs_inspector, declines_and_the_default_kernel_serves) {
  const auto cube = dominant(integer_cube<double>(9));
  // The next three each break the symmetry of the pattern in one place. Row 100 keeps its diagonal
  // alone while other rows still refer to column 100, column 700 loses what is above the diagonal,
  // and (728, 727) goes while its mirror image stays.
  const auto without_row = part_of(cube, [](int i, int j) { return i != 100 || j == i; });
  const auto without_column = part_of(cube, [](int i, int j) { return j != 700 || i >= j; });
  const auto without_last = part_of(cube, [](int i, int j) { return i != 728 || j != 727; });
  const auto twice = unsorted_and_split(cube, [](int i, int j) { return i == 7 && j == 7; });
  const std::pair<const csr_matrix<double>&, sparse_matrix_descr> cases[] = {
      {cube, {matrix_type::general, fill_mode::full, diag_type::non_unit}},
      {cube, lower_half(matrix_type::hermitian)},
      {cube, lower},
      {twice, from_lower},
      {without_row, as_stored},
      {without_column, as_stored},
      {without_last, as_stored}};
  for (const auto& [stored, descr] : cases) {
    inspected a(stored);
    EXPECT_FALSE(a.inspect_symgs(descr).executor);
    EXPECT_EQ(a.status, 6);
    expect_steps(a, descr);
  }
  inspected a(cube);
  EXPECT_FALSE(
      a.inspect_symgs(as_stored, 8, 11).executor ||
      a.inspect_symgs({matrix_type::symmetric, fill_mode::full, diag_type::unit}).executor);
  zeb_sparse_set_symgs_hint_i4(a, 10, from_upper, 100);
  expect_steps(a, from_upper);
  // The hint just set is the third in the list, behind the two that were declined. The inspector
  // for the step with a product has to build the analysis that a plain step uses too.
  EXPECT_EQ(zeb_sparse_optimize_csr_symgs_mv_i4(a, a->symgs_hints->next->next.get(), 0), 0);
  EXPECT_NE(a.analysis(41), nullptr);
}

TEST(symgs_inspector, leaves_a_pivot_that_only_a_division_can_take_to_it) {
  const auto b = zero_in_extreme_row<double>();
  // Both pivots rule out multiplying by an inverse. That of 1e-310 exceeds the largest double,
  // about 1.8e308. That of 1e-300 is finite, but scaling the entry 1e300 with it gives 1e600,
  // which overflows, and infinity times the 0 in x is NaN. Dividing 0 by the pivot gives the right
  // 0.
  for (const auto& [pivot, beside] : {std::pair{1e-310, 1.0}, {1e-300, 1e300}}) {
    const auto stored = with_extreme_row(dominant(integer_cube<double>(9)), pivot, beside);
    for (const sparse_matrix_descr descr : {as_stored, from_lower}) {
      inspected a(stored);
      EXPECT_FALSE(a.inspect_symgs(descr).executor);
      EXPECT_EQ(a.status, 6);
      auto x = b;
      EXPECT_EQ(layer::sparse_symgs(10, a, descr, 0.0, b.data(), x.data()), 0);
      EXPECT_TRUE(close(x, textbook_step(meant_by(stored, descr), 0.0, b, b), 30));
    }
  }
}

TEST(symgs_entries, further_columns_are_read_but_not_solved_for) {
  auto wide = part_of(dominant(integer_cube<double>(9)), [](int i, int) { return i < 600; });
  // The rows from 600 on were emptied above, so entry 600 of the row pointers is already the full
  // count and the array can simply be cut.
  wide.ia.resize((wide.rows = 600) + 1);
  const auto b = random_matrix<double>(600, 1);
  inspected a(wide);
  for (const bool analysed : {false, true}) {
    if (analysed) a.inspect_symgs(as_stored);
    ASSERT_EQ(a.status, 0);
    for (const double alpha : {0.0, 2.0}) {
      const auto start = alpha == 0 ? matrix<double>(729, 1, not_a_number<double>)
                                    : random_matrix<double>(729, 1, 2);
      matrix<double> x = start, y(600, 1);
      EXPECT_EQ(layer::sparse_symgs_mv(10, a, as_stored, alpha, b.data(), x.data(), y.data()), 0);
      // Without an analysis the call leaves the tail of x as it was, although its sweeps use the
      // scaled values, so the test scales the tail before comparing. With an analysis the call has
      // to do it.
      for (int i = 600; i < 729 && !analysed; ++i) x(i, 0) = alpha == 0 ? 0 : alpha * x(i, 0);
      EXPECT_TRUE(close(x, textbook_step(wide, alpha, b, start), 30));
      EXPECT_TRUE(close(y, times(wide, x), 30));
    }
  }
  // Mirroring a triangle needs a square matrix, and this one is 600 by 729.
  a.inspect_symgs(from_upper);
  EXPECT_EQ(a.status, 3);
}

TEST(symgs_entries, a_refused_call_leaves_its_vectors) {
  const auto cube = integer_cube<double>(3);
  // In `zero` only the last pivot vanishes, as i + j reaches 52 at (26, 26) alone.
  inspected a(cube),
      zero(with_values(cube, [](int i, int j, double) { return i + j < 52 ? 1 : 0; }));
  inspected missing(part_of(cube, [](int i, int j) { return i != 20 || j != 20; }));
  inspected wide(csr_matrix<double>{1, 2, 0, {0, 1}, {0}, {1}});
  inspected tall(csr_matrix<double>{2, 1, 0, {0, 1, 1}, {0}, {1}});
  inspected other_type(integer_cube<float>(3));
  const auto b = integer_matrix<double>(27, 1);
  matrix<double> x = b, y = b;
  const auto expect = [&](int status, int operation, sparse_matrix_handle* handle,
                          sparse_matrix_descr descr) {
    EXPECT_EQ(layer::sparse_symgs(operation, handle, descr, 2.0, b.data(), x.data()), status);
    EXPECT_EQ(layer::sparse_symgs_mv(operation, handle, descr, 2.0, b.data(), x.data(), y.data()),
              status);
    EXPECT_TRUE(same(x, b) && same(y, b));
  };
  // The operation is judged before the handle: a null handle gives 6 with operation 11 but 1 with
  // operation 10.
  expect(6, 11, nullptr, as_stored);
  expect(1, 10, nullptr, as_stored);
  expect(3, 10, a, {matrix_type::symmetric, 0, diag_type::non_unit});
  expect(3, 10, wide, from_upper);
  expect(3, 10, tall, general);
  expect(6, 10, other_type, as_stored);
  for (const sparse_matrix_descr descr : {as_stored, from_lower, from_upper}) {
    for (auto* singular : {&zero, &missing}) {
      expect(3, 10, *singular, descr);
      singular->inspect_symgs(descr);
      EXPECT_EQ(singular->status, 3);
    }
  }
  EXPECT_EQ(zeb_sparse_d_symgs_mv_i4(10, a, as_stored, 1, b.data(), x.data(), nullptr), 1);
  EXPECT_EQ(zeb_sparse_d_symgs_mv_i4(10, a, as_stored, 1, b.data(), x.data(), x.data()), 3);
  {
    // No inspector has run on this handle, so the step has to ask for memory. The refusal must
    // come before x or y is written.
    const core_watch refusing(core_watch::all);
    expect(2, 10, a, as_stored);
  }
  a->format = sparse_format::csc;
  expect(6, 10, a, as_stored);
}

TEST(symgs_analysis, serves_triangular_solves_with_the_matrix_as_stored) {
  for (const auto& [side, cpu_code] : {std::pair{8, 3}, {9, 3}, {9, 0}}) {
    inspected a(integer_cube<double>(side));
    a->cpu_code = cpu_code;
    const bool regular = side == 8;
    // Tells whether a solve went through the counted backward kernels. It also checks the
    // solution, and that no kernel of the wrong kind ran.
    const auto is_swept = [&](int operation, sparse_matrix_descr descr, double alpha = 1) {
      plain_calls = regular_calls = 0;
      EXPECT_TRUE(a.solves(operation, descr, alpha));
      EXPECT_TRUE(regular ? plain_calls == 0 : regular_calls == 0);
      return plain_calls + regular_calls > 0;
    };
    // None of these three can serve the solve below: one analysis is for a single triangle, one
    // hint is for operation 11, and the last hint has not been inspected.
    a.inspect_symgs(from_lower);
    a.inspect_symgs(as_stored, 8, 11);
    zeb_sparse_set_symgs_hint_i4(a, 10, as_stored, 100);
    EXPECT_FALSE(is_swept(10, from_upper));

    a.inspect_symgs(as_stored);
    EXPECT_TRUE(is_swept(10, from_upper));
    // Only the result is checked, because the counters see backward kernels alone.
    EXPECT_TRUE(a.solves(10, from_lower));
    EXPECT_FALSE(
        is_swept(10, from_upper, 2) || is_swept(11, from_upper) || is_swept(10, as_stored) ||
        is_swept(10, upper_half(matrix_type::symmetric, diag_type::unit)) || is_swept(10, upper));

    // The hint outlives its analysis, and the solve must then report 5 instead of quietly taking
    // another path.
    a->own_record->opt_data->analysis.reset();
    EXPECT_STREQ(a.solves(10, from_upper).message(), "status 5");
  }
}

/// Steps and solves on one handle, from several threads of an application and from its tasks.
TEST(symgs_analysis, serves_calls_that_overlap) {
  for (const int analysed_for : {1, 8}) {
    inspected a(dominant(integer_cube<double>(13)));
    a.inspect_symgs(as_stored, analysed_for);
    a.inspect_symgs(from_lower, analysed_for);
    a.inspect_trsv(10, upper, analysed_for);
    const auto call = [&](int index) {
      const auto b = random_matrix<double>(a.arrays.rows, 1, index % 4 + 1);
      matrix<double> x = b;
      const int status =
          index % 4 == 0   ? layer::sparse_symgs(10, a, from_lower, 2.0, b.data(), x.data())
          : index % 4 == 1 ? layer::sparse_symgs(10, a, as_stored, 2.0, b.data(), x.data())
          : index % 4 == 2 ? layer::sparse_trsv(10, 1.0, a, from_lower, b.data(), x.data())
                           : layer::sparse_trsv(10, 2.0, a, upper, b.data(), x.data());
      EXPECT_EQ(status, 0);
      return x;
    };
    // Each kind of call runs undisturbed first. The overlapping calls must repeat these results
    // exactly, whichever threads take part.
    const std::array alone{call(0), call(1), call(2), call(3)};
    const auto call_again = [&](int index) { EXPECT_TRUE(same(call(index), alone[index % 4])); };
    on_threads(8, [&](int index) {
      for (int repeat = 0; repeat < 50; ++repeat) call_again(index);
    });
    in_application_loop(400, call_again);
    in_arena(3, [&] { in_application_loop(400, call_again); });
  }
}

/// mv and dotmv with the three descriptors that an analysis can serve. It serves each for one pair
/// of scalars, and the others must get the same matrix.
template <class T>
void expect_products(const inspected<T>& a, sparse_matrix_descr symmetric = as_stored) {
  const auto x = integer_matrix<T>(a.arrays.rows, 1),
             start = integer_matrix<T>(a.arrays.rows, 1, 2);
  const std::pair<T, T> scalars[] = {{1, 0}, {1, 1}, {2, 0}, {2, -1}};
  for (const sparse_matrix_descr descr : {symmetric, lower, upper}) {
    const auto product = times(meant_by(a.arrays, descr), x);
    for (const auto& [alpha, beta] : scalars) {
      SCOPED_TRACE(describe("alpha", alpha, "beta", beta, descr.type, descr.fill));
      auto expected = product;
      T dot{0}, found{7};
      // Fills in the expected vector and adds to the dot product in one pass, so the dot is taken
      // with the updated y.
      for (int i = 0; i < x.rows(); ++i)
        dot += conjugate(x(i, 0)) * (expected(i, 0) = alpha * product(i, 0) + beta * start(i, 0));

      auto y = beta == T{0} ? matrix<T>(x.rows(), 1, not_a_number<T>) : start, y_of_dotmv = y;
      EXPECT_EQ(layer::sparse_mv(10, alpha, a.get(), descr, x.data(), beta, y.data()), 0);
      EXPECT_EQ(
          layer::sparse_dotmv(10, alpha, a.get(), descr, x.data(), beta, y_of_dotmv.data(), &found),
          0);
      EXPECT_TRUE(same(y, expected) && same(y_of_dotmv, expected));
      EXPECT_EQ(found, dot);
    }
  }
}

TYPED_TEST(symgs, the_analysis_serves_three_products) {
  for (const int side : {5, 13}) {
    for (const int analysed_for : {1, 8}) {
      inspected a(integer_cube<TypeParam>(side));
      a.inspect_symgs(as_stored, analysed_for);
      product_calls = 0;
      on_each_thread_count([&] { expect_products(a); });
      EXPECT_EQ(product_calls, (std::is_same_v<TypeParam, double> ? 12 : 0));
    }
  }
}

TEST(symgs_analysis, other_products_take_the_default_path) {
  inspected a(integer_cube<double>(5));
  product_calls = 0;
  a.inspect_symgs(from_lower);
  zeb_sparse_set_symgs_hint_i4(a, 10, as_stored, 100);
  expect_products(a, from_lower);

  a.inspect_symgs(as_stored);
  const auto x = integer_matrix<double>(125, 1);
  auto y = x;
  const auto multiply = [&](int operation, double alpha, sparse_matrix_descr descr, double beta) {
    return layer::sparse_mv(operation, alpha, a.get(), descr, x.data(), beta, y.data());
  };
  // Each call misses a served case by one thing, such as alpha, beta, the operation or the unit
  // diagonal. The counter was last cleared before expect_products above, so the check for 0 covers
  // those products as well.
  EXPECT_EQ(multiply(10, 2, as_stored, 0) + multiply(10, 1, as_stored, 1) +
                multiply(11, 1, as_stored, 0) + multiply(10, 1, lower, 0) +
                multiply(10, 1, upper, 1) + multiply(10, 1, unit_upper, 0),
            0);
  EXPECT_EQ(product_calls, 0);
  a->own_record->opt_data->analysis.reset();
  // This is the combination that the analysis serves, which the status 5 without it proves.
  EXPECT_EQ(multiply(10, 1, as_stored, 0), 5);
}

TYPED_TEST(symgs, shares_a_handle_with_other_hints_in_any_order) {
  using T = TypeParam;
  const auto cube = dominant(integer_cube<T>(8));
  // A pivot of 128 divides exactly in binary, as solves() needs, and is large enough for the
  // steps.
  const auto exactly_divisible = [](int i, int j, T value) { return i == j ? T{128} : value; };
  std::array order{0, 1, 2, 3};
  // Starting from the sorted order, the loop goes through all 24 orders before next_permutation
  // wraps round and ends it.
  do {
    inspected a(with_values(cube, exactly_divisible));
    for (const int next : order) {
      if (next == 0) zeb_sparse_set_mv_hint_i4(a, 10, from_lower, 100);
      if (next == 0) zeb_sparse_optimize_i4(a);
      if (next == 1) a.inspect_trsv(11, unit_lower);
      if (next >= 2) a.inspect_symgs(next == 2 ? from_lower : as_stored);
      ASSERT_EQ(a.status, 0);
    }
    expect_steps(a, from_lower);
    expect_steps(a, as_stored);
    expect_products(a, from_lower);
    EXPECT_TRUE(a.solves(11, unit_lower) && a.solves(10, from_upper));
  } while (std::ranges::next_permutation(order).found);
}

// A symmetric matrix needs its mirrored entries unchanged, while a Hermitian product works with
// conjugates. The product therefore runs first, so that anything it keeps on the handle is there
// when the inspectors start. The values must be complex, since conjugating real ones would show
// nothing.
TEST(symgs_analysis, is_not_built_on_the_conjugated_mirror_of_a_symmetric_product) {
  using T = zeb_complex_double;
  const auto large_diagonal = [](int i, int j, T value) { return i == j ? T{128} : value; };
  inspected a(with_values(integer_cube<T>(8), large_diagonal));
  handle product;
  ASSERT_EQ(zeb_sparse_sypr_i4(10, a, a, lower_half(matrix_type::hermitian), 90, product.out()), 0);
  EXPECT_TRUE(a.inspect_trsv(11, lower).executor && a.inspect_symgs(from_lower).executor);
  EXPECT_TRUE(a.solves(11, lower));
  expect_steps(a, from_lower);
}

TEST(optimize_for_symgs, analyses_for_one_thread_where_more_would_lose) {
  const thread_override threads(8);
  // The planes of the large cube make 32 levels. The other two are expected to end with one level,
  // as an analysis for a single thread does.
  for (const auto& [stored, nlevels] : {std::pair{stencil(32), 32},
                                        {stencil(8), 1},
                                        {dominant(random_pattern<double>(21000)), 1}}) {
    inspected a(stored);
    zeb_sparse_set_symgs_hint_i4(a, 10, as_stored, 100);
    ASSERT_EQ(zeb_sparse_optimize_i4(a), 0);
    EXPECT_EQ(a.analysis(42)->nlevels, nlevels);
    expect_steps(a, as_stored);
  }
}

TEST(optimize_for_symgs, survives_each_refusal_and_a_step_asks_for_nothing) {
  const thread_override threads(8);
  // Large enough to be analysed twice: for all threads, and then for one.
  const auto stored = dominant(random_pattern<double>(5000, 10));
  const auto b = random_matrix<double>(stored.rows, 1);
  for (const sparse_matrix_descr descr : {as_stored, from_upper}) {
    const auto expected = textbook_step(meant_by(stored, descr), 1.0, b, b);
    refusing_each_request([&](const core_watch& watch) {
      inspected a(stored);
      // The refusal may fall on the handle or the hint, before there is anything to optimize.
      if (a.status != 0 || zeb_sparse_set_symgs_hint_i4(a, 10, descr, 100) != 0) return;
      const int status = zeb_sparse_optimize_i4(a), requests = watch.requests;
      EXPECT_TRUE(watch.has_refused() ? status == 2 || status == 5 : status == 0);
      auto x = b;
      EXPECT_EQ(layer::sparse_symgs(10, a, descr, 1.0, b.data(), x.data()), 0);
      EXPECT_TRUE(close(x, expected, 30));
      // An analysed step works without asking for memory, while the default kernel asks once. The
      // count was read after the optimization, since declarators are initialised from left to
      // right.
      EXPECT_EQ(watch.requests - requests, status == 0 ? 0 : 1);

      EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
      // A failed optimization must not lose the hint, or the second attempt would have nothing to
      // work on.
      EXPECT_NE(zeb::sparse::find_hint(*a, zeb::sparse::hint_list::symgs, 10, descr), nullptr);
    });
  }
}

}  // namespace
}  // namespace zeb::test
