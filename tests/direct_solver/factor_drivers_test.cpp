/// What the drivers of the factorization in memory do besides arithmetic: failures, reports, and
/// their calls of the core.

#include <set>

#include "tests/direct_solver/factor_check.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb/direct_solver/factorization.h"
#include "zeb_core/direct_solver/factor_kernels.hpp"

namespace zeb::test {
namespace {

// Puts test functions in the path between the drivers and the core, then runs factorizations and
// checks error codes, reports and call order. The functions defined under the library's names
// write to the logs in this namespace, and most hand the work on to the core's own version. The
// tests read those logs after a run, so a test that depends on one has to empty it or start its
// recording first. A few tests call a driver directly, with arguments that the solver's entry
// would not produce.
constexpr int path = ZEB_KIV_FACTOR_PATH, many_core = ZEB_KIV_FACTOR_MANY_CORE;
constexpr std::pair<int, int> narrow = {ZEB_KIV_PANEL_WIDTH, 6};

// One entry for each progress call since the last clear, so its size is also the number of the
// latest report.
std::vector<int> percentages;
// Zero never stops a run: the size compared with it is at least 1 by then.
std::size_t stop_at_report = 0;  ///< From 1.
call_log<int> update_kinds;

/// While it is on, the context driver's kernels and transfers are only written down.
bool records_context_calls = false;
// One line for each call held back: the word, then the numbers, with a space after each. A
// transfer gives its stream as a letter, 0 as L and 1 as U, then position and count in values.
std::vector<std::string> context_calls;

// True tells the caller to return at once, without the real work.
template <class... Words>
bool is_recorded(const Words&... words) {
  if (records_context_calls) context_calls.push_back(describe(words...));
  return records_context_calls;
}

}  // namespace
}  // namespace zeb::test

using zeb::test::is_recorded;

// The driver calls this for each report, and a result other than zero asks it to stop. The length
// of the stage text counts its closing zero byte, hence the '\0' in the expected string.
int zeb_serv_progress(const int*, const int* percent, const char* stage, int length) noexcept {
  EXPECT_EQ(std::string(stage, length), std::string("Vortane: factorization phase") + '\0');
  zeb::test::percentages.push_back(*percent);
  // Compared after the new entry is in, so exactly one report of a run asks for a stop. A driver
  // that misses that one is not asked again.
  return zeb::test::percentages.size() == zeb::test::stop_at_report;
}

// Notes the kind and then does the real update, so the factor stays correct and can be checked in
// the same test.
ZEB_KIV_UPD_BLOCK(zeb_kiv_upd_real_block, double) noexcept {
  zeb::test::update_kinds.add(kind);
  // The arguments go on by position under the names that the macro declares, so their order has to
  // follow the core's signature.
  ZEB_CORES_OWN(zeb_kiv_upd_real_block)
  (team_words, team_word_base, team_size, team_member, half_buffer, row_count, source_columns,
   first_column, last_column, source_first_column, value_start, u_value_start, rows, row_map,
   rel_index, source_l, source_values, target_l, target_values, buffer, buffer_size, source_pivots,
   diagonal_pivoting, factor_kind, has_u, source_u, target_u, u_values, conj_sign, status,
   block_size, kind, count);
}

// While recording, the kernel leaves the matrix, the counters and the status as they were. The
// driver then sees no failure and walks its whole schedule, which is what the log shows.
#define ZEB_RECORD_KERNEL(name, word)                                                          \
  ZEB_KIV_CONTEXT_KERNEL(name) noexcept {                                                      \
    if (is_recorded(word, first, last)) return;                                                \
    ZEB_CORES_OWN(name)                                                                        \
    (context, thread, threads, thread_scratch, options, first, last, level, counters, status); \
  }
ZEB_RECORD_KERNEL(zeb_kiv_kiv_fct_single_real, "factor")
ZEB_RECORD_KERNEL(zeb_kiv_kiv_fct_right_single_real, "right")

#define ZEB_RECORD_TRANSFER(name, word)                                  \
  ZEB_KIV_OOC_TRANSFER(name) noexcept {                                  \
    if (is_recorded(word, "LU"[stream], position, count)) return;        \
    ZEB_CORES_OWN(name)(context, stream, buffer, position, count, size); \
  }
ZEB_RECORD_TRANSFER(zeb_kiv_kiv_ooc_read, "read")
ZEB_RECORD_TRANSFER(zeb_kiv_kiv_ooc_write, "write")

