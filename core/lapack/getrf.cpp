/// The serial LU factorization: halves the columns until a panel is narrow enough for plain loops,
/// so that nearly all the work is in matrix products. Without a pivot array no rows are exchanged.

#include "zeb_core/lapack/getrf.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

#include "core/lapack/strip_update.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// The widest panel that goes through plain loops.
constexpr int narrow_panel = 16;

/// An integer in the order of the magnitudes: the compiler vectorizes a maximum only of those.
template <class T>
auto rank_of(T x) {
  using integer = std::conditional_t<sizeof(real_t<T>) == 4, std::int32_t, std::int64_t>;
  return std::bit_cast<integer>(cabs1(x));
}

/// The stretch of a long column that holds its first largest element.
template <class T>
share stretch_with_largest(int m, const T* x) {
  constexpr int length = 64;
  share best{0, std::min(m, length)};
  if (m <= length) return best;
  decltype(rank_of(T{})) best_rank = 0;
  for (share stretch = best; !stretch.empty();
       stretch = {stretch.end(), std::min(length, m - stretch.end())}) {
    auto rank = best_rank;
    for (int i = stretch.first; i < stretch.end(); ++i) rank = std::max(rank, rank_of(x[i]));
    if (rank > best_rank) best = stretch;
    best_rank = rank;
  }
  return best;
}

/// The first largest of m > 0 elements, from 0.
template <class T>
int index_of_largest(int m, const T* x) {
  const share stretch = stretch_with_largest(m, x);
  int best = stretch.first;
  auto best_rank = rank_of(x[best]);
  for (int i = stretch.first + 1; i < stretch.end(); ++i) {
    const auto rank = rank_of(x[i]);
    best = rank > best_rank ? i : best;
    best_rank = std::max(rank, best_rank);
  }
  return best;
}

template <class T>
void divide_by_pivot(int m, T* x, T pivot) {
  // The reciprocal of a tiny pivot would overflow.
  if (cabs1(pivot) < std::numeric_limits<real_t<T>>::min()) {
    for (int i = 0; i < m; ++i) x[i] /= pivot;
  } else {
    const T reciprocal = T{1} / pivot;
    for (int i = 0; i < m; ++i) x[i] *= reciprocal;
  }
}

/// x := inverse(L) x for the unit lower triangle of order k.
template <class T>
void substitute_forward(int k, const T* l, int ldl, T* x) {
  for (int i = 1; i < k; ++i) {
    T sum = x[i];
    for (int j = 0; j < i; ++j) sum -= *at(l, ldl, i, j) * x[j];
    x[i] = sum;
  }
}

/// Column after column: each receives all earlier ones at once and is written only then.
template <class T>
int factor_narrow_panel(auto width, int m, int n, T* a, int lda, int* ipiv) {
  int info = 0;
  for (int j = 0; j < n; ++j) {
    T* const column = at(a, lda, 0, j);
    substitute_forward(std::min(j, m), a, lda, column);
    if (j >= m) continue;
    subtract_columns(width, m - j, j, a + j, lda, column, column + j);
    if (ipiv != nullptr) {
      const int row = j + index_of_largest(m - j, column + j);
      ipiv[j] = row + 1;
      for (int c = 0; c < n; ++c) std::swap(*at(a, lda, j, c), *at(a, lda, row, c));
    }
    if (column[j] != T{0}) {
      divide_by_pivot(m - j - 1, column + j + 1, column[j]);
    } else if (info == 0) {
      info = j + 1;
    }
  }
  return info;
}

template <class T>
int factor(int m, int n, T* a, int lda, int* ipiv);

/// Factors the first k columns and leaves their Schur complement in the others.
template <class T>
int eliminate(int m, int n, int k, T* a, int lda, int* ipiv) {
  const int info = factor(m, k, a, lda, ipiv);
  if (k == n) return info;
  T* const right = at(a, lda, 0, k);
  if (ipiv != nullptr) laswp(n - k, right, lda, 1, k, ipiv, 1);
  trsm('L', 'L', 'N', 'U', k, n - k, T{1}, a, lda, right, lda);
  if (k < m) gemm('N', 'N', m - k, n - k, k, T{-1}, a + k, lda, right, lda, T{1}, right + k, lda);
  return info;
}

/// Returns the first column with a zero pivot, from 1, or 0.
template <class T>
int factor(int m, int n, T* a, int lda, int* ipiv) {
  if (m <= 0 || n <= 0) return 0;
  if (n <= narrow_panel) {
    return with_widest_vectors(
        [&](auto width) { return factor_narrow_panel(width, m, n, a, lda, ipiv); });
  }
  if (m < n) return eliminate(m, n, m, a, lda, ipiv);

  const int k = round_up(n / 2, narrow_panel);
  const int left_info = eliminate(m, n, k, a, lda, ipiv);
  const int right_info = factor(m - k, n - k, at(a, lda, k, k), lda, ipiv ? ipiv + k : nullptr);
  if (ipiv != nullptr) {
    for (int i = k; i < n; ++i) ipiv[i] += k;
    laswp(k, a, lda, k + 1, n, ipiv, 1);
  }
  return left_info == 0 && right_info > 0 ? k + right_info : left_info;
}

template <class T>
void factor_matrix(int m, int n, T* a, int lda, int* ipiv, int& info) {
  info = factor(m, n, a, lda, ipiv);
}

template <class T>
int factor_block(int m, int n, T* a, int lda, int* ipiv, int& info, const int* /*thread*/,
                 const int* /*offset*/) {
  info = factor(m, n, a, lda, ipiv);
  return 0;
}

template <class T>
int factor_first_columns(int m, int n, int nfact, T* a, int lda) {
  const routine_name<T> name("GETRFNPI");
  if (m < 0) return bad_argument(name, 1);
  if (n < 0) return bad_argument(name, 2);
  if (nfact < 0 || nfact > std::min(m, n)) return bad_argument(name, 3);
  if (lda < std::max(1, m)) return bad_argument(name, 5);
  return nfact == 0 ? 0 : eliminate(m, n, nfact, a, lda, nullptr);
}

template <class T>
void factor_without_pivoting(int m, int n, int nfact, T* a, int lda, int& info) {
  info = factor_first_columns(m, n, nfact, a, lda);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_GETRF(p, T, R)                                         \
  ZEB_DEFINE(zeb_lapack_x##p##getrf, 6, zeb::core::factor_matrix<T>)      \
  ZEB_DEFINE(zeb_lapack_##p##getf2, 6, zeb::core::factor_matrix<T>)       \
  ZEB_DEFINE(zeb_lapack_x##p##getrf_local, 8, zeb::core::factor_block<T>) \
  ZEB_DEFINE(zeb_lapack_##p##getrf_local, 8, zeb::core::factor_block<T>)  \
  ZEB_DEFINE(zeb_lapack_x##p##getrfnpi, 6, zeb::core::factor_without_pivoting<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GETRF)
