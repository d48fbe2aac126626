/// What the entry accepts and refuses, and what it makes of a careless matrix.

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>

#include "tests/direct_solver/solver.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

using real_solver = solver<double>;
constexpr double accurate = 20 * epsilon<double>;

// The grid gives 30 rows, a number that the expected complaints below contain.
csr_matrix<> small_matrix(int type) { return matrix_of_type<double>(type, grid{6, 5}); }

/// What a call writes to standard error at message level 1.
std::string complaint_of(const std::function<void()>& call) {
  // Capturing begins before the call and ends after it, so the text holds what this one call
  // wrote.
  testing::internal::CaptureStderr();
  call();
  return testing::internal::GetCapturedStderr();
}

TEST(solver_entry, refuses_bad_arguments_before_it_allocates_and_keeps_the_old_factor) {
  // Each pair holds the complaint expected, without its prefix, and the change to a sound solver
  // that brings it about. The row and column numbers fit the matrix of 30 rows in use here.
  const std::pair<const char*, std::function<void(real_solver&)>> faults[] = {
      {"there is no matrix type 1", [](real_solver& s) { s.type = 1; }},
      {"n = -1 or nrhs = 0 is negative", [](real_solver& s) { s.a.rows = -1; }},
      {"matrix number 0 is not from 1 to 1", [](real_solver& s) { s.matrix_number = 0; }},
      {"matrix number 2 is not from 1 to 1", [](real_solver& s) { s.matrix_number = 2; }},
      {"the row starts begin with 0; without ZEB_KIV_ZERO_BASED, with 1",
       [](real_solver& s) { s.a.ia[0] = 0; }},
      {"the row starts begin with 1; under ZEB_KIV_ZERO_BASED, with 0",
       [](real_solver& s) {
         s.set({{ZEB_KIV_ZERO_BASED, 1}});
       }},
      {"the row starts look like 64-bit integers; they have 32 bits",
       [](real_solver& s) {
         // Puts the first half of the 64-bit starts over the 32-bit ones. On a little-endian
         // machine, starts 1, 4, 7 then read as 1, 0, 4, 0, and the size in bytes stays within the
         // array.
         const std::vector<std::int64_t> wide(s.a.ia.begin(), s.a.ia.end());
         std::memcpy(s.a.ia.data(), wide.data(), s.a.ia.size() * sizeof(int));
       }},
      {"row 5 ends before it starts", [](real_solver& s) { s.a.ia[4] = s.a.ia[5] + 1; }},
      {"row 1 has an entry in column 0; the columns are 1 to 30",
       [](real_solver& s) { s.a.ja[0] = 0; }},
      {"row 30 has an entry in column 31; the columns are 1 to 30",
       [](real_solver& s) { s.a.ja.back() = 31; }},
      {"row 30 has an entry below the diagonal; this type stores the upper triangle",
       [](real_solver& s) { s.a.ja.back() = 29; }},
      {"phase 12 needs values, not a null pointer", [](real_solver& s) { s.a.a.clear(); }},
      {"phase 12 needs marks in the permutation argument, not a null pointer", [](real_solver& s) {
         // The solver passes no marks by default, so asking for a partial solve is enough to make
         // the call faulty.
         s.set({{ZEB_KIV_PARTIAL, 1}});
       }}};
  const csr_matrix<> whole = small_matrix(-2);
  for (const auto& [mistake, spoil] : faults) {
    SCOPED_TRACE(mistake);
    real_solver s(-2, whole);
    // Makes the factor that must outlive the refused call.
    ASSERT_EQ(s.run(12), 0);
    spoil(s);
    s.message_level = 1;
    const std::string complaint = complaint_of([&] {
      // Created inside the captured call, so that it counts the requests of the solver's run and
      // not those of the capture.
      const core_watch watch;
      EXPECT_EQ(s.run(12), ZEB_KIV_BAD_INPUT);
      EXPECT_EQ(watch.requests, 0);
    });
    EXPECT_EQ(complaint, "zeb: " + std::string(mistake) + '\n');

    // Takes back whatever the fault changed, since each of them touches one of these or the
    // matrix.
    s.type = -2, s.matrix_number = 1, s.message_level = 0, s.parameters = {};
    s.set_matrix(whole);
    // Phase 33 only solves, so this works only if the factor from before the fault is still there.
    EXPECT_LE(s.error_of(33, whole), accurate);
  }
}

