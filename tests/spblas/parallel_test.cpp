/*
 * Checks that sparse products and solves give the same bits on any number of threads, and which
 * calls share out their work at all. A serial run sets the expected result, and the same call is
 * repeated under other thread counts. The replaced threader entry counts the loops it is asked to
 * start, so tests that read the counter first set it to zero. Other tests refuse requests for
 * memory to tell apart the ways with and without copies.
 */
#include <atomic>

#include "core/parallel.hpp"
#include "tests/spblas/letters.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/threader.h"

namespace {
std::atomic<int> parallel_loops = 0;
}

// Takes the place of the core's function of this name: it counts the request and passes it on
// unchanged, so the loop still runs. The counter is atomic because loops may be requested on
// several threads at once.
void zeb_vsl_serv_threader_sections(int requested, void* arg, zeb_threader_fn fn) noexcept {
  ++parallel_loops;
  ZEB_CORES_OWN(zeb_vsl_serv_threader_sections)(requested, arg, fn);
}

namespace zeb::test {
namespace {

constexpr int order = 3000, columns = 21;

/// Large enough for threads, with numbers that round and one row far longer than the others.
template <class T>
sparse<T> large_matrix() {
  random_numbers numbers(7);
  auto a = integer_sparse<T>(order, order, 1, 9);
  // Row 1000 gets 3000 more entries, one in each column, diagonal included. Equal shares of rows
  // would thus be very unequal shares of work.
  for (int j = 0; j < order; ++j) a.entries.push_back({order / 3, j, T{1}});
  for (auto& [row, column, value] : a.entries) {
    // The diagonal is left as it is, since the solves divide by it. Dividing the other numbers by
    // 16 holds down the growth in a solve over 3000 rows, whose result has to stay finite.
    if (row != column) value = numbers.next<T>() / real_t<T>{16};
  }
  return a;
}

/// Runs compute(C) on each thread count; the results must agree in every bit.
template <class T, class Compute>
void expect_one_result(const matrix<T>& start, Compute compute) {
  auto expected = start;
  {
    const thread_override serial(1);
    compute(expected);
  }
  // same() takes NaN as equal to NaN, so without this check a result full of NaN would pass on
  // every thread count.
  ASSERT_LT(relative_error(expected, expected), 1) << "the result is not finite";
  on_each_thread_count([&] {
    auto c = start;
    compute(c);
    EXPECT_TRUE(same(c, expected));
  });
}

ZEB_TYPED_SUITE(parallel_csr, all_types);

TYPED_TEST(parallel_csr, gives_the_same_bits_on_any_number_of_threads) {
  using T = TypeParam;
  const T alpha = number<T>(0.3, 0.7), beta = number<T>(-1.1, 0.2);
  const auto a = large_matrix<T>();
  for (const bool zero_based : {false, true}) {
    const stored_matrix<T> stored(format::csr, a, zero_based, true);
    const auto x = random_matrix<T>(order, 1, 1);
    const auto b = in_layout(random_matrix<T>(order, columns, 2), zero_based);
    for (const std::string word : {"NGLN", "CGLN", "NTLU", "NTUN", "CTLN", "THUN", "NDLN"}) {
      const std::string descriptor = word.substr(1) + (zero_based ? 'C' : 'F');
      const char transa = word[0], *const descr = descriptor.c_str();
      SCOPED_TRACE(describe(transa, descr));
      expect_one_result(
          x, [&](matrix<T>& y) { stored.mv(transa, alpha, descr, x.data(), beta, y.data()); });
      expect_one_result(b, [&](matrix<T>& c) {
        stored.mm(transa, columns, alpha, descr, b.data(), b.ld(), beta, c.data(), c.ld());
      });
      expect_one_result(b, [&](matrix<T>& c) {
        stored.sm(transa, columns, alpha, descr, b.data(), b.ld(), c.data(), c.ld());
      });
    }
  }
}

/// Of such a matrix a transposed row-major product is shared out by rows, and so needs no copies.
TYPED_TEST(parallel_csr, gives_the_same_bits_by_owned_rows) {
  using T = TypeParam;
  auto a = large_matrix<T>();
  for (auto& [row, column, value] : a.entries) {
    // Folds the column into a band of 200 on either side of the row, clamped to the matrix: row 10
    // with column 450 gives 10 + 49 - 200 = -141, thus column 0. The long row keeps its columns.
    if (row != column && row != order / 3)
      column = std::clamp(row + column % 401 - 200, 0, order - 1);
  }
  const T alpha = number<T>(0.3, 0.7);
  for (const bool zero_based : {false, true}) {
    const stored_matrix<T> stored(format::csr, a, zero_based, true);
    const auto b = in_layout(random_matrix<T>(order, 9, 2), zero_based);
    const matrix undefined(b.rows(), b.columns(), not_a_number<T>);
    for (const std::string word :
         {"TGLN", "CGLN", "TTLU", "CTUN", "NSLN", "NSUU", "CHLN", "TAUN"}) {
      const std::string descriptor = word.substr(1) + (zero_based ? 'C' : 'F');
      SCOPED_TRACE(describe(word[0], descriptor));
      // With T the old C must not be read, so beta is zero and C starts as NaN; with the other
      // letters beta scales real numbers.
      const T beta = word[0] == 'T' ? T{0} : number<T>(-1.1, 0.2);
      const int requests = refusing_each_request([&](const core_watch&) {
        expect_one_result(beta == T{0} ? undefined : b, [&](matrix<T>& c) {
          stored.mm(word[0], 9, alpha, descriptor.c_str(), b.data(), b.ld(), beta, c.data(),
                    c.ld());
        });
      });
      EXPECT_EQ(requests, 0);
    }
  }
}

TEST(parallel_csr_columns, of_a_row_major_result_are_shared_out_with_or_without_copies) {
  auto a = large_matrix<double>();
  a.columns = order + 50;
  // Widens C beyond the columns in use: 3000 to 3048 hold no entry and see beta alone, while 3049
  // gets one from row 7.
  a.entries.push_back({7, a.columns - 1, 0.3});
  const stored_matrix<double> stored(format::csr, a, true, true);
  const auto b = random_matrix<double>(columns, order);
  for (const double beta : {0.0, 0.7}) {
    const matrix<double> start(columns, a.columns, beta == 0 ? NAN : 1.5);
    const int requests = refusing_each_request([&](const core_watch& watch) {
      expect_one_result(start, [&](matrix<double>& c) {
        stored.mm('T', columns, 2, "GLNC", b.data(), b.ld(), beta, c.data(), c.ld());
      });
      EXPECT_TRUE(watch.warnings.empty());
    });
    EXPECT_GT(requests, 0);
  }
}

/// Its owners would all go through all of it. Only the copies that the columns take need memory.
TEST(parallel_csr_columns, of_a_few_long_rows_are_shared_out) {
  random_numbers numbers(7);
  sparse<double> a{100, order};
  // Places repeat after 3000 steps: e = 0 and e = 3000 both give row 0, column 0. The 40,000
  // entries thus fall on 3000 places as duplicates that have to be summed, with 400 entries to a
  // row.
  for (int e = 0; e < 40'000; ++e) a.entries.push_back({e % 100, e * 7 % order, numbers()});
  const stored_matrix<double> stored(format::csr, a, true, true, true);
  const auto b = random_matrix<double>(9, 100);
  const matrix<double> undefined(9, order, NAN);
  const int requests = refusing_each_request([&](const core_watch&) {
    expect_one_result(undefined, [&](matrix<double>& c) {
      stored.mm('T', 9, 2, "GLNC", b.data(), b.ld(), 0, c.data(), c.ld());
    });
  });
  EXPECT_GT(requests, 0);
}

TEST(parallel_csr_rows, may_be_stored_in_any_order) {
  auto rows = by_rows(large_matrix<double>(), 1, true);
  rows.pntrb.resize(order);
  std::ranges::reverse(rows.pntrb);
  std::ranges::reverse(rows.pntre);
  // The kernel counts positions from pntrb[0], which after the reversal is the start of the last
  // stored row. Moving val and indx to that start puts the other rows at negative offsets, yet
  // still on their own entries.
  const int first = rows.pntrb[0] - 1;
  const auto x = random_matrix<double>(order, 1);
  for (const char transa : {'N', 'T'}) {
    parallel_loops = 0;
    expect_one_result(x, [&](matrix<double>& y) {
      layer::csrmv(transa, order, order, 1.0, "GLNF", rows.val.data() + first,
                   rows.indx.data() + first, rows.pntrb.data(), rows.pntre.data(), x.data(), 2.0,
                   y.data());
    });
    EXPECT_EQ(parallel_loops > 0, transa == 'N');
  }
}

TEST(parallel_csr_rows, may_be_shared_out_inside_another_loop) {
  const stored_matrix<double> stored(format::csr, large_matrix<double>(), false, true);
  const auto x = random_matrix<double>(order, 1);
  matrix<double> expected(order, 1);
  stored.mv('N', 1, "GLNF", x.data(), 0, expected.data());
  std::vector<matrix<double>> results(6, matrix<double>(order, 1));
  core::run_sections(6, [&](int index, int sections) {
    const thread_override threads(4);
    // With 4 sections, section 0 computes results 0 and 4 and section 1 takes 1 and 5. No two
    // sections write the same result, so no lock is needed.
    for (int r = index; r < 6; r += sections)
      stored.mv('N', 1, "GLNF", x.data(), 0, results[r].data());
  });
  for (const auto& y : results) EXPECT_TRUE(same(y, expected));
}

TEST(parallel_kernels, are_only_those_of_csr_that_can_share_out_enough_entries) {
  struct call {
    format f;
    std::string routine, word;
    bool parallel;
    int entries = 30'000, threads = 4;
  };
  // The limit is 30,000 entries, and the 21 columns of mm do not count towards it: at 29,999 mm
  // stays serial too. A transposed CSC product is shared out like a plain CSR one, as in both a
  // stored line belongs to one row of the result.
  const call calls[] = {
      {format::csr, "mv", "NGLNF", true},
      {format::csr, "mv", "NGLNF", false, 29'999},
      {format::csr, "mv", "NGLNF", false, 30'000, 1},
      {format::csr, "mv", "NTLUC", true},
      {format::csr, "mv", "TGLNF", false},
      {format::csr, "mv", "NSLNF", false},
      {format::csr, "mv", "NDLNF", false},
      {format::csc, "mv", "TGLNF", true},
      {format::csr, "mm", "NGLNC", true},
      {format::csr, "mm", "TSLNF", true},
      {format::csr, "mm", "TSLNF", false, 29'999},
      {format::csr, "mm", "NDLNF", false},
      {format::csr, "sm", "TTLNC", true},
      {format::coo, "mm", "NGLNF", false},
  };
  for (const auto& [f, routine, word, parallel, entries, threads] : calls) {
    SCOPED_TRACE(describe(name_of(f), routine, word, entries, threads));
    auto a = large_matrix<double>();
    a.entries.resize(entries);
    const options letters(f, word);
    const stored_matrix<double> stored(f, a, letters.zero_based(), true, true);
    const auto b = in_layout(random_matrix<double>(order, columns), letters.zero_based());
    auto c = b;

    const thread_override count(threads);
    parallel_loops = 0;
    const char* const descr = letters.descriptor();
    if (routine == "mv") stored.mv(word[0], 1, descr, b.data(), 0, c.data());
    if (routine == "mm")
      stored.mm(word[0], columns, 1, descr, b.data(), b.ld(), 0, c.data(), c.ld());
    if (routine == "sm") stored.sm(word[0], columns, 1, descr, b.data(), b.ld(), c.data(), c.ld());
    EXPECT_EQ(parallel_loops > 0, parallel);
  }
}

}  // namespace
}  // namespace zeb::test
