/// What can go wrong with a factor on disk, and what its drivers report.

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <numeric>
#include <optional>
#include <set>

#include "tests/direct_solver/factor_on_disk.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb/direct_solver/panel_factorization.h"

namespace zeb::test {
namespace {

/// Counts the calls of something, and picks one of them (from 1).
struct picked_call {
  // Atomic because transfers may come from several threads at once.
  std::atomic<int> calls = 0;
  // Zero picks nothing, since is_next() counts up before it compares and so never sees less than
  // 1.
  int picked = 0;

  // Starts the count again, so a number refers to the calls made after this one. With pick(3), the
  // third later call of is_next() answers true and those around it false.
  void pick(int number) { calls = 0, picked = number; }
  // Counting and comparing use the one value that the atomic increment returns, so two threads
  // cannot both be the picked call.
  bool is_next() { return ++calls == picked; }
  // Tells a run that reached the picked call from one that finished with fewer. The loops below
  // raise the number until this is false, which means that nothing was spoilt. After pick(0) it is
  // true at once.
  bool has_come() const { return calls >= picked; }
};

// Writes and reads share failing_transfer, so a number counts both kinds in the order in which
// they come.
picked_call failing_transfer, stopping_report, missing_panel;
std::vector<int> percentages;

/// For the Cholesky driver: a storage mode to be forced on it, and what it answers.
std::optional<int> forced_mode;
// Taken from the driver's own arguments, before the solver turns them into its error codes.
int drivers_error = 0, drivers_status = 0;

/// What the store's services are to answer in spite of their success.
struct {
  // Zero leaves a service's answer as it would be. The replacements below read these at every
  // call, so a test must clear them again.
  int write_status = 0, branch_status = 0, window_answer = 0;
  bool has_no_window = false;
} spoilt;

}  // namespace
}  // namespace zeb::test

// Takes the place of the system's function for the program. The exported symbol is what calls from
// the library find, and the real function is then reached through ZEB_CORES_OWN.
extern "C" [[gnu::visibility("default")]] ssize_t pwrite(int descriptor, const void* buffer,
                                                         size_t size, off_t place) {
  // The comma sets errno first and then returns -1, as a full disk does. Nothing is written.
  if (zeb::test::failing_transfer.is_next()) return errno = ENOSPC, -1;
  return ZEB_CORES_OWN(pwrite)(descriptor, buffer, size, place);
}

/// Fails as at the end of a shortened file.
extern "C" [[gnu::visibility("default")]] ssize_t pread(int descriptor, void* buffer, size_t size,
                                                        off_t place) {
  // A read of no bytes is not an error to the system, so errno stays as it was and the caller has
  // to notice the missing bytes itself.
  if (zeb::test::failing_transfer.is_next()) return 0;
  return ZEB_CORES_OWN(pread)(descriptor, buffer, size, place);
}

// Notes each percentage and answers 1, a request to stop, at the picked report. The calls are
// counted even when none is picked, which lets a test see how far a run came.
int zeb_serv_progress(const int*, const int* percent, const char*, int) noexcept {
  zeb::test::percentages.push_back(*percent);
  return zeb::test::stopping_report.is_next();
}

int zeb_kiv_ooc_look_kpanel(zeb::direct_solver::attachment* store, const int* selector,
                            const int* supernode, const int* count, zeb_kiv_offset* position,
                            int* ld, int* aux, int* status) noexcept {
  // The store is not asked at all, so position, ld and status keep what the caller had in them.
  if (zeb::test::missing_panel.is_next()) return 0;
  return ZEB_CORES_OWN(zeb_kiv_ooc_look_kpanel)(store, selector, supernode, count, position, ld,
                                                aux, status);
}

void zeb_kiv_vortane_write_jpanel_ooc(zeb::direct_solver::attachment* store, const int* selector,
                                      const int* supernode, const zeb_kiv_offset* count,
                                      const void* source, int* aux, int* status) noexcept {
  // Set before the real write, which still takes place: the data are stored, and the driver sees
  // the status as long as the write leaves it alone.
  if (zeb::test::spoilt.write_status != 0) *status = zeb::test::spoilt.write_status;
  ZEB_CORES_OWN(zeb_kiv_vortane_write_jpanel_ooc)
  (store, selector, supernode, count, source, aux, status);
}

