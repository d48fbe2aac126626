/// The routines that make variable blocks, called as the entry calls them.

#include "zeb/direct_solver/variable_blocks.h"

#include <numeric>

#include "tests/direct_solver/graphs.hpp"
#include "tests/direct_solver/solver.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/direct_solver/names.hpp"

namespace zeb::test {
namespace {

using namespace direct_solver;
using indices = std::vector<int>;

// Takes columns counted from 0 whatever the base, and numbers the values 1, 2, 3 in the order they
// are listed, so a value tells which entry it came from.
csr_matrix<> with_rows(const std::vector<indices>& rows, int base) {
  csr_matrix<> a{static_cast<int>(rows.size()), static_cast<int>(rows.size()), base};
  for (const indices& row : rows) {
    for (const int column : row) a.append(column, a.entries() + 1);
    a.end_row();
  }
  return a;
}

// Holds the arrays that a conversion allocates and frees them at the end. A copy would free the
// same arrays again, so it is used in place.
template <class T>
struct conversion {
  ~conversion() {
    for (void* const held : std::initializer_list<void*>{values, ia, ja, start})
      zeb_serv_free(held);
  }

  // The addresses of the pointers are passed, so null ones are allocated by the routine and those
  // of an earlier run are filled again. Complex values go in as pairs of reals.
  void run(const csr_matrix<T>& a, int percent) {
    member_for<T, ZEB_KIV_PRECISIONS(convert_to_vbsr)>(
        &a.rows, reinterpret_cast<const real_t<T>*>(a.a.data()), a.ia.data(), a.ja.data(), &blocks,
        &values, &ia, &ja, &start, &largest, percent, &count, reals_in<T>);
  }

  // One entry more than there are blocks: the last is one past the final row, counted from 1.
  indices starts() const { return {start, start + blocks + 1}; }

  // Walks the blocks in storage order, each column by column, and puts every value back in its
  // place. With starts 1, 3, 4, the block in row 1 and column 2 holds two values, for rows 1 and 2
  // of column 3. All indices count from 1, hence the subtractions.
  matrix<T> expanded() const {
    matrix<T> dense(start[blocks] - 1, start[blocks] - 1);
    const T* next = reinterpret_cast<const T*>(values);
    for (int block = 0; block < blocks; ++block) {
      EXPECT_TRUE(std::is_sorted(ja + ia[block] - 1, ja + ia[block + 1] - 1));
      for (int e = ia[block] - 1; e < ia[block + 1] - 1; ++e) {
        for (int j = start[ja[e] - 1]; j < start[ja[e]]; ++j) {
          for (int i = start[block]; i < start[block + 1]; ++i) dense(i - 1, j - 1) = *next++;
        }
      }
    }
    // The walk must use up exactly the values reported, counted as whole numbers of type T and not
    // as reals.
    EXPECT_EQ(next - reinterpret_cast<const T*>(values), count);
    return dense;
  }

