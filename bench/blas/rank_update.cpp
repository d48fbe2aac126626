/*
 * Times rank-k and rank-2k updates of the lower triangle of C in the layer, the core and OpenBLAS.
 * The Hermitian routines are called for real types as well, where they amount to the symmetric
 * ones; the names of the real rows say so.
 */
#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

template <class T>
void measure_herk(const std::string& name, int n, int k) {
  const auto a = random_matrix<T>(n, k, 1, 0);
  matrix<T> c(n, n, T{0}, 0);
  // Both scalars of a Hermitian rank-k update are real even for complex matrices, since a complex
  // one would spoil the real diagonal of C.
  const real_t<T> one = 1, zero = 0;
  const auto through = [&](auto herk) {
    return [&, herk] { herk('L', 'N', n, k, one, a.data(), n, zero, c.data(), n); };
  };
  measure({.problem = name + ' ' + by(n, k),
           .layer = through(layer::herk),
           .serial = through(core::herk),
           .openblas = through(openblas::herk)});
}

template <class T>
void measure_her2k(const std::string& name, int n, int k) {
  const auto a = random_matrix<T>(n, k, 1, 0), b = random_matrix<T>(n, k, 2, 0);
  matrix<T> c(n, n, T{0}, 0);
  const auto through = [&](auto her2k) {
    return [&, her2k] {
      // Alpha has the type of the matrices here, while beta stays real.
      her2k('L', 'N', n, k, T{1}, a.data(), n, b.data(), n, real_t<T>{0}, c.data(), n);
    };
  };
  measure({.problem = name + ' ' + by(n, k),
           .layer = through(layer::her2k),
           .serial = through(core::her2k),
           .openblas = through(openblas::her2k)});
}

const family syrk("blas/syrk", [] {
  for (const int n : {500, 1000, 2000}) measure_herk<double>("dsyrk", n, n);
  // C is just 100 x 100, but each entry sums 10000 products.
  measure_herk<double>("dsyrk", 100, 10000);
  measure_herk<zeb_complex_double>("zherk", 1000, 1000);
});

const family syr2k("blas/syr2k", [] {
  for (const int n : {500, 1000, 2000}) measure_her2k<double>("dsyr2k", n, n);
  measure_her2k<double>("dsyr2k", 100, 10000);
  measure_her2k<zeb_complex_double>("zher2k", 1000, 1000);
});

}  // namespace
}  // namespace zeb::bench
