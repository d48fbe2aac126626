/// The factorization in memory, through the solver's entry: the factor, and what is read from it.

#include <numbers>

#include "tests/direct_solver/factor_check.hpp"
#include "tests/support/application.hpp"
#include "tests/support/instruction_sets.hpp"

namespace zeb::test {
namespace {

using direct_solver::is_indefinite;
using direct_solver::is_positive_definite;
using direct_solver::is_unsymmetric;

constexpr int queue = ZEB_KIV_FACTOR_TASK_QUEUE, many_core = ZEB_KIV_FACTOR_MANY_CORE;
constexpr int by_context = ZEB_KIV_FACTOR_CONTEXT, path = ZEB_KIV_FACTOR_PATH;
constexpr std::pair<int, int> narrow = {ZEB_KIV_PANEL_WIDTH, 12};

// With more than one block, only the by_context route is left out. A setting of 0 suits each
// route, and any other setting binds unsymmetric types to by_context. So type 11 with -100 is
// tried on that route alone, while type -2 with -100 is tried on all.
bool serves(int route, int type, int blocks) {
  if (blocks > 1) return route != by_context;
  return blocks == 0 || !is_unsymmetric(type) || route == by_context;
}

// Runs phase 12 and judges the factor by multiplying it out again. The route taken is compared
// with the one asked for, so a quiet change of route cannot pass. The ASSERT lines return from
// this helper only, and the caller goes on with its next combination.
template <class T>
void expect_factor(solver<T>& s, const csr_matrix<T>& whole) {
  ASSERT_EQ(s.run(12), 0);
  EXPECT_EQ(s.report().factor_route, s.parameters[path]);
  // A replaced pivot makes the factor that of a slightly different matrix, and the product below
  // could not be held against whole.
  ASSERT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
  const multiplied_factor<T> factor(s);
  EXPECT_TRUE(factor.equals(whole));
  expect_pivots_of_its_kind(s, factor);
}

/// By Gauss and Jordan, with row pivots.
template <class T>
matrix<T> inverse_of(matrix<T> a) {
  // Reduces the copy a to the identity while inverse takes the same row steps. For the rows (0, 1)
  // and (2, 0) the first step picks row 1, with column = {2, 0}, and the result has the rows (0,
  // 0.5) and (1, 0). The matrix must be regular, as the pivot is a divisor.
  const int n = a.rows();
  matrix<T> inverse(n, n, T{}, 0);
  inverse.fill([](int i, int j) { return number<T>(i == j); });
  for (int k = 0; k < n; ++k) {
    int p = k;
    for (int i = k; i < n; ++i) p = std::abs(a(i, k)) > std::abs(a(p, k)) ? i : p;
    std::swap(a(k, k), a(p, k));
    // The loop below overwrites column k of a, so the multipliers are copied first, in the order
    // they have after the row exchange. The second swap undoes the first because the loop
    // exchanges the whole rows itself, column k included.
    const std::vector<T> column(&a(0, k), &a(0, k) + n);
    std::swap(a(k, k), a(p, k));
    for (matrix<T>* m : {&a, &inverse}) {
      for (int j = 0; j < n; ++j) {
        std::swap((*m)(k, j), (*m)(p, j));
        const T x = (*m)(k, j) / column[k];
        for (int i = 0; i < n; ++i) (*m)(i, j) = i == k ? x : (*m)(i, j) - column[i] * x;
      }
    }
  }
  return inverse;
}

ZEB_TYPED_SUITE(factorization, all_types);

TYPED_TEST(factorization, multiplies_out_on_every_route_and_in_every_storage) {
  using T = TypeParam;
  const solver_settings storages[] = {{},
                                      {{ZEB_KIV_MATCHING, 1}},
                                      {{ZEB_KIV_BLOCKS, 3}},
                                      {{ZEB_KIV_BLOCKS, 3}, {ZEB_KIV_ZERO_BASED, 1}},
                                      {{ZEB_KIV_BLOCKS, -100}},
                                      {{ZEB_KIV_BLOCKS, -60}}};
  int cases = 0;
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> whole = matrix_needing_pivots<T>(type, uneven_box());
    for (const solver_settings& method : methods_of(type)) {
      for (const solver_settings& storage : storages) {
        for (const int route : routes_in_memory) {
          // The counter runs on through all loops and also counts combinations that are skipped
          // below, so the thread counts go 1, 2, 3, 8, 8 and then start again at 1.
          const int threads = std::array{1, 2, 3, 8, 8}[cases++ % 5];
          SCOPED_TRACE(describe("type", type, "route", route, "threads", threads,
                                testing::PrintToString(method), testing::PrintToString(storage)));
          const thread_override count(threads);
          solver<T> s(type, whole, storage);
          s.set(method).set({{path, route}, narrow});
          if (serves(route, type, s.parameters[ZEB_KIV_BLOCKS])) expect_factor(s, whole);
        }
      }
    }
  }
}

/// Wide enough for the kernels to cut the depth of a product and to go parallel.
TYPED_TEST(factorization, multiplies_out_with_wide_panels_on_every_instruction_set) {
  using T = TypeParam;
  // Type -4 runs with pivoting 1 and type 11 with pivoting 0, since is_complex is converted to the
  // parameter below. The grid has 3 points with 115 unknowns each, 345 in all.
  const int type = is_complex<T> ? -4 : 11;
  const csr_matrix<T> whole =
      matrix_needing_pivots<T>(type, grid_matrix({.nx = 3, .unknowns = 115}));
  on_each_instruction_set([&] {
    const thread_override count(3);
    solver<T> s(type, whole, {{path, many_core}, {ZEB_KIV_PANEL_WIDTH, 175}});
    s.parameters[ZEB_KIV_PIVOTING] = is_complex<T>;
    expect_factor(s, whole);
  });
}

TYPED_TEST(factorization, leaves_the_schur_complement_dense_or_in_csr) {
  using T = TypeParam;
  const std::vector<int> marked = {0, 3, 4, 5, 17, 30, 31, 44, 58, 59, 60, 71};
  const int ns = static_cast<int>(marked.size());
  const solver_settings ways[] = {{{path, queue}},
                                  {{path, queue}, {ZEB_KIV_MATCHING, 1}, {ZEB_KIV_PIVOTING, 1}},
                                  {{path, by_context}},
                                  {{ZEB_KIV_BLOCKS, -100}},
                                  {{ZEB_KIV_SCHUR_AS_CSR, 1}},
                                  {{ZEB_KIV_SCHUR_AS_CSR, 1}, {ZEB_KIV_BLOCKS, -100}}};
  for (const int type : matrix_types<T>()) {
    const csr_matrix<T> whole = matrix_of_type<T>(type, grid{.nx = 6, .ny = 6, .unknowns = 2});
    // The complement is the inverse of the marked part of the inverse. Row-major is transposed.
    const matrix<T> inverse = inverse_of(dense_of(whole));
    const matrix<T> expected = inverse_of(matrix<T>(ns, ns, T{}, 0).fill([&](int i, int j) {
      return inverse(marked[j], marked[i]);
    }));
    // LU costs twice the operations of a symmetric factorization, and complex numbers cost four
    // times those of real ones. Type 2 has weight 1, type 11 has 2 and type 13 has 8, which makes
    // the expected differences 650, 1300 and 5200.
    const int weight = (is_unsymmetric(type) ? 2 : 1) * (is_complex<T> ? 4 : 1);
    for (const solver_settings& way : ways) {
      zeb_kiv_offset operations[3] = {};
      for (const int mode : {1, 2}) {
        SCOPED_TRACE(describe("type", type, "mode", mode, testing::PrintToString(way)));
        solver<T> s(type, whole, way);
        s.set({{ZEB_KIV_SCHUR, mode}, {ZEB_KIV_PANEL_WIDTH, 5}}).mark(marked);
        // In the dense ways, an entry that the solver fails to write stays NaN and fails the
        // comparison.
        matrix<T> complement(ns, ns, not_a_number<T>, 0);
        ASSERT_EQ(s.run(12, nullptr, complement.data()), 0);
        if (s.parameters[ZEB_KIV_SCHUR_AS_CSR] == 1) {
          std::vector<int> ia(ns + 1), ja(s.report().schur_entries);
          std::vector<T> values(ja.size());
          ASSERT_EQ(zeb_kiv_vortane_schur(s.handle.data(), ia.data(), ja.data(), values.data()), 0);
          ASSERT_EQ(ia[ns], std::ssize(ja));
          // A symmetric type returns only the columns 0 to row of each row, 78 entries instead of
          // 144. Starting from the expected values leaves the other triangle neutral, so the
          // comparison judges just the entries that were returned.
          complement = expected;
          for (int row = 0; row < ns; ++row) {
            ASSERT_EQ(ia[row + 1] - ia[row], is_unsymmetric(type) ? ns : row + 1);
            for (int e = ia[row]; e < ia[row + 1]; ++e) {
              ASSERT_EQ(ja[e], e - ia[row]);
              complement(ja[e], row) = values[e];
            }
          }
        }
        EXPECT_TRUE(close(complement, expected, 50));
        // Mode 1 stops before the marked unknowns, so only mode 2 leaves a factor of the whole
        // matrix that can be multiplied out.
        EXPECT_TRUE(mode == 1 || multiplied_factor<T>(s).equals(whole));
        operations[mode] = s.report().operations;
      }
      // Mode 2 adds the factorization of the dense complement of order 12 and nothing else, and
      // the squares up to 144 sum to 12 * 13 * 25 / 6 = 650.
      EXPECT_EQ(operations[2] - operations[1], weight * 650) << "1 + 4 + ... + ns^2";
    }
  }
}

TYPED_TEST(factorization, keeps_the_diagonals_of_matrix_and_factor) {
  using T = TypeParam;
  for (const int type : matrix_types<T>()) {
    SCOPED_TRACE(type);
    const csr_matrix<T> whole = matrix_of_type<T>(type, uneven_box());
    solver<T> s(type, whole, {{ZEB_KIV_KEEP_DIAGONALS, 1}, narrow});
    std::vector<T> of_matrix(whole.rows), of_factor(whole.rows);
    ASSERT_EQ(s.run(12), 0);
    ASSERT_EQ(
        zeb_kiv_vortane_diagonals(s.handle.data(), of_matrix.data(), of_factor.data(), nullptr), 0);

    // The matrix needs no interchanges, so plain elimination in the factor's order has its pivots.
    const auto& state = s.state();
    const matrix<T> a = dense_of(whole);
    const auto scale = [&](int i) { return state.is_scaled() ? state.scale[i] : 1; };
    matrix<T> rest = a;
    // perm gives the one-based original number for each place in the elimination, so rest becomes
    // the scaled matrix in the factor's order. The scale factors go by original number and are
    // therefore looked up after the permutation.
    rest.fill([&](int i, int j) {
      const int row = state.perm[i] - 1, column = state.perm[j] - 1;
      return a(row, column) * scale(row) * scale(column);
    });
    for (int k = 0; k < a.rows(); ++k) {
      const int column = state.perm[k] - 1;
      // Both diagonals come back in the original order. The matrix's own is unscaled and must
      // agree exactly. The factor's belongs to the scaled matrix and is compared with rest(k, k),
      // which is final once the k steps before it have updated it.
      ASSERT_EQ(of_matrix[column], a(column, column));
      ASSERT_LE(std::abs(of_factor[column] - rest(k, k)), 50 * epsilon<T> * std::abs(rest(k, k)));
      for (int j = k + 1; j < a.rows(); ++j) {
        const T factor = rest(k, j) / rest(k, k);
        for (int i = k + 1; i < a.rows() && factor != T{0}; ++i) rest(i, j) -= rest(i, k) * factor;
      }
    }
  }
}

TEST(factorization, keeps_the_diagonals_round_a_schur_complement) {
  const std::vector<int> marked = {2, 11, 12, 30};
  std::vector<double> complement(marked.size() * marked.size());
  for (const int type : {2, -2, 11}) {
    const csr_matrix<> whole = matrix_of_type<double>(type, grid{7, 6});
    const matrix<double> a = dense_of(whole);
    for (const int mode : {1, 2}) {
      SCOPED_TRACE(describe("type", type, "mode", mode));
      solver<double> s(type, whole, {{ZEB_KIV_KEEP_DIAGONALS, 1}, {ZEB_KIV_SCHUR, mode}});
      ASSERT_EQ(s.mark(marked).run(12, nullptr, complement.data()), 0);
      std::vector<double> of_matrix(whole.rows, NAN), of_factor = of_matrix;
      zeb_kiv_vortane_diagonals(s.handle.data(), of_matrix.data(), of_factor.data(), nullptr);
      for (int i = 0; i < whole.rows; ++i) {
        EXPECT_EQ(of_matrix[i], a(i, i)) << i;
        // Mode 1 does not eliminate the marked unknowns, so exactly these have a zero in the
        // factor's diagonal. In mode 2 they have nonzero pivots like the others.
        EXPECT_EQ(of_factor[i] == 0, mode == 1 && s.permutation[i] == 1) << i;
      }
    }
  }
}

template <class T>
void expect_inverse_diagonal(int type, const solver_settings& method, const csr_matrix<T>& whole) {
  SCOPED_TRACE(describe("type", type, testing::PrintToString(method)));
  const matrix<T> inverse = inverse_of(dense_of(whole));
  matrix<T> expected(whole.rows, 1), diagonal = expected;
  expected.fill([&](int i, int) { return inverse(i, i); });
  on_each_thread_count([&] {
    solver<T> s(type, whole, method);
    ASSERT_EQ(s.set({{ZEB_KIV_INVERSE, 1}, narrow}).run(12), 0);
    // The null pointers ask for neither of the other two diagonals, which these settings do not
    // tell the solver to keep.
    ASSERT_EQ(zeb_kiv_vortane_diagonals(s.handle.data(), nullptr, nullptr, diagonal.data()), 0);
    EXPECT_TRUE(close(diagonal, expected, std::is_same_v<T, float> ? 50 : 1e7));
  });
}

TEST(factorization, finds_the_diagonal_of_the_inverse) {
  for (const int type : {2, -2, 11}) {
    for (const solver_settings& method : methods_of(type)) {
      expect_inverse_diagonal(type, method, matrix_needing_pivots<double>(type, uneven_box()));
    }
    expect_inverse_diagonal(type, {}, matrix_of_type<float>(type, grid{9, 8}));
  }
}

/// The panels below their diagonals, for L U all of them, and the pivots.
std::vector<double> bits_of(const solver<double>& s) {
  const auto factor = s.state().view_of(s.state().factors[0]);
  std::vector<double> bits;
  for (int number = 1; number <= s.state().nsuper; ++number) {
    const auto v = factor.supernode(number);
    for (int j = 0; j < v.width; ++j) {
      // A column runs from its diagonal to its end, or from row 0 when there is a U. The triangle
      // above a symmetric diagonal is no part of the factor and may differ between runs. A panel
      // of height 5 and width 3 gives 5 + 4 + 3 = 12 values, and 15 for LU.
      bits.insert(bits.end(), at(v.l, v.height, v.u ? 0 : j, j), at(v.l, v.height, 0, j + 1));
    }
    if (v.u != nullptr) bits.insert(bits.end(), v.u, v.u + v.u_size());
    bits.insert(bits.end(), v.pivots, v.pivots + v.width);
  }
  return bits;
}

TEST(factorization, has_the_same_bits_on_every_route_and_in_any_company) {
  const csr_matrix<> pattern = grid_matrix({11, 10, 9});
  // Two threads work at the same time, one on a symmetric indefinite matrix and one on an LU, so
  // anything the two handles wrongly shared could show up as different bits.
  on_threads(2, [&](int index) {
    const int type = index == 0 ? -2 : 11;
    solver<double> s(type, matrix_needing_pivots<double>(type, pattern),
                     {{path, many_core}, {ZEB_KIV_PIVOTING, 1}, narrow});
    // The analysis runs once and only phase 22 is repeated, so that all runs have the same
    // ordering and supernodes and can be compared value by value.
    ASSERT_EQ(s.run(11), 0);
    {
      const thread_override one(1);
      ASSERT_EQ(s.run(22), 0);
    }
    const std::vector<double> expected = bits_of(s);
    const auto expect_same = [&] {
      // NaN is not equal to itself, so a value that a run leaves unwritten fails the comparison
      // instead of passing as a remnant of the run before.
      s.state().factors[0].factor_values.fill(NAN);
      ASSERT_EQ(s.run(22), 0);
      EXPECT_TRUE(bits_of(s) == expected) << "route " << s.parameters[path];
    };
    for (const int route : routes_in_memory) {
      s.set({{path, route}});
      on_each_thread_count(expect_same);
      in_arena(1, expect_same);
    }
  });
}

TEST(factorization, counts_the_eigenvalues_below_a_shift) {
  const int nx = 23, ny = 16;
  for (const double shift : {0.0, 0.71, 3.13, 9.0}) {
    int below = 0;
    // The eigenvalues of the grid are 4 - 2 cos(i pi / 24) - 2 cos(j pi / 17) for i up to 23 and j
    // up to 16, and k counts through the 368 pairs. They lie between 0 and 8, so none is below
    // shift 0 and all are below shift 9.
    for (int k = 0; k < nx * ny; ++k) {
      const auto part = [](int i, int n) {
        return 2 * std::cos((i + 1) * std::numbers::pi / (n + 1));
      };
      below += 4 - part(k % nx, nx) - part(k / nx, ny) < shift;
    }
    for (const int route : routes_in_memory) {
      for (const int pivoting : {0, 1}) {
        SCOPED_TRACE(describe("shift", shift, "route", route, "pivoting", pivoting));
        // By Sylvester's law of inertia, the shifted matrix has as many negative pivots as the
        // original has eigenvalues below the shift. Without a shift the matrix is definite, so
        // type 2 can take it.
        solver<double> s(shift == 0 ? 2 : -2, grid_matrix({.nx = nx, .ny = ny, .shift = shift}),
                         {{path, route}, {ZEB_KIV_PIVOTING, pivoting}});
        ASSERT_EQ(s.run(12), 0);
        EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], below);
        EXPECT_EQ(s.parameters[ZEB_KIV_POSITIVE], nx * ny - below);
      }
    }
  }
}

