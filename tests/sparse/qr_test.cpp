/// The entries of the sparse QR: shapes, storage, the order of calls, threads and failures.

#include "zeb_core/sparse/qr.hpp"

#include <atomic>

#include <new>
#include <set>

#include "tests/sparse/handles.hpp"
#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/least_squares.hpp"

namespace {
/// So many of the next requests for a worker's buffer are refused.
std::atomic<int> buffers_to_refuse = 0;
}  // namespace

// Replaces the aligned, non-throwing allocation of the whole test program. While buffers_to_refuse
// is zero it allocates as usual, so tests that do not set the counter notice nothing.
void* operator new(std::size_t bytes, std::align_val_t alignment, const std::nothrow_t&) noexcept {
  int left = buffers_to_refuse;
  // Several workers may ask at once. A failed exchange reloads `left`, so each refusal is handed
  // out once and the counter never drops below zero. After a successful exchange `left` still has
  // its old, positive value, which is what the return below tests.
  while (left > 0 && !buffers_to_refuse.compare_exchange_weak(left, left - 1)) {
  }
  return left > 0 ? nullptr : operator new(bytes, alignment);
}

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(sparse_qr, real_types);

constexpr int ok = ZEB_SPARSE_OK;
// Marks the elements of x that a solve did not write, so that a skipped column can be told from
// one that was set to zero.
constexpr double untouched = -77;
using vector = std::vector<double>;

/// A handle with its arrays and the steps on it.
template <class T>
struct problem : qr_steps<T> {
  // The base class is built before `stored`, so its handle can be set only in the body.
  explicit problem(const sparse<T>& model, storage_form form = {}) : stored(model, form) {
    this->a = stored;
  }

  /// With the present factors. What the solve does not write is `untouched`.
  std::vector<T> solution(const std::vector<T>& b) const {
    std::vector<T> x(stored.cols, untouched);
    EXPECT_EQ(this->solve(b, x), ok);
    return x;
  }

  // Reorders anew, which drops an earlier hint and earlier factors, so each call stands for
  // itself. The hint has to follow the reorder and precede the factorization.
  std::vector<T> solution_from_scratch(const std::vector<T>& b, bool with_hint = false) const {
    EXPECT_EQ(this->reorder(), ok);
    if (with_hint) this->detect_rank();
    EXPECT_EQ(this->factorize(), ok);
    return solution(b);
  }

  // Owns the arrays and the handle that the inherited steps work on.
  stored_matrix<T> stored;
};

// Measures the error in roundings of T, so that one limit serves both precisions. A NaN fails as
// well, because the comparison with 5 is then false.
template <class T>
testing::AssertionResult minimizes(const sparse<T>& model, const std::vector<T>& x,
                                   const std::vector<T>& b) {
  const sparse_arrays<T> arrays(model, {});
  const csr_matrix<T> a{model.rows, model.columns, 0, arrays.starts, arrays.indices, arrays.values};
  const double error = fit(a, x, b).error / epsilon<T>;
  if (error <= 5) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "off by " << error << " roundings";
}

/// Full blocks down the diagonal.
template <class T>
sparse<T> block_diagonal(int blocks, int rows, int columns) {
  // The seed is fixed, so equal arguments give equal matrices.
  random_numbers numbers(1);
  sparse<T> a{blocks * rows, blocks * columns};
  for (int i = 0; i < a.rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      // The number of the block times its width gives the first column. With blocks of 9 by 7, row
      // 20 lies in block 2 and has the columns 14 to 20.
      a.entries.push_back({i, i / rows * columns + j, numbers.next<T>()});
    }
  }
  return a;
}

