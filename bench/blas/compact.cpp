/*
 * Times one compact product of 256 small matrices against 256 plain kernel calls, one for each
 * matrix. Both sides read `a` and `b` and write `c`, and a beta of zero lets a run start without a
 * reset.
 */
#include "zeb_core/blas/compact.hpp"
#include "bench/bench.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::bench {
namespace {

/// Packed matrices against one plain call for each; both run on one thread. Any numbers do as
/// packs, so the same arrays serve both.
template <class T>
void measure_compact_gemm(const std::string& name, int n) {
  constexpr overloads<ZEB_ALL(zeb_blas_, gemm_compact)> gemm_compact;
  const int count = 256;
  const auto a = random_matrix<T>(n, n * count, 1, 0), b = random_matrix<T>(n, n * count, 2, 0);
  matrix<T> c(n, n * count, T{0}, 0);
  // The compact routine takes real scalars, so a complex entry is passed as two adjacent reals.
  // The storage holds `count` matrices in either view.
  const auto packs = [](const matrix<T>& x) {
    return reinterpret_cast<const real_t<T>*>(x.data());
  };
  measure({.problem = name + ' ' + std::to_string(count) + " of order " + std::to_string(n),
           .layer =
               [&] {
                 gemm_compact(ZEB_COLUMN_MAJOR, ZEB_NO_TRANSPOSE, ZEB_NO_TRANSPOSE, n, n, n, T{1},
                              packs(a), n, packs(b), n, T{0},
                              reinterpret_cast<real_t<T>*>(c.data()), n,
                              zeb_blas_get_format_compact(), count);
               },
           .serial =
               [&] {
                 // Matrix i starts at column i * n: with n = 8 the loop visits columns 0, 8 and so
                 // on up to 2040.
                 for (int first = 0; first < n * count; first += n) {
                   core::gemm('N', 'N', n, n, n, T{1}, &a(0, first), n, &b(0, first), n, T{0},
                              &c(0, first), n);
                 }
               }});
}

const family compact("blas/compact", [] {
  for (const int n : {3, 8, 16}) measure_compact_gemm<double>("dgemm_compact", n);
  measure_compact_gemm<zeb_complex_float>("cgemm_compact", 8);
});

}  // namespace
}  // namespace zeb::bench
