/// Problems for the eigensolvers, their dense spectra, and the check of an answer.
#pragma once

#include <string>

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"

#define ZEB_SYGV(name, T, R)                                                          \
  void name(const int* itype, const char* jobz, const char* uplo, const int* n, T* a, \
            const int* lda, T* b, const int* ldb, T* w, T* work, const int* lwork, int* info)
ZEB_OPENBLAS_REAL(ZEB_SYGV, sygv)

namespace zeb::test {

constexpr int krylov_schur = ZEB_SPARSE_EV_KRYLOV_SCHUR, contour = ZEB_SPARSE_EV_CONTOUR;

/// The entries of a matrix in T, after change(i, j, value).
template <class T, class Change>
sparse<T> changed(const csr_matrix<>& a, Change change) {
  sparse<T> result{a.rows, a.columns};
  for (int i = 0; i < a.rows; ++i) {
    a.for_each_in_row(i, [&](int j, double value) {
      result.entries.push_back({i, j, T(change(i, j, value))});
    });
  }
  return result;
}

template <class T>
sparse<T> scaled(const csr_matrix<>& a, double factor = 1) {
  return changed<T>(a, [=](int, int, double value) { return factor * value; });
}

template <class T>
sparse<T> laplacian(int nx, int ny = 1, double factor = 1) {
  return scaled<T>(grid_matrix({nx, ny}), factor);
}

/// Positive definite, on the pattern of the Laplacian.
template <class T>
sparse<T> mass_matrix(int nx, int ny, double factor = 1) {
  return changed<T>(grid_matrix({nx, ny}),
                    [=](int i, int j, double) { return factor * (i == j ? 1 : 0.125); });
}

template <class T, class Value>
sparse<T> diagonal(int n, Value value_of) {
  sparse<T> result{n, n};
  for (int i = 0; i < n; ++i) result.entries.push_back({i, i, T(value_of(i))});
  return result;
}

template <class T>
matrix<double> widened(const matrix<T>& a) {
  return matrix<double>(a.rows(), a.columns()).fill([&](int i, int j) { return a(i, j); });
}

/// A x = lambda B x in full and in double precision.
struct dense_pencil {
  template <class T>
  explicit dense_pencil(const sparse<T>& left) : dense_pencil(widened(dense_of(left))) {}

  template <class T>
  dense_pencil(const sparse<T>& left, const sparse<T>& right)
      : dense_pencil(widened(dense_of(left)), widened(dense_of(right))) {}

  explicit dense_pencil(const matrix<double>& left)
      : dense_pencil(left, identity<double>(left.rows())) {}

  dense_pencil(const matrix<double>& left, const matrix<double>& right)
      : a(left), b(right), spectrum(a.rows()) {
    matrix<double> a_copy = a, b_copy = b;
    std::vector<double> work(64 * a.rows());
    int info = 0;
    openblas::sygv(1, 'N', 'U', a.rows(), a_copy.data(), a_copy.ld(), b_copy.data(), b_copy.ld(),
                   spectrum.data(), work.data(), int(work.size()), &info);
    EXPECT_EQ(info, 0);
  }

  matrix<double> a, b;
  std::vector<double> spectrum;
};

/// A A^T for "L", else A^T A. Its spectrum lacks the zeros that are no singular values.
template <class T>
dense_pencil gram_of(const sparse<T>& a, const std::string& side) {
  const matrix<double> full = widened(dense_of(a));
  dense_pencil gram(side == "L" ? product('N', full, 'T', full) : product('T', full, 'N', full));
  gram.spectrum.erase(gram.spectrum.begin(), gram.spectrum.end() - std::min(a.rows, a.columns));
  return gram;
}

/// One call of an entry, with the recommended parameters until the test changes them.
template <class T>
struct eigen_run {
  eigen_run(int method, std::string end, int wanted, int length)
      : which(std::move(end)), k0(wanted), n(length), e(k0), res(k0), x(std::size_t(n) * k0) {
    zeb_sparse_ev_recommended(std::is_same_v<T, float>, parameters);
    parameters[ZEB_SPARSE_EV_METHOD] = method;
  }

  int ev(sparse_matrix_handle* a, sparse_matrix_descr descr = general) {
    return layer::sparse_ev(which.c_str(), parameters, a, descr, k0, &k, e.data(), x.data(),
                            res.data());
  }

  int gv(sparse_matrix_handle* a, sparse_matrix_handle* b, sparse_matrix_descr descr = general) {
    return layer::sparse_gv(which.c_str(), parameters, a, descr, b, descr, k0, &k, e.data(),
                            x.data(), res.data());
  }

  /// Leaves the squares in `e`.
  int svd(sparse_matrix_handle* a, const std::string& side) {
    const int status = layer::sparse_svd(which.c_str(), side.c_str(), parameters, a, general, k0,
                                         &k, e.data(), side == "L" ? x.data() : nullptr,
                                         side == "L" ? nullptr : x.data(), res.data());
    for (T& value : e) value *= value;
    return status;
  }

  matrix<double> vectors() const {
    return matrix<double>(n, k).fill([&](int i, int j) { return x[std::size_t(n) * j + i]; });
  }

  /// |A x - lambda B x| / |B x| for each pair.
  std::vector<double> true_residuals(const dense_pencil& exact) const {
    const matrix<double> ax = product('N', exact.a, 'N', vectors()),
                         bx = product('N', exact.b, 'N', vectors());
    std::vector<double> norms;
    for (int j = 0; j < k; ++j) {
      double residual = 0, size = 0;
      for (int i = 0; i < n; ++i) {
        residual = std::hypot(residual, ax(i, j) - e[j] * bx(i, j));
        size = std::hypot(size, bx(i, j));
      }
      norms.push_back(residual / size);
    }
    return norms;
  }

  /// Every pair is one, as far as the tolerance asks.
  void expect_pairs_of(const dense_pencil& exact) const {
    for (const double residual : true_residuals(exact)) EXPECT_LE(residual, allowed_error(exact));
    const matrix<double> products =
        product('T', vectors(), 'N', product('N', exact.b, 'N', vectors()));
    EXPECT_LE(relative_error(products, identity<double>(k)), std::sqrt(epsilon<T>));
  }

  /// And they are those at the wanted end; the contour method may find a third fewer.
  void expect_end_of(const dense_pencil& exact) const {
    ASSERT_TRUE(k <= k0 && k >= (parameters[ZEB_SPARSE_EV_METHOD] == contour ? k0 - k0 / 3 : k0))
        << k;
    const double* expected = which == "S" ? exact.spectrum.data() : &exact.spectrum.back() + 1 - k;
    for (int i = 0; i < k; ++i) EXPECT_NEAR(e[i], expected[i], allowed_error(exact)) << i;
    expect_pairs_of(exact);
  }

  double allowed_error(const dense_pencil& exact) const {
    const double norm = std::max(-exact.spectrum.front(), exact.spectrum.back());
    return 10 * std::pow(10.0, 1 - parameters[ZEB_SPARSE_EV_TOLERANCE]) * norm;
  }

  std::string which;
  int k0, n, k = -1;
  int parameters[ZEB_SPARSE_EV_WORDS];
  std::vector<T> e, res, x;
};

}  // namespace zeb::test
