/// Every thread at work on small blocks of its own, as in a sparse solver. The layer's column is
/// the core's kernel on all threads; the last one is OpenBLAS's, called from as many.

#include <oneapi/tbb/parallel_for.h>

#include <vector>

#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"

extern "C" void openblas_set_num_threads(int threads);

namespace zeb::bench {
namespace {

template <class T>
struct blocks {
  explicit blocks(int order) : n(order), a(n, n), b(random_matrix<T>(n, n)), c(b) {
    for (int i = 0; i < n; ++i) a(i, i) = 1;
  }

  int n;
  matrix<T> a, b, c;
};

/// `call(kernel, blocks)` makes one call of the kernel.
template <class T>
void measure_blocks(const std::string& name, int n, auto ours, auto theirs, auto call) {
  const int shares = zeb_serv_get_max_threads();
  const int calls = 20'000 / n;
  const auto share_of = [=](auto kernel) {
    return [=](int) {
      blocks<T> own(n);
      for (int i = 0; i < calls; ++i) call(kernel, own);
    };
  };
  measure({.problem = name + ' ' + by(n, n) + ", " + by(shares, calls) + " calls",
           .layer = [&] { tbb::parallel_for(0, shares, share_of(ours)); },
           .serial =
               [&] {
                 for (int share = 0; share < shares; ++share) share_of(ours)(share);
               },
           .openblas =
               [&] {
                 openblas_set_num_threads(1);
                 tbb::parallel_for(0, shares, share_of(theirs));
               }});
}

template <class T>
void measure_kernels(const std::string& letter, int n) {
  measure_blocks<T>(letter + "gemm", n, core::gemm, openblas::gemm, [](auto gemm, blocks<T>& x) {
    gemm('N', 'T', x.n, x.n, x.n, T{1}, x.a.data(), x.a.ld(), x.b.data(), x.b.ld(), T{0},
         x.c.data(), x.c.ld());
  });
  measure_blocks<T>(letter + "trsm", n, core::trsm, openblas::trsm, [](auto trsm, blocks<T>& x) {
    trsm('L', 'L', 'N', 'N', x.n, x.n, T{1}, x.a.data(), x.a.ld(), x.c.data(), x.c.ld());
  });
  measure_blocks<T>(letter + (is_complex<T> ? "hemv" : "symv"), n, core::hemv, openblas::hemv,
                    [](auto hemv, blocks<T>& x) {
                      hemv('L', x.n, T{1}, x.a.data(), x.a.ld(), x.b.data(), 1, T{0}, x.c.data(),
                           1);
                    });
}

const family small_blocks("core/small_blocks", [] {
  measure_kernels<double>("d", 4);
  measure_kernels<double>("d", 16);
  measure_kernels<zeb_complex_double>("z", 16);
});

}  // namespace
}  // namespace zeb::bench
