/*
 * Times the QR factorization of tall matrices by leaves against plain LAPACK, and then the
 * application of the two resulting Qs. One structure can be factored either way, with storage
 * large enough for both. A factorization can be applied only by the routine that matches it, so
 * the comparison of applications keeps two problems, each factored once before the timing.
 */
#include <string>
#include <vector>

#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/lapack.hpp"

ZEB_OPENBLAS_ALL(ZEB_GEQRF, geqrf)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNMQR, ormqr, unmqr)

namespace zeb::bench {
namespace {

/// An m x n matrix, to be factored by leaves or by plain LAPACK, with room enough for either.
template <class T>
struct tall_problem {
  int m, n;
  matrix<T> a = random_matrix<T>(m, n, 1, 0);
  // 2^24, or 16,777,216 elements, which is 128 MiB in double. It is declared ahead of `work`,
  // whose size it gives.
  int room = 1 << 24;
  // `t` serves both ways: as the 2 * m elements told to the layer, and as LAPACK's reflector
  // scalars, of which there are only min(m, n).
  std::vector<T> t = std::vector<T>(2 * m), work = std::vector<T>(room);
  int info = 0;

  void factor_by_leaves() {
    layer::getsqr(m, n, a.data(), m, t.data(), 2 * m, work.data(), room, &info);
  }

  void factor_plainly() { openblas::geqrf(m, n, a.data(), m, t.data(), work.data(), room, &info); }
};

template <class T>
void measure_getsqr(const std::string& name, int m, int n) {
  tall_problem<T> p{m, n};
  // One problem is enough here, since each run begins from this copy whichever routine ran before.
  const matrix<T> input = p.a;
  measure({.problem = name + ' ' + by(m, n),
           .layer = [&] { p.factor_by_leaves(); },
           .serial = [&] { p.factor_plainly(); },
           .openblas = [&] { p.factor_plainly(); },
           .reset = [&] { p.a = input; }});
}

/// C has `width` columns for side L, else as many rows. It keeps its norm, and needs no reset.
void measure_gemtsqr(char side, int order, int k, int width) {
  tall_problem<double> ours{order, k}, theirs{order, k};
  ours.factor_by_leaves();
  theirs.factor_plainly();
  // Q has the given order and meets C on the named side: order 100,000 and width 100 make C
  // 100,000 x 100 for L, and 100 x 100,000 for R.
  const int m = side == 'L' ? order : width, n = side == 'L' ? width : order;
  auto c = random_matrix<double>(m, n, 2, 0);
  const action by_leaves = [&] {
    // The size of `t` is 2 * order, the same that the factorization was told with m = order.
    layer::gemtsqr(side, 'T', m, n, k, ours.a.data(), order, ours.t.data(), 2 * order, c.data(), m,
                   ours.work.data(), ours.room, &ours.info);
  };
  const action plainly = [&] {
    openblas::unmqr(side, 'T', m, n, k, theirs.a.data(), order, theirs.t.data(), c.data(), m,
                    theirs.work.data(), theirs.room, &theirs.info);
  };
  measure({.problem = std::string("dgemtsqr side ") + side + ' ' + by(m, n, k),
           .layer = by_leaves,
           .serial = plainly,
           .openblas = plainly});
}

const family factorization("lapack/tsqr/factor", [] {
  measure_getsqr<double>("dgetsqr", 100'000, 100);
  measure_getsqr<double>("dgetsqr", 1'000'000, 8);
  measure_getsqr<double>("dgetsqr", 30'000, 300);
  measure_getsqr<zeb_complex_float>("cgetsqr", 100'000, 50);
});

const family application("lapack/tsqr/apply", [] {
  measure_gemtsqr('L', 100'000, 100, 1);
  for (const char side : {'L', 'R'}) measure_gemtsqr(side, 100'000, 100, 100);
});

}  // namespace
}  // namespace zeb::bench
