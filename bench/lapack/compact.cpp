/*
 * Times the factorization of 256 small matrices in the compact layout, by one call, against one
 * plain call for each. The LU and Cholesky functions bring their packed and plain routines to a
 * common form of call, and measure_batch supplies the storage, the repeated runs and the fresh
 * input. Both sides work on copies of a single matrix, so they do the same arithmetic.
 */
#include <vector>

#include "bench/bench.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas/compact.hpp"

namespace zeb::bench {
namespace {

constexpr int count = 256;

/// One call for packed matrices against one plain call for each; both run on one thread.
template <class T>
void measure_batch(const std::string& name, int n, auto factor_packs, auto factor_one) {
  constexpr overloads<ZEB_ALL(zeb_blas_, gepack_compact)> gepack_compact;
  // Asked for once, because sizing, packing and factoring must all agree on the format.
  const int format = zeb_blas_get_format_compact();
  // A positive definite matrix suits both families: Cholesky requires it, and LU without pivoting
  // meets no zero pivot on it.
  const auto a = test::positive_definite_matrix<T>(n, 1, 0);
  const std::vector<const T*> sources(count, a.data());
  // Counted in real numbers, two for each complex one: order 8 in complex takes 8 * 8 * 2 = 128
  // for each matrix, times the count filled up to whole packs.
  std::vector<real_t<T>> packs(n * n * reals_in<T> * in_whole_packs<T>(count, format));
  std::vector<matrix<T>> copies(count, a);
  int info = 0;
  measure({.problem = name + ' ' + std::to_string(count) + " of order " + std::to_string(n),
           .layer = [&] { factor_packs(packs.data(), &info, format); },
           .serial =
               [&] {
                 for (matrix<T>& copy : copies) factor_one(copy.data(), &info);
               },
           .reset =
               [&] {
                 // Both kinds of storage are overwritten by their factors, which would be the
                 // wrong input for the next run.
                 for (matrix<T>& copy : copies) copy = a;
                 gepack_compact(ZEB_COLUMN_MAJOR, n, n, sources.data(), n, packs.data(), n, format,
                                count);
               }});
}

template <class T>
void measure_lu(const std::string& name, auto getrfnp_compact, int n) {
  measure_batch<T>(
      name, n,
      [&](real_t<T>* packs, int* info, int format) {
        getrfnp_compact(ZEB_COLUMN_MAJOR, n, n, packs, n, info, format, count);
      },
      [&](T* a, int* info) { layer::getrfnpi(n, n, n, a, n, info); });
}

template <class T>
void measure_cholesky(const std::string& name, auto potrf_compact, int n) {
  measure_batch<T>(
      name, n,
      [&](real_t<T>* packs, int* info, int format) {
        // The triangle has to be the one that the plain call names with 'L', or the two sides
        // would do different work.
        potrf_compact(ZEB_COLUMN_MAJOR, ZEB_LOWER, n, packs, n, info, format, count);
      },
      [&](T* a, int* info) { layer::potrf('L', n, a, n, info); });
}

const family compact("lapack/compact", [] {
  for (const int n : {3, 8, 16, 32}) {
    measure_lu<double>("dgetrfnp_compact", zeb_lapack_dgetrfnp_compact, n);
  }
  measure_lu<zeb_complex_float>("cgetrfnp_compact", zeb_lapack_cgetrfnp_compact, 8);
  for (const int n : {3, 8, 16, 32}) {
    measure_cholesky<double>("dpotrf_compact", zeb_lapack_dpotrf_compact, n);
  }
  measure_cholesky<zeb_complex_float>("cpotrf_compact", zeb_lapack_cpotrf_compact, 8);
});

}  // namespace
}  // namespace zeb::bench