TYPED_TEST(sparse_qr, solves_graphs_of_every_kind_in_one_call) {
  using T = TypeParam;
  // Both start as 400 by 200. The first gets an entry of column 0 in each row, the second has row
  // 0 filled, which couples all of its columns. The loops begin at 2 and 1 to pass over the places
  // that the first block already holds, so no duplicates arise.
  sparse<T> full_column = block_diagonal<T>(200, 2, 1), full_row = full_column;
  for (int i = 2; i < full_column.rows; ++i) full_column.entries.push_back({i, 0, 1});
  for (int j = 1; j < full_row.columns; ++j) full_row.entries.push_back({0, j, 1});
  const sparse<T> models[] = {block_diagonal<T>(1, 1, 1),
                              block_diagonal<T>(5, 1, 1),
                              block_diagonal<T>(300, 1, 1),
                              block_diagonal<T>(40, 9, 7),
                              full_column,
                              full_row,
                              entries_in(gradient_matrix<T>(9, 9, 9)),
                              entries_in(grid_matrix<T>({.nx = 30, .ny = 30, .convection = 1}))};
  for (const sparse<T>& model : models) {
    SCOPED_TRACE(describe(model.rows, 'x', model.columns));
    const std::vector<T> b = random_vector<T>(model.rows);
    std::vector<T> x(model.columns);
    ASSERT_EQ(problem(model).all(b, x), ok);
    EXPECT_TRUE(minimizes(model, x, b));
  }
}

TEST(sparse_qr, reads_csr_in_every_form_adds_duplicates_and_refuses_other_formats) {
  const sparse<double> model = integer_sparse<double>(36, 24);
  // Makes sure that the model really has duplicates; without them the test would not show that
  // they are added.
  ASSERT_LT(tidied(model).entries.size(), model.entries.size());
  const vector b = random_vector<double>(model.rows);
  const vector expected = problem(model).solution_from_scratch(b);
  EXPECT_TRUE(minimizes(model, expected, b));
  for (const storage_form& form : all_storage_forms()) {
    SCOPED_TRACE(describe(form));
    const problem p(model, form);
    if (form.format == sparse_format::csr) {
      // The forms hold the same integers in different arrangements. Duplicates of integers add up
      // without rounding, so the results can be compared bit by bit.
      EXPECT_EQ(p.solution_from_scratch(b), expected);
    } else {
      EXPECT_EQ(p.reorder(), ZEB_SPARSE_UNSUPPORTED);
    }
  }
}

// The rows have 9, 8 and 6 entries, 23 in all, though just 9 are stored and the matrix has 2
// columns. So neither the length of the arrays nor the column count limits the work on a row. The
// right side belongs to x = (3, 2): 3 + 8 * 2 = 19, 8 * 2 = 16 and 6 * 2 = 12.
TEST(sparse_qr, takes_rows_that_share_their_entries_or_are_longer_than_the_matrix) {
  // The rows (1, 8), (0, 8) and (0, 6); the last is the tail of both others.
  int starts[] = {0, 1, 3}, ends[] = {9, 9, 9}, columns[] = {0, 1, 1, 1, 1, 1, 1, 1, 1};
  vector values(9, 1), x(2);
  handle a;
  ASSERT_EQ(layer::sparse_create_csr(a.out(), 0, 3, 2, starts, ends, columns, values.data()), ok);
  ASSERT_EQ(qr_steps<double>{a}.all({19, 16, 12}, x), ok);
  EXPECT_NEAR(x[0], 3, 1e-13);
  EXPECT_NEAR(x[1], 2, 1e-13);
}

TEST(sparse_qr, follows_a_handle_that_is_sorted_or_copied_after_the_reorder) {
  const sparse<double> model = integer_sparse<double>(36, 24);
  const vector b = random_vector<double>(model.rows);
  for (const row_placement placement : {row_placement::three_arrays, row_placement::out_of_order}) {
    const problem p(model, {.placement = placement});
    ASSERT_EQ(p.reorder(), ok);
    if (placement == row_placement::out_of_order) {
      zeb_sparse_set_mv_hint_i4(p.a, ZEB_SPARSE_PLAIN, general, 10);
      ASSERT_EQ(zeb_sparse_optimize_i4(p.a), ok);
      // Confirms that the handle has moved to arrays of its own. Otherwise the round would not
      // test what happens to a reorder that was made on the caller's arrays.
      ASSERT_NE(p.a->own_record->col_indx, p.stored.indices.data());
    }
    // Sorting moves entries within their rows, so a factorization that trusted the positions from
    // before would take wrong values.
    ASSERT_EQ(zeb_sparse_order_i4(p.a), ok);
    ASSERT_EQ(p.factorize(), ok);
    EXPECT_TRUE(minimizes(model, p.solution(b), b));
  }
}

