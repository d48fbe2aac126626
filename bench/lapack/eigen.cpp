/*
 * Times four steps of eigenvalue solvers against LAPACK: applying sequences of rotations, reducing
 * a band or a dense matrix to tridiagonal form, and solving the shifted triangular systems that
 * give eigenvectors. Each function prepares its data once and hands measure() one action for the
 * layer and one for LAPACK on equal terms. Where a run destroys its input, a reset copies it back
 * from an untouched original. The families at the end choose the shapes and element types.
 */
#include "tests/support/eigen.hpp"

#include <string>
#include <vector>

#include "bench/bench.hpp"
#include "zeb/lapack.hpp"

// LAPACK's argument list, all by pointer. The scale and the column norms have the real type R even
// where the matrix is complex.
#define ZEB_LATRS(name, T, R)                                                          \
  void name(const char* uplo, const char* trans, const char* diag, const char* normin, \
            const int* n, const T* a, const int* lda, T* x, R* scale, R* cnorm, int* info)
ZEB_OPENBLAS_COMPLEX(ZEB_LATRS, latrs)

namespace zeb::bench {
namespace {

template <class T>
void measure_rotations(const std::string& name, char side, int m, int n, int k) {
  // From the left a rotation combines two rows, so a sequence spans m of them; from the right it
  // spans the n columns.
  const auto cs = test::random_rotations<T>(side == 'L' ? m : n, k);
  // Both sides go on rotating this one matrix without a reset: rotations keep its norm, so the
  // entries neither grow nor fade over many runs.
  auto a = random_matrix<T>(m, n, 1, 0);
  // For k = 32 and order 1000 this is 4096 + 32000 = 36096 elements.
  std::vector<T> work(4 * k * k + k * std::max(m, n));
  measure({.problem = name + ' ' + side + ' ' + by(m, n) + ", k = " + std::to_string(k),
           .layer =
               [&] {
                 layer::lasr3(side, 'V', 'F', m, n, k, cs.data(), cs.ld(), a.data(), a.ld(),
                              work.data(), nullptr, nullptr);
               },
           .serial = [&] { test::rotate_by_lapack(side, 'V', 'F', cs, a); }});
}

template <class T>
void measure_band(const std::string& name, char uplo, int n, int kd) {
  // LAPACK's band storage needs kd + 1 rows, 33 for kd = 32; the layer's band is given 2 * kd,
  // here 64.
  const auto roomy = test::random_band<T>(uplo, n, kd, 2 * kd);
  const auto plain = test::random_band<T>(uplo, n, kd, kd + 1);
  auto layers_band = roomy, lapacks_band = plain;
  test::tridiagonal<real_t<T>> result(n);
  measure({.problem = name + ' ' + uplo + ' ' + by(n) + ", kd = " + std::to_string(kd),
           .layer = [&] { result = test::reduce_band(uplo, layers_band); },
           .serial = [&] { result = test::reduce_band_by_lapack(uplo, lapacks_band); },
           .reset =
               [&] {
                 // Each reduction overwrites its own band. One reset serves both actions, so it
                 // restores both.
                 layers_band = roomy;
                 lapacks_band = plain;
               }});
}

template <class T>
void measure_hetrd(const std::string& name, char uplo, int n) {
  const auto original = random_matrix<T>(n, n, 1, 0);
  auto a = original;
  const auto by_lapack = [&] { test::reduce_dense(openblas::hetrd, uplo, a); };
  measure({.problem = name + ' ' + uplo + ' ' + by(n),
           .layer = [&] { test::reduce_dense(layer::hetrd, uplo, a); },
           .serial = by_lapack,
           .openblas = by_lapack,
           .reset = [&] { a = original; }});
}

/// The systems for all eigenvectors of a triangle; LAPACK shifts the diagonal for each in turn.
template <class T>
void measure_solves(const std::string& name, char trans, int n) {
  using R = real_t<T>;
  auto a = random_matrix<T>(n, n, 1, 0);
  // Lifts the diagonal by n, so that taking away a shift does not bring it near zero and make a
  // system almost singular.
  for (int j = 0; j < n; ++j) a(j, j) += static_cast<R>(n);
  const auto b = random_matrix<T>(n, n, 2, 0), shifts = random_matrix<T>(n, 1, 3, 0);
  auto x = b, shifted = a;
  // LATRS counts only the entries off the diagonal in these norms, so no shift changes them and
  // one set serves all the systems.
  auto cnorm = test::column_norms(a);
  std::vector<R> scale(n);
  const auto by_lapack = [&] {
    for (int c = 0; c < n; ++c) {
      // Eigenvector c of an upper triangle needs only the leading c + 1 rows, and for the
      // conjugate transpose only the rows from c on. With n = 50 and c = 10 the orders are 11 and
      // 40.
      const int first = trans == 'N' ? 0 : c, order = trans == 'N' ? c + 1 : n - c;
      // Starts from the diagonal of `a` each time, so the shifts do not add up; the entries off
      // the diagonal stay as copied.
      for (int j = first; j < first + order; ++j) shifted(j, j) = a(j, j) - shifts(c, 0);
      int info;
      // 'Y' says that the norms are given, which spares LATRS computing them for each system.
      openblas::latrs('U', trans, 'N', 'Y', order, &shifted(first, first), n, &x(first, c),
                      &scale[c], &cnorm[first], &info);
    }
  };
  measure({.problem = name + ' ' + trans + ' ' + by(n) + " systems",
           .layer =
               [&] {
                 // Takes the unshifted triangle and all the shifts in one call, so it needs no
                 // copy of the matrix.
                 layer::latrsm_uxny(trans, n, n, a.data(), n, x.data(), n, scale.data(),
                                    cnorm.data(), shifts.data(), R{0}, R{1});
               },
           .serial = by_lapack,
           .reset = [&] { x = b; }});
}

const family rotations("lapack/lasr3", [] {
  for (const char side : {'L', 'R'}) {
    for (const int k : {1, 32}) measure_rotations<double>("dlasr3", side, 1000, 1000, k);
    measure_rotations<double>("dlasr3", side, 150, 150, 4);
    measure_rotations<double>("dlasr3", side, 520, 520, 2);
    measure_rotations<float>("slasr3", side, 1000, 1000, 32);
  }
  measure_rotations<double>("dlasr3", 'L', 10, 130, 2);
});

const family band("lapack/sbrdbn", [] {
  for (const char uplo : {'L', 'U'}) measure_band<double>("dsbrdbn", uplo, 4000, 32);
  measure_band<double>("dsbrdbn", 'L', 2000, 8);
  measure_band<zeb_complex_double>("zhbrdbn", 'L', 2000, 32);
});

const family dense("lapack/sytrd", [] {
  for (const int n : {500, 1800, 3000, 4000}) measure_hetrd<double>("dsytrd", 'L', n);
  for (const int n : {500, 1500}) measure_hetrd<zeb_complex_double>("zhetrd", 'U', n);
});

const family solves("lapack/latrsm", [] {
  for (const char trans : {'N', 'C'}) {
    for (const int n : {50, 1000}) measure_solves<zeb_complex_double>("zlatrsm_uxny", trans, n);
  }
});

}  // namespace
}  // namespace zeb::bench
