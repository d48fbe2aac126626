/// The sparse QR on many patterns, with a look at its layout: the parts of neighbouring fronts lie
/// in one array, where no sanitizer sees a front overstep.

#include <numeric>

#include "sparse/qr/panels.hpp"
#include "sparse/qr/reorder.hpp"
#include "tests/support/least_squares.hpp"
#include "tests/support/test.hpp"

// LAPACK's least squares solver by singular values. As in any Fortran routine, arguments go by
// address and matrices are stored by columns. It overwrites both `a` and `b`, so callers must pass
// copies.
extern "C" void dgelss_(const int* m, const int* n, const int* nrhs, double* a, const int* lda,
                        double* b, const int* ldb, double* singular_values, const double* rcond,
                        int* rank, double* work, const int* lwork, int* info);

namespace zeb::test {
namespace {

using namespace zeb::sparse::qr;
using zeb::sparse::sparse_qr_context;
using zeb::sparse::sparse_qr_front;

ZEB_TYPED_SUITE(qr_inside, real_types);

// An ordering that keeps the columns in their given sequence, for tests that need to know which
// column lands in which front. Columns without entries get no position: if column 1 of three is
// empty, columns 0 and 2 take the positions 0 and 1. The two permutations must stay inverse to
// each other.
bool as_written(sparse_qr_context& c) {
  for (int column = 0, position = 0; column < c.cols; ++column) {
    if (c.csc_col_ptr[column] == c.csc_col_ptr[column + 1]) continue;
    const int vertex = c.scratch[c.cols + column];
    c.col_perm[position] = vertex;
    c.col_iperm[vertex] = position++;
  }
  return true;
}

// A `zero` is stored and counts in the pattern, so it shapes the fronts like any other entry. Only
// its value can make a pivot vanish.
enum class cell { absent, zero, random };

// Asks cell_at once for each cell, row by row. That order is part of the contract, because
// seeded_matrix draws random numbers inside its cell_at, and another order would give another
// matrix for the same seed.
template <class T, class Cells>
csr_matrix<T> matrix_of(int rows, int columns, Cells cell_at, int seed = 1) {
  random_numbers numbers(seed);
  csr_matrix<T> a{rows, columns};
  // Gives the value array some storage even if no cell is stored; otherwise its data() could be
  // null for a matrix without entries.
  a.a.reserve(1);
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      const cell kind = cell_at(i, j);
      if (kind != cell::absent) a.append(j, kind == cell::zero ? T{0} : numbers.next<T>());
    }
    a.end_row();
  }
  return a;
}

cell random_if(bool stored) { return stored ? cell::random : cell::absent; }

/// Every other one has a diagonal, and every third one has columns of stored zeros.
template <class T>
csr_matrix<T> seeded_matrix(int seed) {
  random_numbers numbers(seed);
  const auto fraction = [&] { return (numbers() + 1) / 2; };
  // A product of two fractions favours small matrices; every fifth seed uses one fraction and so
  // tends to be wider. There are never fewer rows than columns, which both the sparse QR and
  // by_lapack need.
  const int columns = 1 + static_cast<int>(70 * fraction() * (seed % 5 == 0 ? 1 : fraction()));
  const int rows = columns + static_cast<int>(2 * columns * fraction() * fraction());
  // The second term gives each row about one entry on average even if the first term is near zero.
  // The fourth power keeps most of the matrices sparse.
  const double density = std::pow(fraction(), 4) + 1.0 / columns;
  std::vector<cell> kinds(columns);
  for (cell& kind : kinds) {
    const double draw = fraction();
    // About 3 of 100 columns stay empty. In every third seed a further 17 of 100 hold stored
    // zeros.
    kind = draw < 0.03 ? cell::absent : draw < 0.2 && seed % 3 == 0 ? cell::zero : cell::random;
  }
  const auto cell_at = [&](int i, int j) {
    return (i == j && seed % 2 == 0) || fraction() < density ? kinds[j] : cell::absent;
  };
  return matrix_of<T>(rows, columns, cell_at, seed);
}

struct dense_solution {
  int rank;
  double residual;
};