TEST(sparse_qr, passes_over_empty_rows_and_columns) {
  const problem<double> p({4, 3, {{0, 0, 2}, {3, 2, 4}}});
  // Row 0 gives 2 / 2 = 1 and row 3 gives 8 / 4 = 2. Column 1 has no entries, so its element of x
  // is not even written.
  EXPECT_EQ(p.solution_from_scratch({2, 9, 9, 8}), (vector{1, untouched, 2}));
  vector c(4, untouched);
  ASSERT_EQ(p.qmult({2, 9, 9, 8}, c), ok);
  // Rows without entries give 0, not the 9 that b has there.
  EXPECT_EQ(c, (vector{2, 0, 0, 8}));

  for (const bool with_hint : {false, true}) {
    const problem<double> without_entries({3, 2}), without_rows({0, 0});
    EXPECT_EQ(without_entries.solution_from_scratch({1, 2, 3}, with_hint), vector(2, untouched));
    // The matrix has no rows or columns, so the vectors serve only as pointers that are not null.
    EXPECT_EQ(without_rows.all({1}, c), ok);
  }
}

TYPED_TEST(sparse_qr, gives_dead_columns_zero) {
  using values = std::vector<TypeParam>;
  // Columns 0 and 1 occur in row 0 alone, so one row must serve both and the rank is 2 at most.
  // The reorder sees this from the pattern and turns rank detection on without a hint.
  const problem<TypeParam> too_few_rows({3, 3, {{0, 0, 1}, {0, 1, 1}, {1, 2, 1}, {2, 2, 1}}});
  const values x = too_few_rows.solution_from_scratch({5, 1, 3});
  EXPECT_EQ(too_few_rows.a->qr_context->rank_detect, 1);
  // Either of the two columns may be the dead one. A sum of 5 with a product of 0 means that one
  // element is 5 and the other is 0.
  EXPECT_EQ(x[0] + x[1], 5);
  EXPECT_EQ(x[0] * x[1], 0);
  // The rows 1 and 2 ask for 1 and 3, and their mean is 2.
  EXPECT_NEAR(x[2], 2, 1e-6);

  // A small unit kills no column.
  const problem<TypeParam> small({3, 3, {{0, 0, 1}, {0, 1, 1}, {1, 2, 1e-17}, {2, 2, 1e-17}}});
  // Column 2 is tiny beside the others but not beside itself, so a limit taken from the largest
  // entry of the matrix would wrongly kill it.
  EXPECT_NEAR(small.solution_from_scratch({5, 1, 3})[2] * 1e-17, 2, 1e-6);

  const problem<TypeParam> diagonal({2, 2, {{0, 0, 1}, {1, 1, 0}}});
  EXPECT_EQ(diagonal.solution_from_scratch({3, 4}, true), (values{3, 0}));
  // The next reorder forgets the hint.
  EXPECT_TRUE(std::isinf(diagonal.solution_from_scratch({3, 4})[1]));
}

