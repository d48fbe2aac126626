/*
 * Times the product of a sparse matrix with 16 columns and checks it by a second product that
 * reads one triangle only. Both go through multiply and differ in the descriptor.
 */
#include "zeb/spblas.hpp"

#include "examples/tour/tour.hpp"
#include "tests/support/problems.hpp"

namespace zeb::tour {
namespace {

const stop spblas("spblas/csrmm", [] {
  const auto s = test::stencil(40, 1);
  const int m = s.rows, n = 16;
  const auto b = random_matrix<double>(m, n);
  matrix<double> c(m, n);
  const auto multiply = [&](const char* descriptor, matrix<double>& result) {
    // Each row ends where the next begins, so the row ends are the starts moved by one.
    layer::csrmm('N', m, n, m, 1.0, descriptor, s.a.data(), s.ja.data(), s.ia.data(),
                 s.ia.data() + 1, b.data(), b.ld(), 0.0, result.data(), result.ld());
  };
  show({.routine = "dcsrmm",
        .problem = "product with 16 columns, order 64000",
        .work = [&] { multiply("GLNF", c); },
        .residual =
            [&] {
              // The matrix is symmetric, so one triangle gives the same product by another way.
              matrix<double> from_triangle(m, n);
              // S and U make the routine read the upper triangle and mirror it.
              multiply("SUNF", from_triangle);
              return relative_error(c, from_triangle);
            }});
});

}  // namespace
}  // namespace zeb::tour