// The reference works in double even if T is float, so its own rounding hardly counts in the
// comparison. It needs at least as many rows as columns, because x and its leading dimension have
// the length of b.
template <class T>
dense_solution by_lapack(const csr_matrix<T>& sparse_a, const std::vector<T>& b) {
  const csr_matrix<double> a{
      sparse_a.rows, sparse_a.columns, 0,
      sparse_a.ia,   sparse_a.ja,      {sparse_a.a.begin(), sparse_a.a.end()}};
  std::vector<double> dense(a.rows * a.columns), singular_values(a.columns), work(20 * a.rows);
  for (int i = 0; i < a.rows; ++i) {
    // Assigns and does not add, so the matrix must not contain duplicates; matrix_of stores each
    // cell at most once.
    a.for_each_in_row(i, [&](int j, double value) { dense[i + j * a.rows] = value; });
  }
  const std::vector<double> given(b.begin(), b.end());
  std::vector<double> x = given;
  const int one = 1, lwork = static_cast<int>(work.size());
  // Singular values below 1e-12 times the largest count as zero, and the rank is the number of the
  // others.
  const double rcond = 1e-12;
  int rank, info;
  dgelss_(&a.rows, &a.columns, &one, dense.data(), &a.rows, x.data(), &a.rows,
          singular_values.data(), &rcond, &rank, work.data(), &lwork, &info);
  EXPECT_EQ(info, 0);
  return {rank, fit(a, x, given).residual};
}

// Visits the fronts in the order of their turns, because that is how their parts follow each other
// in the shared arrays. Each part must end before that of the next front begins, and the last one
// before the end of the array.
template <class T>
void expect_each_front_within_its_room(const sparse_qr_context& c) {
  for (int k = 0; k < c.front_count; ++k) {
    const sparse_qr_front& front = c.front(c.front_in_turn(k));
    const sparse_qr_front* next =
        k + 1 < c.front_count ? &c.front(c.front_in_turn(k + 1)) : nullptr;
    EXPECT_LE(front.row_list + front.row_count, next ? next->row_list : c.front_row_lists.end());
    EXPECT_LE(front.col_row_count + staircase_length(front, front.row_count, c.rank_detect),
              next ? next->col_row_count : c.col_row_counts.end());
    EXPECT_LE(front.row_count * front.col_count, c.max_front_entries);

    EXPECT_LE(front.pivots + contribution_rows(front), front.v_size);
    for_each_panel<T>(front, [&](const panel<T>& p) {
      // The position one past the last row of the panel's last column, measured from the start of
      // the front's block.
      EXPECT_LE(at(p.v, p.ldv, p.nrows, p.columns.count - 1) - front.v_block.as<T>(), front.v_size);
      EXPECT_LE(p.first_row + p.nrows, front.row_count);
    });
    for (int t = 0; t < contribution_rows(front); ++t) {
      // Neighbouring offsets enclose the room for one row of the contribution, which runs from its
      // first column to the last column of the front.
      const std::int64_t* const offsets = &c.cb_row_offset[front.cb_rows[t]];
      EXPECT_LE(front.col_count - contribution_start(front, t), offsets[1] - offsets[0]);
    }
  }
}

/// By a dense symbolic Cholesky factorization of A'A.
template <class T>
void expect_rows_of_r(const csr_matrix<T>& a, const sparse_qr_context& c) {
  const int n = c.live_cols();
  matrix<int> r(n, n);
  for (int row = 0; row < a.rows; ++row) {
    a.for_each_in_row(row, [&](int i, T) {
      // Each row of A couples all of its columns with each other, in their permuted positions. The
      // values are ignored, so stored zeros count as well. Empty columns have no position, but
      // they are never met here.
      a.for_each_in_row(row, [&](int j, T) { r(c.col_iperm[i], c.col_iperm[j]) = 1; });
    });
  }
  for (int k = 0, f = 0; k < n; ++k) {
    std::vector<int> expected;
    for (int j = k; j < n; ++j) {
      if (r(k, j)) expected.push_back(j);
    }
    // Eliminating column k joins all columns of its row: if row k holds k, k + 2 and k + 3, then
    // the place (k + 2, k + 3) fills in.
    for (const int i : expected) {
      for (const int j : expected) r(i, j) = 1;
    }
    // One step is enough because no front is without columns.
    if (k == c.front_first_col[f + 1]) ++f;
    const sparse_qr_front& front = c.front(f);
    // Row k of R must have just the front's columns from k on. In a front that starts at column 3,
    // row 4 is the list without its first element.
    EXPECT_EQ(
        std::vector(front.col_list + k - c.front_first_col[f], front.col_list + front.col_count),
        expected);
  }
}