TYPED_TEST(sparse_qr, draws_the_line_of_death_just_below_the_tolerance) {
  using T = TypeParam;
  using values = std::vector<T>;
  constexpr bool is_double = std::is_same_v<T, double>;
  // Relative to the unit. The right side is made for x = (1, 1), so a column just above this limit
  // must give ones, and one just below it must die.
  const T tolerance = (is_double ? 20 : 2) * std::sqrt(T{1.5}) * epsilon<T>;
  // The squares of the last two are out of range.
  const int exponent = is_double ? 900 : 90;
  for (const T unit : {T{1}, std::ldexp(T{1}, exponent), std::ldexp(T{1}, -exponent)}) {
    SCOPED_TRACE(unit);
    // Whichever column comes second, only the element that stands alone remains of it.
    const auto solution = [&](T alone) {
      const problem<T> p({2, 2, {{0, 0, unit}, {0, 1, unit}, {1, 1, alone}}});
      return p.solution_from_scratch({2 * unit, alone}, true);
    };
    EXPECT_EQ(solution(T(1.01) * tolerance * unit), (values{1, 1}));
    // Below the limit one column is dropped and the other one carries the whole sum.
    const values x = solution(T(0.99) * tolerance * unit);
    EXPECT_EQ(x[0] + x[1], 2);
    EXPECT_EQ(x[0] * x[1], 0);
  }
}

/// Heights from their differences between the neighbours on a square.
template <class T>
sparse<T> levelling(int side) {
  // Has no rows yet: `observe` uses a.rows as the number of the next row and must raise it after
  // it has added the entries. Each row sums to zero, so adding one constant to all heights changes
  // nothing and one column depends on the others.
  sparse<T> a{0, side * side};
  const auto observe = [&](int from, int to) {
    a.entries.insert(a.entries.end(), {{a.rows, from, -1}, {a.rows, to, 1}});
    ++a.rows;
  };
  for (int i = 0; i < a.columns; ++i) {
    // The last point of a line has no right neighbour; without this test it would be joined to the
    // first point of the next line.
    if ((i + 1) % side != 0) observe(i, i + 1);
    if (i + side < a.columns) observe(i, i + side);
  }
  return a;
}

/// Two kinds of groups beside an intercept.
template <class T>
sparse<T> two_way_layout(int rows, int groups) {
  // Column 0 is the intercept, followed by the columns of the first and then of the second kind.
  // Each kind adds up to the intercept, which makes two columns superfluous.
  sparse<T> a{rows, 2 * groups + 1};
  for (int i = 0; i < rows; ++i) {
    const int first = i % groups, second = i / 7 % groups;
    a.entries.insert(a.entries.end(), {{i, 0, 1}, {i, 1 + first, 1}, {i, 1 + groups + second, 1}});
  }
  return a;
}

/// The bars of a strip of braced squares that is held nowhere: to turn it moves one end by as many
/// times more than the other as it is long.
template <class T>
sparse<T> free_truss(int squares) {
  // Each place along the strip has two joints with two coordinates each, which gives 4 columns.
  // Two shifts and one turn leave all bars unchanged in length, so three columns depend on the
  // others.
  sparse<T> a{0, 4 * (squares + 1)};
  const auto bar = [&](int i, int p, int j, int q) {  // Between (i, p) and (j, q).
    const T x = T(j - i), y = T(q - p), length = std::hypot(x, y);
    const int from = 4 * i + 2 * p, to = 4 * j + 2 * q;
    a.entries.insert(a.entries.end(), {{a.rows, from, -x / length},
                                       {a.rows, from + 1, -y / length},
                                       {a.rows, to, x / length},
                                       {a.rows, to + 1, y / length}});
    ++a.rows;
  };
  for (int i = 0; i <= squares; ++i) {
    bar(i, 0, i, 1);
    // The four values of p join each of the two joints at i with each of the two at i + 1: two
    // rails and two diagonals. The last place has no square after it, only its upright bar.
    for (int p = 0; p < 4 && i < squares; ++p) bar(i, p % 2, i + 1, p / 2);
  }
  return a;
}

