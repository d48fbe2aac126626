/*
 * Times a QR factorization of order 2000 and checks that Q (R x) equals A x for a random vector x,
 * with A taken from the untouched original.
 */
#include <vector>

#include "examples/tour/tour.hpp"
#include "zeb/lapack.hpp"

namespace zeb::tour {
namespace {

const stop qr("lapack/qr", [] {
  const int n = 2000;
  const auto original = random_matrix<double>(n, n, 1), x = random_matrix<double>(n, 1, 2);
  auto a = original;
  std::vector<double> tau(n), work(n);
  int info;
  show({.problem = "dgeqrf  QR factorization, order 2000",
        .reset = [&] { a = original; },
        .work = [&] { layer::geqrf(n, n, a.data(), a.ld(), tau.data(), work.data(), n, &info); },
        .residual =
            [&] {
              auto r = a;
              // Only the upper triangle of a is R; the reflectors of Q lie below it.
              r.fill([&](int i, int j) { return i <= j ? a(i, j) : 0; });
              auto qrx = product('N', r, 'N', x);
              // Q is applied from a and tau as the last factorization left them, and qrx is
              // overwritten.
              layer::unmqr('L', 'N', n, 1, n, a.data(), a.ld(), tau.data(), qrx.data(), qrx.ld(),
                           work.data(), n, &info);
              return relative_error(qrx, product('N', original, 'N', x));
            }});
});

}  // namespace
}  // namespace zeb::tour
