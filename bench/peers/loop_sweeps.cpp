/*
 * Plain sequential loops for triangular solves, products and symmetric Gauss-Seidel, as functions
 * that own a copy of the zero-based matrix. Those that divide take reciprocals of the diagonal,
 * made once beforehand.
 */
#include "bench/peers/sweeps.hpp"

namespace zeb::bench {
namespace {

// A row without a stored diagonal entry keeps 0.
std::vector<double> reciprocals_of_diagonal(const test::csr_matrix<>& a) {
  std::vector<double> inverse(a.rows);
  for (int i = 0; i < a.rows; ++i) {
    a.for_each_in_row(i, [&](int j, double value) {
      if (j == i) inverse[i] = 1 / value;
    });
  }
  return inverse;
}

double entries_times(const test::csr_matrix<>& a, int first, int end, const double* x) {
  double sum = 0;
  for (int e = first; e < end; ++e) sum += a.a[e] * x[a.ja[e]];
  return sum;
}

}  // namespace

linear_map loop_solve(const test::csr_matrix<>& triangle, bool lower) {
  return [a = triangle, lower, inverse = reciprocals_of_diagonal(triangle)](const double* x,
                                                                            double* y) {
    if (lower) {
      for (int i = 0; i < a.rows; ++i) {
        // The diagonal must be the last entry of its row, as the sum stops just before it. The
        // values of y it reads are already solved.
        y[i] = (x[i] - entries_times(a, a.ia[i], a.ia[i + 1] - 1, y)) * inverse[i];
      }
    } else {
      // Backwards, as row i needs the later ones. Here the diagonal must come first in its row.
      for (int i = a.rows - 1; i >= 0; --i) {
        y[i] = (x[i] - entries_times(a, a.ia[i] + 1, a.ia[i + 1], y)) * inverse[i];
      }
    }
  };
}

linear_map loop_times(const test::csr_matrix<>& a) {
  return [a](const double* x, double* y) {
    for (int i = 0; i < a.rows; ++i) y[i] = entries_times(a, a.ia[i], a.ia[i + 1], x);
  };
}

linear_map loop_symgs(const test::csr_matrix<>& a) {
  return [a, inverse = reciprocals_of_diagonal(a)](const double* b, double* x) {
    // The sum includes the diagonal, so this adds the residual over the diagonal. For 4 x0 + x1 =
    // 6 at (1, 0) the residual is 2, and x0 becomes 1.5.
    const auto relax = [&](int i) {
      x[i] += (b[i] - entries_times(a, a.ia[i], a.ia[i + 1], x)) * inverse[i];
    };
    for (int i = 0; i < a.rows; ++i) relax(i);
    for (int i = a.rows - 1; i >= 0; --i) relax(i);
  };
}

}  // namespace zeb::bench