void zeb_kiv_ooc_set_branch(zeb::direct_solver::attachment* store, const int* selector,
                            const int* count, const int* nodes, const int* node_range,
                            const int* super_start, const zeb_kiv_offset* starts, int* aux,
                            int* status) noexcept {
  // Selectors other than that of L keep their status. For L it is set even when nothing is spoilt,
  // and is then 0.
  if (*selector == zeb::direct_solver::panel_selector::l_panel) {
    *status = zeb::test::spoilt.branch_status;
  }
  ZEB_CORES_OWN(zeb_kiv_ooc_set_branch)
  (store, selector, count, nodes, node_range, super_start, starts, aux, status);
}

int zeb_kiv_ooc_look_set_pnls(zeb::direct_solver::attachment* store, const int* selector,
                              const int* first, const int* super_start, const void* starts,
                              int* last, const int* direction, zeb_kiv_offset* position, int* aux,
                              int* count, const int* order, int* status, int one) noexcept {
  // A last supernode just before the first makes the window empty: with first = 5, last becomes 4.
  if (zeb::test::spoilt.has_no_window) *last = *first - 1;
  ZEB_CORES_OWN(zeb_kiv_ooc_look_set_pnls)
  (store, selector, first, super_start, starts, last, direction, position, aux, count, order,
   status, one);
  // The store's own answer is dropped. The callers get 0 unless a test asks for something else.
  return zeb::test::spoilt.window_answer;
}

ZEB_KIV_PANEL_LL(zeb_kiv_blkl_ooc_omp_vortane, double, double) noexcept {
  auto& control = *static_cast<zeb::direct_solver::ooc_control*>(ooc_control);
  // Without a forced mode the control's own mode is written back, so the other tests run the
  // driver unchanged.
  control.storage_mode = zeb::test::forced_mode.value_or(control.storage_mode);
  ZEB_CORES_OWN(zeb_kiv_blkl_ooc_omp_vortane)
  (unused_1, value_scale_index, a_values, nsuper, slice_count, int_work_len, factor_len, unused_8,
   index_start, row_index, value_start, factor_values, transpose_mode, int_work_a, int_work_b,
   dbl_work_len, dbl_work, update_count, update_next, column_super, super_start, pivots,
   assembly_start, assembly_target, assembly_source, perm, unused_27, node_range, node_count,
   msglvl, error, unused_32, matrix_diagonal, factor_diagonal, diagonal_flag, matrix_type,
   unused_37, update_first, unused_a, unused_b, target_start, target_column, target_trail,
   update_source, update_trail, ooc_control, unused_c, nrhs, rhs, rhs_work_factor);
  // Read after the driver returns, so these describe its latest run.
  zeb::test::drivers_error = *error;
  zeb::test::drivers_status = control.status;
}

namespace zeb::test {
namespace {

/// A solver that has analysed the grid's matrix of its type.
struct analysed : solver<double> {
  // Builds the base with a matrix of its own and then runs phase 11 alone, so that each test
  // decides when the first factorization happens and which transfer fails in it.
  analysed(int matrix_type, disk_way way, const solver_settings& more = {})
      : solver(matrix_type, matrix_of_type<double>(matrix_type, disk_grid),
               settings_for<double>(way, matrix_type)) {
    EXPECT_EQ(set(more).run(11), 0);
  }

