/// LU, inverse and Cholesky on compact matrices. Each element is finished by one inner product, so
/// it is read and written once. A lane that breaks down computes on, and its mask tells of it.

#include "zeb_core/lapack/compact.hpp"

#include <algorithm>
#include <utility>

#include "core/compact.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// Calls kernel(matrix of a pack), which returns the lanes that failed, for every pack. Returns
/// the number of the first matrix that failed, from 1, or 0.
template <class T, class Kernel>
int first_failure(int layout, int m, int n, real_t<T>* ap, int lda, int format, int nm,
                  const Kernel& kernel) {
  int info = 0;
  for_each_pack<T>(layout, format, nm, [&](const auto& pack) {
    const auto failed = kernel(pack.matrix(ap, lda, m, n));
    for (int lane = 0; lane < pack.count && info == 0; ++lane) {
      if (failed[lane]) info = pack.first() + lane + 1;
    }
  });
  return info;
}

/// sum - A(i, k) A(k, j) for k from `first` to before `end`.
template <class Element>
Element less_products(Element sum, const view<Element>& a, int i, int j, int first, int end) {
  for (int k = first; k < end; ++k) sum -= a(i, k) * a(k, j);
  return sum;
}

template <class T, int width>
auto factor_lu(int m, int n, const view<lanes<T, width>>& a) {
  using element = lanes<T, width>;
  typename element::mask singular{};
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < std::min(j + 1, m); ++i) a(i, j) = less_products(a(i, j), a, i, j, 0, i);
    if (j >= m) continue;
    singular = singular | equal(a(j, j), T{0});
    const element reciprocal = element(T{1}) / a(j, j);
    for (int i = j + 1; i < m; ++i) a(i, j) = less_products(a(i, j), a, i, j, 0, j) * reciprocal;
  }
  return singular;
}

/// The longest column that `divide_by_l` sets aside.
constexpr int most_rows_on_stack = 128;

/// X := X inverse(L), with X upper triangular at first and L below it. Each column of L gives way
/// to one of X.
template <class T, int width>
void divide_by_l(int n, const view<lanes<T, width>>& a) {
  lanes<T, width> l[most_rows_on_stack];
  for (int j = n - 2; j >= 0; --j) {
    for (int k = j + 1; k < n; ++k) l[k] = std::exchange(a(k, j), T{0});
    for (int i = 0; i < n; ++i) {
      auto sum = a(i, j);
      for (int k = j + 1; k < n; ++k) sum -= a(i, k) * l[k];
      a(i, j) = sum;
    }
  }
}

/// The same without a column aside. With inverse(L) formed first, neither residual of the inverse
/// is small, which costs an ill-conditioned matrix some digits. L gives way to I - inverse(L).
template <class T, int width>
void multiply_by_inverse_of_l(int n, const view<lanes<T, width>>& a) {
  const lanes<T, width> zero = T{0};
  for (int j = 0; j < n; ++j) {
    for (int i = j + 1; i < n; ++i) a(i, j) = less_products(a(i, j), a, i, j, j + 1, i);
  }
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < i; ++j) a(i, j) = less_products(zero, a, i, j, i, n);
    for (int j = i; j < n; ++j) a(i, j) = less_products(a(i, j), a, i, j, j + 1, n);
  }
}

/// inverse(U) inverse(L), in place: each pass overwrites an element only when no later one of that
/// pass needs it.
template <class T, int width>
auto invert_lu(int n, const view<lanes<T, width>>& a) {
  using element = lanes<T, width>;
  const element zero = T{0};
  typename element::mask singular{};
  for (int j = 0; j < n; ++j) {
    singular = singular | equal(a(j, j), zero);
    a(j, j) = element(T{1}) / a(j, j);
    for (int i = 0; i < j; ++i) a(i, j) = less_products(zero, a, i, j, i, j) * a(j, j);
  }
  n <= most_rows_on_stack ? divide_by_l(n, a) : multiply_by_inverse_of_l(n, a);
  return singular;
}

template <class T, int width>
auto factor_cholesky(int n, const view<lanes<T, width>>& l) {
  using real = lanes<real_t<T>, width>;
  typename real::mask indefinite{};
  for (int j = 0; j < n; ++j) {
    real square = real_part(l(j, j));
    for (int k = 0; k < j; ++k) square -= squared_magnitude(l(j, k));
    indefinite = indefinite | !(square > real(0));
    const real root = sqrt(square), reciprocal = real(1) / root;
    l(j, j) = root;
    for (int i = j + 1; i < n; ++i) {
      auto sum = l(i, j);
      for (int k = 0; k < j; ++k) sum -= l(i, k) * conjugate(l(j, k));
      l(i, j) = sum * reciprocal;
    }
  }
  return indefinite;
}

template <class T>
void getrfnp(int layout, int m, int n, real_t<T>* ap, int lda, int& info, int format, int nm) {
  info = first_failure<T>(layout, m, n, ap, lda, format, nm,
                          [=](const auto& a) { return factor_lu(m, n, a); });
}

template <class T>
void getrinp(int layout, int n, real_t<T>* ap, int lda, real_t<T>* work, int lwork, int& info,
             int format, int nm) {
  if (lwork == -1) {
    work[0] = 1;
    info = 0;
    return;
  }
  info = first_failure<T>(layout, n, n, ap, lda, format, nm,
                          [=](const auto& a) { return invert_lu(n, a); });
}

/// The transpose of U is the lower factor of the transposed matrix.
template <class T>
void potrf(int layout, int uplo, int n, real_t<T>* ap, int lda, int& info, int format, int nm) {
  info = first_failure<T>(layout, n, n, ap, lda, format, nm, [=](const auto& a) {
    return factor_cholesky(n, uplo == ZEB_UPPER ? a.transposed() : a);
  });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_COMPACT(p, T, R)                                           \
  ZEB_DEFINE(zeb_lapack_ps_##p##getrfnp_compact_ps, 8, zeb::core::getrfnp<T>) \
  ZEB_DEFINE(zeb_lapack_ps_##p##getrinp_compact_ps, 9, zeb::core::getrinp<T>) \
  ZEB_DEFINE(zeb_lapack_ps_##p##potrf_compact_ps, 8, zeb::core::potrf<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COMPACT)