TEST(solver_entry, checks_later_phases_against_the_analysis) {
  const csr_matrix<> whole = small_matrix(2);
  matrix<double> b = right_hand_sides<double>(30), x = b;
  real_solver s(2, whole);
  // Room for two factors, so that number 2 is valid further down and can fail apart from number 1.
  s.most_factors = 2;
  zeb_kiv_report report;
  EXPECT_EQ(zeb_kiv_vortane_report(s.handle.data(), &report), ZEB_KIV_WRONG_PHASE);
  EXPECT_EQ(s.run(22), ZEB_KIV_WRONG_PHASE);
  // An unknown phase is refused as bad input even before an analysis, when a known one gets the
  // answer that it comes too early.
  for (const int phase : {0, 21, 32, 334}) EXPECT_EQ(s.run(phase), ZEB_KIV_BAD_INPUT);
  ASSERT_EQ(s.run(11), 0);
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_WRONG_PHASE);
  EXPECT_EQ(zeb_kiv_vortane_diagonals(s.handle.data(), x.data(), nullptr, nullptr),
            ZEB_KIV_WRONG_PHASE);

  ASSERT_EQ(s.run(22), 0);
  // The same call as before the factorization. The factor now exists, and what is missing is the
  // setting that keeps its diagonal.
  EXPECT_EQ(zeb_kiv_vortane_diagonals(s.handle.data(), x.data(), nullptr, nullptr),
            ZEB_KIV_BAD_SETTINGS);
  EXPECT_EQ(zeb_kiv_vortane_schur(s.handle.data(), nullptr, nullptr, x.data()),
            ZEB_KIV_BAD_SETTINGS);
  // At message level 0 the same mistakes are refused in silence.
  EXPECT_EQ(complaint_of([&] { s.run(33, b.data(), b.data(), 1); }), "");
  s.message_level = 1;
  EXPECT_EQ(complaint_of([&] {
              EXPECT_EQ(s.run(33, b.data(), b.data(), 1), ZEB_KIV_BAD_INPUT);
              EXPECT_EQ(s.run(33, nullptr, x.data(), 1), ZEB_KIV_BAD_INPUT);
              EXPECT_EQ(s.run(33, b.data(), x.data(), -1), ZEB_KIV_BAD_INPUT);
            }),
            "zeb: b and x are the same array\n"
            "zeb: phase 33 needs b and x, not a null pointer\n"
            "zeb: n = 30 or nrhs = -1 is negative\n");
  // With no right-hand sides there is nothing to read or write, so null pointers are accepted.
  EXPECT_EQ(s.run(33, nullptr, nullptr, 0), 0);
  // Sets first the type and then the row count to 11, and puts the old value back each time. The
  // complaint names both values, so the two cases read differently.
  for (int* const changed : {&s.type, &s.a.rows}) {
    const int kept = std::exchange(*changed, 11);
    const std::string complaint = complaint_of([&] { EXPECT_EQ(s.run(22), ZEB_KIV_BAD_INPUT); });
    EXPECT_EQ(complaint, changed == &s.type
                             ? "zeb: type 2 and n = 30 were analysed, not type 11 and n = 30\n"
                             : "zeb: type 2 and n = 30 were analysed, not type 2 and n = 11\n");
    *changed = kept;
  }
  s.message_level = 0;
  // The number is allowed, but only number 1 has a factor so far.
  s.matrix_number = 2;
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_WRONG_PHASE);

  // A failed factorization takes the factor of its own number with it, and no other.
  ASSERT_EQ(s.run(22), 0);
  // The starts count from 1, so ia[7] - 1 is the index of the first entry of the eighth row, its
  // diagonal in an upper triangle. A negative one stops Cholesky there, and the next line expects
  // that row, 8.
  s.a.a[s.a.ia[7] - 1] = -1;
  EXPECT_EQ(s.run(22), 8);
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_WRONG_PHASE);
  // Number 1 was factorized before the failure under number 2 and is solved with again without a
  // new factorization.
  s.matrix_number = 1;
  s.set_matrix(whole);
  EXPECT_LE(s.error_of(33, whole), accurate);

  EXPECT_EQ(s.run(-1), 0);
  // Releasing clears the handle to its initial zeros, and after that a solve counts as too early
  // again.
  EXPECT_EQ(s.handle, decltype(s.handle){});
  EXPECT_EQ(s.run(33, b, x), ZEB_KIV_WRONG_PHASE);
}

