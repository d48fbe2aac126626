/// Each way through the solver: that the settings which name it lead there, and that it solves.

#include "tests/direct_solver/solver.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

// Drives the solver through its factorization and solve routes and compares the route it reports
// with the one expected. A table pairs settings, thread count, problem size and number of
// right-hand sides with the two routes they should lead to, and one function runs an entry for a
// given matrix type and checks the error too. The remaining tests cover choices that depend on the
// type, diagonal matrices, and settings that must be refused, including the phase in which the
// refusal comes. Settings generally have to be in place before the phase that reads them, and that
// is what several tests probe.
constexpr int queue = ZEB_KIV_FACTOR_TASK_QUEUE, many_core = ZEB_KIV_FACTOR_MANY_CORE;
constexpr int by_context = ZEB_KIV_FACTOR_CONTEXT, fused = ZEB_KIV_FACTOR_FUSED;
constexpr int serial = ZEB_KIV_SOLVE_SERIAL, levels = ZEB_KIV_SOLVE_LEVELS;
constexpr int threaded = ZEB_KIV_SOLVE_THREADED, in_context = ZEB_KIV_SOLVE_CONTEXT;
constexpr int fused_solve = ZEB_KIV_SOLVE_FUSED, chunks = ZEB_KIV_SOLVE_CHUNKS;

/// Of the thread override: one, fewer than there are cores but more than one, and enough.
enum class threads { one, limited, all };

int count_of(threads wanted) {
  const int cores = zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu();
  // At least 2 for `all`, so that a machine with a single core still takes the routes for several
  // threads.
  return wanted == threads::one ? 1 : wanted == threads::limited ? 2 : std::max(cores, 2);
}

/// The large one has above a million operations and 2000 rows; the small one has neither.
constexpr grid small = {.nx = 8, .ny = 7, .unknowns = 2},
               large = {.nx = 36, .ny = 34, .unknowns = 2};

// The table fills this by position, so the order of the members matters. What an entry leaves out
// means default settings, enough threads, the small grid and one right-hand side.
struct way {
  int factor_route, solve_route;
  solver_settings settings = {};
  threads limit = threads::all;
  grid shape = small;
  int nrhs = 1;
  bool is_real_only = false;
};

// One column more than there are threads. It is computed at run time and has to stand before the
// table, since variables of one source file are initialized in order.
const int more_than_threads = count_of(threads::all) + 1;

// Entries without a named path show what the solver picks by itself: for example, the small grid
// with default settings goes to `many_core`, and the large one with two columns to `queue` and
// `levels`. The others force a path through the settings or add an option that rules paths out. A
// route of 0 is what the solver reports for the out-of-core setting 1.
const way ways[] = {
    {queue, threaded, {}, threads::all, large, 1, true},
    {queue, levels, {}, threads::all, large, 2},
    {queue, in_context, {{ZEB_KIV_TREE_PARTS, 8}}, threads::all, large, more_than_threads},
    {queue, levels, {{ZEB_KIV_TREE_PARTS, 1}}, threads::all, large, more_than_threads},
    {queue, levels, {{ZEB_KIV_TREE_PARTS, 64}}, threads::all, large, more_than_threads},
    {queue, levels, {{ZEB_KIV_TREE_PARTS, 2048}}, threads::all, large},
    {queue, threaded, {{ZEB_KIV_TREE_PARTS, 1}}, threads::all, large},
    {many_core, threaded},
    {many_core, serial, {}, threads::one, large, 3},
    {many_core, levels, {{ZEB_KIV_BLOCKS, 2}}, threads::limited, large, 2},
    {many_core, threaded, {{ZEB_KIV_BLOCKS, 2}, {ZEB_KIV_ZERO_BASED, 1}}},
    {by_context, levels, {}, threads::limited, large, 2},
    {queue, threaded, {{ZEB_KIV_KEEP_DIAGONALS, 1}}},
    {queue, threaded, {{ZEB_KIV_SCHUR, 2}, {ZEB_KIV_FACTOR_PATH, queue}}},
    {by_context, serial, {{ZEB_KIV_SCHUR, 2}}, threads::limited, small, 2},
    {by_context, threaded, {{ZEB_KIV_SCHUR, 2}, {ZEB_KIV_SCHUR_AS_CSR, 1}}},
    {by_context, threaded, {{ZEB_KIV_SCHUR, 2}, {ZEB_KIV_BLOCKS, -100}}},
    {by_context, threaded, {{ZEB_KIV_INVERSE, 1}}, threads::all, small, 1, true},
    {many_core,
     levels,
     {{ZEB_KIV_FACTOR_PATH, many_core}, {ZEB_KIV_SOLVE_PATH, levels}},
     threads::all,
     large},
    {0, 0, {{ZEB_KIV_OUT_OF_CORE, 1}, {ZEB_KIV_MEMORY_KIB, 8}}},
    {by_context, in_context, {{ZEB_KIV_OUT_OF_CORE, 2}, {ZEB_KIV_MEMORY_KIB, 8}}},
    {many_core, threaded, {{ZEB_KIV_SOLVE_PATH, threaded}}, threads::all, small, 3},
    {fused, fused_solve, {{ZEB_KIV_CHANGED_ROWS, 1}}},
    {fused, serial, {{ZEB_KIV_FACTOR_PATH, fused}, {ZEB_KIV_SOLVE_PATH, serial}}},
    {queue,
     chunks,
     {{ZEB_KIV_FACTOR_PATH, queue}, {ZEB_KIV_SOLVE_PATH, chunks}},
     threads::one,
     small,
     3},
    {many_core, fused_solve, {{ZEB_KIV_SOLVE_PATH, fused_solve}}},
    {many_core, in_context, {{ZEB_KIV_SOLVE_PATH, in_context}}, threads::all, small, 3},
    {by_context,
     in_context,
     {{ZEB_KIV_BLOCKS, -70}, {ZEB_KIV_FACTOR_PATH, by_context}, {ZEB_KIV_SOLVE_PATH, in_context}}}};