  int blocks = 0, largest = 0;
  offset count = 0;
  real_t<T>* values = nullptr;
  int *ia = nullptr, *ja = nullptr, *start = nullptr;
};

ZEB_TYPED_SUITE(block_conversion, all_types);

TYPED_TEST(block_conversion, keeps_the_matrix_and_fills_arrays_that_it_is_given) {
  using T = TypeParam;
  const csr_matrix<T> random = random_rows<T>(50, 50, 9, 1, 1);
  const csr_matrix<T> upper = upper_triangle(matrix_of_type<T>(11, grid{.nx = 7, .unknowns = 3}));
  for (const csr_matrix<T>& a : {random, upper}) {
    for (const int percent : {100, 60, 25, 0}) {
      SCOPED_TRACE(percent);
      conversion<T> c;
      c.run(a, percent);
      const indices starts = c.starts();
      const auto* const values = c.values;
      // Each round checks the arrays of the run before, spoils the values and converts into the
      // same arrays again, so the next round would meet a not-a-number wherever the refill missed
      // a place. The block starts and the address must not change with the thread count.
      on_each_thread_count([&] {
        EXPECT_TRUE(same(c.expanded(), dense_of(a)));
        std::fill_n(c.values, c.count * reals_in<T>, NAN);
        c.run(a, percent);
        EXPECT_EQ(c.starts(), starts);
        EXPECT_EQ(c.values, values);
      });
    }
  }
}

// Row 2 differs from row 1 in one of row 1's four entries, so they join at 75 but not at 100. Row
// 1 has two entries more than row 0, as many as row 0 has itself, so those join only at 0. Rows 2
// and 3 are alike and join at 100. The matrix {0, 1}, {1} joins at 100 only because its pattern is
// made symmetric first, and rows with nothing in common stay apart even at 0.
TEST(block_rule, measures_by_the_earlier_row_of_the_symmetrised_pattern) {
  const std::vector<indices> growing = {{0, 1}, {1, 2, 3}, {2, 3}, {3}};  // 2, 4, 3 and 3 entries.
  const struct {
    std::vector<indices> rows;
    int percent;
    indices starts;
    int largest;
  } cases[] = {{growing, 100, {1, 2, 3, 5}, 2},
               {growing, 75, {1, 2, 5}, 3},
               {growing, 1, {1, 2, 5}, 3},
               {growing, 0, {1, 5}, 4},
               {growing, 101, {1, 2, 3, 4, 5}, 1},
               {{{0}, {}, {}, {3}}, 0, {1, 2, 3, 4, 5}, 1},
               {{{0}, {1}, {2}}, 1, {1, 2, 3, 4}, 1},
               {{{0, 1}, {1}}, 100, {1, 3}, 2},
               {{{0}}, 50, {1, 2}, 1}};
  for (const auto& expected : cases) {
    conversion<double> c;
    c.run(with_rows(expected.rows, 1), expected.percent);
    EXPECT_EQ(c.starts(), expected.starts) << expected.percent;
    EXPECT_EQ(c.largest, expected.largest);
  }
}

TEST(block_rule, a_conversion_without_memory_writes_no_output) {
  const csr_matrix<> a = grid_matrix({.nx = 5, .unknowns = 2}, 1);
  refusing_each_request([&](const core_watch& watch) {
    // New in each round, so null pointers and zero counts afterwards mean that the refused
    // conversion wrote none of them. The grid's ten rows otherwise make five blocks of two.
    conversion<double> c;
    c.run(a, 100);
    EXPECT_EQ(c.blocks, watch.has_refused() ? 0 : 5);
    EXPECT_EQ(c.values == nullptr && c.start == nullptr && c.count == 0, watch.has_refused());
  });
}

/// A context as the ordering graph leaves it for a matrix with a symmetric pattern, given whole.
struct context_fixture {
  // The graph leaves out the diagonal, while the pattern keeps it. A symmetric matrix is held as
  // its upper triangle only, though its graph and pattern describe both. The context points into
  // held and params, so the fixture must not be moved or copied.
  context_fixture(const csr_matrix<>& both, int percent, bool is_unsymmetric)
      : whole(both), held(is_unsymmetric ? both : upper_triangle(both)) {
    const csr_matrix<> graph = part_of(whole, [](int i, int j) { return i != j; });
    const csr_matrix<> columns = lower_triangle(whole);
    // The percentage is handed over negated.
    params[ZEB_KIV_BLOCKS] = -percent;
    c.params = params.data();
    c.unsymmetric = is_unsymmetric;
    c.n = c.row_count = whole.rows;
    c.row_last = whole.rows - 1;
    c.ia = held.ia.data();
    c.ja = held.ja.data();
    c.matrix_values = held.a.data();
    c.xadj = counted(graph.ia);
    c.adjncy = counted(graph.ja);
    c.adjncy_length = graph.entries();
    c.graph_start = counted(graph.ia);
    c.pattern_start = counted(whole.ia);
    c.col_start = counted(columns.ia);
    c.col_rows = counted(columns.ja);
  }

  // Enters the bytes in the context's own account, so that mem_current agrees with bytes_held
  // before the routine under test starts.
  array<int> counted(const indices& list) {
    c.add_bytes(list.size() * sizeof(int));
    return array<int>(std::span(list));
  }

