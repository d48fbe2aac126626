/// The position map on its own, on a dense factor; and the small services beside it.

#include "zeb/direct_solver/position_map.h"

#include <map>
#include <numeric>

#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/problems.hpp"
#include "tests/support/test.hpp"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/direct_solver/position_map.hpp"

static zeb::test::call_log<int> compared_lengths;

// Takes the place of the library's sort for the whole test program: it notes the length and passes
// the work on, so results stay the same.
ZEB_API void zeb_kiv_kgiqsort_vortane(const int* count, int* keys, int* companion, int* work1,
                                      int* work2) noexcept {
  compared_lengths.add(*count);
  ZEB_CORES_OWN(zeb_kiv_kgiqsort_vortane)(count, keys, companion, work1, work2);
}

namespace zeb::test {
namespace {

/// One supernode holds all columns, so that entry (i, j) lies at (j - 1) n + i.
struct mapping {
  mapping(const csr_matrix<>& upper, int row_flag) : n(upper.rows) {
    for (int i = 0; i < n; ++i) {
      // This is a permutation only if n is not a multiple of 7; otherwise numbers repeat and invp
      // keeps gaps. For n = 10 it begins 4, 1, 8.
      perm[i] = (7 * i + 3) % n + 1;
      invp[perm[i] - 1] = i + 1;
    }
    // An empty matrix has no supernode at all, not an empty one.
    const int supernodes = n > 0, bounds[] = {1, n + 1};
    const zeb_kiv_offset first_position = 1;
    std::vector<int> rows(n), mark(n, 5), scatter(n), sort_work(n);
    std::iota(rows.begin(), rows.end(), 1);
    source = entry_row = std::vector<int>(upper.entries(), -1);
    target.resize(upper.entries());
    // Off-diagonal entries appear twice in the full matrix and diagonal ones once, so the size is
    // right only if the diagonal is complete.
    full_col = full_link = std::vector<int>(2 * upper.entries() - n);
    compared = compared_lengths.during([&] {
      zeb_kiv_invs_perm_mod_vortane(
          &n, upper.ia.data(), upper.ja.data(), perm.data(), invp.data(), &supernodes, bounds,
          nullptr, bounds, rows.data(), &first_position, source.data(), full_start.data(),
          full_col.data(), full_link.data(), mark.data(), scatter.data(), sort_work.data(),
          column_start.data(), target.data(), entry_row.data(), &row_flag);
    });
  }