TEST(solver_entry, threads_may_solve_with_one_handle_and_matrices_of_their_own) {
  constexpr int threads = 4;
  const csr_matrix<> whole = matrix_of_type<double>(11, grid{20, 20});
  real_solver s(11, whole);
  s.most_factors = threads;
  // Each number gets a different multiple of one matrix. A solve that used the factor of another
  // number would be wrong by the ratio of the two, such as 3/2.
  const auto multiple = [&](int factor) {
    return with_values(whole, [=](int, int, double value) { return factor * value; });
  };
  for (s.matrix_number = 1; s.matrix_number <= threads; ++s.matrix_number) {
    s.set_matrix(multiple(s.matrix_number));
    // The pattern is the same for all numbers, so only the first run analyses it. The later ones
    // add a factor to the same handle.
    ASSERT_EQ(s.run(s.matrix_number == 1 ? 12 : 22), 0);
  }
  std::atomic<int> wrong = 0;
  // Everything here except the handle belongs to the thread. The number also serves as its count
  // of right-hand sides, so the threads solve systems of different widths.
  const auto solve_often = [&](int number) {
    const csr_matrix<> own = multiple(number);
    const matrix<double> b = right_hand_sides<double>(whole.rows, number, number);
    std::array<int, ZEB_KIV_PARAMETER_COUNT> parameters = {};
    const int type = 11, phase = 33, quiet = 0;
    for (int run = 0; run < 1000; ++run) {
      // The call gets copies, and the check below uses the untouched b.
      matrix<double> given = b, x = b;
      int error = 1;
      zeb_kiv_vortane(s.handle.data(), &threads, &number, &type, &phase, &own.rows, own.a.data(),
                      own.ia.data(), own.ja.data(), nullptr, &number, parameters.data(), &quiet,
                      given.data(), x.data(), &error);
      // Written as a negated comparison so that a backward error that is not a number counts as
      // wrong too.
      wrong += error != 0 || !(backward_error(own, x, b) <= accurate);
    }
  };
  std::vector<std::jthread> all;
  for (int number = 1; number <= threads; ++number) all.emplace_back(solve_often, number);
  // Destroying the threads joins them, so the counter is final when it is read.
  all.clear();
  EXPECT_EQ(wrong, 0);
}

TEST(solver_entry, touches_no_argument_that_a_phase_does_not_need) {
  const csr_matrix<> a = upper_triangle(small_matrix(2));
  // An address that cannot be read, so an argument touched without need ends the test with a
  // crash.
  auto* const wild = reinterpret_cast<int*>(8);
  void* handle[64] = {};
  int parameters[64] = {}, one = 1, type = 2, quiet = 0, error = 1;
  const auto run = [&](int phase, const void* values, const int* ia, const int* ja) {
    zeb_kiv_vortane(handle, &one, &one, &type, &phase, &a.rows, values, ia, ja, wild, wild,
                    parameters, &quiet, wild, wild, &error);
    return error;
  };
  // Without a matching the analysis needs the pattern alone, and the values may be null.
  EXPECT_EQ(run(11, nullptr, a.ia.data(), a.ja.data()), 0);
  // The factorization relies on the pattern kept by the analysis and takes only new values.
  EXPECT_EQ(run(22, a.a.data(), wild, wild), 0);
  for (const int phase : {22, 33}) {
    zeb_kiv_vortane(handle, &one, &one, &type, &phase, &a.rows, a.a.data(), wild, wild, wild,
                    nullptr, parameters, &quiet, wild, wild, &error);
    // The factorization has no use for the number of right-hand sides, but a solve cannot do
    // without it.
    EXPECT_EQ(error, phase == 22 ? 0 : ZEB_KIV_BAD_INPUT) << "without a count of columns";
  }
  // The second round releases a handle that is already empty, which must succeed as well.
  for (int time = 0; time < 2; ++time) {
    const int release = -1;
    // Starts as a failure, so that the second round cannot pass on the zero left by the first.
    error = 1;
    zeb_kiv_vortane(handle, wild, wild, wild, &release, wild, wild, wild, wild, wild, wild, wild,
                    wild, wild, wild, &error);
    EXPECT_EQ(error, 0);
  }
}

