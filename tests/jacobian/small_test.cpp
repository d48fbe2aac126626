/// The Jacobian, the hooks, and the transposition in place.

#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/jacobian.h"
#include "zeb_core/trans.hpp"

namespace zeb::test {
namespace {

constexpr overloads<ZEB_REAL(zeb_trs_, jacobi)> jacobi;
constexpr overloads<ZEB_REAL(zeb_trs_, jacobix)> jacobix;

/// The central difference of a cube is off by the square of the step, which shows the step.
template <class T>
void cubes(const int* m, const int* n, const T* x, T* f) {
  // The factor i + 1 makes the rows of the Jacobian differ, so a result with rows mixed up cannot
  // pass.
  for (int i = 0; i < *m; ++i) {
    f[i] = 0;
    for (int j = 0; j < *n; ++j) f[i] += (i + 1) * x[j] * x[j] * x[j];
  }
}

// The pointer handed through as user data must lead to an int, which grows by one at each
// evaluation.
template <class T>
void counted_cubes(const int* m, const int* n, const T* x, T* f, void* calls) {
  ++*static_cast<int*>(calls);
  cubes(m, n, x, f);
}

ZEB_TYPED_SUITE(jacobian, real_types);

TYPED_TEST(jacobian, steps_are_relative_from_delta_on_and_x_is_restored) {
  using T = TypeParam;
  // A step is delta times |x|, or delta itself where |x| is below delta: with 0.5, the arguments
  // 0.25, 0.5 and -2 move by 0.5, 0.25 and 1.
  const std::vector<T> given{0.25, 0.5, -2}, steps{0.5, 0.25, 1};
  // ((x + h)^3 - (x - h)^3) / 2h is 3x^2 + h^2, so x = 0.25 and h = 0.5 give 0.1875 + 0.25 =
  // 0.4375 in the first row. Such short binary fractions allow an exact comparison.
  const auto expected = matrix<T>(2, 3, 0, 0).fill([&](int i, int j) {
    return (i + 1) * (3 * given[j] * given[j] + steps[j] * steps[j]);
  });
  auto x = given;
  matrix<T> plain(2, 3, not_a_number<T>, 0), with_data = plain;
  int calls = 0;
  EXPECT_EQ(jacobi(cubes<T>, 3, 2, plain.data(), x.data(), T{0.5}), ZEB_TRS_SUCCESS);
  EXPECT_EQ(jacobix(counted_cubes<T>, 3, 2, with_data.data(), x.data(), T{0.5}, &calls),
            ZEB_TRS_SUCCESS);
  EXPECT_TRUE(same(plain, expected));
  EXPECT_TRUE(same(with_data, expected));
  EXPECT_EQ(x, given);
  EXPECT_EQ(calls, 6);
}

TYPED_TEST(jacobian, beside_an_infinite_argument_is_nan_or_0) {
  using T = TypeParam;
  const auto argument_and_sign = [](const int*, const int*, const T* x, T* f) {
    f[0] = *x;
    f[1] = std::copysign(T{1}, *x);
  };
  // The step is infinite too. For f[0] the quotient is built from infinity minus infinity or
  // infinity over infinity, NaN both ways; f[1] differs by at most 2, and 2 over infinity is 0.
  for (const T delta : {T{0.5}, T{2}}) {  // 2 calls on both signs.
    T x = std::numeric_limits<T>::infinity(), jac[] = {77, 77};
    EXPECT_EQ(jacobi(argument_and_sign, 1, 2, jac, &x, delta), ZEB_TRS_SUCCESS);
    EXPECT_TRUE(std::isnan(jac[0]));
    EXPECT_EQ(jac[1], 0);
  }
}

TYPED_TEST(jacobian, bad_arguments_and_refused_memory_call_nothing) {
  using T = TypeParam;
  T x = 1, jac = 0;
  int calls = 0;
  const auto status = [&](int n, int m, T delta, int* data) {
    return jacobix(counted_cubes<T>, n, m, &jac, &x, delta, data);
  };
  // A quarter of epsilon is refused as delta because 1 plus that step rounds back to 1.
  for (const int refused : {status(0, 1, 1, &calls), status(1, -1, 1, &calls),
                            status(1, 1, 0, &calls), status(1, 1, epsilon<T> / 4, &calls),
                            status(1, 1, not_a_number<T>, &calls), status(1, 1, 1, nullptr)}) {
    EXPECT_EQ(refused, ZEB_TRS_BAD_ARGUMENT);
  }
  refusing_each_request([&](const core_watch& watch) {
    const int answer = status(1, 1, 1, &calls);
    EXPECT_EQ(answer, watch.has_refused() ? ZEB_TRS_NO_MEMORY : ZEB_TRS_SUCCESS);
  });
  // Only the one run without a refusal evaluates the function, twice for its single argument. With
  // x = 1 and a step of 1 the quotient is 3 + 1 = 4.
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(jac, 4);
  x = 0;
  EXPECT_EQ(status(1, 1, epsilon<T> / 4, &calls), ZEB_TRS_SUCCESS);  // It does move a 0.
}

TEST(hooks, copy_with_strides_and_run_a_convolution_in_one_part) {
  const zeb_complex_float a[] = {{1, 1}, 0, {2, 2}, 0, 0, {3, 3}, 0, {4, 4}};
  std::vector<zeb_complex_float> b(11);
  // Entry (i, j) is a[5j + 2i] on input and b[7j + 3i] on output. So a[5], entry (0, 1), lands
  // conjugated and doubled in b[3] as 6 - 6i.
  zeb_trans_zeb_comatcopy2_par('c', 'c', 2, 2, 2, a, 5, 2, b.data(), 7, 3);
  EXPECT_EQ(
      b, (std::vector<zeb_complex_float>{{2, -2}, 0, 0, {6, -6}, 0, 0, 0, {4, -4}, 0, 0, {8, -8}}));

  const double by_rows[] = {1, 2, 3, 4, 5, 6};
  std::vector<double> by_columns(6);
  // A leading dimension of 1 with a stride of 2 reads the rows of a 3 by 2 matrix as they lie, so
  // a plain copy changes the layout.
  zeb_trans_zeb_domatcopy2_par('C', 'N', 3, 2, 2, by_rows, 1, 2, by_columns.data(), 3, 1);
  EXPECT_EQ(by_columns, (std::vector<double>{2, 6, 10, 4, 8, 12}));

  int seven = 7;
  EXPECT_EQ(zeb_conv_do_parallel(
                [](int ithr, int nthr, void* arg) {
                  return 100 * ithr + 10 * nthr + *static_cast<int*>(arg);
                },
                &seven),
            17);
}

ZEB_TYPED_SUITE(imatcopy, all_types);

TYPED_TEST(imatcopy, equals_the_copy_for_every_shape_and_asks_for_no_memory) {
  using T = TypeParam;
  for (const auto& [rows, columns] :
       {std::pair{1, 5}, {7, 10}, {70, 70}, {130, 390}, {520, 130}, {250, 250}}) {
    for (const char trans : {'N', 'T', 'C'}) {
      SCOPED_TRACE(describe(rows, columns, trans));
      const auto a = integer_matrix<T>(rows, columns);
      const T alpha = trans == 'T' ? T{1} : number<T>(2, 1);
      matrix<T> expected(trans == 'N' ? rows : columns, trans == 'N' ? columns : rows, 0, 5);
      core::omatcopy('C', trans, rows, columns, alpha, a.data(), a.ld(), expected.data(),
                     expected.ld());

      // One buffer must hold the matrix under a.ld() before the call and under expected.ld() after
      // it.
      std::vector<T> b((rows + 5) * (columns + 5));
      std::copy_n(a.data(), a.ld() * columns, b.data());
      const core_watch watch;
      core::imatcopy('C', trans, rows, columns, alpha, b.data(), a.ld(), expected.ld());
      EXPECT_EQ(watch.requests, 0);
      EXPECT_TRUE(same(matrix<T>(expected).fill(
                           [&](int i, int j) { return *at(b.data(), expected.ld(), i, j); }),
                       expected));
    }
  }
}

}  // namespace
}  // namespace zeb::test