  // Sums what the context really holds, to be compared with its running account. An array that the
  // context comes to count must be added to this list too.
  offset bytes_held() const {
    offset bytes = c.vbsr_values.bytes();
    for (const array<int>* list :
         {&c.xadj, &c.adjncy, &c.graph_start, &c.pattern_start, &c.col_start, &c.col_rows,
          &c.node_graph_start, &c.node_pattern_start, &c.part_offsets, &c.node_block,
          &c.vbsr_block_start, &c.block_ia, &c.block_ja, &c.full_ja}) {
      bytes += list->bytes();
    }
    return bytes;
  }

  csr_matrix<> whole, held;
  solver_params params = {};
  solver_context<double> c;
};

// Nodes 0 and 1 have the same three neighbours, themselves included, and join at 100. Node 2 has
// one more, a third of three, so it joins at 66 but not at 70. The lone nodes 4 to 6 join each
// other at every percentage. A mark counts only with a Schur complement: it makes its node a block
// of its own and parts the nodes on either side.
TEST(block_graph, joins_nodes_by_their_closed_neighbourhoods_unless_they_are_marked) {
  const std::vector<indices> rows = {{0, 1, 2}, {0, 1, 2}, {0, 1, 2, 3}, {2, 3}, {4}, {5}, {6}};
  const struct {
    int percent, marked, schur;
    indices starts;
  } cases[] = {{100, -1, 0, {0, 2, 3, 4, 7}},
               {66, -1, 0, {0, 3, 4, 7}},
               {70, -1, 0, {0, 2, 3, 4, 7}},
               {0, -1, 0, {0, 4, 7}},
               {0, 1, 0, {0, 4, 7}},
               {0, 1, 1, {0, 1, 2, 4, 7}},
               {100, 5, 1, {0, 2, 3, 4, 5, 6, 7}}};
  for (const auto& expected : cases) {
    // The number of parts must not change the blocks, even with eight parts for seven nodes.
    for (const int threads : {1, 3, 8}) {
      context_fixture f(with_rows(rows, 0), expected.percent, false);
      f.c.thread_parts = threads;
      f.params[ZEB_KIV_SCHUR] = expected.schur;
      f.c.node_flags = array<int>(7, 0);
      if (expected.marked >= 0) f.c.node_flags[expected.marked] = 1;
      ASSERT_EQ(zeb_kiv_sp_kiv_create_vbsr_omp(&f.c), 0);
      EXPECT_EQ(first_of(f.c.vbsr_block_start, f.c.n + 1), expected.starts) << expected.percent;
    }
  }
}

TEST(block_graph, takes_the_place_of_the_node_graph_or_leaves_it_and_counts_its_memory) {
  for (const bool is_unsymmetric : {false, true}) {
    indices refusals;
    refusing_each_request([&](const core_watch&) {
      // The fixture allocates too, and a refusal there ends the round before a status is noted, so
      // refusals holds only those of the routine itself.
      unless_refused(0, [&] {
        context_fixture f(grid_matrix({.nx = 3, .unknowns = 2}), 100, is_unsymmetric);
        const int status = zeb_kiv_kiv_create_vbsr_omp(&f.c);
        // Must hold after a failure as well: whatever was taken before the refusal has to leave
        // the account again. n then still counts the six nodes, not the three blocks.
        EXPECT_EQ(f.c.mem_current, f.bytes_held());
        EXPECT_EQ(f.c.n, status == 0 ? 3 : 6);
        refusals.push_back(status);
        if (status != 0) return 0;
        EXPECT_GT(f.c.mem_peak, f.c.mem_current);
        EXPECT_EQ(f.c.node_n, 6);
        EXPECT_EQ(first_of(f.c.node_block, 6), (indices{0, 0, 1, 1, 2, 2}));
        // The three blocks form a chain, with 1, 2 and 1 neighbours. The pattern adds each block
        // itself, giving 2, 3 and 2.
        EXPECT_EQ(first_of(f.c.graph_start, 4), (indices{0, 1, 3, 4}));
        EXPECT_EQ(first_of(f.c.adjncy, 4), (indices{1, 0, 2, 1}));
        EXPECT_EQ(first_of(f.c.pattern_start, 4), (indices{0, 2, 5, 7}));
        if (is_unsymmetric) {
          EXPECT_EQ(first_of(f.c.block_ja, 7), (indices{0, 1, 0, 1, 2, 1, 2}));
        }
        return 0;
      });
    });
    // Each refused request fails the routine once, and a single round goes through.
    EXPECT_EQ(std::ranges::count(refusals, -1), is_unsymmetric ? 4 : 2);
    EXPECT_EQ(std::ranges::count(refusals, 0), 1);
  }
}

TEST(block_graph, copies_values_row_by_row_and_drops_those_of_blocks_that_are_not_listed) {
  // The nine values are 1 to 9 in row order. The first block row spans rows 0 and 1 and lists
  // columns 0, 1 and 3, giving 1, 2, 3 and then 4, 0, 0. The 5 in column 2 has no listed block and
  // is dropped, as are 6, 7 and 8. The second block row lists nothing, so its two places stay
  // zero, and 9 comes last.
  context_fixture f(with_rows({{0, 1, 3}, {0, 2}, {1, 2}, {0, 3}}, 0), 0, true);
  const auto list = [](const indices& values) { return array<int>(std::span(values)); };
  f.c.n = 3;
  f.c.vbsr_block_start = list({0, 2, 3, 4});
  f.c.block_ia = list({0, 2, 2, 3});
  f.c.block_ja = list({0, 2, 2});
  f.c.vbsr_value_offsets = array<offset>(std::span<const offset>({0, 6, 8, 9}));
  f.c.vbsr_value_count = 9;
  // Without the flag the routine succeeds and allocates nothing.
  EXPECT_EQ(zeb_kiv_kiv_copy_a2l_value_omp_real(&f.c), 0);
  EXPECT_FALSE(f.c.vbsr_values);

  f.c.vbsr_flag = 1;
  const offset before = f.c.mem_current;
  for (int time = 0; time < 2; ++time) ASSERT_EQ(zeb_kiv_kiv_copy_a2l_value_omp_real(&f.c), 0);
  {
    // Even with values from earlier runs in place the routine asks for memory. When that is
    // refused, the old values and the account must survive, as the checks below show.
    const core_watch no_memory(core_watch::all);
    EXPECT_EQ(zeb_kiv_kiv_copy_a2l_value_omp_real(&f.c), -2);
  }
  // Ten doubles for nine values: there is one more at the end, which the comparison leaves out.
  // Two runs are counted once.
  EXPECT_EQ(f.c.mem_current - before, 80);
  EXPECT_EQ(std::vector(f.c.vbsr_values.begin(), f.c.vbsr_values.end() - 1),
            (std::vector<double>{1, 2, 3, 4, 0, 0, 0, 0, 9}));
}

TEST(block_graph, lists_whole_rows_in_the_order_of_the_nodes) {
  for (const int unknowns : {1, 4}) {
    for (const bool is_unsymmetric : {false, true}) {
      context_fixture f(grid_matrix({.nx = 5, .unknowns = unknowns}), 100, is_unsymmetric);
      ASSERT_EQ(zeb_kiv_kiv_create_vbsr_omp(&f.c), 0);
      indices expected;
      for (int k = 0; k < f.whole.rows; ++k) {
        // 3 shares no factor with 5 or 20 rows, so this visits each node once; for five rows the
        // order is 1, 4, 2, 0, 3. The expected list comes from the whole matrix, even where only
        // the upper triangle is held.
        f.c.node_order.push_back((3 * k + 1) % f.whole.rows);
        f.whole.for_each_in_row(f.c.node_order[k], [&](int j, double) { expected.push_back(j); });
      }
      const auto create =
          is_unsymmetric ? zeb_kiv_sp_kiv_create_full_ja_omp : zeb_kiv_kiv_create_full_ja_omp;
      {
        // The refused call comes first, to show that the same context can still be used for the
        // one that succeeds.
        const core_watch no_memory(core_watch::all);
        EXPECT_EQ(create(&f.c), -2);
      }
      ASSERT_EQ(create(&f.c), 0);
      EXPECT_EQ(first_of(f.c.full_ja, f.whole.entries()), expected);
      EXPECT_EQ(f.c.mem_current, f.bytes_held());
    }
  }
}

}  // namespace
}  // namespace zeb::test
