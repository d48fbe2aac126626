/// What the machine gives to work that needs no sharing at all: no driver can scale better. On a
/// virtual machine whose processors share their cores, this lies well below the thread count.

#include <oneapi/tbb/parallel_for.h>

#include <vector>

#include "bench/bench.hpp"
#include "bench/machine.hpp"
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
  measure_memory();
  measure_independent_products(128, 400);
  measure_independent_products(1000, 1);
});

}  // namespace

double measure_memory() {
  constexpr int pieces = 300, piece_size = 125'000;
  const std::vector<double> numbers(std::size_t{pieces} * piece_size, 1);
  std::vector<double> sums(pieces);
  const auto sum_up = [&](int piece) {
    const int count = piece_size, step = 1;
    sums[piece] = zeb_blas_xdasum(&count, numbers.data() + piece * piece_size, &step);
  };
  const double bytes = numbers.size() * sizeof(double);
  return bytes /
         measure({.problem = "sum of 300 MB",
                  .layer = [&] { tbb::parallel_for(0, pieces, sum_up); },
                  .remark = [&](double t) { return formatted("%.0f GB/s", bytes / t / 1e9); }});
}

}  // namespace zeb::bench