TYPED_TEST(sparse_qr, finds_dependent_columns_however_much_rounding_they_gather) {
  using T = TypeParam;
  const struct {
    sparse<T> model;
    int largest_x;  // Beside b.
  } cases[] = {{levelling<T>(5), 10},           {levelling<T>(40), 10},
               {two_way_layout<T>(100, 4), 10}, {two_way_layout<T>(3000, 10), 10},
               {free_truss<T>(20), 200},        {free_truss<T>(200), 200}};
  for (const auto& [model, largest_x] : cases) {
    SCOPED_TRACE(describe(model.rows, 'x', model.columns));
    const std::vector<T> b = random_vector<T>(model.rows);
    const std::vector<T> x = problem(model).solution_from_scratch(b, true);
    EXPECT_TRUE(minimizes(model, x, b));
    // A small residual is not enough, because a missed dependency can add a huge multiple of a
    // null vector to x without changing the fit. The bound on the length of x catches that. The
    // trusses are allowed more, since their own null vector grows along the strip.
    EXPECT_LT(norm_of(x), largest_x * norm_of(b));
  }
}

TYPED_TEST(sparse_qr, spares_columns_that_have_little_of_their_own) {
  using T = TypeParam;
  // The day numbers scatter by about 105 around a mean near 2.45 million, so only some 4e-5 of
  // that column is independent of the column of ones. In the chain, the entry of 1e-3 is all that
  // keeps the columns from adding up to zero.
  sparse<T> trend{365, 2}, chain{101, 101, {{100, 0, T(1e-3)}}};
  for (int day = 0; day < trend.rows; ++day) {
    trend.entries.insert(trend.entries.end(), {{day, 0, 1}, {day, 1, T(2451545 + day)}});
  }
  for (int i = 0; i < 100; ++i) {
    chain.entries.insert(chain.entries.end(), {{i, i, 1}, {i, i + 1, -1}});
  }
  sparse<T> weighted = entries_in(gradient_matrix<T>(9, 9)), scaled = weighted;
  // The row factors run from 1e-6 to 1e6. Below, the columns are scaled by 1e-9 to 1e9, which must
  // not make a column look dead either.
  for (entry<T>& e : weighted.entries) e.value *= std::pow(T{10}, T(e.row % 13 - 6));
  for (entry<T>& e : scaled.entries) e.value *= std::pow(T{10}, T(e.column % 19 - 9));
  // Every spring is alone in its row when its turn comes, and leaves no rounding to the weak hold.
  sparse<T> springs{11, 11, {{10, 10, T(0.01)}}};
  for (int i = 0; i < 10; ++i) {
    const T stiffness = i == 0 ? T{1} : T{1e4};
    springs.entries.insert(springs.entries.end(), {{i, i, -stiffness}, {i, i + 1, stiffness}});
  }
  // A balance of states that drift to one end. Its columns depend on each other by factors up to
  // 1e19, which would leave x no digits.
  sparse<T> drift{20, 20};
  for (int i = 0; i < 19; ++i) {
    drift.entries.insert(drift.entries.end(),
                         {{i, i, 10}, {i + 1, i, -10}, {i, i + 1, -1}, {i + 1, i + 1, 1}});
  }
  for (const sparse<T>& model : {trend, chain, weighted, scaled, springs, drift}) {
    SCOPED_TRACE(describe(model.rows, 'x', model.columns));
    const std::vector<T> b = random_vector<T>(model.rows);
    // Equal bits with and without the hint show that no column was dropped, as a dead one would
    // have got zero.
    EXPECT_EQ(problem(model).solution_from_scratch(b, true),
              problem(model).solution_from_scratch(b, false));
  }
}

// Columns 0 and 2 occur only in row 1, so they have one pivot between them, although the matrix
// has as many rows as columns. No hint is given, so the reorder has to notice this itself.
TEST(sparse_qr, finds_two_columns_that_share_a_single_row_inside_a_front) {
  const sparse<double> few_rows{3, 3, {{0, 1, 1}, {1, 0, 1}, {1, 1, 1}, {1, 2, 1}, {2, 1, 1}}};
  const vector b{1, 2, 3};
  EXPECT_TRUE(minimizes(few_rows, problem(few_rows).solution_from_scratch(b), b));
}