  // Uses the base's type, which is set by the time the members are initialised. It stays unchanged
  // when a test alters the solver's matrix, and so serves as the reference for errors.
  const csr_matrix<> whole = matrix_of_type<double>(type, disk_grid);
};

TEST(disk_failures, every_failed_transfer_is_reported_and_leaves_no_factor) {
  for (const disk_way way : {disk_way::one_panel, disk_way::branches, disk_way::ranges}) {
    SCOPED_TRACE(static_cast<int>(way));
    analysed s(11, way);
    int failing = 1;
    // The step grows with the number to save time: 1 up to 39, 2 from 40, 3 from 80. The loop has
    // no end condition, because the count of transfers is known only when a run gets by without
    // the picked one.
    for (;; failing += 1 + failing / 40) {
      failing_transfer.pick(failing);
      const int error = s.run(22);
      if (!failing_transfer.has_come()) break;
      ASSERT_EQ(error, ZEB_KIV_DISK) << failing;
      // The error of this solve is of no interest, only its code: after a failed factorization the
      // solver must act as if there had been none.
      s.error_of(33, s.whole);
      ASSERT_EQ(s.last_error, ZEB_KIV_WRONG_PHASE);
    }
    // Guards against a loop that ends at once because the transfers do not pass through the
    // replacements.
    EXPECT_GT(failing, 10);
    // The last number was not reached, so the reads of the following solve would go on counting
    // towards it and might fail.
    failing_transfer.pick(0);
    EXPECT_LE(s.error_of(33, s.whole), 1e-15);
  }
}

TEST(disk_failures, a_failed_read_ends_a_solve_from_ranges) {
  for (const int type : {-2, 11}) {
    analysed s(type, disk_way::ranges);
    ASSERT_EQ(s.run(22), 0);
    // Each round solves with the same factor, so a failed read must leave it usable. The first
    // round without a failure ends the loop and has to be accurate.
    for (int failing = 1;; ++failing) {
      failing_transfer.pick(failing);
      const double error = s.error_of(33, s.whole);
      if (failing_transfer.has_come()) {
        ASSERT_EQ(s.last_error, ZEB_KIV_DISK);
        continue;
      }
      EXPECT_GT(failing, 10);
      EXPECT_LE(error, 1e-15);
      break;
    }
    // The number still lies ahead of the count, and the next type's factorization would run into
    // it.
    failing_transfer.pick(0);
  }
}

/// The pieces of the writes and of the reads differ, and end inside stripes.
TEST(disk_failures, long_transfers_cross_all_files_and_fail_with_any_piece) {
  using direct_solver::panel_files;
  constexpr int stripe = panel_files::stripe_bytes / sizeof(int);
  // Two rounds over all files, one stripe more and five numbers. If a stream had 4 files, that
  // would be 9 stripes and 5 numbers, so every file gets more than one stripe and the end lies
  // inside one.
  constexpr int count = (2 * panel_files::files_per_stream + 1) * stripe + 5;
  std::vector<int> written(count);
  // Starting from 1 keeps every value different from the zeros that the read buffer holds at
  // first.
  std::iota(written.begin(), written.end(), 1);
  on_each_thread_count([&] {
    analysed s(2, disk_way::ranges);
    // The factorization opens the files. The transfers below then use its context directly and
    // overwrite the factor, so no solve may follow.
    ASSERT_EQ(s.run(22), 0);
    auto& context = s.state().context;
    // Moves the values in two parts, divided at cut, and returns the failure noted in the context.
    // The exchange clears it, so that one call's failure is not taken for the next one's.
    const auto move_all = [&](auto transfer, std::vector<int>& values, int cut) {
      transfer(&context, 0, values.data(), 0, cut, sizeof(int));
      transfer(&context, 0, values.data() + cut, cut, count - cut, sizeof(int));
      return std::exchange(context.failure, 0);
    };
    std::vector<int> read(count);
    // The write is divided 7 numbers after a stripe's start and the read 3 before another's end,
    // so neither division falls on a boundary or on the other.
    EXPECT_EQ(move_all(zeb_kiv_kiv_ooc_write, written, stripe + 7), 0);
    EXPECT_EQ(move_all(zeb_kiv_kiv_ooc_read, read, 6 * stripe - 3), 0);
    EXPECT_TRUE(read == written);
    for (const auto transfer : {zeb_kiv_kiv_ooc_write, zeb_kiv_kiv_ooc_read}) {
      // With a cut of 0 the first part is empty, and the sixth piece belongs to the one long
      // transfer.
      failing_transfer.pick(6);
      EXPECT_EQ(move_all(transfer, read, 0), ZEB_KIV_DISK);
    }
    failing_transfer.pick(0);
  });
}

// The count includes the descriptor that the iteration itself opens. That is the same each time,
// so only differences between two counts mean anything.
int open_files() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

// A disk that is full gets its room back, and the next attempt may go to another one.
TEST(disk_failures, a_factorization_that_fails_keeps_no_files) {
  const int open_before = open_files();
  for (const disk_way way : {disk_way::one_panel, disk_way::branches, disk_way::ranges}) {
    analysed s(11, way);
    ASSERT_EQ(s.run(22), 0);
    EXPECT_GT(open_files(), open_before);
    // The earlier factor still holds its files here. The failing run must give back both those and
    // its own, while the solver lives on.
    failing_transfer.pick(5);
    EXPECT_EQ(s.run(22), ZEB_KIV_DISK);
    failing_transfer.pick(0);
    EXPECT_EQ(open_files(), open_before);
  }
}

TEST(disk_failures, a_closed_standard_stream_does_not_become_a_file) {
  // Keeps the stream for later. Once closed, its number is the lowest free one if the other two
  // are open, and the system gives the lowest free number to the next file.
  const int kept = dup(STDERR_FILENO);
  ::close(STDERR_FILENO);
  for (const disk_way way : {disk_way::one_panel, disk_way::branches, disk_way::ranges}) {
    analysed s(2, way);
    EXPECT_EQ(s.run(22), 0);
    // Fails only while the descriptor is closed. Had a file taken that number, the message would
    // have been written into the factor.
    EXPECT_EQ(write(STDERR_FILENO, "a message", 9), -1);
    EXPECT_LE(s.error_of(33, s.whole), 1e-15);
  }
  dup2(kept, STDERR_FILENO);
  ::close(kept);
}

TEST(disk_failures, a_file_may_take_the_last_free_descriptor) {
  analysed s(2, disk_way::ranges);
  // Asks for the lowest free descriptor from 3 on and gives it back at once, so next is a number
  // still free.
  const int next = fcntl(STDERR_FILENO, F_DUPFD, STDERR_FILENO + 1);
  ::close(next);
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // The limit is one more than the highest number allowed. If next is 5, a limit of 6 admits 0 to
  // 5, which leaves one free above the standard streams. The hard limit stays, so that the soft
  // one can be raised again.
  const rlimit tight{static_cast<rlim_t>(next + 1), before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &tight);
  EXPECT_EQ(s.run(22), 0);
  setrlimit(RLIMIT_NOFILE, &before);
}

TEST(disk_failures, files_lie_in_the_temporary_folder_without_a_name) {
  namespace fs = std::filesystem;
  const fs::path before = fs::temp_directory_path();
  // The process number keeps tests that run side by side out of each other's folder.
  const fs::path folder = before / ("zeb-disk-test-" + std::to_string(getpid()));
  setenv("TMPDIR", folder.c_str(), 1);
  const int open_before = open_files();
  for (const disk_way way : {disk_way::branches, disk_way::ranges}) {
    analysed s(11, way);
    // The folder does not exist yet. The analysis has succeeded without it, and the factorization
    // is the first to need it.
    EXPECT_EQ(s.run(22), ZEB_KIV_DISK);
    fs::create_directory(folder);
    EXPECT_EQ(s.run(22), 0);
    EXPECT_EQ(open_files(), open_before + 2);
    // The files are open, as the count shows, yet the folder lists nothing, so they vanish with
    // their descriptors even if the process dies.
    EXPECT_TRUE(fs::is_empty(folder));
    // Makes the next round start without the folder again.
    fs::remove(folder);
  }
  EXPECT_EQ(open_files(), open_before);
  // TMPDIR still names a folder that is gone, which must not matter to a factor in memory.
  EXPECT_EQ(analysed(11, disk_way::resident).run(22), 0);
  setenv("TMPDIR", before.c_str(), 1);
}

/// Forks, runs parent() here and then child() there, and expects both to be true.
template <class Parent, class Child>
void expect_of_fork(Parent parent, Child child) {
  // The status starts as a failure, in case waitpid() does not set it.
  int ends[2], status = -1;
  ASSERT_EQ(pipe(ends), 0);
  const pid_t process = fork();
  if (process == 0) {
    char nothing;
    ::close(ends[1]);
    // The child waits here until the parent closes its end, when read() returns 0. It must have
    // closed its own copy of that end, or the pipe would never finish. _exit() skips the cleanup
    // that belongs to the parent.
    _exit(read(ends[0], &nothing, 1) != 0 || !child());
  }
  EXPECT_TRUE(parent());
  // The child reads to the end of the pipe.
  ::close(ends[1]);
  waitpid(process, &status, 0);
  ::close(ends[0]);
  EXPECT_EQ(status, 0);
}

// A fork gives both processes the same files. A fresh process has no other threads, which a forked
// one would lack.
TEST(disk_failures, a_factorization_spares_the_factor_of_a_forked_process) {
  in_fresh_process([] {
    const thread_override serial(1);
    for (const disk_way way : {disk_way::one_panel, disk_way::branches, disk_way::ranges}) {
      SCOPED_TRACE(static_cast<int>(way));
      analysed s(11, way);
      ASSERT_EQ(s.run(22), 0);
      const auto solves = [&] { return s.error_of(33, s.whole) <= 1e-15; };
      // Doubles the solver's matrix but not s.whole. If this factor reached the other process's
      // files, solutions there would come out half as large and solves() would be false.
      const auto factorizes_other_values = [&] {
        for (double& value : s.a.a) value *= 2;
        return s.run(22) == 0;
      };
      // The child changes its own copy of the memory, so the parent's matrix stays the same and
      // only shared files could disturb its factor.
      expect_of_fork([] { return true; }, factorizes_other_values);
      EXPECT_TRUE(solves());
      expect_of_fork(factorizes_other_values, solves);
    }
  });
}

/// The transposed Hermitian system needs a conjugated panel too.
TEST(disk_failures, refused_memory_is_reported) {
  using T = zeb_complex_double;
  const thread_override count(2);
  const csr_matrix<T> whole = matrix_of_type<T>(-4, disk_grid);
  for (const disk_way way : disk_ways) {
    SCOPED_TRACE(static_cast<int>(way));
    refusing_each_request([&](const core_watch& watch) {
      solver<T> s(-4, whole, settings_for<T>(way, -4));
      const double error = s.set({{ZEB_KIV_SYSTEM, 2}}).error_of(13, whole);
      // A run may succeed although a request was refused, but an error must have a refusal behind
      // it and be named as one.
      EXPECT_TRUE(error <= 1e-15 || (watch.has_refused() && s.last_error == ZEB_KIV_NO_MEMORY));
    });
  }
}

TEST(disk_failures, pivots_that_cannot_serve_are_reported_by_every_method) {
  constexpr int row = 100;
  for (const disk_way way : disk_ways) {
    for (const int type : {2, -2, 11}) {
      for (const solver_settings& method : methods_of(type)) {
        SCOPED_TRACE(
            describe("way", static_cast<int>(way), "type", type, testing::PrintToString(method)));
        analysed s(type, way, method);
        // Changes values and not the pattern, so the analysis still holds and phase 22 is enough.
        const auto error_with = [&](auto value_of) {
          s.set_matrix(with_values(s.whole, value_of));
          return s.run(22);
        };
        for (const double bad : {NAN, INFINITY}) {
          EXPECT_EQ(
              error_with([&](int i, int j, double x) { return i == row && j == row ? bad : x; }),
              ZEB_KIV_BAD_PIVOT);
        }
        // Cholesky reports the row counted from 1, here 101. Exchanges among rows alone find no
        // pivot in a zero column and give up, while the other methods replace the pivot and
        // succeed.
        const int if_singular = type == 2                                    ? row + 1
                                : s.parameters[ZEB_KIV_ROW_PIVOTS_ONLY] == 1 ? ZEB_KIV_BAD_PIVOT
                                                                             : 0;
        EXPECT_EQ(error_with([](int i, int j, double x) { return i == row || j == row ? 0 : x; }),
                  if_singular);
        // Exactly one pivot is replaced where the run succeeds, and none is counted where it
        // fails.
        EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], if_singular == 0);
      }
    }
  }
}