/// A matrix that is factorized, and checked in every way that its rank allows.
template <class T>
struct checked_problem {
  // The hint has to come between the two steps, because a reorder forgets it. The checks of
  // structure and room run for each matrix; those of the solution only where it is well defined.
  checked_problem(csr_matrix<T> matrix, bool with_hint, vertex_ordering order = as_written)
      : a(std::move(matrix)), b(random_vector<T>(a.rows)), x(a.columns), qr{owner} {
    EXPECT_EQ(reorder(owner, general, order), ZEB_SPARSE_OK);
    if (with_hint) qr.detect_rank();
    EXPECT_EQ(qr.factorize(), ZEB_SPARSE_OK);
    EXPECT_EQ(qr.solve(b, x), ZEB_SPARSE_OK);
    expect_rows_of_r(a, context());
    expect_each_front_within_its_room<T>(context());

    const dense_solution expected = by_lapack(a, b);
    // Without rank detection a dependent column leaves a pivot of zero or of mere rounding, so x
    // cannot be judged. has_true_rank stays false.
    if (!context().rank_detect && expected.rank < context().live_cols()) return;
    const fit actual(a, x, b);
    EXPECT_LE(actual.error, 10 * epsilon<T>);
    EXPECT_NEAR(actual.residual, expected.residual, 30 * epsilon<T> * actual.scale);
    has_true_rank = context().r_row_count == expected.rank;

    // Multiplying by Q and solving with R in two calls must give the same bits as one solve. Both
    // vectors start as zeros, so columns that the solve does not write compare equal.
    std::vector<T> between(a.rows), again(a.columns);
    qr.qmult(b, between);
    qr.rsolve(between, again);
    EXPECT_EQ(again, x);
  }

  const sparse_qr_context& context() const { return *owner->qr_context; }

  std::vector<int> panel_widths(int f) const {
    std::vector<int> widths;
    for_each_panel<T>(context().front(f), [&](panel<T> p) { widths.push_back(p.columns.count); });
    return widths;
  }

  // The order of the members matters: the handle is made from `a`, and the steps are made from the
  // handle.
  csr_matrix<T> a;
  handle owner = handle_of(a);
  std::vector<T> b, x;
  qr_steps<T> qr;
  /// If not, a rounding error became a pivot, and x is so large that the checks say little.
  bool has_true_rank = false;
};

TYPED_TEST(qr_inside, solves_seeded_patterns_within_the_room_of_each_front) {
  constexpr int seeds = 1000;
  int plain = 0, deficient = 0;
  for (int seed = 0; seed < seeds && !this->HasFailure(); ++seed) {
    for (const bool with_hint : {false, true}) {
      SCOPED_TRACE(describe("seed", seed, "hint", with_hint));
      const checked_problem problem(seeded_matrix<TypeParam>(seed), with_hint,
                                    seed % 7 < 4 ? nested_dissection : as_written);
      if (!problem.has_true_rank) continue;
      plain += !problem.context().rank_detect;
      deficient += problem.context().r_row_count < problem.context().live_cols();
    }
  }
  // These two limits keep the test from becoming hollow: enough problems must have passed the full
  // checks, both without rank detection and with a missing rank.
  EXPECT_GT(plain, seeds / 3);
  EXPECT_GT(deficient, seeds / 4);
}

