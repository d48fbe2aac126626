/// The fused routines and the chunk solve, called as the entry calls them, and without refinement.

#include "tests/direct_solver/fused.hpp"

#include <dlfcn.h>

#include <regex>
#include <set>
#include <string>

#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/fused_kernels.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace {

/// The role and form of a kernel of the row sym_pos, and for a factor kernel its threads.
zeb::test::call_log<std::string> kernel_calls;

}  // namespace

// The real sym_pos kernels are defined here under their public names, so calls to them are logged
// before they are passed on to the core's own version. The tests that count kernels use real type
// 2 for this reason, as no other row is recorded.
#define ZEB_SYM_POS(role) zeb_kiv_kiv_sym_pos_##role##_real
// The extra level lets ZEB_SYM_POS expand to the full kernel name before ZEB_CORES_OWN receives
// it, which matters if that macro pastes or quotes its argument.
#define ZEB_OWN(name) ZEB_CORES_OWN(name)
// Logs the role with the thread count, for example "ker_seq 1", and forwards the arguments
// unchanged. Their names come from the declaring macro ZEB_KIV_FUSED_FACTOR_KERNEL, so a change of
// its parameters must be repeated here.
#define ZEB_RECORD_FACTOR_KERNEL(role)                                                            \
  ZEB_API ZEB_KIV_FUSED_FACTOR_KERNEL(ZEB_SYM_POS(role), double) noexcept {                       \
    kernel_calls.add(#role " " + std::to_string(threads));                                        \
    ZEB_OWN(ZEB_SYM_POS(role))                                                                    \
    (member, mode, threads, top_col0, supernode, other_end, levels, pass, fact_iwork,             \
     second_iwork, fact_dwork, solve_base, fct_value, solve_area, row_ptr, col_idx, values, x, b, \
     state, perturbed, operations, error);                                                        \
  }
// Logs the sweeps without a thread count, as "fwd_seq" or "bwd_par", so the tests can tell only
// the direction and the form of a sweep.
#define ZEB_RECORD_SWEEPS(form)                                                         \
  ZEB_API ZEB_KIV_FUSED_FORWARD_KERNEL(ZEB_SYM_POS(fwd_ker_##form), double) noexcept {  \
    kernel_calls.add("fwd_" #form);                                                     \
    ZEB_OWN(ZEB_SYM_POS(fwd_ker_##form))                                                \
    (first, last, top_col0, levels, scratch, x, solve_base, state, nrhs);               \
  }                                                                                     \
  ZEB_API ZEB_KIV_FUSED_BACKWARD_KERNEL(ZEB_SYM_POS(bwd_ker_##form), double) noexcept { \
    kernel_calls.add("bwd_" #form);                                                     \
    ZEB_OWN(ZEB_SYM_POS(bwd_ker_##form))(first, last, scratch, x, state, nrhs);         \
  }
// clang-format off
ZEB_RECORD_FACTOR_KERNEL(ker_seq)
ZEB_RECORD_FACTOR_KERNEL(ker_loop)
ZEB_RECORD_FACTOR_KERNEL(ker_sngl_seq)
ZEB_RECORD_FACTOR_KERNEL(ker_sngl_par)
ZEB_RECORD_SWEEPS(seq)
ZEB_RECORD_SWEEPS(par)

namespace zeb::test {
// clang-format on
namespace {

constexpr double accurate = 100 * epsilon<double>;
// The small grid has 7 * 6 * 2 = 84 unknowns, the 84 that is written out in the tests below. The
// medium one has 1085, just above the order of 1000 at which the frame changes from ker_seq to
// another factor kernel.
constexpr grid small = {.nx = 7, .ny = 6, .unknowns = 2}, medium = {.nx = 35, .ny = 31};

struct row {
  std::string stem;
  int type, pivoting, system;
};

const std::vector<row> real_rows = {{"sym_pos_fct_slv", 2, 0, 0},
                                    {"sym_indef_diag_fct_slv", -2, 0, 0},
                                    {"sym_indef_bk_fct_slv", -2, 1, 0},
                                    {"unsym_fct_slv", 11, 0, 0},
                                    {"unsym_fct_slv_t", 11, 0, 2}};
// The Hermitian stems have no variant for system 1 and the symmetric ones none for system 2,
// because there the matrix is its own conjugate transpose or its own transpose. Only the
// unsymmetric type needs all three.
const std::vector<row> complex_rows = {
    {"her_pos_fct_slv", 4, 0, 0},         {"her_pos_fct_slv_t", 4, 0, 2},
    {"her_indef_diag_fct_slv", -4, 0, 0}, {"her_indef_diag_fct_slv_t", -4, 0, 2},
    {"her_indef_bk_fct_slv", -4, 1, 0},   {"her_indef_bk_fct_slv_t", -4, 1, 2},
    {"sym_indef_diag_fct_slv", 6, 0, 0},  {"sym_indef_diag_fct_slv_c", 6, 0, 1},
    {"sym_indef_bk_fct_slv", 6, 1, 0},    {"sym_indef_bk_fct_slv_c", 6, 1, 1},
    {"unsym_fct_slv", 13, 0, 0},          {"unsym_fct_slv_c", 13, 0, 1},
    {"unsym_fct_slv_t", 13, 0, 2}};

template <class T>
const std::vector<row>& rows_for = is_complex<T> ? complex_rows : real_rows;

// Looks the routine up among the symbols loaded in the process, so "unsym_fct_slv_t" becomes
// zeb_kiv_kiv_unsym_fct_slv_t_cmplx for complex values. A name that does not exist gives a null
// pointer. The cast checks nothing, so the suffix has to agree with T.
template <class T>
fused_routine<T> routine_named(const std::string& stem) {
  const std::string name = "zeb_kiv_kiv_" + stem + (is_complex<T> ? "_cmplx" : "_real");
  return reinterpret_cast<fused_routine<T>>(dlsym(RTLD_DEFAULT, name.c_str()));
}

/// The two unknowns of a point are coupled so strongly that the first cannot be the pivot.
template <class T>
csr_matrix<T> with_hard_blocks(const row& r) {
  // Unknowns 2p and 2p + 1 form a pair whose coupling grows by 30 while the even diagonal shrinks
  // to a thousandth. With pivoting 1 every second pair, such as 0 and 1, has both diagonals shrunk
  // and so calls for a 2 x 2 pivot, while 2 and 3 keep one large diagonal. Definite types stay as
  // they are.
  return with_values(matrix_of_type<T>(r.type, small), [&](int i, int j, T value) {
    if (direct_solver::is_positive_definite(r.type) || i / 2 != j / 2) return value;
    if (i != j) return value + T{30};
    const bool is_small = i % 2 == 0 || (r.pivoting == 1 && i % 4 == 1);
    return value * (is_small ? 0.001 : 4);
  });
}

/// The matching and the scaling are those of a dominant matrix, and leave the blocks hard.
template <class T>
struct hard_problem : fused_solver<T> {
  // The base class analyses and factorizes the dominant matrix before the hard values are put in.
  // After construction the factor is therefore still that of the dominant matrix, and a test has
  // to run phase 22 or 23 before it solves with whole.
  explicit hard_problem(const row& r)
      : fused_solver<T>(r.type, unbalanced<T>(r.type, small, 3, 84),
                        {{ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, r.pivoting}}),
        whole(unbalanced(r.type, with_hard_blocks<T>(r), 3, 84)) {
    this->set_matrix(whole);
  }

  csr_matrix<T> whole;
};

using double_types = testing::Types<double, complex>;
ZEB_TYPED_SUITE(fused, double_types);

TYPED_TEST(fused, every_routine_solves_its_system_in_one_call_in_two_and_in_steps) {
  using T = TypeParam;
  for (const row& r : rows_for<T>) {
    for (const std::string form : {"", "_seq", "_nrhs", "_seq_nrhs"}) {
      SCOPED_TRACE(r.stem + form);
      const fused_routine<T> routine = routine_named<T>(r.stem + form);
      ASSERT_NE(routine, nullptr);
      hard_problem<T> s(r);
      const matrix<T> b = right_hand_sides<T>(84, form.ends_with("nrhs") ? 3 : 1);
      const matrix<T> x = s.solution(routine, 23, b);
      EXPECT_LE(backward_error(s.whole, x, b, r.system), accurate);

      const multiplied_factor<T> factor(s);
      EXPECT_TRUE(factor.equals(s.whole));
      // Only pivoting 1 may form 2 x 2 pivots, and the shrunken pairs of the hard matrix make sure
      // that it does.
      EXPECT_EQ(factor.pairs > 0, r.pivoting == 1);
      EXPECT_TRUE(factor.interchanges > 0 || direct_solver::is_positive_definite(r.type));

      const std::vector<T> panels = s.panels();
      matrix<T> unused = b;
      // Phase 22 only factorizes, so the x it is given must come back untouched.
      EXPECT_EQ(s.call(routine, 22, b, unused), 0);
      EXPECT_TRUE(same(unused, b));

      // No solve may look at the values again, or leave a trace in the factor.
      std::ranges::fill(s.a.a, not_a_number<T>);
      EXPECT_TRUE(same(s.solution(routine, 33, b), x));
      matrix<T> step = b;
      // The three partial phases, each fed with the result of the one before, must together give
      // the x of phase 33.
      for (const int phase : {331, 332, 333}) step = s.solution(routine, phase, step);
      EXPECT_TRUE(same(step, x));
      EXPECT_TRUE(have_same_bits(s.panels(), panels));
    }
  }
}

TYPED_TEST(fused, a_factor_serves_every_system_on_every_route) {
  using T = TypeParam;
  for (const row& r : rows_for<T>) {
    hard_problem<T> s(r);
    s.set({{ZEB_KIV_SYSTEM, r.system}});
    ASSERT_LE(s.error_of(23, s.whole), accurate) << r.stem;
    const std::vector<T> panels = s.panels();
    // The serial route comes last because its block solves may overwrite parts of the diagonal
    // blocks that are not in use. If it ran earlier, the comparison of the panels after the other
    // two routes could fail.
    for (const int route : {ZEB_KIV_SOLVE_FUSED, ZEB_KIV_SOLVE_CHUNKS, ZEB_KIV_SOLVE_SERIAL}) {
      on_each_thread_count([&] {
        // The six variants pair each system with 1 and with 5 columns, and with both settings for
        // overwriting b. Variant 4, for instance, is system 1 with 5 columns and b kept, while
        // variant 1 is the same system with 1 column and b overwritten.
        for (int variant = 0; variant < 6; ++variant) {
          const int system = variant % 3, nrhs = variant < 3 ? 1 : 5;
          SCOPED_TRACE(describe(r.stem, "route", route, "system", system, "nrhs", nrhs));
          s.set({{ZEB_KIV_SOLVE_PATH, route},
                 {ZEB_KIV_SYSTEM, system},
                 {ZEB_KIV_OVERWRITE_RHS, variant % 2}});
          EXPECT_LE(s.error_of(33, s.whole, nrhs), accurate);
          EXPECT_EQ(s.report().solve_route, route);
        }
      });
      // The block solves may write over the unused triangles of the diagonal blocks.
      EXPECT_TRUE(route == ZEB_KIV_SOLVE_SERIAL || have_same_bits(s.panels(), panels));
    }
  }
}

// The analysis gives a symmetric type equal halves, with which the two rules cannot be told apart.
TYPED_TEST(fused, the_row_rule_chooses_the_half_of_the_scale_factors_for_x) {
  using T = TypeParam;
  constexpr double of_columns = 2, of_rows = 4;
  const matrix<T> b = right_hand_sides<T>(84);
  for (const row& r : rows_for<T>) {
    fused_solver<T> s(r.type, matrix_of_type<T>(r.type, small), {{ZEB_KIV_PIVOTING, r.pivoting}});
    direct_solver::solver_state<T>& state = s.state();
    // The factor is already finished, so the new scale factors affect only the solve. The first 84
    // entries are 2 and the other 84 are 4, and as powers of two they allow an exact comparison
    // below.
    state.scale = array<double>(2 * 84, of_rows);
    std::fill_n(state.scale.data(), 84, of_columns);
    // With matching off, b is not scaled. The ratio of the scaled to the unscaled x is then just
    // the factor applied to x, which tells the two halves apart.
    state.control[direct_solver::control_entry::matched] = 0;
    s.param(ZEB_KIV_SYSTEM) = r.system;
    const auto expect_factor = [&](const std::string& stem, bool is_exchanged) {
      state.control[direct_solver::control_entry::scaled] = 0;
      const T unscaled = s.solution(routine_named<T>(stem), 33, b)(0, 0);
      state.control[direct_solver::control_entry::scaled] = 1;
      EXPECT_EQ(s.solution(routine_named<T>(stem), 33, b)(0, 0),
                unscaled * (is_exchanged ? of_rows : of_columns))
          << stem << " in the row of " << r.stem;
    };
    // A fused routine takes the second half for any system but 0, with one stem as the exception.
    // The chunk solve does so only for unsymmetric types, so sym_indef_diag_fct_slv_c gives a
    // factor of 4 in its own routine and 2 in the chunks.
    expect_factor(r.stem, r.system != 0 && r.stem != "her_indef_diag_fct_slv_t");
    expect_factor("slv_nrhs_par", r.system != 0 && direct_solver::is_unsymmetric(r.type));
  }
}

TYPED_TEST(fused, no_columns_leave_only_the_factorization) {
  using T = TypeParam;
  for (const row& r : rows_for<T>) {
    SCOPED_TRACE(r.stem);
    hard_problem<T> s(r);
    s.solution(routine_named<T>(r.stem + "_nrhs"), 23, right_hand_sides<T>(84, 0));
    // The constructor left the factor of the dominant matrix, so agreement with the hard one
    // proves that phase 23 factorized even though there was nothing to solve.
    EXPECT_TRUE(multiplied_factor<T>(s).equals(s.whole));
  }
}

TYPED_TEST(fused, the_inertia_is_that_of_the_other_routes) {
  using T = TypeParam;
  for (const row& r : rows_for<T>) {
    hard_problem<T> s(r);
    // Each call factorizes again and returns copies of the two counts, because the next run on the
    // same handle overwrites the parameters.
    const auto inertia_by = [&](int route) {
      EXPECT_EQ(s.set({{ZEB_KIV_FACTOR_PATH, route}}).run(22), 0);
      return std::pair(s.parameters[ZEB_KIV_POSITIVE], s.parameters[ZEB_KIV_NEGATIVE]);
    };
    EXPECT_EQ(inertia_by(ZEB_KIV_FACTOR_FUSED), inertia_by(ZEB_KIV_FACTOR_TASK_QUEUE)) << r.stem;
  }
}

TYPED_TEST(fused, every_share_of_a_tree_is_factorized_and_solved) {
  using T = TypeParam;
  // Both rows have pivoting 1 or an LU and a system other than 0: symmetric indefinite with system
  // 1 for complex values, and the transposed LU for real ones.
  const row& r = is_complex<T> ? complex_rows[9] : real_rows[4];
  const csr_matrix<T> connected = unbalanced<T>(r.type, medium, 3, 0);
  // Two equal halves need no root, so the top node is empty.
  const csr_matrix<T> halves = part_of(matrix_of_type<T>(r.type, grid{36, 30}),
                                       [](int i, int j) { return i / 540 == j / 540; });
  // Pairs of parts and threads, with fewer, as many and more threads than parts, and with 8 and 6
  // one case in which neither divides the other.
  const std::pair<int, int> cases[] = {{1, 8}, {2, 1}, {2, 2}, {4, 2}, {4, 4},
                                       {8, 4}, {4, 8}, {8, 6}, {8, 2}, {8, 8}};
  for (const auto& parts_and_threads : cases) {
    for (const csr_matrix<T>* const whole : {&connected, &halves}) {
      const auto [parts, threads] = parts_and_threads;
      const thread_override limit(threads);
      fused_solver<T> s(r.type, *whole, {{ZEB_KIV_TREE_PARTS, parts}, {ZEB_KIV_PIVOTING, 1}});
      ASSERT_EQ(s.state().nparts, parts);
      if (parts > 1) {
        // A binary tree with that many leaves has 2 * parts - 1 nodes and the root comes last, so
        // 4 parts give node 6 counted from zero.
        const int root = 2 * parts - 2;
        EXPECT_EQ(direct_solver::tree_node(s.state().ddist.data(), parts, root).empty(),
                  whole == &halves);
      }
      for (const std::string form : {"", "_seq", "_nrhs", "_seq_nrhs"}) {
        const matrix<T> b = right_hand_sides<T>(whole->rows, form.ends_with("nrhs") ? 3 : 1);
        // Phase 33 goes first and uses the factor left by the constructor or by the previous form.
        // Phase 23 then starts from panels full of NaN and has to rebuild each value that the
        // solve reads.
        for (const int phase : {33, 23}) {
          SCOPED_TRACE(describe(parts, "parts", threads, "threads", form, "phase", phase));
          s.spoil_work();
          if (phase == 23) s.factor().factor_values.fill(not_a_number<T>);
          const matrix<T> x = s.solution(routine_named<T>(r.stem + form), phase, b);
          EXPECT_LE(backward_error(*whole, x, b, r.system), accurate);
        }
      }
    }
  }
}

TYPED_TEST(fused, large_systems_go_through_the_parallel_kernels) {
  using T = TypeParam;
  const int type = is_complex<T> ? 13 : -2;
  // The 40400 unknowns are well past the order of 10000 at which the frame test below sees the
  // parallel kernels chosen.
  const csr_matrix<T> whole = matrix_of_type<T>(type, grid{202, 200});
  const thread_override limit(4);
  for (const int parts : {0, 4}) {
    fused_solver<T> s(type, whole, {{ZEB_KIV_TREE_PARTS, parts}, {ZEB_KIV_PIVOTING, 1}});
    EXPECT_LE(s.error_of(23, whole), accurate);
    EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], type == -2 ? 13467 : 0);
    EXPECT_LE(s.error_of(33, whole, 9), accurate);
    EXPECT_LE(s.set({{ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_CHUNKS}}).error_of(33, whole, 5), accurate);
  }
}

TEST(fused_frame, the_order_and_the_threads_choose_the_kernels) {
  using names = std::set<std::string>;
  const struct {
    int n, threads, parts;
    // The names are kept as sets, so a case states which kernels run and with how many threads,
    // but not how often. Phase 23 without a tree logs no forward sweep, because the factor kernel
    // carries the right-hand side along.
    names of_phase_23, of_phase_33;
  } cases[] = {
      {999, 8, 0, {"ker_seq 1", "bwd_seq"}, {"fwd_seq", "bwd_seq"}},
      {1000, 3, 0, {"ker_sngl_seq 2", "bwd_seq"}, {"fwd_seq", "bwd_seq"}},
      {9999, 12, 0, {"ker_sngl_seq 8", "bwd_seq"}, {"fwd_seq", "bwd_seq"}},
      {10000, 13, 0, {"ker_sngl_par 12", "bwd_par"}, {"fwd_par", "bwd_par"}},
      {10000, 100, 0, {"ker_sngl_par 64", "bwd_par"}, {"fwd_par", "bwd_par"}},
      {10000, 1, 0, {"ker_loop 1", "bwd_par"}, {"fwd_par", "bwd_par"}},
      {1000, 4, 8, {"ker_seq 1", "ker_sngl_seq 4", "fwd_seq", "bwd_seq"}, {"fwd_seq", "bwd_seq"}},
      {1000, 2, 8, {"ker_sngl_seq 2", "bwd_seq"}, {"fwd_seq", "bwd_seq"}}};
  // The cases sit on the borders of the choice. Below order 10000 the threads drop to a power of
  // two, 3 to 2 and 12 to 8, while from 10000 on 13 becomes 12 and 100 becomes 64. A tree of 8
  // parts is used with 4 threads but not with 2.
  for (const auto& c : cases) {
    SCOPED_TRACE(describe("order", c.n, "threads", c.threads, "parts", c.parts));
    const thread_override limit(c.threads);
    fused_solver<double> s(2, matrix_of_type<double>(2, grid{c.n}),
                           {{ZEB_KIV_TREE_PARTS, c.parts}});
    const auto kernels_of = [&](int phase) {
      const std::vector<std::string> calls = kernel_calls.during([&] {
        s.solution(zeb_kiv_kiv_sym_pos_fct_slv_real, phase, right_hand_sides<double>(c.n));
      });
      return names(calls.begin(), calls.end());
    };
    EXPECT_EQ(kernels_of(23), c.of_phase_23);
    EXPECT_EQ(kernels_of(33), c.of_phase_33);
  }
  // For this row the twin has no code of its own, and both names lead to the same function.
  EXPECT_EQ(routine_named<complex>("unsym_fct_slv_t_seq"),
            routine_named<complex>("unsym_fct_slv_t"));
}

TEST(fused_frame, a_twin_ignores_the_tree_and_clears_nothing) {
  const thread_override limit(4);
  fused_solver<double> s(2, matrix_of_type<double>(2, medium), {{ZEB_KIV_TREE_PARTS, 4}});
  const matrix<double> b = right_hand_sides<double>(s.a.rows);
  for (const bool is_twin : {false, true}) {
    // The 7 is a marker. The ordinary routine must clear it from each supernode, while the twin
    // must leave all of them as they are.
    s.state().snode_status.fill(7);
    const std::vector<std::string> calls = kernel_calls.during([&] {
      s.solution(is_twin ? zeb_kiv_kiv_sym_pos_fct_slv_seq_real : zeb_kiv_kiv_sym_pos_fct_slv_real,
                 23, b);
    });
    // The ordinary routine runs ker_seq once for each of the 4 parts and needs separate sweeps for
    // them. The twin treats the matrix as one piece, with no separate forward sweep and a single
    // backward one.
    EXPECT_EQ(std::ranges::count(calls, "ker_seq 1"), is_twin ? 0 : 4);
    EXPECT_EQ(std::ranges::count(calls, "fwd_seq") == 0, is_twin);
    EXPECT_EQ(std::ranges::count(calls, "bwd_seq") == 1, is_twin);
    EXPECT_EQ(std::ranges::count(s.state().snode_status, 7), is_twin ? s.state().nsuper : 0);
  }
}

TEST(fused_frame, the_work_array_holds_all_that_is_laid_out_in_it) {
  const csr_matrix<> whole = matrix_of_type<double>(2, medium);
  const thread_override many(8);
  fused_solver<double> s(2, whole, {{ZEB_KIV_TREE_PARTS, 4}});
  direct_solver::solver_state<double>& state = s.state();
  const direct_solver::work_array<double> work(state);
  const matrix<double> b = right_hand_sides<double>(whole.rows, 4);
  const auto expect_room_after_solve = [&] {
    const matrix<double> x = s.solution(zeb_kiv_kiv_sym_pos_fct_slv_nrhs_real, 33, b);
    EXPECT_LE(backward_error(whole, x, b), accurate);
    // The residual area is taken as the end of the layout for 4 columns, and this end must not
    // pass the bytes that were allocated.
    const double* const end =
        work.residual(direct_solver::work_plan::of_frame(state, 4)) + 8 * state.n;
    EXPECT_LE(reinterpret_cast<const std::byte*>(end), state.work.end());
  };
  {
    // The first solve leaves a work array laid out for one thread. The solve after this scope has
    // eight, so it also shows whether an array that has become too small is replaced.
    const thread_override one(1);
    expect_room_after_solve();
  }
  expect_room_after_solve();

  // The chunks need less for more columns, which leaves the capacity high and the bytes short.
  EXPECT_LE(s.set({{ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_CHUNKS}}).error_of(33, whole, 5), accurate);
  // A capacity of 5 columns would seem enough for the 4 that follow, so the next call may not rely
  // on this number alone and has to compare the bytes as well.
  EXPECT_EQ(state.work_capacity, 5);
  expect_room_after_solve();

  // More threads than slots.
  state.thread_slots = 2;
  // Dropping the array makes the next solve allocate for two slots while eight threads are
  // allowed. The log below then has to show a factor kernel that runs with 2 threads.
  state.work.reset();
  expect_room_after_solve();
  const auto calls = kernel_calls.during([&] {
    s.solution(zeb_kiv_kiv_sym_pos_fct_slv_real, 23, right_hand_sides<double>(whole.rows));
  });
  EXPECT_GT(std::ranges::count(calls, "ker_sngl_seq 2"), 0);

  // An odd number of supernodes must not push the areas off the alignment of a double. This comes
  // last because the changed count may no longer fit the factor, so nothing is solved afterwards.
  state.nsuper |= 1;
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(work.areas(3)) % alignof(double), 0);
}

TEST(fused_frame, a_handle_that_is_not_ready_is_refused) {
  using direct_solver::refinement_driver_for;
  const csr_matrix<> whole = matrix_of_type<double>(2, small);
  matrix<double> b = right_hand_sides<double>(whole.rows), x = b;
  solver<double> s(2, whole);
  ASSERT_EQ(s.run(12), 0);
  std::array<void*, ZEB_KIV_HANDLE_LENGTH> empty = {};
  // The order matters. The first case needs the factor that run(12) made without asking for the
  // fused route; the second factorizes on that route but asks for matrix 2; the third has an empty
  // handle.
  for (const auto& [handle, number] : {std::pair{&s.handle, 1}, {&s.handle, 2}, {&empty, 1}}) {
    if (number == 2) s.set({{ZEB_KIV_FACTOR_PATH, ZEB_KIV_FACTOR_FUSED}}).run(22);
    for (const auto routine :
         {zeb_kiv_kiv_sym_pos_fct_slv_real, zeb_kiv_kiv_sym_pos_fct_slv_nrhs_real,
          zeb_kiv_kiv_slv_nrhs_par_real, zeb_kiv_iter_ref_par_real}) {
      const int phase = 33;
      // Starts as success, so a routine that returns without setting the error word fails the
      // check as well.
      int error = 0;
      routine(&number, &phase, s.parameters.data(), s.a.ia.data(), s.a.ja.data(), s.a.a.data(),
              nullptr, nullptr, x.data(), b.data(), handle->data(), &s.message_level, &error);
      EXPECT_EQ(error, ZEB_KIV_WRONG_PHASE);
    }
  }
}

TEST(fused_frame, refused_memory_is_reported_and_asked_for_again) {
  const csr_matrix<> whole = matrix_of_type<double>(11, small);
  const matrix<double> b = right_hand_sides<double>(whole.rows, 3);
  for (const auto routine : {zeb_kiv_kiv_unsym_fct_slv_nrhs_real, zeb_kiv_kiv_slv_nrhs_par_real}) {
    fused_solver<double> s(11, whole);
    const bool factorizes = routine == zeb_kiv_kiv_unsym_fct_slv_nrhs_real;
    // Each round has to allocate anew, so the factorizing routine loses its work array and its
    // factor. The chunk solve cannot rebuild a factor and keeps the one from the constructor.
    const auto drop_arrays = [&] {
      if (!factorizes) return;
      s.state().work.reset();
      s.factor() = {};
    };
    drop_arrays();
    const int requests = refusing_each_request([&](const core_watch& watch) {
      matrix<double> x = b;
      const int error = s.call(routine, 23, b, x);
      EXPECT_EQ(error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
      // After a refusal the same handle must still be usable, and a second call has to allocate
      // what is missing and give an accurate x.
      if (error != 0) x = s.solution(routine, 23, b);
      EXPECT_LE(backward_error(whole, x, b), accurate);
      drop_arrays();
    });
    EXPECT_GE(requests, factorizes ? 6 : 1);
  }
}

TEST(fused_frame, a_failure_is_reported_after_a_solve_that_stays_inside_x) {
  const csr_matrix<> definite = matrix_of_type<double>(2, small);
  fused_solver<double> cholesky(2, definite);
  cholesky.set_matrix(
      with_values(definite, [](int i, int j, double x) { return i == 30 && j == 30 ? -x : x; }));
  EXPECT_EQ(cholesky.error_of(23, definite), INFINITY);
  // The negated diagonal entry has the zero-based index 30, and the error names it as 31, counted
  // from one.
  EXPECT_EQ(cholesky.last_error, 31);

  // The supernodes that the failure keeps from being factorized hold 2 x 2 pivots.
  hard_problem<double> s(real_rows[2]);
  // Replaces the factor of the dominant matrix by that of the hard one, which leaves 2 x 2 pivots
  // behind for the failing call to come upon.
  ASSERT_EQ(s.run(22), 0);
  // perm[0] is the unknown eliminated first, and the first entry of its row is the diagonal. The
  // NaN therefore strikes at the very first pivot.
  s.a.a[s.a.ia[s.state().perm[0] - 1] - 1] = NAN;
  const matrix<double> b = right_hand_sides<double>(84);
  matrix<double> x = b;
  EXPECT_EQ(s.call(zeb_kiv_kiv_sym_indef_diag_fct_slv_real, 23, b, x), -1);
  // No mark of the old 2 x 2 pivots may survive, or the solve after the failure would read them as
  // pairs.
  EXPECT_GT(std::ranges::min(s.factor().pivots), 0);
  s.param(ZEB_KIV_CHECK_VALUES) = 1;
  EXPECT_EQ(s.call(zeb_kiv_kiv_sym_indef_diag_fct_slv_real, 23, b, x), ZEB_KIV_NAN);
  // A solve alone does not look at the matrix values, so neither the NaN nor the check for it
  // makes phase 33 fail.
  EXPECT_EQ(s.call(zeb_kiv_kiv_sym_indef_diag_fct_slv_real, 33, b, x), 0);
  EXPECT_EQ(s.run(22), ZEB_KIV_BAD_PIVOT);
}

TEST(fused_frame, a_huge_complex_pivot_divides_without_overflow) {
  csr_matrix<complex> a{1, 1, 1};
  // The square of this pivot's magnitude is 2e320, beyond the largest double of about 1.8e308, so
  // a division that forms it would not return 1.
  a.append(0, {1e160, 1e160});
  a.end_row();
  solver<complex> s(6, a, {{ZEB_KIV_FACTOR_PATH, ZEB_KIV_FACTOR_FUSED}});
  ASSERT_EQ((s.a.a.clear(), s.run(11)), 0) << "without values nothing is scaled";
  s.set_matrix(a);
  for (const int route : {ZEB_KIV_SOLVE_FUSED, ZEB_KIV_SOLVE_CHUNKS}) {
    complex b = a.a[0], x;
    EXPECT_EQ(s.set({{ZEB_KIV_SOLVE_PATH, route}}).run(23, &b, &x, 1), 0);
    EXPECT_EQ(x, 1.0);
  }
}

TEST(fused_frame, scaling_without_matching_leaves_b_unscaled) {
  const csr_matrix<> whole = unbalanced<double>(-2, small, 3, 0);
  fused_solver<double> s(-2, whole);
  const matrix<double> b = right_hand_sides<double>(84);
  matrix<double> scaled = b;
  // Without matching the routines leave b as it is but still scale x. The test multiplies b by the
  // row half of the scale factors itself, and x must then solve the system with the original b.
  scaled.fill([&](int i, int) { return b(i, 0) * s.state().scale[84 + i]; });
  s.state().control[direct_solver::control_entry::matched] = 0;
  for (const auto routine :
       {zeb_kiv_kiv_sym_indef_diag_fct_slv_real, zeb_kiv_kiv_slv_nrhs_seq_real}) {
    EXPECT_LE(backward_error(whole, s.solution(routine, 33, scaled), b), accurate);
  }
}

TEST(fused_frame, chunks_without_columns_or_without_a_system_run_no_kernel) {
  fused_solver<complex> s(13, matrix_of_type<complex>(13, small));
  s.solution(zeb_kiv_kiv_slv_nrhs_par_cmplx, 33, right_hand_sides<complex>(84, 0));
  s.param(ZEB_KIV_SYSTEM) = 3;
  const matrix<complex> b = right_hand_sides<complex>(84);
  // With no such system there is nothing to solve, yet x starts out as NaN and must end up as a
  // copy of b.
  EXPECT_TRUE(same(s.solution(zeb_kiv_kiv_slv_nrhs_par_cmplx, 33, b), b));
}

TEST(fused_frame, message_level_1_prints_the_lines_of_the_phase) {
  const csr_matrix<complex> whole = matrix_of_type<complex>(13, grid{24, 24, 24});
  fused_solver<complex> s(13, whole);
  // The count must exceed 32 bits, or the printed line could not show that the whole number is
  // kept.
  ASSERT_GT(s.report().operations, INT32_MAX);
  const matrix<complex> b = right_hand_sides<complex>(whole.rows);
  const auto printed = [&](fused_routine<complex> routine, int phase, int level) {
    s.message_level = level;
    testing::internal::CaptureStdout();
    s.solution(routine, phase, b);
    // Times differ from run to run, so each number with seven decimals becomes "t". The operation
    // count has no decimal point and is compared digit by digit.
    return std::regex_replace(testing::internal::GetCapturedStdout(), std::regex(R"(\d+\.\d{7})"),
                              "t");
  };
  const std::string factor = "Numerical factorization time           : t sec \n",
                    solve = "Forward and Backward substitution time : t sec",
                    total = "Total time                             : t sec \n",
                    flops = "Vortane FLOPS                      : " +
                            std::to_string(s.report().operations) + "\n";
  EXPECT_EQ(printed(zeb_kiv_kiv_unsym_fct_slv_cmplx, 23, 1),
            factor + solve + " \n" + total + flops);
  EXPECT_EQ(printed(zeb_kiv_kiv_unsym_fct_slv_cmplx, 33, 1), solve + " \n" + total);
  // A partial phase prints only the total, and the chunk solve below prints two empty lines and
  // its solve time without a line end.
  EXPECT_EQ(printed(zeb_kiv_kiv_unsym_fct_slv_cmplx, 331, 1), total);
  EXPECT_EQ(printed(zeb_kiv_kiv_unsym_fct_slv_cmplx, 33, 2), "");
  EXPECT_EQ(printed(zeb_kiv_kiv_slv_nrhs_seq_cmplx, 33, 1), "\n\n" + solve);
}

}  // namespace
}  // namespace zeb::test
