/*
 * Times LU, Cholesky and the inversion of a triangle, each done in place, against OpenBLAS. Every
 * measuring function writes the argument list once, in a lambda that accepts either routine, so
 * both get the same call. measure_in_place then runs the two in turn on one working copy, which is
 * restored from the original between them.
 */
#include <vector>

#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/lapack.hpp"

ZEB_OPENBLAS_ALL(ZEB_GETRF, getrf)
ZEB_OPENBLAS_ALL(ZEB_POTRF, potrf)
ZEB_OPENBLAS_ALL(ZEB_TRTRI, trtri)

namespace zeb::bench {
namespace {

/// A row for factor(routine, copy of A), with the layer's routine and with LAPACK's.
template <class T>
void measure_in_place(const std::string& problem, const matrix<T>& a, auto factor, auto ours,
                      auto lapack) {
  auto copy = a;
  // Serves for two columns: as the serial run it has OpenBLAS at one thread, and as the peer it
  // runs after measure() has raised that count.
  const action by_lapack = [&] { factor(lapack, copy); };
  measure({.problem = problem,
           .layer = [&] { factor(ours, copy); },
           .serial = by_lapack,
           .openblas = by_lapack,
           .reset = [&] { copy = a; }});
}

template <class T>
void measure_getrf(const std::string& name, int m, int n) {
  // LU writes min(m, n) pivots, so m is enough for any shape; at 10000 x 200 only the first 200
  // are used.
  std::vector<int> ipiv(m);
  const auto factor = [&](auto getrf, matrix<T>& a) {
    int info = 0;
    getrf(m, n, a.data(), a.ld(), ipiv.data(), &info);
  };
  measure_in_place(name + ' ' + by(m, n), random_matrix<T>(m, n, 1, 0), factor, layer::getrf,
                   openblas::getrf);
}

template <class T>
void measure_potrf(const std::string& name, char uplo, int n) {
  const auto factor = [&](auto potrf, matrix<T>& a) {
    int info = 0;
    potrf(uplo, n, a.data(), a.ld(), &info);
  };
  // The reset matters here: a finished factor read as a matrix need not be positive definite, and
  // the routine would then stop early and seem fast.
  measure_in_place(name + ' ' + uplo + ' ' + by(n), test::positive_definite_matrix<T>(n, 1, 0),
                   factor, layer::potrf, openblas::potrf);
}

template <class T>
void measure_trtri(const std::string& name, char uplo, int n) {
  const auto invert = [&](auto trtri, matrix<T>& a) {
    int info = 0;
    // 'N' has the stored diagonal used, not taken as ones.
    trtri(uplo, 'N', n, a.data(), a.ld(), &info);
  };
  // Only the `uplo` triangle is inverted. The diagonal of a positive definite matrix is positive,
  // so that triangle is never singular.
  measure_in_place(name + ' ' + uplo + ' ' + by(n), test::positive_definite_matrix<T>(n, 1, 0),
                   invert, layer::trtri, openblas::trtri);
}

const family getrf("lapack/getrf", [] {
  for (const int n : {16, 500, 1000, 2000, 5000}) measure_getrf<double>("dgetrf", n, n);
  measure_getrf<double>("dgetrf", 10000, 200);
  measure_getrf<float>("sgetrf", 2000, 2000);
  measure_getrf<zeb_complex_double>("zgetrf", 1000, 1000);
});

const family potrf("lapack/potrf", [] {
  for (const int n : {16, 500, 1000, 2000, 5000}) measure_potrf<double>("dpotrf", 'L', n);
  measure_potrf<double>("dpotrf", 'U', 2000);
  measure_potrf<float>("spotrf", 'L', 2000);
  measure_potrf<zeb_complex_double>("zpotrf", 'L', 1000);
});

const family trtri("lapack/trtri", [] {
  for (const int n : {100, 500, 1000, 2000, 4000}) measure_trtri<double>("dtrtri", 'U', n);
  measure_trtri<double>("dtrtri", 'L', 2000);
  measure_trtri<float>("strtri", 'U', 2000);
  measure_trtri<zeb_complex_double>("ztrtri", 'U', 1000);
});

}  // namespace
}  // namespace zeb::bench
