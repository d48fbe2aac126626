/// What the machine gives to work that needs no sharing at all: no driver can scale better. On a
/// virtual machine whose processors share their cores, this lies well below the thread count.

#include <oneapi/tbb/parallel_for.h>

#include <vector>

#include "bench/bench.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

void measure_independent_products(int n, int products) {
  const int threads = zeb_serv_get_max_threads();
  std::vector<matrix<double>> a(threads, random_matrix<double>(n, n)), c = a;
  const auto multiply = [&](int own) {
    for (int product = 0; product < products; ++product) {
      core::gemm('N', 'N', n, n, n, 1.0, a[own].data(), a[own].ld(), a[own].data(), a[own].ld(),
                 0.0, c[own].data(), c[own].ld());
    }
  };
  measure({.problem = by(threads, products) + " independent dgemm of order " + by(n),
           .layer = [&] { tbb::parallel_for(0, threads, multiply); },
           .serial =
               [&] {
                 for (int own = 0; own < threads; ++own) multiply(own);
               }});
}

const family machine("machine", [] {
  measure_independent_products(128, 400);
  measure_independent_products(1000, 1);
});

}  // namespace
}  // namespace zeb::bench
