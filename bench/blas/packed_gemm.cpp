/*
 * Times a matrix product whose left factor has been packed beforehand, then the ordinary product
 * of the same operands.
 */
#include <vector>

#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

/// The compute alone, and for comparison the same product without packing.
void measure_compute(int m, int n, int k) {
  const auto a = random_matrix<double>(m, k, 1, 0), b = random_matrix<double>(k, n, 2, 0);
  matrix<double> c(m, n, 0, 0);
  // The size comes in bytes, hence the division. Sizing, packing and computing must agree on m, n
  // and k.
  std::vector<double> packed(zeb_blas_dgemm_pack_get_size("A", &m, &n, &k) / sizeof(double));
  // Packing happens once, before either row, so its cost is in neither. Alpha goes in here, as the
  // compute call takes none.
  layer::gemm_pack('A', 'N', m, n, k, 1.0, a.data(), m, packed.data());
  const auto through = [&](auto gemm) {
    return [&, gemm] { gemm('N', 'N', m, n, k, 1.0, a.data(), m, b.data(), k, 0.0, c.data(), m); };
  };
  const auto compute = [&] {
    layer::gemm_compute('P', 'N', m, n, k, packed.data(), m, b.data(), k, 0.0, c.data(), m);
  };
  // Both rows have the same serial and OpenBLAS opponents, so their ratios can be compared with
  // each other.
  const auto row = [&](const std::string& name, const action& work) {
    measure({.problem = name + by(m, n, k),
             .layer = work,
             .serial = through(core::gemm),
             .openblas = through(openblas::gemm)});
  };
  row("dgemm_compute ", compute);
  row("dgemm, not packed ", through(layer::gemm));
}

const family packed_gemm("blas/packed_gemm", [] {
  for (const int n : {500, 2000}) measure_compute(n, n, n);
});

}  // namespace
}  // namespace zeb::bench