namespace zeb::test {
namespace {

// Changes a value and not the pattern, so an earlier analysis still fits the result.
template <class T>
csr_matrix<T> with_entry(const csr_matrix<T>& a, int row, int column, T value) {
  // Rows and columns count from 0 here, while the solver's error numbers count from 1.
  return with_values(a, [&](int i, int j, T x) { return i == row && j == column ? value : x; });
}

TEST(factor_drivers, use_all_four_kinds_of_update) {
  for (const int route : routes_in_memory) {
    const csr_matrix<> whole = matrix_of_type<double>(11, grid{14, 13});
    // Panels of at most two columns cut the matrix into many supernodes, which gives the drivers
    // occasion for different kinds of update.
    solver<double> s(11, whole, {{path, route}, {ZEB_KIV_PANEL_WIDTH, 2}});
    // The log covers this run alone. The assertion sits in a lambda, so a failure leaves only the
    // lambda and the checks below still run.
    const std::vector<int> kinds = update_kinds.during([&] { ASSERT_EQ(s.run(12), 0); });
    // Compared as sets: how often and in what order the kinds occur does not matter, but a missing
    // kind or a fifth one fails.
    EXPECT_EQ(std::set(kinds.begin(), kinds.end()), (std::set{1, 2, 3, 4}));
    EXPECT_TRUE(multiplied_factor<double>(s).equals(whole));
  }
}

TEST(factor_drivers, name_the_column_that_is_not_positive_definite) {
  const csr_matrix<> sound = matrix_of_type<double>(2, grid{.nx = 6, .ny = 5, .unknowns = 3});
  for (const int route : routes_in_memory) {
    for (const int blocks : {0, 3, -100}) {
      if (blocks == 3 && route == ZEB_KIV_FACTOR_CONTEXT) continue;
      // One analysis serves all the rows below, since only values change between the runs.
      solver<double> s(2, sound, {{path, route}, {ZEB_KIV_BLOCKS, blocks}, narrow});
      ASSERT_EQ(s.run(11), 0);
      for (int row = 0; row < sound.rows; ++row) {
        SCOPED_TRACE(describe("route", route, "blocks", blocks, "row", row));
        // A diagonal of -1 in an otherwise positive definite matrix makes this row's own pivot
        // negative in any order of elimination: the rows before it still form a positive definite
        // part, and their updates only lower it. So the expected number does not depend on the
        // permutation.
        s.set_matrix(with_entry(sound, row, row, -1.0));
        // Block starts count from 1. With starts 1, 4, 7 and row 4, the search for 5 finds 7, and
        // the one before it, 4, is the start of the block that holds the row.
        const int first_of_block =
            blocks >= 0 ? 0
                        : *std::prev(std::ranges::upper_bound(s.state().row_block_start, row + 1));
        // The error is positive and counts from 1 in the matrix's own order. For row 4 it is 5
        // without blocks, 4 / 3 + 1 = 2 as a block number with blocks of 3, and the first row of
        // its block with blocks of varying size.
        ASSERT_EQ(s.run(22), blocks == 0 ? row + 1 : blocks == 3 ? row / 3 + 1 : first_of_block);
      }
      // The last factorization failed, so there is no factor to solve with, and a solve alone must
      // be refused.
      EXPECT_EQ(s.error_of(33, sound), INFINITY);
      EXPECT_EQ(s.last_error, ZEB_KIV_WRONG_PHASE);
      s.set_matrix(sound);
      // A failure must not spoil the analysis: new values and phase 23 are enough to recover.
      EXPECT_LE(s.error_of(23, sound), 20 * epsilon<double>);
    }
  }
}

TEST(factor_drivers, fail_on_values_that_are_not_finite) {
  const solver_settings methods[] = {{}, {{ZEB_KIV_PIVOTING, 1}, {ZEB_KIV_ROW_PIVOTS_ONLY, 1}}};
  for (const int type : {2, -2, 11}) {
    const csr_matrix<> sound = matrix_needing_pivots<double>(type, grid_matrix({12, 11}));
    for (const int route : routes_in_memory) {
      for (const solver_settings& method : methods) {
        SCOPED_TRACE(describe("type", type, "route", route, testing::PrintToString(method)));
        solver<double> s(type, sound, method);
        ASSERT_EQ(s.set({{path, route}, narrow}).run(11), 0);
        for (const double bad : {NAN, INFINITY}) {
          // The grid is 12 wide, so these are the diagonal of row 64, its right neighbour and the
          // neighbour in the next grid row, 64 + 12. None lies below the diagonal, so they suit
          // the symmetric types as well.
          for (const int column : {64, 65, 76}) {
            s.set_matrix(with_entry(sound, 64, column, bad));
            // With the check of values off, the factorization itself has to notice. Type 2 must
            // give this code too, and not the number of a column as it does for a negative pivot.
            EXPECT_EQ(s.set({{ZEB_KIV_CHECK_VALUES, 0}}).run(22), ZEB_KIV_BAD_PIVOT) << column;
          }
          // The matrix still holds the bad value at column 76. The check knows only NaN by a code
          // of its own; an infinity passes it and is found as a bad pivot.
          EXPECT_EQ(s.set({{ZEB_KIV_CHECK_VALUES, 1}}).run(22),
                    std::isnan(bad) ? ZEB_KIV_NAN : ZEB_KIV_BAD_PIVOT);
        }
      }
    }
  }
}

TEST(factor_drivers, fail_on_a_zero_pivot_only_where_none_is_perturbed) {
  // A column of zeros stays exactly zero under elimination, because each update of it is
  // multiplied by a zero of U. That gives one zero pivot and no more.
  const csr_matrix<> singular = with_values(matrix_of_type<double>(11, grid{7, 6}),
                                            [](int, int j, double x) { return j == 20 ? 0 : x; });
  for (const int route : routes_in_memory) {
    solver<double> s(11, singular, {{path, route}});
    EXPECT_EQ(s.run(12), 0);
    // The zero pivot is replaced and counted, and the run still succeeds. With row pivots only,
    // the same matrix must fail.
    EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 1);
    EXPECT_EQ(s.set({{ZEB_KIV_ROW_PIVOTS_ONLY, 1}}).run(12), ZEB_KIV_BAD_PIVOT);
  }
}

TEST(factor_drivers, survive_each_refused_request) {
  // Each way leads the driver to other work arrays, and so to other requests that can be refused.
  const solver_settings ways[] = {{{path, ZEB_KIV_FACTOR_TASK_QUEUE}, {ZEB_KIV_SCHUR, 2}},
                                  {{ZEB_KIV_KEEP_DIAGONALS, 1}},
                                  {{path, many_core}},
                                  {{ZEB_KIV_SCHUR, 2}, {ZEB_KIV_SCHUR_AS_CSR, 1}},
                                  {{ZEB_KIV_BLOCKS, -100}},
                                  {{ZEB_KIV_INVERSE, 1}}};
  const csr_matrix<> whole = matrix_of_type<double>(11, grid{.nx = 5, .ny = 4, .unknowns = 2});
  // Two marked rows leave a complement of 2 by 2.
  std::vector<double> complement(4);
  for (const solver_settings& way : ways) {
    SCOPED_TRACE(testing::PrintToString(way));
    const auto analyse = [&](solver<double>& s) { return s.set({narrow}).mark({3, 9}).run(11); };
    int refusals = 0;
    refusing_each_request([&](const core_watch& watch) {
      solver<double> s(11, whole, way);
      // A refusal during the analysis is not the subject here. Only rounds that reach the
      // factorization with none behind them go on.
      if (analyse(s) != 0 || watch.has_refused()) return;
      const int error = s.run(22, nullptr, complement.data());
      // The error must appear exactly when a request was refused: a refusal may neither pass
      // unnoticed nor come back under another code.
      EXPECT_EQ(error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
      refusals += error != 0;
      // After a failure the same solver must factor on a second call, so nothing half-built may be
      // left in its state. A run that succeeded is not repeated.
      ASSERT_EQ(error == 0 ? 0 : s.run(22, nullptr, complement.data()), 0);
      EXPECT_TRUE(multiplied_factor<double>(s).equals(whole));
    });
    // Guards against an empty test: without it, a sweep whose refusals all fell in the analysis
    // would pass.
    EXPECT_GE(refusals, 8);
  }
}

TEST(factor_drivers, report_progress_and_stop_when_asked) {
  const csr_matrix<> whole = matrix_of_type<double>(-2, grid{9, 8});
  for (const int route : routes_in_memory) {
    solver<double> s(-2, whole, {{path, route}, {ZEB_KIV_TREE_PARTS, 4}, narrow});
    // Sets the stop back to 0 before returning, so that no later run is stopped by a leftover
    // number.
    const auto run_stopping_at = [&](std::size_t report) {
      percentages.clear();
      stop_at_report = report;
      const int error = s.run(12);
      stop_at_report = 0;
      return error;
    };
    ASSERT_EQ(run_stopping_at(0), 0);
    const std::size_t reports = percentages.size();
    // The many-core body reports once for each supernode, the other routes twice in a whole run.
    EXPECT_EQ(reports, route == many_core ? s.state().nsuper : 2u);
    EXPECT_TRUE(std::ranges::is_sorted(percentages));
    EXPECT_EQ(percentages.back(), 100);

    // The many-core body stops one supernode late, and not at all after the last one of a level.
    const std::size_t last_leaf = s.state().ddist[2 * 4] - 1;
    // The full run above gives the number of reports, and each of them gets a run of its own that
    // asks for a stop there.
    for (std::size_t report = 1; report <= reports; ++report) {
      const bool is_heard = route != many_core || (report != last_leaf && report != reports);
      EXPECT_EQ(run_stopping_at(report), is_heard ? ZEB_KIV_STOPPED : 0) << report;
      // With a stop asked at report 3, the many-core route makes 4 reports and the others end at
      // the one that asked. A request that is not heard leaves the full number.
      EXPECT_EQ(percentages.size(), is_heard ? report + (route == many_core) : reports);
    }
  }
}

TEST(factor_drivers, print_by_the_message_level) {
  // The analysis runs before the level is set and before the capture begins, so the text holds
  // only what phase 22 prints.
  const auto output_of = [](int route, int level) {
    solver<double> s(2, grid_matrix({9, 8}), {{path, route}});
    EXPECT_EQ(s.run(11), 0);
    s.message_level = level;
    testing::internal::CaptureStdout();
    EXPECT_EQ(s.run(22), 0);
    return testing::internal::GetCapturedStdout();
  };
  for (const int route : routes_in_memory) EXPECT_EQ(output_of(route, 0), "");
  EXPECT_TRUE(output_of(many_core, 1).starts_with("Factorization:   0 %\n"));
  EXPECT_TRUE(output_of(many_core, 1).ends_with("100 %\n"));
  EXPECT_TRUE(
      output_of(ZEB_KIV_FACTOR_CONTEXT, 1).starts_with("Memory allocated on phase  22 \t0."));
  // The whole text is compared, so at level 2 this route must not print the line on memory that
  // begins its output at level 1.
  EXPECT_EQ(output_of(ZEB_KIV_FACTOR_CONTEXT, 2), "Factorization:   0 %\n");
}

/// Factors anew what the solver has factorized, and returns the order that the driver chose.
std::vector<int> run_many_core(const solver<double>& solved, int workers, int parts,
                               const std::vector<int>& node_range, const int* parents) {
  const auto& s = solved.state();
  auto& factor = s.factors[0];
  // Old values would let a driver that skips a panel pass the check of the product. NaN makes such
  // a panel show.
  factor.factor_values.fill(NAN);
  const int zero = 0, one = 1;
  const zeb_kiv_offset work = s.l_size(), buffer_size = 3 * work;
  const double threshold = 0;
  std::vector<int> row_map(s.n), int_work(s.n), ready(s.nsuper), order(s.nsuper);
  std::vector<double> buffer(buffer_size);
  // Starting at 7 shows that the driver writes these itself, even where the result is 0.
  int error = 7, perturbed = 7, negative = 7, positive = 7;
  zeb_kiv_blkl_omp_vyn_real(
      nullptr, nullptr, solved.a.a.data(), &workers, &s.n, &s.nsuper, &work, nullptr,
      s.index_start.data(), s.row_index.data(), s.value_start.data(), factor.factor_values.data(),
      row_map.data(), int_work.data(), &buffer_size, buffer.data(), s.update_count.data(),
      s.update_start.data(), s.column_super.data(), s.super_start.data(), factor.pivots.data(),
      s.assembly_start.data(), s.assembly_target.data(), s.assembly_source.data(), s.perm.data(),
      nullptr, node_range.data(), &parts, &zero, &error, nullptr, nullptr, nullptr, nullptr,
      nullptr, nullptr, &perturbed, &threshold, nullptr, &one, &zero, &negative, &positive, nullptr,
      ready.data(), nullptr, nullptr, s.update_super.data(), s.update_rows.data(), &zero, &zero,
      &one, order.data(), parents, &one);
  // No error, no perturbed pivot, and every pivot positive.
  EXPECT_EQ((std::array{error, perturbed, negative, positive}), (std::array{0, 0, 0, s.n}));
  // The flags start at 0, so a supernode that was never finished would show here.
  EXPECT_EQ(ready, std::vector(s.nsuper, 1));
  return order;
}

TEST(many_core_driver, takes_children_first_and_raises_counts_that_are_too_low) {
  // Only the diagonal is kept, which gives six supernodes that do not depend on each other. The
  // tree below can then be made up freely, and any order still gives the right factor.
  const csr_matrix<> whole = part_of(grid_matrix({6}), std::equal_to());
  solver<double> s(2, whole, {{path, many_core}, {ZEB_KIV_PANEL_WIDTH, 1}});
  ASSERT_EQ(s.run(12), 0);
  // Numbers from 1, with 0 for the root: 1 and 2 belong to 3, 4 to 5, and 3 and 5 to 6.
  const int parents[] = {3, 3, 6, 5, 6, 0};
  // Children come before their parents in each expected order, and the leaves 1, 2 and 4 are
  // negative. The second case passes 0 workers and 0 parts and must give the order of the first.
  // The third differs from the first only in its last entry, -6 for 6.
  const struct {
    int workers, parts;
    std::vector<int> node_range, order;
  } cases[] = {{2, 1, {1, 5, 6, 6}, {-1, -2, -4, 3, 5, 6}},
               {0, 0, {1, 5, 6, 6}, {-1, -2, -4, 3, 5, 6}},
               {1, 2, {1, 3, 4, 5, 6, 6, 6, 6}, {-1, -2, -4, 3, 5, -6}},
               {5, 4, {1, 0, 1, 3, 4, 3, 4, 3, 4, 6}, {-1, -2, 3, -4, 5, 6}}};
  for (const auto& c : cases) {
    EXPECT_EQ(run_many_core(s, c.workers, c.parts, c.node_range, parents), c.order);
    // Checks the factor just made, since the call writes into this solver's own arrays.
    EXPECT_TRUE(multiplied_factor<double>(s).equals(whole));
  }
}

/// A dense matrix in four supernodes: L panels of 16, 12, 8 and 4 values, U panels of 12, 8, 4, 0.
TEST(context_driver, moves_ranges_that_fit_the_limit_through_the_buffers) {
  solver<double> s(11, matrix_of_type<double>(11, grid{.nx = 1, .unknowns = 8}),
                   {{path, ZEB_KIV_FACTOR_CONTEXT}, {ZEB_KIV_SCHUR, 2}, {ZEB_KIV_PANEL_WIDTH, 2}});
  std::vector<double> complement(16);
  // An ordinary run in memory builds the context that is then altered by hand. The four marked
  // rows are the last two supernodes.
  ASSERT_EQ(s.mark({4, 5, 6, 7}).run(12, nullptr, complement.data()), 0);
  auto& context = s.state().context;
  context.params[ZEB_KIV_OUT_OF_CORE] = 2;
  // A map with one slot for each supernode and two buffers of 20 values, enough for the greater
  // limit tried below.
  context.ooc = {0, array<int>(4, 0), array<double>(20, 0), array<double>(20, 0)};
  const auto ranges = [&] {
    return std::vector(context.range_table_a.begin(), context.range_table_a.end());
  };
  // The driver may regroup panels while it works, but has to leave the table of ranges as it found
  // it, after a failure too.
  const std::vector<int> ranges_before = ranges();
  const auto run_with_limit = [&](int limit) {
    context.ooc.panel_limit = limit;
    context_calls.clear();
    records_context_calls = true;
    const int result = zeb_kiv_kiv_fct_omp_driver_real(&context);
    records_context_calls = false;
    EXPECT_EQ(ranges(), ranges_before);
    return result;
  };

  // The largest L panel has 16 values, so the driver must give up before it calls a kernel.
  EXPECT_EQ(run_with_limit(15), ZEB_KIV_NO_MEMORY);
  EXPECT_TRUE(context_calls.empty());
  EXPECT_EQ(run_with_limit(20), 0);
  std::string calls;
  for (const std::string& call : context_calls) calls += call;
  // Panels join while their L values fit in 20: 16 + 12 is too much, 12 + 8 just fits, and 4 more
  // does not, hence 1, 2 to 3, and 4. Afterwards the marked panels 3 and 4 are read one by one,
  // then come back as one range of 8 + 4 = 12 values to be factored. A U panel of 0 values is
  // still passed on.
  EXPECT_EQ(calls,
            "right 1 1 factor 1 1 write L 0 16 write U 0 12 "
            "right 2 3 factor 2 3 write L 16 20 write U 12 12 "
            "right 4 4 factor 4 4 write L 36 4 write U 24 0 "
            "read U 20 4 read L 28 8 read U 24 0 read L 36 4 "
            "read L 28 12 read U 20 4 right 3 4 factor 3 4 write L 28 12 write U 20 4 ");
  // No slot may still point into a buffer once the run is over.
  EXPECT_EQ(std::ranges::count(context.ooc.panel_map, -1), 4);
  EXPECT_EQ(context.schur_pass, 1);
}

}  // namespace
}  // namespace zeb::test
