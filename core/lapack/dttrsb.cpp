/// Solves with the two bidiagonal factors of a tridiagonal matrix that needed no interchanges.

#include "zeb_core/define.hpp"
#include "zeb_core/lapack/linear_systems.hpp"

namespace zeb::core {
namespace {

/// x := inverse(L U) x.
template <class T>
void solve_plain(int n, const T* dl, const T* d, const T* du, T* x) {
  for (int i = 1; i < n; ++i) x[i] -= dl[i - 1] * x[i - 1];
  x[n - 1] /= d[n - 1];
  for (int i = n - 2; i >= 0; --i) x[i] = (x[i] - du[i] * x[i + 1]) / d[i];
}

/// The same with the transpose of L U, or its conjugate transpose.
template <class T>
void solve_transposed(bool conjugated, int n, const T* dl, const T* d, const T* du, T* x) {
  const auto op = [conjugated](T element) { return conjugated ? conjugate(element) : element; };
  x[0] /= op(d[0]);
  for (int i = 1; i < n; ++i) x[i] = (x[i] - op(du[i - 1]) * x[i - 1]) / op(d[i]);
  for (int i = n - 2; i >= 0; --i) x[i] -= op(dl[i]) * x[i + 1];
}

template <class T>
void solve(char trans, int n, int nrhs, const T* dl, const T* d, const T* du, T* b, int ldb,
           int& info) {
  info = 0;
  if (n == 0) return;
  for (int j = 0; j < nrhs; ++j) {
    if (trans == 'N') {
      solve_plain(n, dl, d, du, at(b, ldb, 0, j));
    } else {
      solve_transposed(trans == 'C', n, dl, d, du, at(b, ldb, 0, j));
    }
  }
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_DTTRSB(p, T, R) ZEB_DEFINE(zeb_lapack_ps_x##p##dttrsb, 9, zeb::core::solve<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_DTTRSB)