/// A definite block, and 40 independent constraints with a zero block.
TEST(factorization, needs_no_perturbed_pivot_for_a_saddle_point) {
  const csr_matrix<> definite = grid_matrix({12, 10});
  csr_matrix<> whole{160, 160};
  for (int row = 0; row < 120; ++row) {
    definite.for_each_in_row(row, [&](int j, double x) { whole.append(j, x); });
    // Constraint c has the coefficients 1, 2 and 3 for the unknowns 3c, 3c + 1 and 3c + 2. Row 7,
    // for example, gets 2 in column 122. No two constraints share an unknown, which makes them
    // independent, and the second loop writes the same entries transposed.
    whole.append(120 + row / 3, 1 + row % 3);
    whole.end_row();
  }
  for (int row = 0; row < 40; ++row) {
    for (int k = 0; k < 3; ++k) whole.append(3 * row + k, 1 + k);
    whole.end_row();
  }
  solver<double> s(-2, whole);
  zeb_kiv_vortane_recommended(-2, 0, s.parameters.data());
  ASSERT_EQ(s.run(12), 0);
  EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 0);
  EXPECT_EQ(s.parameters[ZEB_KIV_POSITIVE], 120);
  EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], 40);
  EXPECT_TRUE(multiplied_factor<double>(s).equals(whole));
}

