/*
 * Times a sparse matrix-vector product on a handle that was optimized beforehand, and checks it
 * against a product from the stored arrays.
 */
#include "examples/tour/tour.hpp"
#include "tests/support/sparse_handle.hpp"

namespace zeb::tour {
namespace {

/// The product inside an iterative solver: announced once, then repeated.
const stop mv("sparse/mv", [] {
  auto s = test::stencil(64);
  const test::handle a = test::handle_of(s);
  // The hint must come before the optimization, which acts on it.
  zeb_sparse_set_mv_hint_i4(a, ZEB_SPARSE_PLAIN, test::general, 1000);
  zeb_sparse_optimize_i4(a);

  const auto x = random_matrix<double>(s.rows, 1);
  matrix<double> y(s.rows, 1);
  show({.routine = "d_mv",
        .problem = "optimized stencil, order 262144",
        .work =
            [&] {
              // The factor 0 discards the old y, so no reset is needed.
              zeb_sparse_d_mv_i4(ZEB_SPARSE_PLAIN, 1, a, test::general, x.data(), 0, y.data());
            },
        .residual = [&] { return relative_error(y, test::times(s, x)); }});
});

}  // namespace
}  // namespace zeb::tour
