/// Sparse least-squares problems, for tests, measurements and the tour.
#pragma once

#include <cmath>
#include <vector>

#include "tests/support/sparse_handle.hpp"

namespace zeb::test {

/// A column for every point of a grid; a row for every point and every edge, with random weights.
template <class T>
csr_matrix<T> gradient_matrix(int nx, int ny, int nz = 1) {
  random_numbers numbers(1);
  const auto weight = [&] { return static_cast<T>(1 + numbers() / 2); };
  csr_matrix<T> a{.columns = nx * ny * nz};
  for (int point = 0; point < a.columns; ++point) {
    a.append(point, weight());
    a.end_row();
    for (const auto& [stride, length] : {std::pair(1, nx), {nx, ny}, {nx * ny, nz}}) {
      if (point / stride % length == length - 1) continue;
      a.append(point, -weight());
      a.append(point + stride, weight());
      a.end_row();
    }
  }
  a.rows = static_cast<int>(a.ia.size()) - 1;
  return a;
}

template <class T>
std::vector<T> random_vector(int length, int seed = 1) {
  random_numbers numbers(seed);
  std::vector<T> x(length);
  for (T& element : x) element = numbers.next<T>();
  return x;
}

template <class T>
double norm_of(const std::vector<T>& x) {
  double squares = 0;
  for (const double element : x) squares += element * element;
  return std::sqrt(squares);
}

/// How well x minimizes |b - A x|.
struct fit {
  template <class T>
  fit(const csr_matrix<T>& a, const std::vector<T>& x, const std::vector<T>& b) {
    std::vector<double> r(b.begin(), b.end()), gradient(a.columns);
    for (int row = 0; row < a.rows; ++row) {
      a.for_each_in_row(row, [&](int column, double value) { r[row] -= value * x[column]; });
      a.for_each_in_row(row, [&](int column, double value) { gradient[column] += value * r[row]; });
    }
    residual = norm_of(r);
    scale = norm_of(a.a) * norm_of(x) + norm_of(b);
    error = norm_of(gradient) == 0 ? 0 : norm_of(gradient) / (norm_of(a.a) * scale);
  }

  double residual;  ///< |b - A x|
  double scale;     ///< |A| |x| + |b|
  double error;     ///< |A'(b - A x)| over |A| times the scale: a few roundings at best.
};

/// The steps on one handle, each with its status.
template <class T>
struct qr_steps {
  static constexpr int plain = ZEB_SPARSE_PLAIN, layout = ZEB_SPARSE_ROW_MAJOR;
  using vector = std::vector<T>;

  int reorder() const { return zeb_sparse_qr_reorder_i4(a, general); }
  int detect_rank() const { return zeb_sparse_set_qr_hint_i4(a); }
  int factorize(const T* values = nullptr) const { return layer::sparse_qr_factorize(a, values); }

  int solve(const vector& b, vector& x) const {
    return layer::sparse_qr_solve(plain, a, nullptr, layout, 1, x.data(), 1, b.data(), 1);
  }
  int qmult(const vector& b, vector& x) const {
    return layer::sparse_qr_qmult(plain, a, layout, 1, x.data(), 1, b.data(), 1);
  }
  int rsolve(const vector& b, vector& x) const {
    return layer::sparse_qr_rsolve(plain, a, layout, 1, x.data(), 1, b.data(), 1);
  }
  int all(const vector& b, vector& x) const {
    return layer::sparse_qr(plain, a, general, layout, 1, x.data(), 1, b.data(), 1);
  }

  sparse_matrix_handle* a;
};

}  // namespace zeb::test