/// Scaled as a matrix of ones is, so not at all. The largest entry is 4, so delta is 4e-3, and
/// pivots below 2.4e-8 are small; for LU those below 6.0e-11.
TEST(factorization, replaces_only_the_smallest_pivots_and_keeps_their_signs) {
  for (const auto& [type, small] : {std::pair{-2, 2e-8}, {11, 5e-11}}) {
    // For type -2 these are 4, 0, -2e-8, 2e-8, 3e-8 and -1e-3. The second to fourth are replaced
    // by 4e-3 with their sign, zero counting as positive. The last stays although it is smaller
    // than delta, because only the bound for small pivots decides.
    const std::vector<double> diagonal = {4, 0, -small, small, 1.5 * small, -1e-3};
    const std::vector<double> expected = {4, 4e-3, -4e-3, 4e-3, 1.5 * small, -1e-3};
    csr_matrix<> whole{6, 6};
    for (int i = 0; i < 6; ++i) whole.append(i, diagonal[i]), whole.end_row();
    for (const int pivoting : {0, 1}) {
      solver<double> s(
          type, whole,
          {{ZEB_KIV_KEEP_DIAGONALS, 1}, {ZEB_KIV_PERTURBATION, 3}, {ZEB_KIV_MATCHING, 1}});
      // The analysis must see the ones and not the diagonal, or it would scale the small values
      // up. The real values therefore come in only between phases 11 and 22.
      s.a.a.assign(6, 1);
      ASSERT_EQ(s.set({{ZEB_KIV_PIVOTING, pivoting}}).run(11), 0);
      s.set_matrix(whole);
      ASSERT_EQ(s.run(22), 0);
      std::vector<double> pivots(6);
      zeb_kiv_vortane_diagonals(s.handle.data(), nullptr, pivots.data(), nullptr);
      EXPECT_EQ(pivots, expected);
      EXPECT_EQ(s.parameters[ZEB_KIV_PERTURBED], 3);
      EXPECT_EQ(s.parameters[ZEB_KIV_NEGATIVE], type == -2 ? 2 : 0);
    }
  }
}

