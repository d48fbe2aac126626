/// The layer's residual product, refinement and CGS, with solves of the test's own.

#include <functional>

#include "tests/direct_solver/solver.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/cgs.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"

namespace {

// Runs the sparse product, the iterative refinement and the CGS iteration without a real
// factorization behind them. The solve functions defined here forward to two global hooks, which
// the cases set in their constructors so that the answer of a solve is known beforehand: ones for
// refinement, a quarter of the right-hand side for CGS. A hook must be set before the code under
// test runs, and it points into the case that set it last. Expected values come from a plain
// product over the whole matrix, whatever form the layer is given.
std::function<void()> on_correction;
std::function<void(void* result, void* rhs)> on_solve;

}  // namespace

// The comma runs the hook and then yields 7. Refinement is still expected to return 0, so this
// value must not leak into its result. An empty hook would throw inside a noexcept function and
// end the process.
ZEB_API int zeb_kiv_kiv_solving(zeb_kiv_context*) noexcept { return on_correction(), 7; }
ZEB_API int zeb_kiv_sp_kiv_solving(zeb_kiv_context*) noexcept { return on_correction(), 7; }
ZEB_DEFINE_LONG(ZEB_KIV_PLAIN_SOLVE(zeb_kiv_solve_vortane), on_solve(result, rhs))
ZEB_DEFINE_LONG(ZEB_KIV_PLAIN_SOLVE(zeb_kiv_sp_solve_vortane), on_solve(result, rhs))

namespace zeb::test {
namespace {

using namespace direct_solver;

/// op(A) x, with `trans` 1 for the transpose and 2 for the adjoint.
template <class T>
matrix<T> product(const csr_matrix<T>& a, int trans, const matrix<T>& x) {
  // The result takes its row count from x, so A has to be square. It starts at zero because
  // entries are added to it in either direction.
  matrix<T> y(x.rows(), x.columns(), T{0}, 0);
  for (int i = 0; i < a.rows; ++i) {
    // With `trans` 0 an entry v at (2, 5) adds v * x(5, k) to y(2, k); otherwise it adds v * x(2,
    // k), with v conjugated for 2, to y(5, k).
    a.for_each_in_row(i, [&](int j, T value) {
      for (int k = 0; k < x.columns(); ++k) {
        (trans == 0 ? y(i, k) : y(j, k)) +=
            conjugate_if(trans == 2, value) * x(trans == 0 ? j : i, k);
      }
    });
  }
  return y;
}

template <class T>
csr_matrix<T> stored_part(int type, const csr_matrix<T>& whole) {
  // The types that are not unsymmetric are handed over as their upper triangle, so the product has
  // to supply the mirrored entries itself.
  return is_unsymmetric(type) ? whole : upper_triangle(whole);
}

ZEB_TYPED_SUITE(improvement, all_types);

TYPED_TEST(improvement, product_serves_every_type_system_and_storage) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> whole = matrix_of_type<T>(type, grid{4, 3});
    // The grid gives 12 unknowns, which blocks of 3 divide evenly. Both block sizes are tried with
    // either index base.
    for (const auto& [size, zero_based] : {std::pair{1, 0}, {1, 1}, {3, 0}, {3, 1}}) {
      csr_matrix<T> a = in_blocks(stored_part(type, whole), size, zero_based == 1);
      const csr_matrix<T> before = a;
      for (const int trans : {0, 1, 2}) {
        for (const auto& [columns, option] : {std::pair{1, 0}, {1, 1}, {3, 0}}) {
          const matrix<T> x = right_hand_sides<T>(12, columns);
          // Starting from NaN shows whether the product overwrites y: an element that is skipped
          // or merely added to stays NaN and fails the comparison.
          matrix<T> y(12, columns, not_a_number<T>, 0);
          const int options[3] = {0, 0, option};
          amuxy(trans, a.rows, columns, type, zero_based, options, a.ia.data(), a.ja.data(),
                a.a.data(), x.data(), y.data(), nullptr, size);
          EXPECT_TRUE(close(y, product(whole, trans, x), 8))
              << describe(type, size, zero_based, trans, columns);
        }
      }
      // The index arrays go in through mutable pointers, so they have to come back as they were
      // after all the calls.
      EXPECT_EQ(std::tie(a.ia, a.ja), std::tie(before.ia, before.ja));
    }
  }
}

