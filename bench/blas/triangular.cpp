/*
 * Times triangular solves and products in the layer, the core and OpenBLAS. These routines
 * overwrite B, so a row keeps the original and restores it before each run. The routines come in
 * as arguments, which lets one function serve both families.
 */
#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

/// B is m x n; the routines are the layer's, the core's and that of OpenBLAS.
template <class T>
void measure_triangular(const std::string& name, char side, int m, int n, auto threaded,
                        auto serial, auto other) {
  // A must match the side of B it stands on: for B of 2000 x 50, side L needs order 2000 and side
  // R order 50.
  const int order = side == 'L' ? m : n;
  auto a = random_matrix<T>(order, order, 1, 0);
  // Without a heavy diagonal, a solve with a large random triangle can make the entries of the
  // result grow out of range.
  for (int i = 0; i < order; ++i) a(i, i) += T(order);
  const auto original = random_matrix<T>(m, n, 2, 0);
  auto b = original;
  const auto through = [&](auto routine) {
    return [&, routine] { routine(side, 'L', 'N', 'N', m, n, T{1}, a.data(), order, b.data(), m); };
  };
  // Without the reset, `dtrmm` of order 1000 would multiply B by roughly 1000 in each run and
  // overflow after about a hundred.
  measure({.problem = name + " side " + side + ", B " + by(m, n),
           .layer = through(threaded),
           .serial = through(serial),
           .openblas = through(other),
           .reset = [&] { b = original; }});
}

template <class T>
void measure_trsm(const std::string& name, char side, int m, int n) {
  measure_triangular<T>(name, side, m, n, layer::trsm, core::trsm, openblas::trsm);
}

const family trsm("blas/trsm", [] {
  for (const int n : {500, 1000, 2000}) measure_trsm<double>("dtrsm", 'L', n, n);
  measure_trsm<double>("dtrsm", 'R', 2000, 2000);
  measure_trsm<double>("dtrsm", 'L', 2000, 50);
  measure_trsm<double>("dtrsm", 'L', 4000, 50);
  measure_trsm<zeb_complex_double>("ztrsm", 'L', 1000, 1000);
});

const family trmm("blas/trmm", [] {
  for (const int n : {500, 1000, 2000}) {
    measure_triangular<double>("dtrmm", 'L', n, n, layer::trmm, core::trmm, openblas::trmm);
  }
});

}  // namespace
}  // namespace zeb::bench