template <class T>
void expect_way(int type, const way& expected) {
  // The index of the entry comes from its address, so `expected` must refer to an element of
  // `ways` itself, not to a copy.
  SCOPED_TRACE(describe("type", type, "way", &expected - ways));
  const thread_override limit(count_of(expected.limit));
  // Two threads are fewer than enough only where more than two are available; elsewhere this entry
  // would test the same as `all`.
  if (expected.limit == threads::limited && count_of(threads::all) <= 2) return;
  const csr_matrix<T> whole = matrix_of_type<T>(type, expected.shape);
  solver<T> s(type, whole, expected.settings);
  // Room for the 3 by 3 complement of the three rows marked below. Marks and array are passed for
  // each entry, though only some settings ask for them.
  std::vector<T> complement(9);
  ASSERT_EQ(s.mark({3, 40, 41}).run(12, nullptr, complement.data()), 0);
  // Phase 33 solves with the factor of phase 12, and the routes are read afterwards because the
  // solve route is not settled before.
  EXPECT_LE(s.error_of(33, whole, expected.nrhs), 50 * epsilon<T>) << s.last_error;
  EXPECT_EQ(s.report().factor_route, expected.factor_route);
  EXPECT_EQ(s.report().solve_route, expected.solve_route);
}

TEST(solver_routes, are_taken_and_solve) {
  for (const way& each : ways) {
    for (const int type : {2, -2, 11}) expect_way<double>(type, each);
    // One large column takes another solve route for complex types, so such an entry holds for the
    // real ones only.
    if (each.is_real_only) continue;
    for (const int type : {4, -4, 6, 13}) expect_way<zeb_complex_double>(type, each);
  }
}

TEST(solver_routes, differ_by_type_for_variable_blocks_and_for_one_large_column) {
  const thread_override limit(count_of(threads::all));
  for (const int type : {6, 13}) {
    const auto whole = matrix_of_type<zeb_complex_float>(type, large);
    // The large grid has 36 * 34 * 2 = 2448 rows, and pairs of unknowns at a point join into 1224
    // blocks.
    solver<zeb_complex_float> s(type, whole, {{ZEB_KIV_BLOCKS, -100}, {ZEB_KIV_TREE_PARTS, 2}});
    EXPECT_LE(s.error_of(13, whole), 50 * epsilon<float>);
    // With variable blocks the two complex types part ways: 13 goes to the context and 6 to the
    // queue.
    EXPECT_EQ(s.report().factor_route, type == 13 ? by_context : queue);
    EXPECT_EQ(s.report().solve_route, threaded) << "1224 blocks are too few for the levels";

    // Phase 13 starts again from the analysis, so the same solver can drop the blocks. It then
    // counts 2448 rows, enough for the levels.
    s.set({{ZEB_KIV_BLOCKS, 0}});
    EXPECT_LE(s.error_of(13, whole), 50 * epsilon<float>);
    EXPECT_EQ(s.report().solve_route, levels);
  }
}

