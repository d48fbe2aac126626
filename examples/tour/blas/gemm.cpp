/*
 * Forms C = A B for random matrices of order 2000 and checks it with a random vector x: C x is
 * compared with A (B x), so the check takes only matrix-vector products and no second product of
 * matrices.
 */
#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"

namespace zeb::tour {
namespace {

const stop gemm("blas/gemm", [] {
  const int n = 2000;
  const auto a = random_matrix<double>(n, n, 1), b = random_matrix<double>(n, n, 2);
  const auto x = random_matrix<double>(n, 1, 3);
  matrix<double> c(n, n);
  show({.routine = "dgemm",
        .problem = "matrix product, order 2000",
        .work =
            [&] {
              layer::gemm('N', 'N', n, n, n, 1.0, a.data(), a.ld(), b.data(), b.ld(), 0.0, c.data(),
                          c.ld());
            },
        .residual =
            [&] {
              return relative_error(product('N', c, 'N', x),
                                    product('N', a, 'N', product('N', b, 'N', x)));
            }});
});

}  // namespace
}  // namespace zeb::tour