TEST(disk_failures, a_stop_request_counts_only_when_the_percentage_rises) {
  for (const disk_way way : panel_store_ways) {
    SCOPED_TRACE(static_cast<int>(way));
    analysed s(2, way);
    percentages.clear();
    ASSERT_EQ(s.run(22), 0);
    const std::vector<int> all = percentages;
    const bool closes = way != disk_way::one_panel;
    // One report at the start, one for each supernode and, except with one panel, one at the
    // close.
    ASSERT_EQ(std::ssize(all), 1 + s.state().nsuper + closes);
    EXPECT_TRUE(std::ranges::is_sorted(all));
    EXPECT_EQ(all.back(), closes ? 100 : 99);
    // Without a repeated percentage after the first report, the loop below would have no request
    // to see ignored.
    ASSERT_NE(std::adjacent_find(all.begin() + 1, all.end()), all.end());

    for (int report = 0; report < std::ssize(all); ++report) {
      // The first two reports count in any case. For percentages 0, 0, 1, 1, 2 a stop works at
      // reports 0, 1, 2 and 4, but not at 3.
      const bool counts = report < 2 || all[report] > all[report - 1];
      stopping_report.pick(report + 1);
      ASSERT_EQ(s.run(22), counts ? ZEB_KIV_STOPPED : 0) << report;
      // A stop that counts ends the run with that very report. One that is ignored lets all the
      // others follow.
      ASSERT_EQ(stopping_report.calls, counts ? report + 1 : std::ssize(all));
    }
    stopping_report.pick(0);
  }
}