// A dead column belongs to no panel, and the count starts anew behind it. With column 9 of 49
// dead, 9 columns come before it and 39 after, which are cut into 24 and 15. All columns are full,
// so there is a single front.
TYPED_TEST(qr_inside, cuts_pivot_panels_at_24_columns_and_at_dead_ones) {
  const struct {
    int columns, dead;
    std::vector<int> widths;
  } cases[] = {{23, -1, {23}},        {24, -1, {24}},     {25, -1, {24, 1}},
               {49, -1, {24, 24, 1}}, {49, 0, {24, 24}},  {49, 9, {9, 24, 15}},
               {49, 23, {23, 24, 1}}, {49, 24, {24, 24}}, {49, 48, {24, 24}}};
  for (const auto& each : cases) {
    SCOPED_TRACE(describe(each.columns, "columns, dead", each.dead));
    const auto cell_at = [&](int, int j) { return j == each.dead ? cell::zero : cell::random; };
    const checked_problem problem(matrix_of<TypeParam>(150, each.columns, cell_at), each.dead >= 0);
    EXPECT_TRUE(problem.has_true_rank);
    EXPECT_EQ(problem.panel_widths(0), each.widths);
    if (each.dead >= 0) {
      EXPECT_EQ(problem.x[each.dead], 0);
    }
  }
}

// The first front has 34 columns: column 0 and the 33 that remain for the contribution. With 34
// rows it has only its pivot panel. From 35 rows on the contribution is reduced to a triangle too,
// in panels of 32 and 1 columns.
TYPED_TEST(qr_inside, hands_on_a_triangle_once_there_are_more_rows_than_columns) {
  // Column 0 shares a front with all columns but column 1.
  for (const int rows : {34, 35, 200}) {
    const auto cell_at = [&](int i, int j) { return random_if(j != (i < rows ? 1 : 0)); };
    const checked_problem problem(matrix_of<TypeParam>(rows + 5, 35, cell_at), false);
    EXPECT_TRUE(problem.has_true_rank);
    EXPECT_EQ(problem.panel_widths(0), rows == 34 ? std::vector{1} : (std::vector{1, 32, 1}));
  }
}

// The first front has rows 0 and 1 and columns 0 and 2, so by its shape it has no more rows than
// columns. But the zeros of column 0 use up no row, and two rows are left for one column. The room
// has to allow for that triangle.
TEST(qr_inside, has_room_for_a_contribution_phase_that_a_dead_pivot_starts) {
  const cell cells[3][3] = {{cell::zero, cell::absent, cell::random},
                            {cell::zero, cell::absent, cell::random},
                            {cell::absent, cell::random, cell::random}};
  const checked_problem problem(matrix_of<double>(3, 3, [&](int i, int j) { return cells[i][j]; }),
                                true);
  EXPECT_TRUE(is_triangular(problem.context().front(0)));
}

// The 1000 rows that hold column 40 alone enter in the middle of a panel. The pivot panel that
// starts at column 24 is then 1040 rows tall, whereas one of 32 columns that starts at column 32
// would have 1032.
TEST(qr_inside, has_room_for_pivot_panels_that_are_taller_than_those_of_32) {
  const auto cell_at = [](int i, int j) { return random_if(i < 64 || j == 40); };
  EXPECT_TRUE(checked_problem(matrix_of<double>(1064, 64, cell_at), true).has_true_rank);
}

TEST(qr_inside, takes_the_leaves_first_and_each_parent_after_its_last_child) {
  // Columns 0, 1, 2 and 3 have the parents 4, 3, 3 and 4; column 5 stands alone.
  const int partner[] = {4, 3, 3, 4, 4, 5};
  const auto cell_at = [&](int i, int j) { return random_if(j == i || j == partner[i]); };
  const checked_problem problem(matrix_of<double>(6, 6, cell_at), false);
  const sparse_qr_context& c = problem.context();
  EXPECT_EQ(std::vector(c.front_first_col.begin(), c.front_first_col.end()),
            (std::vector{0, 1, 2, 3, 5, 6}));
  // Columns 3 and 4 form front 3, the parent of the fronts 0, 1 and 2, so it has the last turn.
  // Front 4, which is column 5 alone, is a leaf and goes ahead of it.
  EXPECT_EQ(std::vector(c.front_order.begin(), c.front_order.end()),
            (std::vector{0, -1, -2, -4, 3}));
  EXPECT_EQ(c.chain_start, 2);
}

}  // namespace
}  // namespace zeb::test
