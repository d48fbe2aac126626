/*
 * Times the product of a symmetric or Hermitian matrix, on the left, with a general one in the
 * layer, the core and OpenBLAS.
 */
#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

template <class T>
void measure_hemm(const std::string& name, int m, int n) {
  // A is filled at random and not made symmetric: the routines read its lower triangle and infer
  // the rest.
  const auto a = random_matrix<T>(m, m, 1, 0), b = random_matrix<T>(m, n, 2, 0);
  matrix<T> c(m, n, T{0}, 0);
  const auto through = [&](auto hemm) {
    return [&, hemm] { hemm('L', 'L', m, n, T{1}, a.data(), m, b.data(), m, T{0}, c.data(), m); };
  };
  measure({.problem = name + " side L, C " + by(m, n),
           .layer = through(layer::hemm),
           .serial = through(core::hemm),
           .openblas = through(openblas::hemm)});
}

const family symm("blas/symm", [] {
  for (const int n : {500, 1000, 2000}) measure_hemm<double>("dsymm", n, n);
  measure_hemm<double>("dsymm", 3000, 200);
  measure_hemm<zeb_complex_double>("zhemm", 1000, 1000);
});

}  // namespace
}  // namespace zeb::bench