TEST(sparse_qr, factorizes_other_values_as_a_fresh_handle_would) {
  const sparse<double> model = entries_in(gradient_matrix<double>(12, 12));
  const vector b = random_vector<double>(model.rows);
  for (const bool with_hint : {false, true}) {
    sparse<double> earlier = model;
    // With the hint, every seventh column is zero at first and dies. The next factorization has to
    // bring those columns back to life, so no mark of death may outlast the values that caused it.
    for (entry<double>& e : earlier.entries)
      e.value *= with_hint && e.column % 7 == 0 ? 0 : e.row + 1;
    const problem p(earlier), fresh(model);
    EXPECT_TRUE(minimizes(earlier, p.solution_from_scratch(b, with_hint), b));
    // Takes the values from another array with the layout of the handle's own, which still holds
    // the earlier ones.
    ASSERT_EQ(p.factorize(fresh.stored.values.data()), ok);
    EXPECT_EQ(p.solution(b), fresh.solution_from_scratch(b, with_hint));

    vector c(b.size()), fresh_c(b.size());
    p.qmult(b, c);
    fresh.qmult(b, fresh_c);
    EXPECT_EQ(c, fresh_c);
  }
}

TYPED_TEST(sparse_qr, gives_the_same_bits_on_any_threads) {
  sparse<TypeParam> model = entries_in(gradient_matrix<TypeParam>(20, 20, 4));
  const auto b = random_vector<TypeParam>(model.rows);
  // The round without the hint must come first, because the zeros that are written for the other
  // one stay in the model.
  for (const bool with_hint : {false, true}) {
    for (entry<TypeParam>& e : model.entries) {
      if (with_hint && e.column % 7 == 0) e.value = 0;
    }
    // Builds a new problem on each call, so that the reorder and the factorization are repeated
    // under the thread setting in question.
    const auto solution = [&] { return problem(model).solution_from_scratch(b, with_hint); };
    const auto expected = solution();
    on_each_thread_count([&] { EXPECT_EQ(solution(), expected); });
    in_arena(1, [&] { EXPECT_EQ(solution(), expected); });
    in_application_loop(3, [&](int) { EXPECT_EQ(solution(), expected); });
  }
}

TEST(sparse_qr, lets_threads_solve_with_one_factor) {
  const sparse<double> model = entries_in(gradient_matrix<double>(60, 60));
  const problem p(model);
  const vector b = random_vector<double>(model.rows), expected = p.solution_from_scratch(b);
  ASSERT_EQ(p.factorize(), ok);
  // The threads share the factors but each has its own x, so a solve must not keep any working
  // state in the handle.
  const auto solve = [&](int) { EXPECT_EQ(p.solution(b), expected); };
  on_threads(4, solve);
  in_application_loop(100, solve);
}

TEST(sparse_qr, leaves_every_thread_its_override) {
  const problem p(entries_in(gradient_matrix<double>(40, 40)));
  ASSERT_EQ(p.reorder(), ok);
  ASSERT_EQ(p.factorize(), ok);
  // The loop follows a parallel factorization, and a result other than 0 would show that a setting
  // was left behind on one of its threads. The many rounds give each thread of the pool a chance
  // to take part.
  in_application_loop(1000, [](int) { EXPECT_EQ(zeb_serv_set_num_threads_local(0), 0); });
}

TEST(sparse_qr, carries_infinities_and_nan_through) {
  sparse<double> model = entries_in(gradient_matrix<double>(10, 10));
  for (const double value : {double{NAN}, double{INFINITY}}) {
    model.entries[0].value = value;
    for (const bool with_hint : {false, true}) {
      // With rank detection a NaN must not pass for a dead column, which would get zero and hide
      // the bad input.
      EXPECT_TRUE(
          std::isnan(problem(model).solution_from_scratch(vector(model.rows, 1), with_hint)[0]));
    }
  }
}

