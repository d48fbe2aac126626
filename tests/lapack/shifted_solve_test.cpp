/*
 * Checks a solver for several triangular systems that share one matrix, where each system
 * subtracts its own shift from the diagonal and returns its own scale. The struct systems holds
 * the inputs with random defaults; a test changes them, calls solve() and then one of the checks,
 * in that order. The checks rebuild each shifted matrix entry by entry and measure the residual in
 * long double, so that products too large for the tested type do not spoil the judgement.
 */
#include <complex>
#include <limits>
#include <vector>

#include "tests/support/eigen.hpp"
#include "tests/support/test.hpp"
#include "zeb/lapack.hpp"

namespace zeb::test {
namespace {

using wide = std::complex<long double>;

/// m systems on a random triangle of order n, to be changed before they are solved.
template <class T>
struct systems {
  using R = real_t<T>;

  char trans;
  int n, m;
  matrix<T> a = random_matrix<T>(n, n, 1), b = random_matrix<T>(n, m, 2);
  matrix<T> shifts = random_matrix<T>(m, 1, 3);
  R smin = 0, tscal = 1;
  matrix<T> x = b;
  matrix<R> scale{m, 1, not_a_number<R>};

  // Any other letter, 't' included, stands for the conjugate transpose.
  bool plain() const { return upper_case(trans) == 'N'; }

  /// A diagonal matrix without shifts.
  systems& with_diagonal(const std::vector<T>& diagonal) {
    a.fill([&](int i, int j) { return i == j ? diagonal[i] : T{0}; });
    shifts.fill([](int, int) { return T{0}; });
    return *this;
  }

  systems& solve() {
    // The lower triangle gets NaN, so reading it would show in x.
    a.fill([&](int i, int j) { return i > j ? not_a_number<T> : a(i, j); });
    auto cnorm = column_norms(a);
    // The norms handed over have to belong to the matrix times tscal.
    for (R& norm : cnorm) norm *= tscal;
    // The right-hand sides stay in b for the residual, and x starts from them.
    x = b;
    layer::latrsm_uxny(trans, n, m, a.data(), a.ld(), x.data(), x.ld(), scale.data(), cnorm.data(),
                       shifts.data(), smin, tscal);
    EXPECT_TRUE(x.frame_intact() && scale.frame_intact());
    return *this;
  }

  /// Entry (i, j) of the matrix of system c.
  wide entry(int c, int i, int j) const {
    if (plain() ? i > j : i < j) return 0;
    const wide shifted = (plain() ? a(i, j) : a(j, i)) - (i == j ? shifts(c, 0) : T{0});
    // The adjoint is left without tscal because its scale already carries the inverse: with tscal
    // = 0.25 an unhindered solve gives scale 1 for 'N' but 4 for 'C'.
    return plain() ? shifted * static_cast<long double>(tscal) : std::conj(shifted);
  }

  /// Each row holds to the rounding of its own terms, and no other row of x has changed.
  void expect_solved(int c) const {
    // System c has its own range of rows. With n = 25 and m = 7, system 0 covers rows 0 to 18 for
    // 'N' and all 25 for the adjoint, system 6 all 25 and rows 6 to 24. With more systems than
    // rows some ranges are empty.
    const int first = plain() ? 0 : c, end = plain() ? n - m + c + 1 : n;
    for (int i = 0; i < n; ++i) {
      SCOPED_TRACE(describe("system", c, "row", i));
      if (i < first || i >= end) {
        ASSERT_EQ(x(i, c), b(i, c));
        continue;
      }
      ASSERT_TRUE(std::isfinite(std::abs(wide(x(i, c)))));
      wide residual = wide(b(i, c)) * static_cast<long double>(scale(c, 0));
      long double size = std::abs(residual), underflow = std::numeric_limits<R>::denorm_min();
      for (int j = first; j < end; ++j) {
        residual -= entry(c, i, j) * wide(x(j, c));
        size += std::abs(entry(c, i, j) * wide(x(j, c)));
        // Allows each product an error of one smallest subnormal in x, without which rows of tiny
        // terms could not pass.
        underflow += std::abs(entry(c, i, j)) * std::numeric_limits<R>::denorm_min();
      }
      ASSERT_LE(std::abs(residual), 20 * (epsilon<T> * size + underflow));
    }
  }

