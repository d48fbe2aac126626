/// The core's direct loops for short and few reflectors, against plain LAPACK.

#include "tests/lapack/householder.hpp"
#include "tests/support/instruction_sets.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/lapack/larfx.hpp"

ZEB_OPENBLAS_REAL(ZEB_LARFG, larfg)
ZEB_OPENBLAS_REAL(ZEB_LARFB, larfb)
ZEB_OPENBLAS_REAL(ZEB_LARF, larf)

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(small_reflectors, real_types);

TYPED_TEST(small_reflectors, larfg_is_right_at_every_scale) {
  using T = TypeParam;
  using limits = std::numeric_limits<T>;
  // Squares of entries near max / 64 overflow and squares of entries near min * 64 underflow to
  // zero, so a norm taken as a plain sum of squares fails at these scales. Scale 0 gives a zero
  // column, where tau must be 0.
  for (const T scale :
       {T{1}, T{0}, limits::min() * 64, std::sqrt(limits::min()), limits::max() / 64}) {
    for (const int n : {-1, 0, 1, 2, 7, 100}) {
      SCOPED_TRACE(describe("scale", scale, "n", n));
      matrix<T> actual = random_matrix<T>(std::max(n, 1), 1);
      actual.fill([&](int i, int) { return actual(i, 0) * scale; });
      matrix<T> expected = actual;
      // Both start at 9 so that a tau left unwritten shows: for n of 1 or less LAPACK sets it to
      // 0.
      T tau = 9, expected_tau = 9;
      core::larfg(n, actual.data(), actual.data() + 1, 1, &tau);
      openblas::larfg(n, expected.data(), expected.data() + 1, 1, &expected_tau);
      EXPECT_NEAR(tau, expected_tau, 4 * epsilon<T>);
      EXPECT_TRUE(close(actual, expected, 4));
    }
  }
}

TYPED_TEST(small_reflectors, larfx_is_larf_and_does_nothing_without_rows) {
  using T = TypeParam;
  const matrix<T> v = integer_matrix<T>(12, 1, 2);
  matrix<T> work(12, 1);
  for (const char side : {'L', 'R'}) {
    for (int m = -2; m <= 12; ++m) {
      matrix<T> c = integer_matrix<T>(12, 5), expected = c;
      core::larfx(side, m, 5, v.data(), T{2}, c.data(), c.ld(), work.data());
      // For m of 0 or less `expected` stays a plain copy of c, so the comparison then demands that
      // nothing was written.
      if (m > 0)
        openblas::larf(side, m, 5, v.data(), 1, T{2}, expected.data(), c.ld(), work.data());
      EXPECT_TRUE(same(c, expected)) << describe(side, m);
    }
  }
}

/// What looks unused in V and T holds other data in a front.
template <class T>
void check_block(int m, int k) {
  matrix<T> v = random_matrix<T>(m, k), tau(k, 1), work(40, k), t(k, k, T{7}), expected_t = t;
  // Each column becomes a reflector of its own and is not applied to the later ones; larft needs
  // no more than that. For m == k the last one has length 1.
  for (int j = 0; j < k; ++j) core::larfg(m - j, &v(j, j), &v(j, j) + 1, 1, &tau(j, 0));
  openblas::larft('F', 'C', m, k, v.data(), v.ld(), tau.data(), expected_t.data(), t.ld());
  // This must follow the reference run. A read of V's unit diagonal or of anything above it would
  // now turn t into NaN.
  v.fill([&](int i, int j) { return i > j ? v(i, j) : not_a_number<T>; });
  core::larft('F', 'C', m, k, v.data(), v.ld(), tau.data(), t.data(), t.ld());
  for (int j = 0; j < k; ++j) {
    // The loop covers the whole square, so the 7s below the diagonal of t must have survived too.
    for (int i = 0; i < k; ++i) ASSERT_NEAR(t(i, j), expected_t(i, j), 50 * epsilon<T>);
  }

  t.fill([&](int i, int j) { return i <= j ? t(i, j) : not_a_number<T>; });
  for (const char trans : {'N', 'T'}) {
    for (const int n : {1, 7, 15, 40}) {
      // Both routines overwrite c, so each call makes it anew from the same seed.
      const auto product_by = [&](const auto& larfb) {
        matrix<T> c = random_matrix<T>(m, n, 2);
        larfb('L', trans, 'F', 'C', m, n, k, v.data(), v.ld(), t.data(), t.ld(), c.data(), c.ld(),
              work.data(), work.ld());
        return c;
      };
      EXPECT_TRUE(close(product_by(core::larfb), product_by(openblas::larfb), 20));
    }
  }
}

TYPED_TEST(small_reflectors, larft_and_larfb_keep_to_their_triangles) {
  on_each_instruction_set([] {
    for (const int k : {1, 2, 3, 4, 5, 9, 17, 32, 33}) {
      for (const int m : {k, k + 3, 128, 129}) {
        SCOPED_TRACE(describe(m, 'x', k));
        check_block<TypeParam>(m, k);
      }
    }
  });
}

}  // namespace
}  // namespace zeb::test