TEST(disk_failures, the_driver_hands_back_the_status_of_the_store) {
  analysed s(2, disk_way::branches);
  // The comma runs the factorization before the pair is read.
  const auto answer = [&] { return s.run(22), std::pair(drivers_error, drivers_status); };
  const struct {
    decltype(spoilt) store;
    std::pair<int, int> expected;
  } cases[] = {{{.write_status = 7}, {7, -11}},       {{.write_status = 20}, {-980, 0}},
               {{.write_status = 1000}, {-1, 0}},     {{.branch_status = -3}, {-3, -11}},
               {{.has_no_window = true}, {-44, -11}}, {{.window_answer = 1}, {-45, -11}},
               {{.branch_status = 1000}, {0, 0}}};
  // The order matters for the solve after the loop, which uses the factor of the last case, the
  // one whose driver returns no error.
  for (const auto& c : cases) {
    spoilt = c.store;
    EXPECT_EQ(answer(), c.expected);
  }
  spoilt = {};
  // A branch that is declined at its last selector is marked all the same, and gets its updates.
  EXPECT_LE(s.error_of(33, s.whole), 1e-15);

  std::set<int> errors;
  // Every number must end in status -11, so a run has to look for at least 39 panels. The errors
  // differ with the place of the look, and together they must be these four.
  for (int missing = 1; missing < 40; ++missing) {
    missing_panel.pick(missing);
    EXPECT_EQ(answer().second, -11);
    errors.insert(drivers_error);
  }
  missing_panel.pick(0);
  EXPECT_EQ(errors, (std::set{-35, -36, -37, -38}));
}

