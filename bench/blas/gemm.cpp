/*
 * Times the general matrix product of the layer, the core and OpenBLAS on the same operands, with
 * beta zero so that no run depends on the C before it.
 */
#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

template <class T>
void measure_gemm(const std::string& name, int m, int n, int k) {
  const auto a = random_matrix<T>(m, k, 1, 0), b = random_matrix<T>(k, n, 2, 0);
  matrix<T> c(m, n, T{0}, 0);
  // The routine is copied into the action, since the parameter is gone once `through` returns. The
  // operands are captured by reference and outlive `measure`.
  const auto through = [&](auto gemm) {
    return
        [&, gemm] { gemm('N', 'N', m, n, k, T{1}, a.data(), m, b.data(), k, T{0}, c.data(), m); };
  };
  measure({.problem = name + ' ' + by(m, n, k),
           .layer = through(layer::gemm),
           .serial = through(core::gemm),
           .openblas = through(openblas::gemm)});
}

const family gemm("blas/gemm", [] {
  for (const int n : {500, 1000, 2000}) measure_gemm<double>("dgemm", n, n, n);
  measure_gemm<double>("dgemm", 100, 100, 20000);
  measure_gemm<float>("sgemm", 2000, 2000, 2000);
  measure_gemm<zeb_complex_double>("zgemm", 1000, 1000, 1000);
});

}  // namespace
}  // namespace zeb::bench