/// A context for two columns, whose corrections are all ones.
template <class T>
struct refinement_case : solver_context<T> {
  // The context only borrows pointers into the members, which exist by the time this body runs.
  // The case must therefore not be copied or moved, nor its arrays resized.
  refinement_case(int type, csr_matrix<T> stored) : a(std::move(stored)) {
    this->params = entries.data();
    this->mtype = type;
    this->unsymmetric = has_u_of(type);
    this->n = this->row_count = 12;
    this->row_last = 11;
    this->nrhs = 2;
    this->ia = a.ia.data();
    this->ja = a.ja.data();
    this->matrix_values = a.a.data();
    this->rhs = b.data();
    this->sol = x.data();
    this->work_rhs = work.data();
    // Reads `rhs` and `sol` at the time of the call, not `b` and `x`, because the layer redirects
    // both pointers to its residual and correction while it solves. Columns lie one after another:
    // row 3 of column 1 is element 15.
    on_correction = [this] {
      residuals.push_back(
          matrix<T>(12, 2).fill([&](int i, int j) { return this->rhs[i + 12 * j]; }));
      std::fill_n(this->sol, 24, T{1});
    };
  }

  int run(int steps) {
    entries[ZEB_KIV_MOST_STEPS] = steps;
    return kiv_refinement<T>(this);
  }

  csr_matrix<T> a;
  solver_params entries = {};
  matrix<T> b = right_hand_sides<T>(12, 2, 1), x = right_hand_sides<T>(12, 2, 2),
            work{12, 2, T{}, 0};
  std::vector<matrix<T>> residuals;
};

template <class T>
matrix<T> minus(matrix<T> a, const matrix<T>& b) {
  // Works in place on the copy in `a`; each new element needs only its own old value, so the order
  // of the fill does not matter.
  return a.fill([&](int i, int j) { return a(i, j) - b(i, j); });
}

TYPED_TEST(improvement, refinement_subtracts_the_correction_of_each_residual) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> whole = matrix_of_type<T>(type, grid{4, 3});
    for (const int base : {0, 1}) {
      csr_matrix<T> stored = stored_part(type, whole);
      // The indices start out one-based, so base 0 shifts them by -1 and base 1 leaves them alone.
      // The case passes no base to the context; only the arrays tell it.
      for (int& start : stored.ia) start += base - 1;
      for (int& column : stored.ja) column += base - 1;
      // Any code but 0 and 1 is the transpose.
      for (const auto& [system, trans] : {std::pair{0, 0}, {1, 2}, {2, 1}, {3, 1}}) {
        SCOPED_TRACE(describe(type, "base", base, "system", system));
        refinement_case<T> c(type, stored);
        matrix<T> x = c.x;
        c.entries[ZEB_KIV_SYSTEM] = system;
        // A leftover value, which the run has to reset to 0.
        c.entries[39] = 5;
        EXPECT_EQ(c.run(2), 0);
        ASSERT_EQ(c.residuals.size(), 2);
        // The residual is op(A) x - b, so a correction is subtracted. With ones as corrections the
        // second residual belongs to x - 1, and the final solution is the start minus 2.
        for (const matrix<T>& residual : c.residuals) {
          EXPECT_TRUE(close(residual, minus(product(whole, trans, x), c.b), 8));
          x = minus(x, matrix<T>(12, 2, T{1}));
        }
        EXPECT_TRUE(same(c.x, x));
        EXPECT_TRUE(same(c.work, x));
        EXPECT_EQ(std::pair(c.entries[ZEB_KIV_STEPS_DONE], c.entries[39]), std::pair(2, 0));
        // The redirected pointers must be back on the caller's arrays when refinement returns.
        EXPECT_EQ(std::pair(c.rhs, c.sol), std::pair(c.b.data(), c.x.data()));
      }
    }
  }
}

TEST(refinement, stops_when_its_limit_is_lowered_and_counts_its_memory) {
  const csr_matrix<double> whole = matrix_of_type<double>(11, grid{4, 3});
  // Repeats the run with one memory request refused at a time; the 2 at the end is the number of
  // requests. A refusal must give -2, no finished step and no memory still counted.
  EXPECT_EQ(refusing_each_request([&](const core_watch& watch) {
              refinement_case<double> c(11, whole);
              c.double_scratch = 1;
              // Replaces the hook that the constructor set. The third call lowers the limit from
              // 10 to 0, so three steps are counted only if the limit is read anew in each step.
              // With `double_scratch` the correction has 48 elements instead of 24.
              on_correction = [&, calls = 0]() mutable {
                std::fill_n(c.sol, 48, 0);
                if (++calls == 3) c.entries[ZEB_KIV_MOST_STEPS] = 0;
              };
              const int status = c.run(10);
              EXPECT_EQ(status, watch.has_refused() ? -2 : 0);
              EXPECT_EQ(c.entries[ZEB_KIV_STEPS_DONE], status == 0 ? 3 : 0);
              EXPECT_EQ(c.mem_current, 0);
              EXPECT_TRUE(status != 0 || c.mem_peak == 2 * 49 * 8);
            }),
            2);
}