TEST(sparse_qr, checks_the_arguments_of_a_solve_in_their_order) {
  const problem p(block_diagonal<double>(1, 3, 2));
  // Room for three numbers only, though some cases name larger blocks. Those calls have to return
  // before they touch x or b.
  double x[3], b[3] = {};
  // The problem is never reordered, so even status 0 must come back before factors are needed. Bad
  // sizes are found before the operation: 11 gives 6 when the sizes are in order, but 3 with no
  // columns or a negative leading dimension.
  const struct {
    int operation, layout, columns, ldx, ldb, status;
  } cases[] = {{10, 101, 3, 1, 5, 0}, {10, 102, 1, 9, 0, 0},  {10, 0, 2, 2, 2, 0},
               {11, 101, 0, 1, 1, 3}, {11, 101, 1, -1, 1, 3}, {11, 101, 1, 1, -1, 3},
               {11, 101, 1, 1, 1, 6}, {10, 101, 1, 2, 1, 6},  {10, 102, 2, 3, 3, 6}};
  for (const auto& [op, layout, columns, ldx, ldb, status] : cases) {
    SCOPED_TRACE(describe(op, layout, columns, ldx, ldb));
    EXPECT_EQ(layer::sparse_qr(op, p.a, general, layout, columns, x, ldx, b, ldb), status);
    EXPECT_EQ(layer::sparse_qr_solve(op, p.a, nullptr, layout, columns, x, ldx, b, ldb), status);
    EXPECT_EQ(layer::sparse_qr_qmult(op, p.a, layout, columns, x, ldx, b, ldb), status);
    EXPECT_EQ(layer::sparse_qr_rsolve(op, p.a, layout, columns, x, ldx, b, ldb), status);
  }
  // These calls also have an unfit operation and no columns, yet they report 1, so null pointers
  // are looked for first.
  EXPECT_EQ(zeb_sparse_d_qr_qmult_i4(11, nullptr, 101, 0, x, 1, b, 1), 1);
  EXPECT_EQ(zeb_sparse_d_qr_qmult_i4(11, p.a, 101, 0, nullptr, 1, b, 1), 1);
  EXPECT_EQ(zeb_sparse_d_qr_qmult_i4(11, p.a, 101, 0, x, 1, nullptr, 1), 1);
  EXPECT_EQ(zeb_sparse_d_qr_i4(10, p.a, {ZEB_SPARSE_SYMMETRIC, 40, 50}, 101, 1, x, 1, b, 1), 6);
}

TEST(sparse_qr, refuses_steps_out_of_order_and_handles_that_it_does_not_serve) {
  const sparse<double> model = block_diagonal<double>(1, 3, 2);
  const problem p(model);
  const qr_steps<float> other_precision{p.a};
  const qr_steps<double> no_handle{nullptr};
  vector x(3);
  std::vector<float> y(3);
  // The list is evaluated from left to right: three steps on no handle, then three on a handle
  // that has not been reordered.
  EXPECT_EQ((std::vector{no_handle.reorder(), no_handle.detect_rank(), no_handle.factorize(),
                         p.detect_rank(), p.factorize(), p.solve(x, x)}),
            std::vector(6, 1));
  ASSERT_EQ(p.reorder(), ok);
  EXPECT_EQ(p.solve(x, x), ZEB_SPARSE_NULL_ARGUMENT);
  ASSERT_EQ(p.factorize(), ok);
  EXPECT_EQ(other_precision.factorize(), ZEB_SPARSE_UNSUPPORTED);
  EXPECT_EQ(other_precision.solve(y, y), ZEB_SPARSE_UNSUPPORTED);
  // A new reorder throws the factors away, so the solve that follows is refused again until the
  // next factorization.
  ASSERT_EQ(p.reorder(), ok);
  EXPECT_EQ(p.solve(x, x), ZEB_SPARSE_NULL_ARGUMENT);

  // The transposed model has 2 rows and 3 columns, and fewer rows than columns are not accepted.
  EXPECT_EQ(problem(transposed(model)).reorder(), ZEB_SPARSE_INVALID);
  EXPECT_EQ(zeb_sparse_qr_reorder_i4(stored_matrix(model, {}, false), general), 5);
  const stored_matrix complex(integer_sparse<zeb_complex_double>(3, 2));
  EXPECT_EQ(zeb_sparse_qr_reorder_i4(complex, general), 5);
}

