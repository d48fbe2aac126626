/*
 * Solves L X = B for 2000 right-hand sides and checks with a random vector that L (X probe) agrees
 * with B probe. The solve overwrites its right-hand sides, so reset copies b into x again.
 */
#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"

namespace zeb::tour {
namespace {

const stop trsm("blas/trsm", [] {
  const int n = 2000;
  auto a = random_matrix<double>(n, n, 1);
  // A large diagonal keeps the substitution from blowing up, as random entries there could.
  a.fill([&](int i, int j) { return i == j ? n : i > j ? a(i, j) : 0.0; });
  const auto b = random_matrix<double>(n, n, 2), probe = random_matrix<double>(n, 1, 3);
  auto x = b;
  show({.routine = "dtrsm",
        .problem = "triangular solve, order 2000",
        .reset = [&] { x = b; },
        .work =
            [&] { layer::trsm('L', 'L', 'N', 'N', n, n, 1.0, a.data(), a.ld(), x.data(), x.ld()); },
        .residual =
            [&] {
              return relative_error(product('N', a, 'N', product('N', x, 'N', probe)),
                                    product('N', b, 'N', probe));
            }});
});

}  // namespace
}  // namespace zeb::tour
