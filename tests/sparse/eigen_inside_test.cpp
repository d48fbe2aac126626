/// The steps of both methods, one by one.

#include "sparse/eigen/bounds.hpp"
#include "sparse/eigen/contour.hpp"
#include "sparse/eigen/count_series.hpp"
#include "sparse/eigen/inertia.hpp"
#include "sparse/eigen/krylov_schur.hpp"
#include "sparse/eigen/projected.hpp"
#include "tests/sparse/eigen_problems.hpp"
#include "tests/support/address_space.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb_core/sparse/contour.hpp"

namespace zeb::test {
namespace {

namespace eigen = zeb::sparse::eigen;
using eigen::interval;
using eigen::spectrum_end;
using operator_of = eigen::linear_operator<double>;

// The interval is open below and closed above, as for the solvers under test. Since `spectrum`
// ascends, the count over {0, x} is also the index of the first value above x when no value is 0
// or less.
int count_in(const dense_pencil& exact, interval range) {
  return std::ranges::count_if(exact.spectrum,
                               [=](double x) { return x > range.low && x <= range.high; });
}

TEST(bounds, lie_close_inside_the_spectrum_at_any_scale) {
  for (const double factor : {1.0, 5e-4, 1e-4, 1e-9}) {
    // Only A is scaled, so the values of the matrix and of the pencil both shrink by `factor`. The
    // allowed error shrinks with them: at 1e-9 it is 1e-12.
    const sparse<double> model = laplacian<double>(19, 13, factor),
                         mass = mass_matrix<double>(19, 13);
    const stored_matrix<double> a(model), b(mass);
    eigen::sparse_gv_factor_record<double> factor_of_b({b, general});
    operator_of matrix({a, general}), pencil({a, general}, factor_of_b);
    for (const auto& [op, exact] :
         {std::pair(&matrix, dense_pencil(model)), {&pencil, dense_pencil(model, mass)}}) {
      const interval bounds = spectrum_bounds(*op);
      EXPECT_NEAR(bounds.low, exact.spectrum.front(), 1e-3 * factor);
      EXPECT_NEAR(bounds.high, exact.spectrum.back(), 1e-3 * factor);
    }
  }
}

TEST(moments, resumed_ones_are_those_of_one_call_and_a_failed_product_is_reported) {
  const stored_matrix<double> a(laplacian<double>(9, 7));
  operator_of op({a, general}), unusable({a, {99, 0, 0}});
  eigen::moment_estimate<double> at_once(op, 100, {8, 8}), resumed(op, 100, {8, 8});
  // The steps are uneven, so a recurrence that lost or repeated a term on being resumed would show
  // in the exact comparison up to 32.
  for (const int degree : {2, 7, 16}) resumed.up_to(degree);
  EXPECT_TRUE(std::ranges::equal(resumed.up_to(32), at_once.up_to(32)));
  // Moment 0 belongs to the constant polynomial 1, so it is the trace of the identity: the order,
  // 9 * 7 = 63. It is estimated, hence the wide margin.
  EXPECT_NEAR(at_once.up_to(1)[0], 63, 5);
  EXPECT_EQ(eigen::status_of([&] {
              eigen::moment_estimate<double>(unusable, 2, {8, 8}).up_to(2);
            }),
            ZEB_SPARSE_INVALID);
}

/// Of the eigenvalues 0.5, 1.5, ... 99.5, from their exact moments.
eigen::count_series series_of_a_ladder(spectrum_end end, bool jackson) {
  // The interval reaches beyond the ladder at both ends, which keeps the mapped values within [-1,
  // 1], where acos is defined.
  const auto map = eigen::chebyshev_map::around({-5, 105}, end);
  std::vector<double> moments(2048);
  for (int k = 0; k < 2048; ++k) {
    // cos(k acos(t)) is the Chebyshev polynomial of degree k at t, so each moment is the sum of
    // that polynomial over the ladder. For k = 0 every term is 1 and the moment is 100.
    for (int i = 0; i < 100; ++i) moments[k] += std::cos(k * std::acos(map(i + 0.5)));
  }
  return {moments, map, end, jackson};
}

TEST(count_series, counts_from_the_wanted_end_and_splits_evenly) {
  for (const spectrum_end end : {spectrum_end::largest, spectrum_end::smallest}) {
    for (const bool jackson : {false, true}) {
      const eigen::count_series count = series_of_a_ladder(end, jackson);
      // Counting starts at the wanted end. At x = 17 there are 17 values below, 0.5 to 16.5, and
      // 83 above. Whole numbers lie midway between two values, where the exact count is flat.
      const auto exact = [=](double x) { return end == spectrum_end::largest ? 100 - x : x; };
      // A truncated series ripples around each step. Jackson damping suppresses the ripples, so
      // the damped series is held to a much smaller error.
      for (const double x : {1, 17, 50, 99}) EXPECT_NEAR(count(x), exact(x), jackson ? 0.005 : 0.1);

      const int j = count.last_below(30).value();
      EXPECT_TRUE(count(count.grid_point(j)) < 30 && count(count.grid_point(j + 1)) >= 30);
      EXPECT_NEAR(exact(count.grid_point(j)), 30, 0.6);
      // The refined point has a count of at least 30 and less than 31, whichever end is counted
      // from.
      EXPECT_EQ(std::trunc(count(count.refine(count.grid_point(0), 50, 30))), 30);
      // At 50 the count is only about 50 from either end, so 60 is never reached and the search
      // gives back its far limit.
      EXPECT_EQ(count.refine(count.grid_point(0), 50, 60), 50);

      // Three parts of 100 values hold about 33 each. The outer bounds must come back exactly as
      // given, or values at the edges could fall outside every part.
      const array<double> bounds = count.split({-5, 105}, 100, 3);
      EXPECT_TRUE(bounds[0] == -5 && bounds[3] == 105);
      EXPECT_NEAR(bounds[1], 33, 1.6);
      EXPECT_NEAR(bounds[2], 66, 1.6);
    }
  }
}

TEST(inertia, counts_the_eigenvalues_of_an_interval) {
  const sparse<double> model = laplacian<double>(12, 7), mass = mass_matrix<double>(12, 7);
  // The order is 12 * 7 = 84, like that of the other matrices, with values 0, 0.1, ... 8.3.
  const sparse<double> ladder = diagonal<double>(84, [](int i) { return 0.1 * i; });
  for (const storage_form form :
       {storage_form{}, {sparse_format::bsr, 1, {}, 3, ZEB_SPARSE_ROW_MAJOR}}) {
    const stored_matrix<double> a(model, form), b(mass, form), d(ladder, form);
    eigen::sparse_gv_factor_record<double> factor({b, general});
    // No end coincides with a value of the ladder, where the shifted matrix would be singular. The
    // three intervals hold 8, 35 and 13 of its values.
    for (const interval range : {interval{-1, 0.77}, {2.03, 5.51}, {7.03, 30}}) {
      EXPECT_EQ(count_by_inertia(operator_of({a, general}), range).eigenvalues,
                count_in(dense_pencil(model), range));
      EXPECT_EQ(count_by_inertia(operator_of({d, general}), range).eigenvalues,
                count_in(dense_pencil(ladder), range));
      EXPECT_EQ(count_by_inertia(operator_of({a, general}, factor), range).eigenvalues,
                count_in(dense_pencil(model, mass), range));
    }
  }
}

TEST(growth, both_iterations_enlarge_a_block_that_is_too_small) {
  const sparse<double> model = laplacian<double>(12, 7);
  const dense_pencil exact(model);
  const stored_matrix<double> a(model);
  operator_of op({a, general});
  // The count of 2 is far below what the interval holds, so a block sized by it cannot take all
  // the pairs.
  const eigen::search_interval range{.search = {0, 2.03}, .spectrum = {0, 8}, .count = 2};
  const int parameters[ZEB_SPARSE_EV_WORDS] = {0, 9, 0, 0, 60, 256};
  for (const auto& pairs :
       {contour_pairs(op, range, parameters), filtered_pairs(op, range, 2, parameters)}) {
    ASSERT_EQ(pairs.count, count_in(exact, range.search));
    // Guards the premise of the test: with few values in the interval, the first block might
    // suffice and nothing would have to grow.
    ASSERT_GT(pairs.count, 8);
    for (int i = 0; i < pairs.count; ++i) EXPECT_NEAR(pairs.values[i], exact.spectrum[i], 1e-8);
  }

  testing::internal::CaptureStderr();
  EXPECT_EQ(eigen::status_of([&] {
              // The interval lies wholly below the spectrum, so there is nothing to find at any
              // block size.
              contour_pairs(op, {{-2, -1}, {0, 8}, 0}, parameters);
            }),
            ZEB_SPARSE_FAILED);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "zeb: no eigenvalue was found in the interval; see zeb/sparse/eigen.h.\n");
}

/// Each costs products with A, and serves none but the small ones.
TEST(singular_values, all_pairs_are_found_only_if_a_small_one_is_wanted) {
  // The singular values are 10 to 18, once each, and 0.1 nineteen times.
  const stored_matrix<double> a(diagonal<double>(28, [](int i) { return i < 9 ? 10.0 + i : 0.1; }));
  operator_of op({a, general}, eigen::gram_side::right);
  for (const int vectors : {0, 1}) {
    const int parameters[ZEB_SPARSE_EV_WORDS] = {0, 9, 0, 0, 60, 0, vectors};
    const auto count = [&](spectrum_end end, int k0) {
      return eigen::krylov_schur(op, end, k0, parameters).count;
    };
    EXPECT_EQ(count(spectrum_end::largest, 1), 1);
    EXPECT_EQ(count(spectrum_end::largest, 9), 9);
    // The tenth largest is one of the 0.1, so asking for 10 brings in a small value and all 28
    // pairs are computed. The nine largest need none of them.
    EXPECT_EQ(count(spectrum_end::largest, 10), 28);
    EXPECT_EQ(count(spectrum_end::smallest, 1), 28);
  }
}

TEST(contour_solver, finds_an_inner_interval_and_tells_what_went_wrong) {
  const sparse<double> model = laplacian<double>(12, 7);
  const dense_pencil exact(model);
  const auto a = eigen::to_csr<double>({stored_matrix(model), general});
  const auto negative =
      eigen::to_csr<double>({stored_matrix(mass_matrix<double>(12, 7, -1)), general});
  int words[core::feast_word::count], loop, m, info;
  zeb_feast_feastinit(words);
  double e[30], res[30], epsout;
  std::vector<double> x(84 * 30);
  // `b` is empty for the standard problem and holds the three arrays of B for the generalized one,
  // so one call serves both signatures.
  const auto search = [&](auto solver, double emin, double emax, auto... b) {
    solver('U', 84, a.values.data(), a.ia.data(), a.ja.data(), b..., words, &epsout, &loop, emin,
           emax, 30, e, x.data(), &m, res, &info);
    return info;
  };
  ASSERT_EQ(search(core::feast_scsrev, 2.03, 2.9), core::feast_info::done);
  ASSERT_EQ(m, count_in(exact, {2.03, 2.9}));
  for (int i = 0; i < m; ++i)
    EXPECT_NEAR(e[i], exact.spectrum[count_in(exact, {0, 2.03}) + i], 1e-10);

  EXPECT_EQ(search(core::feast_scsrev, -2.0, -1.0), core::feast_info::loops_used_up);
  EXPECT_EQ(search(core::feast_scsrev, 3.0, 3.0), core::feast_info::bad_argument);
  // Here B is negative definite, so the values are negative and the interval lies on their side of
  // zero, but B cannot serve as an inner product in the reduced problem.
  EXPECT_EQ(search(core::feast_scsrgv, -3.0, -2.0, negative.values.data(), negative.ia.data(),
                   negative.ja.data()),
            core::feast_info::reduced_problem_failed);
}

/// Once B is factorized, only the check of the true residuals multiplies by it.
TEST(residual_check, passes_neither_a_failed_product_nor_a_nan) {
  const stored_matrix<double> a(laplacian<double>(7, 5));
  stored_matrix<double> b(mass_matrix<double>(7, 5));
  eigen::sparse_gv_factor_record<double> sound({b, general}), unusable({b, {99, 0, 0}});
  const auto status_with = [&](auto& factor) {
    int parameters[ZEB_SPARSE_EV_WORDS];
    zeb_sparse_ev_recommended(0, parameters);
    parameters[ZEB_SPARSE_EV_ITERATIONS] = 100;
    operator_of op({a, general}, factor);
    return eigen::status_of([&] { eigen::krylov_schur(op, spectrum_end::largest, 3, parameters); });
  };
  EXPECT_EQ(status_with(sound), ZEB_SPARSE_OK);
  EXPECT_EQ(status_with(unusable), ZEB_SPARSE_INVALID);
  // This must follow the first call with `sound`: its factor then stems from finite values, and
  // the NaN is met only by a later product with B.
  b.values[0] = NAN;
  EXPECT_EQ(status_with(sound), ZEB_SPARSE_FAILED);
}

TEST(general_projection, puts_the_best_values_first_and_tells_which_are_complex) {
  const auto solve = [](std::vector<double>& t, int m, int k0) {
    std::vector<double> q(m * m), y(m * m), imaginary(m);
    solve_general_projection(m, t.data(), k0, spectrum_end::smallest, q.data(), y.data(),
                             imaginary.data());
    return imaginary;
  };
  std::vector<double> tied = {2, 0, 0, 0, 2, 0, 0, 0, 1};
  EXPECT_EQ(solve(tied, 3, 2), std::vector<double>(3));
  // The diagonal 2, 2, 1 has its smallest value last. With two wanted, the 1 has to move into one
  // of the first two places, past a tie.
  EXPECT_EQ(std::min(tied[0], tied[4]), 1);

  // The trailing block has the values 1 + 0.25i and 1 - 0.25i. Their real part is below 5, so the
  // pair moves to the front, and it stays whole although only one value is wanted.
  std::vector<double> rotation = {5, 0, 0, 0, 1, 0.25, 0, -0.25, 1};
  EXPECT_EQ(solve(rotation, 3, 1), (std::vector<double>{0.25, -0.25, 0}));
}

/// Both values are 1, with this imaginary part and its negative.
TEST(krylov_schur, a_wanted_value_that_stays_complex_ends_the_call) {
  for (const double imaginary : {0.0005, 0.002}) {
    const sparse<double> skew{2, 2, {{0, 0, 1}, {0, 1, imaginary}, {1, 0, imaginary}, {1, 1, -1}}};
    // With B = diag(1, -1), the inverse of B times A is {1, s; -s, 1} for the imaginary part s,
    // whose values are 1 + si and 1 - si.
    const stored_matrix<double> a(skew), b(diagonal<double>(2, [](int i) { return 1 - 2 * i; }));
    eigen::sparse_gv_factor_record<double> factor({b, general});
    operator_of op({a, general}, factor);
    const int parameters[ZEB_SPARSE_EV_WORDS] = {0, 9, 0, 0, 1};
    EXPECT_EQ(
        eigen::status_of([&] { eigen::krylov_schur(op, spectrum_end::largest, 1, parameters); }),
        imaginary < 0.001 ? ZEB_SPARSE_OK : ZEB_SPARSE_FAILED);
  }
}

#ifdef ZEB_CAN_LIMIT_ADDRESS_SPACE

/// Counted in 32 bits, each of these blocks would be tiny, granted and overrun.
TEST(blocks, of_more_elements_than_an_int_counts_are_asked_for_in_full) {
  // The limit on the address space applies to the whole process and would otherwise starve the
  // tests that run after this one.
  in_fresh_process([] {
    const thread_override serial(1);
    // 2^20 rows times 2^12 columns are 2^32 elements, which wrap to 0 in 32 bits. As floats they
    // take 16 GiB, far more than the 1000 MiB left below.
    constexpr int n = 1 << 20, columns = 1 << 12;
    const stored_matrix<float> a(sparse<float>{n, n, {{0, 0, 1}}});
    eigen::linear_operator<float> op({a, general});
    const int parameters[ZEB_SPARSE_EV_WORDS] = {0, 5, 0, columns, 1};
    // Either iteration adds its share to the count, which makes that many columns.
    const eigen::search_interval range{.search = {0.5, 2}, .spectrum = {0, 2}, .count = 3277};
    const std::function<void()> steps[] = {
        [&] { eigen::krylov_schur(op, spectrum_end::largest, 1, parameters); },
        [&] {
          eigen::moment_estimate<float>(op, columns, {2, 2}).up_to(2);
        },
        [&] { contour_pairs(op, range, parameters); },
        [&] { filtered_pairs(op, range, 2731, parameters); }};
    // The matrix and the operator are set up before this, so that a refusal comes from the steps
    // themselves.
    leave_address_space_for(1000 * mebibyte);
    for (const auto& step : steps) EXPECT_EQ(eigen::status_of(step), ZEB_SPARSE_NO_MEMORY);
  });
}

#endif

}  // namespace
}  // namespace zeb::test
