/// The graph of a matrix and the counts of its factor.

#include "zeb/direct_solver/graph.h"

#include "tests/direct_solver/graphs.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::test {
namespace {

using direct_solver::graph_context;

// Compares the routines that build the graph of a matrix and count the entries of its factor with
// plain versions. Random patterns go through graph_of for the expected adjacency, and through
// factor_columns, an elimination with sets, for the expected counts. The routines take their input
// either as arrays that count from 1 or in a graph_context that counts from 0. Much of the output
// is prefilled with -5 to tell untouched entries from written ones. Further tests refuse memory
// and check the reported status and the context's memory account.
constexpr int sizes[] = {1, 2, 3, 5, 10, 47, 130};

/// About two entries in a row besides the diagonal, so that its tree is a forest.
csr_matrix<> random_pattern(int n) {
  // The seed is n, so two calls with the same n give the same pattern. The ordering test relies on
  // this when it builds the matrix and its expected graph separately.
  random_numbers numbers(n);
  return pattern_where(n, [&](int, int) { return numbers() > 1 - 3.0 / n; });
}

// The binary search needs the sorted lists that graph_of makes. The diagonal, which a graph leaves
// out, comes back through pattern_where.
csr_matrix<> both_triangles(const graph& g) {
  return pattern_where(g.n(), [&](int i, int j) { return std::ranges::binary_search(g[i], j); });
}

TEST(adjacency, all_three_ways_give_the_graph) {
  for (const int n : sizes) {
    const graph expected = graph_of(random_pattern(n));
    for (const auto& [mode, serial] : {std::pair{1, 1}, {1, 0}, {0, 0}}) {
      SCOPED_TRACE(describe("n", n, "mode", mode, "serial", serial));
      const csr_matrix<> whole = both_triangles(expected);
      const csr_matrix<> a = mode == 1 ? upper_triangle(whole) : whole;
      graph result = {std::vector(n + 1, -5), std::vector(expected.adjncy.size(), -5)};
      // Only mode 1 without serial gets work space, 2n + 2 entries; the other two ways have to do
      // without.
      std::vector<int> work(mode == 1 && serial == 0 ? 2 * n + 2 : 0, -5);
      zeb_kiv_ladj_mod_vortane(&n, nullptr, nullptr, nullptr, &serial, plus(a.ia, 1).data(),
                               plus(a.ja, 1).data(), nullptr, result.xadj.data(),
                               result.adjncy.data(), work.data(), &mode);
      EXPECT_EQ(result.xadj, plus(expected.xadj, 1));
      EXPECT_EQ(result.adjncy, plus(expected.adjncy, 1));
    }
  }
}

/// A context that holds all rows of a matrix; what the routine fills is garbage.
struct pattern_context : graph_context {
  // The context borrows the matrix's row starts and column indices, so the matrix has to outlive
  // it.
  pattern_context(const csr_matrix<>& a, bool is_general) {
    unsymmetric = is_general;
    ia = a.ia.data();
    ja = a.ja.data();
    n = row_count = a.rows;
    row_last = n - 1;
    entry_count = a.entries();
    for (array<int>* const list :
         {&col_start, &graph_start, &pattern_start, &fill_counts, &part_work}) {
      *list = array<int>(n + 1, -5);
    }
    // Unlike the lists around it, this one comes from obtain, and counts_only_its_graph expects
    // its bytes in mem_current.
    xadj = obtain<int>(n + 1);
    col_rows = array<int>(entry_count, -5);
    part_ranges = array<int>(2, -5);
    part_offsets = array<int>(2, -5);
  }