TEST(solver_entry, ignores_entries_without_a_meaning_and_writes_only_its_outputs) {
  const csr_matrix<> whole = small_matrix(-2);
  real_solver s(-2, whole);
  // If one of these had a meaning after all, 777 would either spoil the solution or be
  // overwritten, and one of the checks below would show it.
  for (const int entry : {0, 1, 2, 3, 4, 6, 8, 10, 13, 17, 21, 22, 23, 33, 39, 55, 60, 63}) {
    s.parameters[entry] = 777;
  }
  auto expected = s.parameters;
  expected[ZEB_KIV_STEPS_DONE] = expected[ZEB_KIV_PERTURBED] = 0;
  // The matrix has 30 eigenvalues, 20 of them positive and 10 negative, and the factorization
  // reports these counts.
  expected[ZEB_KIV_POSITIVE] = 20;
  expected[ZEB_KIV_NEGATIVE] = 10;
  EXPECT_LE(s.error_of(13, whole), accurate);
  EXPECT_EQ(s.parameters, expected);

  const zeb_kiv_report report = s.report();
  EXPECT_GE(report.factor_entries, s.a.entries());
  EXPECT_GT(report.operations, report.factor_entries);
  // An entry is a double of 8 bytes, so the peak must exceed the factor's own size.
  EXPECT_GT(report.peak_bytes, 8 * report.factor_entries);
  EXPECT_GE(report.backward_error, 0);
}

TEST(solver_entry, an_empty_matrix_succeeds) {
  real_solver s(11, csr_matrix<>{0, 0, 1});
  ASSERT_EQ(zeb_kiv_vortane_recommended(11, 0, s.parameters.data()), 0);
  // With no rows, null right-hand sides are accepted even though one column is announced.
  for (const int phase : {11, 22, 33, 13, 331, 23}) EXPECT_EQ(s.run(phase, nullptr, nullptr, 1), 0);
}

TEST(solver_entry, recommends_matching_and_refinement_unless_the_type_is_definite) {
  std::array<int, 64> parameters, expected = {};
  // Filled with 9 so that an entry left unwritten would differ from what is expected.
  parameters.fill(9);
  EXPECT_EQ(zeb_kiv_vortane_recommended(3, 0, parameters.data()), ZEB_KIV_BAD_INPUT);
  EXPECT_EQ(zeb_kiv_vortane_recommended(4, 0, parameters.data()), 0);
  EXPECT_EQ(parameters, expected);
  expected[7] = 10;
  expected[12] = expected[20] = expected[27] = 1;
  EXPECT_EQ(zeb_kiv_vortane_recommended(6, 1, parameters.data()), 0);
  EXPECT_EQ(parameters, expected);
}

/// The rows backwards, every third entry in two halves, and no entry that is zero.
template <class T>
csr_matrix<T> carelessly_stored(const csr_matrix<T>& a, int block) {
  csr_matrix<T> result{a.rows, a.rows, a.base};
  for (int row = 0; row < a.rows; ++row) {
    // The first pass writes every entry, those with e divisible by 3 at half their value, and the
    // second adds the other halves. Entries 4, 3, 2 come out as 4, half of 3, 2, half of 3, which
    // sum to the original.
    for (const bool again : {false, true}) {
      for (int e = a.ia[row + 1] - a.base - 1; e >= a.ia[row] - a.base; --e) {
        // Zeros are left out for single entries only. A block is kept even if it holds zeros.
        if ((again && e % 3 != 0) || (block == 1 && a.a[e] == T{0})) continue;
        result.ja.push_back(a.ja[e]);
        for (int k = 0; k < block; ++k) {
          result.a.push_back(a.a[e * block + k] * number<T>(e % 3 == 0 ? 0.5 : 1));
        }
      }
    }
    result.end_row();
  }
  return result;
}

ZEB_TYPED_SUITE(solver_input, all_types);

TYPED_TEST(solver_input, may_be_unsorted_hold_a_place_twice_and_lack_diagonal_entries) {
  using T = TypeParam;
  const solver_settings forms[] = {{},
                                   {{ZEB_KIV_ZERO_BASED, 1}, {ZEB_KIV_MATCHING, 1}},
                                   {{ZEB_KIV_BLOCKS, 2}},
                                   {{ZEB_KIV_BLOCKS, 2}, {ZEB_KIV_ZERO_BASED, 1}},
                                   {{ZEB_KIV_BLOCKS, -90}}};
  for (const int type : matrix_types<T>()) {
    csr_matrix<T> whole = matrix_of_type<T>(type, grid{.nx = 5, .ny = 4, .unknowns = 2});
    // The last entry in storage becomes zero, and the careless copy then leaves it out where
    // entries are single. Definite types are spared, as they need a positive diagonal.
    if (!direct_solver::is_positive_definite(type)) whole.a.back() = 0;
    for (const solver_settings& form : forms) {
      SCOPED_TRACE(describe("type", type, testing::PrintToString(form)));
      solver<T> s(type, whole, form);
      // Blocks of order 2 carry four values for each column index.
      s.a = carelessly_stored(s.a, s.parameters[ZEB_KIV_BLOCKS] == 2 ? 4 : 1);
      const csr_matrix<T> given = s.a;
      EXPECT_LE(s.set({{ZEB_KIV_MOST_STEPS, 10}}).error_of(13, whole), 20 * epsilon<T>);
      // The solver has to sort and add up in memory of its own, so the caller's three arrays must
      // be as they were.
      EXPECT_TRUE(s.a.ia == given.ia && s.a.ja == given.ja && s.a.a == given.a);
    }
  }
}