TEST(refinement, keeps_to_the_rows_and_the_part_that_it_holds) {
  const csr_matrix<double> whole = matrix_of_type<double>(11, grid{4, 3});
  // The defaulted second parameter lets one function choose entries by row and column, and rows
  // alone.
  const auto is_held = [](int row, int = 0) { return row >= 5 && row <= 8; };
  refinement_case<double> c(11, part_of(whole, is_held));
  c.vbsr_flag = 1;
  // Deliberately differs from `node_n`: the 12 rows must be taken from there when `vbsr_flag` is
  // set.
  c.n = 2;
  c.node_n = 12;
  c.node_row_count = 4;
  c.node_row_first = 5;
  c.node_row_last = 8;
  // The row starts handed over begin with the first held row, so element 0 belongs to row 5.
  c.ia += 5;
  // Taken before the run, which changes c.x. Rows outside 5 to 8 must end up with a residual of 0.
  const matrix<double> ax = product(c.a, 0, c.x), b = c.b;
  c.run(1);
  EXPECT_TRUE(
      close(c.residuals[0],
            matrix(ax).fill([&](int i, int j) { return is_held(i) ? ax(i, j) - b(i, j) : 0; }), 8));

  const matrix<double> x = c.x;
  // With a part index of 1 the residual is A x without b, and the solution stays as it is although
  // a correction was written.
  c.part_index = 1;
  c.run(1);
  EXPECT_TRUE(close(c.residuals[1], product(c.a, 0, x), 8));
  EXPECT_TRUE(same(c.x, x));
}

/// The iteration for two columns with a factor that is 4 I: the layer's for complex types, and for
/// real ones the same loop over the layer's steps.
template <class T>
struct cgs_case {
  using R = real_t<T>;

  explicit cgs_case(csr_matrix<T> matrix) : a(std::move(matrix)) {
    control[control_entry::reals] = reals_in<T>;
    control[control_entry::type] = is_complex<T> ? 13 : 11;
    control[control_entry::threads] = 2;
    control[control_entry::cgs_bound] = 1000;
    control[control_entry::cgs_limit] = control[control_entry::cgs_stagnation] = 50;
    // Dividing by 4 is the solve with 4 I. `solves` is raised before it is compared, so a
    // `failing_solve` of 0 matches no call, and 1 fails the first.
    on_solve = [this](void* result, void* rhs) {
      for (int i = 0; i < 24; ++i) static_cast<T*>(result)[i] = static_cast<T*>(rhs)[i] / R{4};
      control[control_entry::status] = ++solves == failing_solve;
    };
  }

  /// The error, `cgs_failed` and `status`.
  std::tuple<int, int, int> run(offset surplus = 0) {
    const offset length = cgs_work_length(control.data(), 12, 2) + surplus;
    // Filled with NaN so that work space read before it is written spoils the result.
    std::vector<R> work(length, NAN);
    const R tolerance = 50 * epsilon<T>;
    // Tests change x after construction, so the copy is renewed for each run.
    shadow = x;
    int error = 99;
    if constexpr (is_complex<T>) {
      double real_params[13] = {};
      real_params[12] = tolerance;
      void* const none = nullptr;
      overloads<ZEB_KIV_PRECISIONS(c_pre_cgs_vortane)>{}(
          12, 2, a.a.data(), a.ia.data(), a.ja.data(), shadow.data(), x.data(), none, none, none,
          none, none, none, none, none, none, none, none, none, &error, control.data(), real_params,
          none, work.data(), length, &iteration, 1, none, none, none, none, none, none, none);
    } else {
      // This path receives no work length, which is why only complex types can be tested with a
      // wrong one.
      const cgs_steps<T> steps{member_for<T, ZEB_KIV_PRECISIONS(cgs_i)>,
                               member_for<T, ZEB_KIV_PRECISIONS(cgs_a)>,
                               member_for<T, ZEB_KIV_PRECISIONS(cgs_b)>};
      cgs_iteration(
          cgs_problem<T>{12, 2, a.a.data(), a.ia.data(), a.ja.data(), shadow.data(), x.data(),
                         control.data(), tolerance, work.data(), &error, &iteration},
          steps, on_solve)
          .run();
    }
    return {error, control[control_entry::cgs_failed], control[control_entry::status]};
  }