  // Has to stay the first member, since the sizes of the vectors below are taken from it.
  int n;
  std::vector<int> perm = std::vector<int>(n), invp = perm;
  std::vector<int> full_start = std::vector<int>(n + 1), column_start = full_start;
  std::vector<int> full_col, full_link, source, entry_row, compared;
  std::vector<zeb_kiv_offset> target;
};

/// The links of the permuted matrix by (row, column).
std::map<std::pair<int, int>, int> links_of(const csr_matrix<>& upper, const mapping& map) {
  std::map<std::pair<int, int>, int> links;
  for (int row = 0; row < upper.rows; ++row) {
    for (int k = upper.ia[row]; k < upper.ia[row + 1]; ++k) {
      const int i = map.invp[row], j = map.invp[upper.ja[k - 1] - 1];
      // If entry 5 lies in permuted row 2 and column 6, then (2, 6) gets -5 and (6, 2) gets 5. On
      // the diagonal both places are the same and the second assignment leaves the link positive.
      links[{i, j}] = -k;
      links[{j, i}] = k;
    }
  }
  return links;
}

/// Rows of all lengths; the first is full.
csr_matrix<> of_mixed_density(int n, double density) {
  random_numbers numbers(n);
  csr_matrix<> upper{n, n, 1};
  for (int i = 0; i < n; ++i) {
    for (int j = i; j < n; ++j) {
      // The diagonal is always there, as the sizes in mapping require. Elsewhere the chance grows
      // with i % 3 + j % 3, which makes neighbouring rows differ in length.
      if (j == i || i == 0 || numbers() + 1 < (i % 3 + j % 3) * density) upper.append(j, 1);
    }
    upper.end_row();
  }
  return upper;
}

TEST(position_map, is_the_same_whichever_sort_a_row_takes) {
  // Only the largest has rows for the buckets that are shorter than a quarter of all.
  const struct {
    int n;
    double density;
    int shortest_for_buckets;
  } cases[] = {{1, 0, 0}, {10, 0.4, 5}, {100, 0.4, 40}, {1000, 0.22, 260}, {3000, 0.15, 627}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.n);
    const csr_matrix<> upper = of_mixed_density(c.n, c.density);
    const mapping map(upper, 1);
    int position = 0, slot = 0;
    // The map is sorted by column and then by row, the order in which the full structure must list
    // its entries.
    for (const auto& [place, link] : links_of(upper, map)) {
      const auto [column, row] = place;
      ASSERT_EQ(map.full_col[position], row);
      ASSERT_EQ(map.full_link[position++], link);
      if (row < column) continue;
      // The slots number the lower triangle only, where the diagonal is the first entry of its
      // column, so a column starts exactly there.
      ASSERT_EQ(map.column_start[column - 1] == slot + 1, row == column);
      // A negative link means that the entry is stored transposed. In the example above with n =
      // 10, column 2 and row 6 give -(1 * 10 + 6) = -16.
      ASSERT_EQ(map.target[slot], (link < 0 ? -1 : 1) * ((column - 1) * c.n + row));
      ASSERT_EQ(map.source[slot], std::abs(link));
      ASSERT_EQ(map.entry_row[slot++], map.perm[row - 1]);
    }
    EXPECT_EQ(map.column_start.back(), upper.entries() + 1);

    std::vector<int> short_rows;
    for (int row = 0; row < c.n; ++row) {
      const int length = map.full_start[row + 1] - map.full_start[row];
      if (length < c.shortest_for_buckets) short_rows.push_back(length);
    }
    // Compares the order as well: short rows go to the comparing sort one by one, from the first
    // row to the last, and longer ones not at all.
    EXPECT_EQ(map.compared, short_rows);
  }
}

TEST(position_map, leaves_the_rows_alone_unless_asked_and_ends_on_an_empty_matrix) {
  const mapping without_rows(of_mixed_density(20, 0.3), 0);
  EXPECT_EQ(std::ranges::count(without_rows.entry_row, -1), std::ssize(without_rows.entry_row));
  const mapping empty(of_mixed_density(0, 0), 1);
  // The array starts as a single 0, so the 1 shows that the routine closes it even without rows.
  EXPECT_EQ(empty.full_start, std::vector{1});
  EXPECT_EQ(empty.column_start, std::vector{1});
}

TEST(solver_threads, follow_the_override_only_outside_a_solve_driver) {
  const thread_override three(3);
  int outer = 0, inner = 0;
  EXPECT_EQ(zeb_kiv_kiv_get_num_threads(&outer), 3);
  zeb_kiv_kiv_get_omp_num_threads(&inner);
  EXPECT_EQ(outer, 3);
  EXPECT_EQ(inner, 1);
  EXPECT_EQ(zeb_kiv_vortane_max_threads(), 1);
  EXPECT_EQ(zeb_kiv_get_dynamic_vortane(), 1);
}

TEST(solver_threads, draw_panels_in_two_modes) {
  for (const auto get_panel : {zeb_kiv_get_panel, zeb_kiv_sp_get_panel}) {
    for (const int mode : {-1, 0, 1, 2}) {
      int panel = 0, counter = 7;
      get_panel(&panel, &counter, mode);
      // Modes 0 and 1 hand out the counter's old value and raise it by one; with other modes the
      // panel is 0 and the counter stays at 7.
      EXPECT_EQ(std::pair(panel, counter),
                mode == 0 || mode == 1 ? std::pair(7, 8) : std::pair(0, 7));
    }
  }
}

}  // namespace
}  // namespace zeb::test