TEST(solver_entry, a_matching_needs_values_and_a_pattern_that_allows_one) {
  const csr_matrix<> whole = small_matrix(11);
  // Leaves a column without entries, so no choice of one entry in each row can cover all columns.
  real_solver s(11, part_of(whole, [](int, int column) { return column != 4; }),
                {{ZEB_KIV_MATCHING, 1}});
  EXPECT_EQ(s.run(11), ZEB_KIV_SINGULAR_PATTERN);
  // The failed analysis leaves nothing that could be factorized.
  EXPECT_EQ(s.run(22), ZEB_KIV_WRONG_PHASE);
  s.a.a.clear();
  EXPECT_EQ(s.run(11), ZEB_KIV_BAD_INPUT);
  // The same solver goes on with a sound matrix, so neither failure may leave traces in its
  // handle.
  s.set_matrix(whole);
  EXPECT_LE(s.error_of(13, whole), accurate);
}

TEST(solver_entry, scales_only_where_the_type_and_the_settings_ask_for_it) {
  const struct {
    int type;
    solver_settings settings;
    bool has_values, is_scaled;
  } cases[] = {{2, {{ZEB_KIV_MATCHING, 1}}, true, false},
               {11, {}, true, false},
               {11, {{ZEB_KIV_MATCHING, 1}}, true, true},
               {11, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_INVERSE, 1}}, true, false},
               {11, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_ROW_PIVOTS_ONLY, 1}}, true, false},
               {11, {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_BLOCKS, -50}}, true, false},
               {-2, {}, true, true},
               {-2, {}, false, false},
               {-2, {{ZEB_KIV_BLOCKS, 2}}, true, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(describe("type", c.type, testing::PrintToString(c.settings)));
    real_solver s(c.type, small_matrix(c.type), c.settings);
    if (!c.has_values) s.a.a.clear();
    ASSERT_EQ(s.run(11), 0);
    // One factor for each column and one for each row, so twice the length of the matching, also
    // where both are empty.
    EXPECT_EQ(s.state().scale.size(), 2 * s.state().match_perm.size());
    // A factor other than 1 is the sign of scaling, since the array may exist without having any
    // effect.
    EXPECT_EQ(std::ranges::any_of(s.state().scale, [](double f) { return f != 1; }), c.is_scaled);
  }
}

TEST(solver_entry, survives_the_refusal_of_each_request_of_an_analysis) {
  const solver_settings ways[] = {{{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_ZERO_BASED, 1}},
                                  {{ZEB_KIV_BLOCKS, -80}},
                                  {{ZEB_KIV_BLOCKS, -80}, {ZEB_KIV_SCHUR, 1}}};
  for (const int type : {-2, 11}) {
    const csr_matrix<> whole = matrix_of_type<double>(type, grid{.nx = 5, .ny = 4, .unknowns = 2});
    for (const solver_settings& way : ways) {
      SCOPED_TRACE(describe("type", type, testing::PrintToString(way)));
      const int requests = refusing_each_request([&](const core_watch& watch) {
        real_solver s(type, whole, way);
        const int error = s.mark({2, 9}).run(11);
        // Unlike a factorization on disk, an analysis may not get by without a refused request:
        // every refusal must be reported.
        EXPECT_EQ(error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
        if (error != 0) {
          // Tries again with the same handle, which the failed attempt must have left fit for use.
          EXPECT_EQ(s.run(11), 0);
        }
      });
      // Makes sure that the requests did pass through the watch, as the body would also succeed if
      // none were refused.
      EXPECT_GT(requests, 30);
    }
  }
}

}  // namespace
}  // namespace zeb::test