  csr_matrix<T> a;
  solver_control control = {};
  matrix<T> x = right_hand_sides<T>(12, 2), shadow = x;
  int iteration = -1, solves = 0, failing_solve = 0;
};

TYPED_TEST(improvement, cgs_converges_beside_a_zero_column_and_on_an_exact_solution) {
  using T = TypeParam;
  const csr_matrix<T> general = matrix_of_type<T>(is_complex<T> ? 13 : 11, grid{4, 3});
  csr_matrix<T> same_as_factor = part_of(general, std::equal_to());
  same_as_factor.a.assign(12, T{4});
  for (const csr_matrix<T>& a : {general, same_as_factor}) {
    cgs_case<T> c(a);
    // On entry x must already hold the factor's solution of b, hence b = 4 x below. For the matrix
    // equal to the factor that start is exact, and column 0 is zero throughout.
    c.x.fill([&](int i, int j) { return j == 0 ? T{0} : c.x(i, j); });
    const matrix<T> b = matrix(c.x).fill([&](int i, int j) { return T{4} * c.x(i, j); });
    EXPECT_EQ(c.run(), std::tuple(0, 0, 0));
    EXPECT_TRUE(close(product(a, 0, c.x), b, 100));
    // Two solves for each iteration, less one at the end: an iteration count of 3 means 5 solves.
    EXPECT_EQ(c.solves, 2 * c.iteration - 1);
    EXPECT_EQ(static_cast<bool>(same(c.shadow, c.x)), is_complex<T> || a.entries() == 12);
  }
}

TYPED_TEST(improvement, cgs_tells_why_it_gave_up) {
  using T = TypeParam;
  const csr_matrix<T> a = matrix_of_type<T>(is_complex<T> ? 13 : 11, grid{4, 3});
  for (const auto& [entry, value, error] :
       {std::tuple<int, int, int>{control_entry::cgs_bound, 0, -1},
        {control_entry::cgs_stagnation, 1, -2},
        {control_entry::cgs_limit, 1, -3}}) {
    cgs_case<T> c(a);
    c.control[entry] = value;
    EXPECT_EQ(c.run(), std::tuple(error, 1, 0));
    EXPECT_EQ(c.iteration, 1);
  }
  // The hook reports 1 for a failed solve, which must come out as status -3 with `error` still 0,
  // whichever of the two solves in an iteration fails.
  for (const int failing_solve : {1, 2}) {
    cgs_case<T> c(a);
    c.failing_solve = failing_solve;
    EXPECT_EQ(c.run(), std::tuple(0, 1, -3));
  }
  // The second column converges, and must not hide the first.
  cgs_case<T> c(a);
  c.x(3, 0) = not_a_number<T>;
  EXPECT_EQ(std::get<1>(c.run()), 1);
  if (is_complex<T>) {
    EXPECT_EQ(cgs_case<T>(a).run(1), std::tuple(-4, 1, -2));
  }
}

TEST(cgs, steps_report_their_breakdowns) {
  // One row and one column. `first` and `second` are the errors expected from the two steps: a
  // previous rho of 0 gives 1, a tiny residual 2 and then 4, a zero v gives 3. All zeros is a
  // finished column, not a breakdown.
  struct {
    double r, v, rho_prev;
    int first, second;
  } const cases[] = {
      {1, 1, 1, 0, 0}, {1, 1, 0, 1, 0}, {1e-50, 1, 1, 2, 4}, {1, 0, 1, 0, 3}, {0, 0, 0, 0, 0}};
  for (const auto& c : cases) {
    const int one = 1;
    const double shadow = 1;
    double x = 0, q = 0, p = 0, v = c.v, scalars[7] = {0, c.rho_prev};
    int error = 9, iteration = 1;
    zeb_kiv_cgs_a(&one, &one, &c.r, &x, &q, &p, &v, &shadow, &error, &iteration, scalars);
    EXPECT_EQ(std::pair(error, iteration), std::pair(c.first, 2));
    zeb_kiv_cgs_b(&one, &one, &c.r, &x, &q, &p, &v, &shadow, &error, &iteration, scalars);
    // The second step sets `error` afresh: in the second case it turns the 1 of the first step
    // into 0. After an error x stays untouched.
    EXPECT_EQ(error, c.second);
    EXPECT_EQ(x, error == 0 ? c.r : 0);
  }
}

}  // namespace
}  // namespace zeb::test
