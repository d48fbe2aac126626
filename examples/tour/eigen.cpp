#include "tests/support/eigen.hpp"

#include "examples/tour/tour.hpp"
#include "zeb/lapack.hpp"

namespace zeb::tour {
namespace {

/// The sum of the squared entries, which a similarity by an orthogonal matrix keeps, of the
/// symmetric matrix with the given lower triangle.
double squared_norm(const matrix<double>& a) {
  double sum = 0;
  for (int j = 0; j < a.columns(); ++j) {
    for (int i = j; i < a.rows(); ++i) sum += (i == j ? 1 : 2) * a(i, j) * a(i, j);
  }
  return sum;
}

const stop sytrd("lapack/sytrd", [] {
  const int n = 1800;
  const auto original = random_matrix<double>(n, n);
  auto a = original;
  test::tridiagonal<double> result(n);
  show({.problem = "dsytrd  tridiagonal form, order 1800",
        .reset = [&] { a = original; },
        .work = [&] { result = test::reduce_dense(layer::hetrd, 'L', a); },
        .residual =
            [&] {
              double sum = 0;
              for (int i = 0; i < n; ++i) sum += result.d(i, 0) * result.d(i, 0);
              for (int i = 0; i < n - 1; ++i) sum += 2 * result.e(i, 0) * result.e(i, 0);
              return std::abs(sum / squared_norm(original) - 1);
            }});
});

}  // namespace
}  // namespace zeb::tour