// Each of these zeros is a pivot for itself. Who allows one step has enough digits after it.
TYPED_TEST(factorization, refines_after_lone_zero_pivots_in_one_step) {
  using T = TypeParam;
  const int type = matrix_types<T>().back();
  const csr_matrix<T> sound = matrix_of_type<T>(type, grid{12, 12});
  // Of the 144 unknowns, numbers 5, 34, 63, 92 and 121 get a zero on the diagonal.
  const csr_matrix<T> a = with_values(
      sound, [](int i, int j, T value) { return i == j && i % 29 == 5 ? T{0} : value; });
  for (const int steps : {1, 2, 3, 10}) {
    solver<T> s(type, a, {{ZEB_KIV_PANEL_WIDTH, 1}, {ZEB_KIV_MOST_STEPS, steps}});
    EXPECT_LT(s.error_of(13, a), 50 * epsilon<T>) << steps;
    // Shows that zeros were really met as pivots and replaced; otherwise the small error would say
    // nothing about the refinement.
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0);
  }
}

// In most of these, several pivots cancel to zero one after another. One in a hundred such matrices
// is refused, and which one depends on the rounding.
TYPED_TEST(factorization, survives_zero_pivots_of_lu) {
  using T = TypeParam;
  const int type = is_complex<T> ? 13 : 11, is_single = std::is_same_v<real_t<T>, float>;
  int refused = 0;
  for (int seed = 1; seed <= 20; ++seed) {
    random_numbers numbers(seed);
    // Only the pattern of the grid is kept. The diagonal is zero and each other entry is 1 or -1,
    // by the sign of a random number.
    const csr_matrix<T> signs = with_values(grid_matrix<T>({24, 24}), [&](int i, int j, T) {
      return number<T>(i == j ? 0 : std::copysign(1, numbers()));
    });
    solver<T> s(type, signs);
    zeb_kiv_vortane_recommended(type, is_single, s.parameters.data());
    const double error = s.error_of(13, signs);
    // An infinite error stands for a refused matrix, and any other result must be accurate. The
    // seed in the message is enough to build the failing matrix again.
    EXPECT_TRUE(std::isinf(error) || error < 8 * epsilon<T>) << seed << ": " << error;
    refused += std::isinf(error);
    EXPECT_GT(s.parameters[ZEB_KIV_PERTURBED], 0) << seed;
  }
  EXPECT_LE(refused, 1);
}

}  // namespace
}  // namespace zeb::test