  bool counts_only_its_graph() const {
    return std::cmp_equal(mem_current, xadj.bytes() + adjncy.bytes());
  }
};

TEST(ordering_graph, is_that_of_the_matrix_plus_its_transpose) {
  for (const int n : sizes) {
    for (const bool is_general : {false, true}) {
      SCOPED_TRACE(describe("n", n, "general", is_general));
      const graph expected = graph_of(random_pattern(n));
      const csr_matrix<> whole = is_general ? random_pattern(n) : both_triangles(expected);
      const csr_matrix<> a = is_general ? whole : upper_triangle(whole);
      pattern_context context(a, is_general);
      // The two routines share the sizes: even n goes to the first, odd n to the second.
      ASSERT_EQ(n % 2 == 0 ? zeb_kiv_kiv_create_pattern_for_metis_omp(&context)
                           : zeb_kiv_sp_kiv_create_pattern_for_metis_omp(&context),
                0);
      EXPECT_EQ(first_of(context.xadj, n + 1), expected.xadj);
      EXPECT_EQ(first_of(context.adjncy, expected.xadj[n]), expected.adjncy);
      EXPECT_EQ(first_of(context.graph_start, n + 1), expected.xadj);
      EXPECT_EQ(first_of(context.pattern_start, n + 1), whole.ia);
      // This counts the off-diagonal entries of the whole matrix, not the edges in adjncy. For a
      // general 2 by 2 matrix with only (0, 1) off the diagonal it is 3 - 2 = 1, while adjncy
      // holds 2 entries.
      EXPECT_EQ(context.adjncy_length, whole.entries() - n);
      EXPECT_EQ(first_of(context.part_offsets, 2), (std::vector{0, n}));
      EXPECT_TRUE(context.counts_only_its_graph());

      // The expected lists by column cover the entries as they were passed in, diagonal included,
      // with rows ascending. For a symmetric matrix that is the upper triangle only.
      std::vector<int> rows_by_column;
      for (int column = 0; column < n; ++column) {
        EXPECT_EQ(context.col_start[column], std::ssize(rows_by_column));
        for (int row = 0; row < n; ++row) {
          a.for_each_in_row(row, [&](int j, double) {
            if (j == column) rows_by_column.push_back(row);
          });
        }
      }
      EXPECT_EQ(first_of(context.col_rows, a.entries()), rows_by_column);
    }
  }
}

TEST(ordering_graph, refused_memory_is_reported_and_the_account_stays_right) {
  const csr_matrix<> a = random_pattern(47);
  for (int refused = 1; refused <= 4; ++refused) {
    pattern_context context(a, true);
    const int* const starts = context.xadj.data();
    // The watch starts after the context is built, so that refusals hit the routine's own requests
    // and not the setup.
    const core_watch watch(refused);
    EXPECT_EQ(zeb_kiv_kiv_create_pattern_for_metis_omp(&context), ZEB_KIV_NO_MEMORY);
    EXPECT_EQ(context.xadj.data(), starts);
    EXPECT_TRUE(context.counts_only_its_graph());
    // The watch is destroyed before the context. Without this, whatever adjncy still holds would
    // outlive the watch.
    context.adjncy.reset();
  }
}

/// A graph in a random order, with its tree and its counts from a plain elimination.
struct counting_problem {
  // A column with rows {2, 4} below the diagonal gets parent 2 and count 3, the diagonal included,
  // and adds one to row_counts[2] and row_counts[4]. Row counts leave the diagonal out. A column
  // without such rows is a root, with n as its parent.
  explicit counting_problem(int order)
      : n(order),
        g(graph_of(random_pattern(n))),
        perm(shuffled_indices(n, 2)),
        iperm(inverse_of(perm)),
        row_counts(n) {
    for (const std::set<int>& rows : factor_columns(g, iperm)) {
      parent.push_back(rows.empty() ? n : *rows.begin());
      column_counts.push_back(static_cast<int>(rows.size()) + 1);
      for (const int row : rows) ++row_counts[row];
    }
  }

  void describe_in(graph_context& context) const {
    context.n = n;
    context.row_last = n - 1;
    context.thread_parts = 3;
    context.xadj = array<int>(g.xadj);
    context.adjncy = array<int>(g.adjncy);
    context.perm = array<int>(perm);
    context.iperm = array<int>(iperm);
    context.tree_parent = array<int>(parent);
    context.column_count = array<int>(n, -5);
  }

