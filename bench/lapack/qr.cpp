/*
 * Times QR and LQ factorizations, and the two uses of the resulting Q: applying it to a matrix and
 * forming it. One structure holds the matrix, the reflector scalars and the workspace, and its
 * comparison restores whichever matrix the timed routine overwrites. For the uses of Q the
 * factorization has to come first, outside the timing, since they read the reflectors it leaves
 * behind.
 */
#include <algorithm>
#include <string>
#include <vector>

#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/lapack.hpp"

// QR and LQ share one argument list, hence one macro. LAPACK names the routines for Q differently
// in real and complex, and each pair is called by its complex name below.
ZEB_OPENBLAS_ALL(ZEB_GEQRF, geqrf)
ZEB_OPENBLAS_ALL(ZEB_GEQRF, gelqf)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNGQR, orgqr, ungqr)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNMQR, ormqr, unmqr)

namespace zeb::bench {
namespace {

/// An m x n matrix that is overwritten, and room enough for every routine of the family.
template <class T>
struct problem {
  // The members below are initialized in this order from the ones above them: the sizes come
  // first, and `lwork` before `work`.
  int m, n;
  matrix<T> a = random_matrix<T>(m, n, 1, 0);
  std::vector<T> tau = std::vector<T>(std::min(m, n));
  // Well above the least that LAPACK accepts, which would make it fall back to unblocked code. For
  // 20000 x 500 it is 4,100,000 elements.
  int lwork = 200 * (m + n);
  std::vector<T> work = std::vector<T>(lwork);
  int info = 0;

  void factor(const auto& routine) {
    routine(m, n, a.data(), m, tau.data(), work.data(), lwork, &info);
  }

  /// Measures run(routine) for both routines, each time from the present `output`.
  void compare(const std::string& name, matrix<T>& output, const auto& run, const auto& ours,
               const auto& theirs) const {
    // Taken when the comparison starts, not when the problem is built, so it holds whatever an
    // earlier factor() left in `output`.
    const matrix<T> input = output;
    measure({.problem = name + ' ' + by(m, n),
             .layer = [&] { run(ours); },
             .serial = [&] { run(theirs); },
             .openblas = [&] { run(theirs); },
             .reset = [&] { output = input; }});
  }
};

template <class T>
void measure_factorization(const std::string& name, int m, int n, const auto& ours,
                           const auto& theirs) {
  problem<T> p{m, n};
  p.compare(
      name, p.a, [&](const auto& routine) { p.factor(routine); }, ours, theirs);
}

void measure_application(char side, int n) {
  problem<double> p{n, n};
  // Both routines then apply the same reflectors, and only C has to be restored between runs.
  p.factor(layer::geqrf);
  auto c = random_matrix<double>(n, n, 2, 0);
  const auto apply = [&](const auto& routine) {
    // C is square of order n, so the same sizes fit either side.
    routine(side, 'T', n, n, n, p.a.data(), n, p.tau.data(), c.data(), n, p.work.data(), p.lwork,
            &p.info);
  };
  p.compare(std::string("dormqr side ") + side, c, apply, layer::unmqr, openblas::unmqr);
}

void measure_generation(int n) {
  problem<double> p{n, n};
  p.factor(layer::geqrf);
  const auto generate = [&](const auto& routine) {
    routine(n, n, n, p.a.data(), n, p.tau.data(), p.work.data(), p.lwork, &p.info);
  };
  // The output is the matrix of reflectors itself, over which Q is written. Without the restored
  // copy a second run would read Q's columns as reflectors.
  p.compare("dorgqr", p.a, generate, layer::ungqr, openblas::ungqr);
}

const family factorization("lapack/qr/factor", [] {
  for (const int n : {500, 1000, 2000, 3000}) {
    measure_factorization<double>("dgeqrf", n, n, layer::geqrf, openblas::geqrf);
  }
  measure_factorization<double>("dgeqrf", 20000, 500, layer::geqrf, openblas::geqrf);
  measure_factorization<zeb_complex_double>("zgeqrf", 1000, 1000, layer::geqrf, openblas::geqrf);
  measure_factorization<double>("dgelqf", 2000, 2000, layer::gelqf, openblas::gelqf);
});

const family use_of_q("lapack/qr/use_q", [] {
  for (const int n : {500, 1000, 2000}) measure_application('L', n);
  measure_application('R', 2000);
  for (const int n : {1000, 2000}) measure_generation(n);
});

}  // namespace
}  // namespace zeb::bench