// One full row couples a million columns with each other, about 1e12 pairs, which no int can
// count. The reorder has to stop as soon as the count gets too large instead of going through them
// all.
TEST(sparse_qr, fails_as_soon_as_a_graph_is_beyond_an_int) {
  // To see all of this graph would take many minutes.
  csr_matrix<float> full_row{1'000'000, 1'000'000};
  for (int j = 0; j < full_row.columns; ++j) full_row.append(j, 1);
  // The added row pointers equal the number of entries, so the first row holds them all and the
  // others are empty.
  full_row.ia.resize(full_row.rows + 1, full_row.columns);
  const handle a = handle_of(full_row);
  const qr_steps<float> qr{a};
  EXPECT_EQ(qr.reorder(), ZEB_SPARSE_FAILED);
  EXPECT_EQ(qr.factorize(), ZEB_SPARSE_NULL_ARGUMENT);
}

TEST(sparse_qr, survives_every_refusal_without_a_leak) {
  const sparse<double> model = entries_in(gradient_matrix<double>(4, 4));
  const vector b = random_vector<double>(model.rows);
  for (const bool with_hint : {false, true}) {
    const vector expected = problem(model).solution_from_scratch(b, with_hint);
    std::set<std::string> failures;
    refusing_each_request([&](const core_watch&) {
      sparse_arrays<double> arrays(model, {});
      handle a;
      if (arrays.create(a.out()) != ok) return;
      const qr_steps<double> qr{a};
      // The second round starts from whatever the first one has left.
      for (int round = 0; round < 2; ++round) {
        vector x(model.columns, untouched);
        const int reordered = qr.reorder();
        if (with_hint) qr.detect_rank();
        // Factorizes twice in a row to see both whether a second attempt makes up for a failed
        // first one and whether a failed second one leaves old factors in use.
        const int first = qr.factorize(), second = qr.factorize(), solved = qr.solve(b, x);
        failures.insert(describe(reordered, first, second, solved));
        // A solve that fails must not have written any part of x.
        EXPECT_EQ(x, solved == ok ? expected : vector(model.columns, untouched));
      }
    });
    // Each of these outcomes has to occur and no other may. In "0 5 0 0" the second factorization
    // recovers from the first. In "0 0 5 1" the failed second one has discarded the factors, so
    // the solve finds none.
    EXPECT_EQ(failures, (std::set<std::string>{"0 0 0 0 ", "2 1 1 1 ", "5 1 1 1 ", "0 5 0 0 ",
                                               "0 0 5 1 ", "0 0 0 2 ", "0 0 0 5 "}));
  }
}

TEST(sparse_qr, leaves_the_fronts_to_the_workers_that_have_buffers) {
  const sparse<double> model = entries_in(gradient_matrix<double>(30, 30));
  const vector b = random_vector<double>(model.rows);
  const problem p(model);
  const vector expected = p.solution_from_scratch(b);
  for (const int threads : {1, 3}) {
    const thread_override count(threads);
    // Set directly before the factorization, so that no earlier request uses up the refusals.
    buffers_to_refuse = 2;
    // With three threads one worker still gets its buffer and takes over all fronts. With one
    // thread nobody is left to do the work.
    EXPECT_EQ(p.factorize(), threads == 1 ? ZEB_SPARSE_FAILED : ok);
    // Both refusals were used, so the shortage did take place, and none is left over for a later
    // test.
    EXPECT_EQ(buffers_to_refuse, 0);
  }
  EXPECT_EQ(p.solution(b), expected);
}

}  // namespace
}  // namespace zeb::test
