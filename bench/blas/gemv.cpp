/*
 * Times the matrix-vector product, plain and transposed, in the layer, the core and OpenBLAS.
 */
#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

void measure_gemv(int n) {
  // A is square, so vectors of length n fit both values of `trans`.
  const auto a = random_matrix<double>(n, n, 1, 0), x = random_matrix<double>(n, 1, 2, 0);
  matrix<double> y(n, 1);
  for (const char trans : {'N', 'T'}) {
    const auto through = [&](auto gemv) {
      return [&, gemv] { gemv(trans, n, n, 1.0, a.data(), n, x.data(), 1, 0.0, y.data(), 1); };
    };
    measure({.problem = std::string("dgemv ") + trans + ' ' + by(n, n),
             .layer = through(layer::gemv),
             .serial = through(core::gemv),
             .openblas = through(openblas::gemv)});
  }
}

// The matrix takes 8 MB at order 1000 and 512 MB at order 8000.
const family gemv("blas/gemv", [] {
  for (const int n : {1000, 8000}) measure_gemv(n);
});

}  // namespace
}  // namespace zeb::bench
