/// The threaded solve through its dispatcher, on factors built by hand, and through the entry.

#include "zeb/direct_solver/threaded_solve.h"

#include <atomic>
#include <set>

#include "tests/direct_solver/hand_factor.hpp"
#include "tests/direct_solver/solver.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dirty_memory.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/direct_solver/names.hpp"

namespace {

/// A kernel's operation, or its triangle, and the width of the supernode.
zeb::test::call_log<std::pair<char, int>> kernel_calls;
// Atomic, since a solve on several threads may count from more than one of them. Tests set it to
// zero just before a solve and then ask only whether it is above zero.
std::atomic<int> tree_queries = 0;

}  // namespace

// Defines the two kernels under their exported names, so that calls from the solver land here
// first, are logged and then go on to the library's own code with the same arguments. Products log
// N, T or C with their column count, triangles log L or U with their order. The letters never
// overlap, so one log serves both kernels.
#define ZEB_RECORD_KERNELS(p, T)                                                               \
  ZEB_API ZEB_GEMV(zeb_blas_x##p##gemv, T, double) noexcept {                                  \
    kernel_calls.add({*trans, *n});                                                            \
    ZEB_CORES_OWN(zeb_blas_x##p##gemv)(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);    \
  }                                                                                            \
  ZEB_API ZEB_TRMM(zeb_blas_x##p##trsm, T, double) noexcept {                                  \
    kernel_calls.add({*uplo, *m});                                                             \
    ZEB_CORES_OWN(zeb_blas_x##p##trsm)(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb); \
  }
// Only these two precisions are logged, so least_widths can be asked for double and
// zeb_complex_double and for no other type.
ZEB_RECORD_KERNELS(d, double)
ZEB_RECORD_KERNELS(z, zeb_complex_double)

ZEB_API int zeb_kiv_get_ddist_bounds(int* first, int* last, const int* ddist, const int* first_leaf,
                                     const int* parts, const int* level,
                                     const int* levels) noexcept {
  // Counted before forwarding, and the bounds come back unchanged, so the count does not disturb
  // the solve.
  ++tree_queries;
  return ZEB_CORES_OWN(zeb_kiv_get_ddist_bounds)(first, last, ddist, first_leaf, parts, level,
                                                 levels);
}

namespace zeb::test {
namespace {

using namespace direct_solver;
namespace entry = control_entry;

/// A factor whose caller has its blocks in the reverse order, and its rows scaled by powers of two.
/// For L U all but the last rows are matched too.
template <class T>
class dispatched : public hand_factor<T> {
  using R = real_t<T>;

 public:
  // Builds the caller's side of the factor: the block order, the row order, the matching and the
  // scaling, and then the control words. Tests change single words later, and a changed word stays
  // for every following run of the same object.
  explicit dispatched(const factor_plan& wanted) : hand_factor<T>(wanted) {
    const factor_layout blocks = this->layout();
    const int count = this->nrows;
    for (int i = 0; i < this->n; ++i) {
      // With three blocks of two rows perm_ becomes 3, 2, 1 and rows_ becomes 4, 5, 2, 3, 0, 1:
      // the blocks are reversed, but the rows inside a block keep their order. rows_ counts from 0
      // and maps a factor row to the caller's row, while perm_ and callers_starts_ count from 1.
      perm_.push_back(this->n - i);
      callers_starts_.push_back(callers_starts_.back() + blocks.rows_in(this->n - i));
      const int first = count - blocks.first_row_of(i + 2);
      for (int k = 0; k < blocks.rows_in(i + 1); ++k) rows_.push_back(first + k);
    }
    for (int row = 0; row < count; ++row) {
      const bool is_matched = is_unsymmetric(this->type) && row >= count / 2;
      // For an unsymmetric type the rows from count / 2 on form one cycle and the earlier ones
      // stay put: six rows give 1, 2, 3, 5, 6, 4. A cycle of three or more differs from its
      // inverse, so a permutation applied the wrong way round shows up. Other types get the
      // identity.
      match_perm_.push_back(1 + (!is_matched ? row : row + 1 < count ? row + 1 : count / 2));
    }
    for (int k = 0; k < 2 * count; ++k) {
      // The remainder binds before the shift, so the factors are 1, 2 and 4, which multiply and
      // divide without rounding. The first half scales columns, the second rows. For four rows a
      // symmetric type gets 1, 2, 4, 1 in both halves, an unsymmetric one 1, 1, 2, 2 and then 4,
      // 4, 1, 1, so that mixing up the halves changes the result.
      scale_.push_back(static_cast<R>(1 << (is_unsymmetric(this->type) ? k / 2 : k % count) % 3));
    }

    solver_control& c = this->control;
    c[entry::n] = this->n;
    c[entry::reals] = reals_in<T>;
    c[entry::type] = this->type;
    c[entry::threads] = 8;
    // The panel height is given in blocks, hence the division: a panel of 12 rows with blocks of 3
    // counts as 4.
    c[entry::panel_height] = this->tallest_panel / this->block_size;
    c[entry::nsuper] = this->nsuper;
    c[entry::pivoting] = wanted.bunch_kaufman ? 3 : 2;
    c[entry::parts] = this->parts;
    c[entry::matched] = 1;
    c[entry::block_size] = this->block_size;
    c[entry::variable_blocks] = this->has_variable_blocks();
  }

  /// A right-hand side, or a solution, as the caller has it.
  matrix<T> for_caller(const matrix<T>& in_factor, bool is_solution) const {
    // Scaling and matching follow the same control word, so a test that clears it gets vectors
    // that are only permuted.
    const bool scales = this->control[entry::matched] != 0;
    // True for a vector on the row side of the matrix: the right-hand side of a plain solve, or
    // the solution of a transposed one. Only there do the matching and the second half of the
    // scaling apply.
    const bool of_the_rows = scales && is_unsymmetric(this->type) &&
                             is_solution == (this->control[entry::transpose] != 0);
    matrix<T> result = in_factor;
    for (int i = 0; i < this->nrows; ++i) {
      const int row = of_the_rows ? match_perm_[rows_[i]] - 1 : rows_[i];
      const R factor = scales ? scale_[row + of_the_rows * this->nrows] : 1;
      for (int j = 0; j < result.columns(); ++j) {
        // The solve multiplies by the scaling on the way in and again on the way out. A right-hand
        // side is therefore divided here to cancel the first, and a solution is multiplied to
        // foresee the second.
        result(row, j) = is_solution ? in_factor(i, j) * factor : in_factor(i, j) / factor;
      }
    }
    return result;
  }

  // Multiplies the known solution by the factor's matrix and carries the product to the caller's
  // order. The transpose and matched words are read at this moment, so they must be set before
  // this and expected are called.
  matrix<T> rhs(int columns) const {
    return for_caller(this->times(this->control[entry::transpose], this->solution(columns)), false);
  }
  matrix<T> expected(int columns) const { return for_caller(this->solution(columns), true); }

  /// What the destination holds afterwards.
  matrix<T> run(matrix<T> b, int mode = 0) {
    // Takes b by value, since the solve may write to it and tests go on using their own copy.
    const factor_view<T> v = this->view();
    const factor_layout& l = v.layout;
    const int columns = b.columns();
    // Starts as not-a-number, so that an entry the solve forgets to write cannot pass for a
    // result.
    matrix<T> x(this->nrows, columns, not_a_number<T>, 0);
    std::vector<T> scatter_work(this->nrows);
    this->control[entry::solve_mode] = mode;
    member_for<T, ZEB_KIV_PRECISIONS(sssslv_thr_vortane)>(
        &columns, x.data(), b.data(), perm_.data(), nullptr, l.super_start, l.index_start,
        l.row_index, l.value_start, v.factor_values, l.u_value_start, v.u_values,
        this->column_super.data(), v.pivots, v.column_pivots, this->control.data(), partial,
        scatter_work.data(), match_perm_.data(), scale_.data(), this->ddist.data(),
        this->supernode_marks.data(), l.vbsr_xlnz, l.vbsr_row_offset, l.vbsr_starts,
        callers_starts_.data());
    // With destination 1 the solution is in b, otherwise in x. Returning whichever holds it lets
    // the steps be chained, the result of one being the right-hand side of the next.
    return this->control[entry::destination] == 1 ? b : x;
  }

  // All zero asks for an ordinary solve; tests that set a kind or a row count must clear them
  // again.
  int partial[ZEB_KIV_PARTIAL_PARAMS_LENGTH] = {};

 private:
  // The leading 1 of callers_starts_ is needed before the constructor's loop, which adds each
  // block's rows to the last entry. Blocks of two rows give 1, 3, 5 and so on, ending one past the
  // last row.
  std::vector<int> perm_, rows_, match_perm_, callers_starts_{1};
  std::vector<R> scale_;
};

ZEB_TYPED_SUITE(threaded_solve, all_types);

TYPED_TEST(threaded_solve, solves_every_kind_whole_in_steps_and_split) {
  const dirty_memory dirty;
  for (factor_plan plan : factor_plans<TypeParam>()) {
    for (const int supernodes : {2, 1}) {
      // The second factor is dense.
      plan.parts = supernodes * supernodes;
      plan.supernodes_in_a_node = supernodes;
      dispatched<TypeParam> f(plan);
      for (const int trans : {0, 1, 2}) {
        SCOPED_TRACE(describe(plan, "trans", trans));
        // The column count alternates, so each transposition is solved with one column for one
        // factor and with two for the other.
        const int columns = 1 + (trans + supernodes) % 2;
        f.control[entry::transpose] = trans;
        f.control[entry::destination] = trans % 2;
        // These words are set again in every round because the split solve below leaves matched at
        // 0 and split at 1. The stale status of 9 proves that the solve writes its own.
        f.control[entry::matched] = 1;
        f.control[entry::split] = 0;
        f.control[entry::status] = 9;
        EXPECT_TRUE(same(f.run(f.rhs(columns)), f.expected(columns)));
        EXPECT_EQ(f.control[entry::status], 0);
        // The innermost run comes first: modes 1, 2 and 3 in turn must give what mode 0 gives at
        // once.
        EXPECT_TRUE(same(f.run(f.run(f.run(f.rhs(columns), 1), 2), 3), f.expected(columns)));

        // Round a complement it is the entry that makes the scalings of the steps fit.
        f.control[entry::matched] = 0;
        f.control[entry::split] = 1;
        // super_start counts from 1, so this is the number of block columns from that supernode to
        // the end: with n = 10 and a start of 8, columns 8, 9 and 10 make 3. The complement thus
        // begins at a supernode's edge.
        f.control[entry::schur_rows] = f.n + 1 - f.super_start[f.nsuper * 2 / 3];
        EXPECT_TRUE(same(f.run(f.run(f.run(f.rhs(columns), 1), 2), 3), f.expected(columns)));
        EXPECT_TRUE(f.is_intact());
      }
    }
  }
}

// The marked rows begin inside a supernode, and are the first of the caller's.
TYPED_TEST(threaded_solve, solves_for_the_marked_rows) {
  using T = TypeParam;
  for (const factor_plan& plan : factor_plans<T>()) {
    dispatched<T> f(plan);
    // super_start counts from 1, so a start of 7 with n = 10 leaves blocks 8 to 10 marked, one
    // past the start of the supernode. The assertion below holds only if that supernode has a
    // second column. As the caller's order is reversed, the marked rows are the caller's first.
    const int leading = f.super_start[f.nsuper - 2],
              marked_rows = f.nrows - f.layout().first_row_of(leading + 1);
    ASSERT_EQ(f.column_super[leading - 1], f.column_super[leading]);
    f.control[entry::destination] = 1;
    for (const int partial : {1, 2, 3}) {
      SCOPED_TRACE(describe(plan, "partial", partial));
      const auto outside_marks = [&](matrix<T> x, const auto& value_of) {
        // Keeps the marked rows of x and takes all others from value_of, which may be a function
        // or another matrix.
        return x.fill([&](int i, int j) { return i < marked_rows ? x(i, j) : value_of(i, j); });
      };
      f.control[entry::transpose] = partial - 1;
      // Cleared first, because the reference solves that follow must be ordinary ones and the last
      // round left its kind behind.
      f.partial[ZEB_KIV_PARTIAL_KIND] = f.partial[ZEB_KIV_PARTIAL_ROWS] = 0;
      const matrix<T> b = f.rhs(2);
      // Kinds 1 and 2 must treat the right-hand side outside the marks as zero, so their reference
      // is solved from such a vector. Kind 3 uses all of b.
      matrix<T> whole = f.run(partial == 3 ? b : outside_marks(b, [](int, int) { return T{0}; }));
      const matrix<T> backward = f.run(b, 3);

      f.partial[ZEB_KIV_PARTIAL_KIND] = partial;
      f.partial[ZEB_KIV_PARTIAL_ROWS] = f.n - leading;
      // The input is the full b each time. Kind 2 returns the whole solution; kinds 1 and 3 write
      // only the marked rows, and since the destination is b, the other rows must still hold their
      // input.
      EXPECT_TRUE(same(f.run(b), partial == 2 ? whole : outside_marks(whole, b)));
      // The input of a backward step is no right-hand side, and is taken whole.
      EXPECT_TRUE(partial != 2 || same(f.run(b, 3), backward));
    }
  }
}

TYPED_TEST(threaded_solve, leaves_b_alone_when_memory_is_refused) {
  using T = TypeParam;
  dispatched<T> f({is_complex<T> ? 13 : 11, false, block_storage::fixed});
  f.control[entry::destination] = 1;
  const matrix<T> b = f.rhs(1);
  EXPECT_EQ(refusing_each_request([&](const core_watch& watch) {
              // The same object serves every round, so the failure of the round before has to be
              // wiped. A refusal must give status 1 and failed -1 and leave b as it was; a round
              // without one must solve.
              f.control[entry::failed] = 0;
              const matrix<T> result = f.run(b);
              EXPECT_TRUE(same(result, watch.has_refused() ? b : f.expected(1)));
              EXPECT_EQ(f.control[entry::status], watch.has_refused());
              EXPECT_EQ(f.control[entry::failed], -watch.has_refused());
            }),
            3);
}

TEST(threaded_solve, an_unknown_type_or_mode_solves_nothing) {
  dispatched<double> f({2});
  // Without scaling, what comes back can be compared with b itself.
  f.control[entry::matched] = 0;
  const matrix<double> b = f.rhs(1);
  EXPECT_TRUE(same(f.run(b, 4), b));
  // Neither number is a type that a real factor can be solved for here, and the status still has
  // to be 0.
  for (const int type : {1, 4}) {
    f.control[entry::type] = type;
    EXPECT_TRUE(same(f.run(b), b));
    EXPECT_EQ(f.control[entry::status], 0);
  }
}

/// The least width at which each kernel is called: products N and T, triangles L and U; 0 for
/// never.
template <class T>
std::array<int, 4> least_widths(int type, int trans) {
  std::set<std::pair<char, int>> calls;
  dispatched<T> f({.type = type, .supernodes_in_a_node = 6});
  f.control[entry::transpose] = trans;
  for (const auto& call : kernel_calls.during([&] { f.run(f.rhs(1)); })) calls.insert(call);
  std::array<int, 4> widths = {};
  for (int k = 0; k < 4; ++k) {
    // The set is sorted by letter and then by width, so the first entry from width 0 on has the
    // least width. If the letter was not logged, the search stops at a later letter or at the end,
    // hence the check. With (N, 5), (N, 7) and (T, 10), L finds (N, 5) and stays 0.
    const auto first = calls.lower_bound({"NTLU"[k], 0});
    if (first != calls.end() && first->first == "NTLU"[k]) widths[k] = first->second;
  }
  // A conjugate transposed product must never reach the kernel, whatever the type.
  EXPECT_EQ(std::ranges::count(calls, 'C', &std::pair<char, int>::first), 0);
  return widths;
}

TEST(threaded_solve, calls_the_kernels_from_their_widths_on) {
  using widths = std::array<int, 4>;
  using Z = zeb_complex_double;
  // Each list is in the order N, T, L, U. For the real type 11, for example, N is called from
  // width 5, T from 10 and both triangles from 20.
  EXPECT_EQ(least_widths<double>(2, 0), (widths{5, 5, 0, 0}));
  EXPECT_EQ(least_widths<double>(11, 0), (widths{5, 10, 20, 20}));
  EXPECT_EQ(least_widths<double>(11, 2), (widths{0, 5, 0, 0}));
  EXPECT_EQ(least_widths<Z>(13, 0), (widths{5, 10, 0, 0}));
  EXPECT_EQ(least_widths<Z>(13, 2), (widths{0, 0, 0, 0}));
  EXPECT_EQ(least_widths<Z>(4, 2), (widths{5, 0, 0, 0}));
  EXPECT_EQ(least_widths<Z>(-4, 1), (widths{0, 5, 0, 0}));
  EXPECT_EQ(least_widths<Z>(6, 2), (widths{0, 0, 0, 0}));
}

TEST(threaded_solve, distributes_only_a_whole_solve_of_one_column_on_enough_threads) {
  dispatched<double> f({.type = -2, .bunch_kaufman = true, .supernodes_in_a_node = 40});
  // A smaller factor would be kept from distribution by its size alone, and the cases below would
  // say nothing about their words.
  ASSERT_GE(f.n, 2000);
  // Checks the solution on either route as well, since falling back must not change the answer.
  const auto is_distributed = [&](int columns = 1) {
    tree_queries = 0;
    EXPECT_TRUE(same(f.run(f.rhs(columns)), f.expected(columns)));
    return tree_queries > 0;
  };
  EXPECT_TRUE(is_distributed());
  EXPECT_FALSE(is_distributed(2));
  // One word at a time is changed from a state that is distributed, so each is shown to be enough
  // by itself. Three threads are too few; the test of the whole route below is distributed with
  // four.
  for (const auto& [word, value] : {std::pair{&f.control[entry::threads], 3},
                                    {&f.control[entry::split], 1},
                                    {&f.control[55], 1},
                                    {&f.control[90], 2},
                                    {&f.partial[ZEB_KIV_PARTIAL_ROWS], 1},
                                    {&f.partial[ZEB_KIV_PARTIAL_KIND], 3}}) {
    // The old value is put back after the check, so that the next word is tested alone.
    const int before = std::exchange(*word, value);
    EXPECT_FALSE(is_distributed());
    *word = before;
  }
}

TEST(threaded_route, a_real_matrix_is_distributed_from_2000_rows_on) {
  const thread_override count(4);
  for (const int order : {1999, 2000}) {
    const csr_matrix<double> a = matrix_of_type<double>(11, grid{order});
    // Marked rows that a solve does not ask for must not keep it on one thread.
    solver<double> s(11, a, {{ZEB_KIV_PARTIAL, 1}});
    ASSERT_EQ(s.mark({7}).run(12), 0);
    // Reset after the analysis and factorisation, so that only queries from the solve count.
    tree_queries = 0;
    EXPECT_LT(s.set({{ZEB_KIV_PARTIAL, 0}}).error_of(33, a), 1e-15);
    // Both orders take the threaded route; only the distribution within it depends on the size.
    EXPECT_EQ(s.report().solve_route, ZEB_KIV_SOLVE_THREADED);
    EXPECT_EQ(tree_queries > 0, order == 2000);
  }
}

/// The triangle of L U, D and a Bunch-Kaufman kernel each divide, by a pivot or by its conjugate.
template <class R>
void expect_division_by_itself(R size) {
  using T = std::complex<R>;
  // The matrix is the single entry size + size i, so the answer is one division. System 1 solves
  // with the conjugate, and its right-hand side is conjugated too, so every case must give exactly
  // 1.
  csr_matrix<T> a = grid_matrix<T>(grid{1}, 1);
  a.a[0] = {size, size};
  for (const auto& [type, pivoting] : {std::pair{13, 0}, {6, 0}, {6, 1}}) {
    for (const int system : {0, 1, 2}) {
      SCOPED_TRACE(describe("size", size, "type", type, "pivoting", pivoting, "system", system));
      solver<T> s(type, a, {{ZEB_KIV_PIVOTING, pivoting}, {ZEB_KIV_SYSTEM, system}});
      // x begins as b, which is far from 1, so a solve that writes nothing fails.
      matrix<T> b(1, 1, T{size, system == 1 ? -size : size}, 0), x = b;
      EXPECT_EQ(s.set({{ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_THREADED}}).run(13, b, x), 0);
      EXPECT_EQ(s.report().solve_route, ZEB_KIV_SOLVE_THREADED);
      EXPECT_EQ(x(0, 0), T{1});
    }
  }
}

TEST(threaded_route, divides_by_pivots_whose_squares_leave_the_range) {
  // In float 1e20 squared overflows and 1e-23 squared becomes zero; 1e160 and 1e-170 do the same
  // in double. A division by way of the plain squared modulus would fail on each of them.
  for (const float size : {1e20f, 1e-23f}) expect_division_by_itself(size);
  for (const double size : {1e160, 1e-170}) expect_division_by_itself(size);
}

}  // namespace
}  // namespace zeb::test