// The context route alone judges the pivots of marked rows apart from the others.
TEST(solver_routes, marked_rows_lead_to_the_context_if_their_pivots_are_judged) {
  const thread_override limit(count_of(threads::all));
  // The same setting leads to different routes for -2 and 2, and for -2 the value matters too: 1
  // stays with the queue, 2 goes to the context.
  const struct {
    int type, setting, value, factor_route;
  } cases[] = {{-2, ZEB_KIV_SCHUR, 1, queue},
               {-2, ZEB_KIV_SCHUR, 2, by_context},
               {-2, ZEB_KIV_PARTIAL, 1, by_context},
               {2, ZEB_KIV_SCHUR, 2, queue},
               {2, ZEB_KIV_PARTIAL, 1, many_core}};
  for (const auto& c : cases) {
    solver<double> s(c.type, matrix_of_type<double>(c.type, small), {{c.setting, c.value}});
    // Two marked rows give a complement of 2 by 2.
    matrix<double> complement(2, 2, 0, 0);
    ASSERT_EQ(s.mark({3, 40}).run(12, nullptr, complement.data()), 0);
    EXPECT_EQ(s.report().factor_route, c.factor_route) << describe(c.type, c.setting, c.value);
  }
}

TEST(solver_routes, a_diagonal_matrix_has_its_own_unless_another_is_asked_for) {
  // Comparing row with column keeps the diagonal entries alone.
  const csr_matrix<> whole = part_of(matrix_of_type<double>(-2, small), std::equal_to());
  // Entry 0 stands for no request and must give the diagonal route, reported as 0. The plus signs
  // turn the enumerators into plain integers so that the list has one type.
  for (const int entry : {0, +ZEB_KIV_FACTOR_PATH, +ZEB_KIV_SOLVE_PATH, +ZEB_KIV_KEEP_DIAGONALS}) {
    solver<double> s(-2, whole, {{entry, 1}});
    ASSERT_EQ(s.run(12), 0);
    // Each unknown of a diagonal system takes a single division, so the bound is one epsilon and
    // not 50.
    EXPECT_LE(s.error_of(33, whole), epsilon<double>);
    EXPECT_EQ(s.report().factor_route == 0, entry == 0);
    EXPECT_EQ(s.report().solve_route == 0, entry == 0);
    // For a diagonal matrix this is the number of negative entries, so it has to be the same on
    // each route: 37 of 112.
    EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], 37);

    // The path of a solve may be named after the factorization, whatever the pattern was.
    s.set({{ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_THREADED}});
    EXPECT_LE(s.error_of(33, whole), epsilon<double>);
    // A factor from the diagonal route keeps its own solve even when another path is named; a
    // factor from another route does not fall back to it.
    EXPECT_EQ(s.report().solve_route == 0, entry == 0);
  }
}