TEST(disk_failures, bunch_kaufman_does_not_overrun_a_short_work_array) {
  analysed s(-2, disk_way::branches, {{ZEB_KIV_PIVOTING, 1}});
  ASSERT_EQ(s.run(22), 0);
  // The store stays as it is; the work array is sized anew from these.
  auto& state = s.state();
  // Far too small for the matrix, so the second run needs more room than it gets and has to say
  // so.
  state.largest_update = state.largest_panel = state.tallest_panel = state.widest_panel = 0;
  EXPECT_EQ(s.run(22), ZEB_KIV_NO_MEMORY);
}

TEST(disk_failures, only_the_subtree_schedule_prints_its_end) {
  for (const disk_way way : panel_store_ways) {
    solver<float> s(2, matrix_of_type<float>(2, disk_grid), settings_for<float>(way, 2));
    s.message_level = 1;
    testing::internal::CaptureStdout();
    EXPECT_EQ(s.run(12), 0);
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_TRUE(output.starts_with("Factorization:   0 %\n"));
    EXPECT_TRUE(output.ends_with(way == disk_way::one_panel ? " 99 %\n" : "100 %\n"));
  }
}

TEST(disk_failures, the_driver_does_nothing_in_an_unknown_storage_mode) {
  analysed s(2, disk_way::branches);
  forced_mode = 1;
  percentages.clear();
  // Used here to set the count to zero, so that the last check sees the transfers of this run
  // alone.
  failing_transfer.pick(0);
  s.run(22);
  // Lifted before the checks, so that no later test inherits the mode.
  forced_mode.reset();
  EXPECT_EQ(drivers_error, 0);
  EXPECT_TRUE(percentages.empty());
  EXPECT_EQ(failing_transfer.calls, 0);
}

}  // namespace
}  // namespace zeb::test
