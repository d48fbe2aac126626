/// What the tests of both LU factorizations share: the checks of a result, and stand-ins for the
/// double-precision kernels that count their calls and fail when told to.
#pragma once

#include <atomic>
#include <optional>
#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"
#include "tests/support/test.hpp"
#include "tests/support/tuning.hpp"
#include "zeb_core/lapack/getrf.hpp"

ZEB_OPENBLAS_ALL(ZEB_GETRF, getrf)

namespace zeb::test {

struct lu_kernel_calls {
  int xgetrf_local = 0, getrf_local = 0, getf2 = 0, xgetrf = 0;

  bool operator==(const lu_kernel_calls&) const = default;

  friend std::ostream& operator<<(std::ostream& out, const lu_kernel_calls& calls) {
    return out << describe(calls.xgetrf_local, calls.getrf_local, calls.getf2, calls.xgetrf);
  }
};

inline lu_kernel_calls kernel_calls;

/// The panel kernel fails on the block that begins here.
inline const double* failing_block = nullptr;

inline void count_call(int& calls) { ++std::atomic_ref(calls); }

/// Every size goes parallel, by blocks of nb columns.
inline tuned parallel_with_blocks_of(int nb, int blocks_in_a_task = 1) {
  return tuned([=](const tuning_question& question) -> std::optional<int> {
    if (question.query == 1) return nb;
    if (question.query == 3) return 0;
    if (question.query == 17) return blocks_in_a_task;
    return std::nullopt;
  });
}

template <class T>
struct lu_result {
  matrix<T> factors;
  std::vector<int> ipiv;  ///< With one more entry, which must stay 0.
  int info = 77;

  lu_result(const matrix<T>& a, auto getrf)
      : factors(a), ipiv(std::min(a.rows(), a.columns()) + 1) {
    getrf(a.rows(), a.columns(), factors.data(), factors.ld(), ipiv.data(), &info);
  }
};

/// P L U = A, and pivots and info as plain LAPACK has them.
template <class T>
void expect_factors_of(const matrix<T>& a, const lu_result<T>& result) {
  const int m = a.rows(), n = a.columns(), mn = std::min(m, n);
  const lu_result<T> reference(a, openblas::getrf);
  ASSERT_EQ(result.info, reference.info);
  // In single precision rounding may decide between two candidates, so only their size is checked.
  if (std::is_same_v<real_t<T>, double>) {
    ASSERT_EQ(result.ipiv, reference.ipiv);
  }

  auto plu = product_of_lu(result.factors, mn);
  for (int k = mn - 1; k >= 0; --k) {
    ASSERT_TRUE(result.ipiv[k] > k && result.ipiv[k] <= m) << "pivot " << k;
    for (int j = 0; j < n; ++j) std::swap(plu(k, j), plu(result.ipiv[k] - 1, j));
    for (int i = k + 1; i < m; ++i)
      ASSERT_LE(std::norm(result.factors(i, k)), reals_in<T> * 1.0001);
  }
  EXPECT_TRUE(close(plu, a, 4 + mn / 4.0));
  EXPECT_TRUE(result.factors.frame_intact());
  EXPECT_EQ(result.ipiv.back(), 0);
}

template <class T>
void expect_factorization(const matrix<T>& a, auto getrf) {
  SCOPED_TRACE(describe(a.rows(), 'x', a.columns()));
  expect_factors_of(a, lu_result<T>(a, getrf));
}

/// Factors A from each of 100 parallel tasks, and once in an arena of one thread.
inline void expect_factorization_for_any_caller(const matrix<double>& a, auto getrf) {
  std::vector<std::optional<lu_result<double>>> results(101);
  const auto factor = [&](int index) {
    const thread_override threads(8);
    results[index].emplace(a, getrf);
  };
  in_application_loop(100, factor);
  in_arena(1, [&] { factor(100); });
  for (const auto& result : results) expect_factors_of(a, *result);
}

/// A random matrix with the given columns, from 1, set to zero.
template <class T>
matrix<T> with_zero_columns(int m, int n, std::initializer_list<int> columns) {
  auto a = random_matrix<T>(m, n);
  for (const int j : columns) std::fill_n(&a(0, j - 1), m, T{0});
  return a;
}

/// The info of a factorization whose panel kernel fails on the block at (offset, offset).
inline int info_after_failure_at(int offset, matrix<double> a, auto getrf) {
  const core_watch frees_everything;
  std::vector<int> ipiv(a.rows());
  int info = 77;
  failing_block = &a(offset, offset);
  getrf(a.rows(), a.columns(), a.data(), a.ld(), ipiv.data(), &info);
  failing_block = nullptr;
  return info;
}

}  // namespace zeb::test

#define ZEB_PANEL_STAND_IN(name, counter)                                 \
  ZEB_GETRF_LOCAL(name, double, double) noexcept {                        \
    zeb::test::count_call(zeb::test::kernel_calls.counter);               \
    if (a == zeb::test::failing_block) return 1;                          \
    return ZEB_CORES_OWN(name)(m, n, a, lda, ipiv, info, thread, offset); \
  }
ZEB_PANEL_STAND_IN(zeb_lapack_xdgetrf_local, xgetrf_local)
ZEB_PANEL_STAND_IN(zeb_lapack_dgetrf_local, getrf_local)

#define ZEB_MATRIX_STAND_IN(name, counter)                  \
  ZEB_GETRF(name, double, double) noexcept {                \
    zeb::test::count_call(zeb::test::kernel_calls.counter); \
    ZEB_CORES_OWN(name)(m, n, a, lda, ipiv, info);          \
  }
ZEB_MATRIX_STAND_IN(zeb_lapack_dgetf2, getf2)
ZEB_MATRIX_STAND_IN(zeb_lapack_xdgetrf, xgetrf)
