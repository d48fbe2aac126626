/// Problems for the building blocks of the eigenvalue solvers, and what plain LAPACK makes of them.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/openblas.hpp"
#include "tests/support/matrix.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/lapack/eigen.hpp"

#define ZEB_STERF(name, T, R) void name(const int* n, R* d, R* e, int* info)
ZEB_OPENBLAS_REAL(ZEB_STERF, sterf)
ZEB_OPENBLAS_REAL(ZEB_LASR, lasr)
ZEB_OPENBLAS_ALL(ZEB_LATRD, latrd)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_HBTRD, sbtrd, hbtrd)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_HETRD, sytrd, hetrd)

namespace zeb::test {

/// k sequences of rotations by arbitrary angles for `lines` rows or columns.
template <class T>
matrix<T> random_rotations(int lines, int k) {
  const auto angles = random_matrix<T>(lines - 1, k);
  matrix<T> cs(lines - 1, 2 * k);
  cs.fill([&](int i, int j) {
    const T angle = 3 * angles(i, j / 2);
    return j % 2 == 0 ? std::cos(angle) : std::sin(angle);
  });
  return cs;
}

template <class T>
void rotate_by_lapack(char side, char pivot, char direct, const matrix<T>& cs, matrix<T>& a) {
  for (int j = 0; j < cs.columns(); j += 2) {
    openblas::lasr(side, pivot, direct, a.rows(), a.columns(), &cs(0, j), &cs(0, j + 1), a.data(),
                   a.ld());
  }
}

/// A real symmetric tridiagonal matrix, NaN until it is computed.
template <class R>
struct tridiagonal {
  matrix<R> d, e;

  explicit tridiagonal(int n)
      : d(n, 1, not_a_number<R>), e(std::max(n - 1, 0), 1, not_a_number<R>) {}

  /// In ascending order.
  matrix<R> eigenvalues() const {
    tridiagonal copy = *this;
    int info;
    openblas::sterf(d.rows(), copy.d.data(), copy.e.data(), &info);
    return copy.d;
  }
};

/// A random Hermitian band matrix in `rows` rows, with the diagonal in the last one (uplo U) or the
/// first. The matrix depends on neither; every place outside it holds NaN.
template <class T>
matrix<T> random_band(char uplo, int n, int kd, int rows) {
  const auto lower = random_matrix<T>(kd + 1, n);
  const bool upper = upper_case(uplo) == 'U';
  matrix<T> band(rows, n, not_a_number<T>);
  for (int j = 0; j < n; ++j) {
    for (int distance = 0; distance <= std::min(kd, n - 1 - j); ++distance) {
      const T entry = distance == 0 ? T{std::real(lower(0, j))} : lower(distance, j);
      if (upper) band(rows - 1 - distance, j + distance) = conjugate(entry);
      if (!upper) band(distance, j) = entry;
    }
  }
  return band;
}

/// Overwrites a band of 2 kd rows, with work areas from the heap.
template <class T>
tridiagonal<real_t<T>> reduce_band(char uplo, matrix<T>& band) {
  tridiagonal<real_t<T>> result(band.columns());
  T figure;
  int info;
  layer::hbrdbn(uplo, band.columns(), band.rows() / 2, band.data(), band.ld(), result.d.data(),
                result.e.data(), &figure, 1, &info);
  return result;
}

/// Overwrites a band in LAPACK's storage.
template <class T>
tridiagonal<real_t<T>> reduce_band_by_lapack(char uplo, matrix<T>& band) {
  const int n = band.columns();
  tridiagonal<real_t<T>> result(n);
  std::vector<T> work(n);
  int info;
  openblas::hbtrd('N', uplo, n, band.rows() - 1, band.data(), band.ld(), result.d.data(),
                  result.e.data(), nullptr, 1, work.data(), &info);
  return result;
}

/// Reduces A by `hetrd`, the layer's or LAPACK's, with the workspace that it asks for.
template <class T, class Routine>
tridiagonal<real_t<T>> reduce_dense(Routine hetrd, char uplo, matrix<T>& a) {
  const int n = a.rows();
  tridiagonal<real_t<T>> result(n);
  std::vector<T> tau(n), work(1);
  int info;
  const auto call = [&](int lwork) {
    hetrd(uplo, n, a.data(), a.ld(), result.d.data(), result.e.data(), tau.data(), work.data(),
          lwork, &info);
  };
  call(-1);
  work.resize(std::max(1, static_cast<int>(std::real(work[0]))));
  call(static_cast<int>(work.size()));
  return result;
}

/// The 1-norms of the columns above the diagonal, with |re| + |im| as the size of an entry.
template <class T>
std::vector<real_t<T>> column_norms(const matrix<T>& a) {
  std::vector<real_t<T>> norms(a.columns());
  for (int j = 0; j < a.columns(); ++j) {
    for (int i = 0; i < j; ++i) norms[j] += std::abs(a(i, j).real()) + std::abs(a(i, j).imag());
  }
  return norms;
}

}  // namespace zeb::test