  // The constructor's initializers build on each other, so n must stay before g, and perm before
  // iperm.
  int n;
  graph g;
  std::vector<int> perm, iperm, row_counts, parent = {}, column_counts = {};
};

// All index arrays are shifted to count from 1, which turns the parent n of a root into n + 1. The
// counts that come back need no shift.
struct parallel_counts {
  explicit parallel_counts(const counting_problem& p) : rows(p.n, -5), columns(p.n, 0) {
    zeb_kiv_lnnt_vortane(&p.n, plus(p.g.xadj, 1).data(), plus(p.g.adjncy, 1).data(),
                         plus(p.perm, 1).data(), plus(p.iperm, 1).data(), plus(p.parent, 1).data(),
                         &out, rows.data(), columns.data(), nullptr, &error);
  }

  std::vector<int> rows, columns;
  int out = -5, error = -5;
};

TEST(column_counts, both_routines_agree_with_an_elimination) {
  for (const int n : {0, 1, 2, 3, 10, 47, 600}) {
    SCOPED_TRACE(describe("n", n));
    const counting_problem problem(n);
    const parallel_counts counts(problem);
    EXPECT_EQ(counts.rows, problem.row_counts);
    EXPECT_EQ(counts.columns, problem.column_counts);
    // Below two rows the routine still delivers the counts but leaves out and error as they were.
    EXPECT_EQ(counts.out, n < 2 ? -5 : n);
    EXPECT_EQ(counts.error, n < 2 ? -5 : 0);

    for (const auto count : {zeb_kiv_kiv_nnz_count_omp, zeb_kiv_sp_kiv_nnz_count_omp}) {
      graph_context context;
      problem.describe_in(context);
      EXPECT_EQ(count(&context), 0);
      EXPECT_EQ(first_of(context.column_count, n), problem.column_counts);
      EXPECT_EQ(context.mem_current, 0);
      // The peak depends on n alone here, since thread_parts is fixed: for n = 10 it is 2 * 124 =
      // 248.
      EXPECT_EQ(context.mem_peak, 2 * (4 * 3 * n + 4));
    }
  }
}

TEST(column_counts, rows_that_are_not_held_add_nothing) {
  const counting_problem problem(47);
  std::vector<int> sum(47);
  for (const auto& [first, last] : {std::pair{0, 19}, {20, 46}}) {
    graph_context context;
    problem.describe_in(context);
    context.row_first = first;
    context.row_last = last;
    // The starts begin at the first held row but keep their values, because adjncy is still the
    // whole list. For first = 20, entry 0 is the start of row 20.
    context.xadj = array<int>(std::span(problem.g.xadj).subspan(first));
    ASSERT_EQ(zeb_kiv_kiv_nnz_count_omp(&context), 0);
    for (int column = 0; column < 47; ++column) sum[column] += context.column_count[column];
  }
  --sum[0];  // Both count the first diagonal entry.
  EXPECT_EQ(sum, problem.column_counts);
}

TEST(column_counts, refused_memory_is_reported) {
  const counting_problem problem(47);
  refusing_each_request([&](const core_watch& watch) {
    const parallel_counts counts(problem);
    EXPECT_EQ(counts.error, watch.has_refused() ? 1 : 0);
    // This output arrives even when memory was refused; only error tells the two outcomes apart.
    EXPECT_EQ(counts.out, 47);
  });

  graph_context context;
  problem.describe_in(context);
  refusing_each_request([&](const core_watch& watch) {
    const int status = zeb_kiv_kiv_nnz_count_omp(&context);
    EXPECT_EQ(status, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
    // The context is shared by all attempts, so a refused one must leave column_count untouched.
    // The check works because the attempt that fills it is the last.
    EXPECT_EQ(context.column_count[0] == -5, watch.has_refused());
    EXPECT_EQ(context.mem_current, 0);
  });
}

}  // namespace
}  // namespace zeb::test
