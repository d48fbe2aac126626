/*
 * Packs A once, outside the work that is shown, and then multiplies with the packed form; a random
 * vector checks C x against A (B x).
 */
#include <vector>

#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"

namespace zeb::tour {
namespace {

const stop packed_gemm("blas/packed_gemm", [] {
  const int n = 1500;
  const auto a = random_matrix<double>(n, n, 1), b = random_matrix<double>(n, n, 2);
  const auto x = random_matrix<double>(n, 1, 3);
  matrix<double> c(n, n);
  // The routine gives the size in bytes, whereas the vector counts doubles.
  std::vector<double> packed(zeb_blas_dgemm_pack_get_size("A", &n, &n, &n) / sizeof(double));
  // Alpha goes into the packed A here, for gemm_compute takes none.
  layer::gemm_pack('A', 'N', n, n, n, 1.0, a.data(), a.ld(), packed.data());
  const auto multiply = [&] {
    layer::gemm_compute('P', 'N', n, n, n, packed.data(), n, b.data(), b.ld(), 0.0, c.data(),
                        c.ld());
  };
  const auto residual = [&] {
    return relative_error(product('N', c, 'N', x), product('N', a, 'N', product('N', b, 'N', x)));
  };
  show({.routine = "dgemm_compute",
        .problem = "product with a packed A, order 1500",
        .work = multiply,
        .residual = residual});
});

}  // namespace
}  // namespace zeb::tour
