/*
 * Forms y = A x with gemv for a random matrix of order 4000, and takes the relative error of y
 * against what product returns for the same operands.
 */
#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"

namespace zeb::tour {
namespace {

const stop gemv("blas/gemv", [] {
  const int n = 4000;
  const auto a = random_matrix<double>(n, n, 1), x = random_matrix<double>(n, 1, 2);
  matrix<double> y(n, 1);
  show({.routine = "dgemv",
        .problem = "matrix times vector, order 4000",
        .work =
            [&] { layer::gemv('N', n, n, 1.0, a.data(), a.ld(), x.data(), 1, 0.0, y.data(), 1); },
        .residual = [&] { return relative_error(y, product('N', a, 'N', x)); }});
});

}  // namespace
}  // namespace zeb::tour
