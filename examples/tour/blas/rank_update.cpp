/*
 * Forms the lower triangle of A A' for a wide matrix and compares it, once completed, with the
 * full product.
 */
#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"

namespace zeb::tour {
namespace {

const stop syrk("blas/syrk", [] {
  const int n = 100, k = 50000;
  const auto a = random_matrix<double>(n, k, 1);
  matrix<double> c(n, n);
  show({.routine = "dsyrk",
        .problem = "Gram matrix, 100 x 50000",
        .work = [&] { layer::syrk('L', 'N', n, k, 1.0, a.data(), a.ld(), 0.0, c.data(), c.ld()); },
        .residual =
            [&] {
              // syrk wrote only the lower triangle. Filling in place works in whatever order, for
              // the entries read are ones that keep their value.
              c.fill([&](int i, int j) { return i >= j ? c(i, j) : c(j, i); });
              return relative_error(c, product('N', a, 'T', a));
            }});
});

}  // namespace
}  // namespace zeb::tour