TEST(solver_routes, settings_out_of_range_or_beyond_their_route_are_refused) {
  constexpr int factor_path = ZEB_KIV_FACTOR_PATH, solve_path = ZEB_KIV_SOLVE_PATH;
  constexpr int blocks = ZEB_KIV_BLOCKS, disk = ZEB_KIV_OUT_OF_CORE, schur = ZEB_KIV_SCHUR;
  constexpr int partial = ZEB_KIV_PARTIAL, inverse = ZEB_KIV_INVERSE;
  constexpr int diagonals = ZEB_KIV_KEEP_DIAGONALS, changed = ZEB_KIV_CHANGED_ROWS;
  // Most values here are valid alone and refused for the company they keep. The plain range checks
  // sit just outside what is accepted elsewhere: blocks of -101 against -100, and tree parts of 6
  // or 4096 against 8 and 2048.
  const struct {
    int phase;  ///< It refuses, and those before it do not.
    solver_settings settings;
    int type = 2;
  } cases[] = {{11, {{partial, 4}}},
               {11, {{schur, 3}}},
               {11, {{blocks, -101}}},
               {11, {{disk, 3}}},
               {11, {{factor_path, 5}}},
               {11, {{ZEB_KIV_TREE_PARTS, 6}}},
               {11, {{ZEB_KIV_TREE_PARTS, 4096}}},
               {11, {{ZEB_KIV_PANEL_WIDTH, -1}}},
               {11, {{ZEB_KIV_MEMORY_KIB, -1}}},
               {11, {{schur, 1}, {partial, 1}}},
               {11, {{inverse, 1}}, 4},
               {11, {{inverse, 1}, {schur, 1}}},
               {11, {{inverse, 1}, {disk, 2}}},
               {11, {{inverse, 1}, {blocks, -50}}},
               {11, {{inverse, 1}, {factor_path, queue}}},
               {11, {{ZEB_KIV_SCHUR_AS_CSR, 1}, {schur, 1}, {factor_path, queue}}},
               {11, {{disk, 1}, {factor_path, by_context}}},
               {11, {{disk, 2}, {factor_path, queue}}},
               {11, {{disk, 1}, {blocks, -50}}},
               {11, {{disk, 1}, {schur, 1}}},
               {11, {{schur, 1}, {factor_path, many_core}}},
               {11, {{factor_path, fused}, {ZEB_KIV_SINGLE, 1}}},
               {11, {{factor_path, fused}, {partial, 1}}},
               {11, {{factor_path, fused}, {blocks, 2}}},
               {11, {{blocks, 2}, {partial, 1}}},
               {11, {{blocks, 2}, {factor_path, by_context}}},
               {11, {{blocks, -50}, {factor_path, queue}}, 11},
               {11, {{blocks, -50}, {partial, 1}, {factor_path, queue}}},
               {22, {{ZEB_KIV_PERTURBATION, -1}}},
               {22, {{changed, 1}, {factor_path, queue}}},
               {22, {{changed, 1}, {disk, 2}}},
               {22, {{diagonals, 1}, {blocks, 2}}},
               {22, {{diagonals, 1}, {factor_path, many_core}}},
               {33, {{ZEB_KIV_SYSTEM, 3}}},
               {33, {{solve_path, 7}}},
               {33, {{solve_path, levels}, {schur, 2}}},
               {33, {{solve_path, chunks}, {blocks, 2}}},
               {33, {{solve_path, fused_solve}, {partial, 1}}},
               {33, {{solve_path, in_context}, {blocks, 2}}},
               {33, {{solve_path, in_context}, {blocks, -50}}},
               {13, {{solve_path, serial}, {disk, 2}}},
               {13, {{solve_path, in_context}, {disk, 1}}},
               {33, {{ZEB_KIV_CGS_DIGITS, 6}, {blocks, 2}}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.settings));
    solver<double> s(c.type, matrix_of_type<double>(c.type, small), c.settings);
    matrix<double> b = right_hand_sides<double>(112), x = b;
    // Settings that work on marked rows need some, or they would be refused for the lack of them
    // and not for the reason under test.
    s.mark({5, 6});
    // Runs the phases before the refusing one: 11 and 22 for phase 33, but only 11 for phase 13,
    // which does the factorization itself. They must succeed, or the refusal would come too early.
    for (int phase = 11; phase < c.phase; phase += 11) ASSERT_EQ(s.run(phase, b, x), 0);
    EXPECT_EQ(s.run(c.phase, b, x), ZEB_KIV_BAD_SETTINGS);
  }
}

TEST(solver_routes, what_the_analysis_did_not_prepare_is_refused) {
  const csr_matrix<> whole = matrix_of_type<double>(2, small);
  matrix<double> b = right_hand_sides<double>(112), x = b;
  solver<double> blocks(2, whole, {{ZEB_KIV_BLOCKS, -100}});
  ASSERT_EQ(blocks.run(12), 0);
  EXPECT_EQ(blocks.set({{ZEB_KIV_PARTIAL, 2}}).run(33, b, x), ZEB_KIV_BAD_SETTINGS);
  // Takes back the setting that was just refused, so that the next refusal can only come from the
  // path.
  blocks.set({{ZEB_KIV_PARTIAL, 0}, {ZEB_KIV_FACTOR_PATH, by_context}});
  EXPECT_EQ(blocks.run(22), ZEB_KIV_BAD_SETTINGS);
  // A new analysis under the named path makes it available, and in turn shuts out the queue in the
  // next line. A factor path thus has to be chosen before phase 11.
  ASSERT_EQ(blocks.run(11), 0);
  EXPECT_EQ(blocks.set({{ZEB_KIV_FACTOR_PATH, queue}}).run(22), ZEB_KIV_BAD_SETTINGS);

  solver<double> schur(2, whole, {{ZEB_KIV_SCHUR, 1}});
  EXPECT_EQ(schur.mark({}).run(11), ZEB_KIV_BAD_SETTINGS);
  // Phases 13 and 23 include a solve, which a Schur setting of 1 does not allow; the ways above
  // solve with 2.
  EXPECT_EQ(schur.mark({7}).run(13, b, x), ZEB_KIV_BAD_SETTINGS);
  // Phase 12 writes the complement, so it needs the arrays that are missing here. The same call
  // with them succeeds.
  EXPECT_EQ(schur.run(12), ZEB_KIV_BAD_INPUT);
  ASSERT_EQ(schur.run(12, b, x), 0);
  EXPECT_EQ(schur.run(23, b, x), ZEB_KIV_BAD_SETTINGS);
  for (const int phase : {33, 332}) EXPECT_EQ(schur.run(phase, b, x), ZEB_KIV_WRONG_PHASE);
}

}  // namespace
}  // namespace zeb::test