  void expect_all_solved() const {
    for (int c = 0; c < m; ++c) {
      // With a scale of 0, x = 0 would pass as a solution of anything.
      EXPECT_GT(scale(c, 0), 0) << "system " << c;
      expect_solved(c);
    }
  }
};

template <class T>
constexpr real_t<T> largest = std::numeric_limits<real_t<T>>::max();

ZEB_TYPED_SUITE(latrsm_uxny, complex_types);

TYPED_TEST(latrsm_uxny, solves_moderate_systems_without_scaling_them) {
  using R = real_t<TypeParam>;
  for (const char trans : {'N', 'n', 'C', 't'}) {
    for (const auto& [n, m] : {std::pair{1, 1}, {30, 30}, {25, 7}, {4, 7}}) {
      for (const R tscal : {R{1}, R{0.25}}) {
        SCOPED_TRACE(describe(trans, n, m, tscal));
        systems<TypeParam> s{.trans = trans, .n = n, .m = m, .tscal = tscal};
        s.solve().expect_all_solved();
        EXPECT_TRUE(same(s.scale, matrix<R>(m, 1, s.plain() ? 1 : 1 / tscal)));
      }
    }
  }
}

TYPED_TEST(latrsm_uxny, scales_where_the_solution_would_overflow) {
  using T = TypeParam;
  using R = real_t<T>;
  for (const char trans : {'N', 'C'}) {
    // Small pivots, large entries beside them, and a right-hand side with |re| + |im| out of range.
    const R steep = std::pow(largest<T>, R{0.25});
    systems<T> small_pivots{trans, 5, 5}, large_entries = small_pivots, large_b = small_pivots;
    // A shift of ordinary size would hide the small pivots.
    small_pivots.shifts.fill([](int, int) { return T{0}; });
    for (int j = 0; j < 5; ++j) {
      small_pivots.a(j, j) /= steep;
      for (int i = 0; i < j; ++i) large_entries.a(i, j) *= steep;
    }
    large_b.b.fill([](int, int) { return T(R{0.6}, R{0.6}) * largest<T>; });

    for (systems<T>* s : {&small_pivots, &large_entries, &large_b}) {
      s->solve().expect_all_solved();
      // Looks at the system that covers all five rows: the last for 'N', the first for the
      // adjoint.
      EXPECT_LT(s->scale(s->plain() ? 4 : 0, 0), 1);
    }
  }
}

TYPED_TEST(latrsm_uxny, divides_by_a_pivot_below_the_safe_range) {
  using T = TypeParam;
  for (const char trans : {'N', 'C'}) {
    systems<T> s{trans, 2, 2};
    s.with_diagonal({T(0, 4 * std::numeric_limits<real_t<T>>::min()), T(2, 1)}).a(0, 1) = 3;
    s.solve().expect_all_solved();
    // Row 0, with the tiny pivot, belongs to system 0 in both cases.
    EXPECT_LT(s.scale(0, 0), 1);
  }
}

TYPED_TEST(latrsm_uxny, raises_a_vanishing_pivot_to_the_larger_bound) {
  using T = TypeParam;
  using R = real_t<T>;
  for (const char trans : {'N', 'C'}) {
    for (const R smin : {R{0}, R{0.125}}) {
      systems<T> s{.trans = trans, .n = 1, .m = 1, .smin = smin};
      s.a(0, 0) = s.shifts(0, 0) = T(3, -1);
      // Entry and shift cancel to 0. With smin = 0 the pivot becomes 4 epsilon, where 4 equals |3|
      // + |-1|; with 0.125 smin is the larger one.
      EXPECT_EQ(s.solve().x(0, 0), s.b(0, 0) / std::max(smin, 4 * epsilon<T>));
    }
  }
}

TYPED_TEST(latrsm_uxny, finds_a_null_vector_behind_a_zero_pivot) {
  using T = TypeParam;
  for (const char trans : {'N', 'C'}) {
    systems<T> s{trans, 5, 1};
    // With smin and the shift both 0 the pivot stays at zero instead of being raised.
    s.a(2, 2) = s.shifts(0, 0) = 0;
    // At scale 0 the right-hand side drops out of the residual, so this demands A x = 0. The entry
    // of 1 below rules out x = 0.
    s.solve().expect_solved(0);
    EXPECT_EQ(s.scale(0, 0), 0);
    EXPECT_EQ(s.x(2, 0), T{1});
  }
}

TYPED_TEST(latrsm_uxny, writes_nothing_without_rows_or_systems) {
  using R = real_t<TypeParam>;
  R scale = 7;
  for (const auto& [n, m] : {std::pair{0, 1}, {1, 0}, {1, -1}}) {
    // The null arrays would crash any access, and scale must keep its 7.
    layer::latrsm_uxny('N', n, m, nullptr, 1, static_cast<TypeParam*>(nullptr), 1, &scale, nullptr,
                       nullptr, R{0}, R{1});
  }
  EXPECT_EQ(scale, 7);
}

TEST(latrsm_adjoint, does_not_conjugate_the_pivot_taken_into_a_dot_product) {
  systems<zeb_complex_double> s{'C', 2, 1};
  // Row 1 subtracts 1e200 * 1e150, which overflows unless x is scaled. The pivot 3 + 4i has an
  // imaginary part so that a wrong conjugation shows in the residual.
  s.with_diagonal({1, {3, 4}}).a(0, 1) = 1e200;
  s.b(0, 0) = 1e150;
  s.b(1, 0) = 1;
  s.solve().expect_all_solved();
}

TEST(latrsm_adjoint, heeds_the_bound_of_the_column_itself_in_a_later_system) {
  systems<zeb_complex_double> s{'C', 3, 2};
  // System 1 starts at row 1, where the pivot lifts x to about 1e10; times 1e300 that leaves the
  // range in row 2.
  s.with_diagonal({1, 1e-10, 1}).a(1, 2) = 1e300;
  s.solve().expect_all_solved();
}

}  // namespace
}  // namespace zeb::test
