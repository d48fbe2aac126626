/*
 * Factorizes one square matrix and uses the result twice, to multiply by Q and to form Q. The
 * order of the three parts matters: the later two need the factors and tau that the first leaves
 * behind.
 */
#include <vector>

#include "examples/tour/tour.hpp"
#include "zeb/lapack.hpp"

namespace zeb::tour {
namespace {

/// The factorization, and the two uses of the reflectors that it leaves.
const stop qr("lapack/qr", [] {
  const int n = 2000, lwork = 200 * n;
  const auto a = random_matrix<double>(n, n, 1), x = random_matrix<double>(n, 1, 2);
  auto factors = a, c = a;
  std::vector<double> tau(n), work(lwork);
  int info;

  const auto factor = [&] {
    layer::geqrf(n, n, factors.data(), factors.ld(), tau.data(), work.data(), lwork, &info);
  };
  const auto apply_q = [&](char trans, matrix<double>& b) {
    layer::unmqr('L', trans, n, b.columns(), n, factors.data(), factors.ld(), tau.data(), b.data(),
                 b.ld(), work.data(), lwork, &info);
  };
  const auto r = [&] {
    // R is the upper triangle of factors; below it lie the reflectors, which have to be masked
    // out.
    return matrix<double>(n, n).fill([&](int i, int j) { return i <= j ? factors(i, j) : 0; });
  };
  const auto ax = product('N', a, 'N', x);

  show({.routine = "dgeqrf",
        .problem = "QR factorization, order 2000",
        .reset = [&] { factors = a; },
        .work = factor,
        .residual =
            [&] {
              auto qrx = product('N', r(), 'N', x);
              apply_q('N', qrx);
              return relative_error(qrx, ax);
            }});
  // Q' A is R, so c should come out with zeros below the diagonal, up to rounding.
  show({.routine = "dormqr",
        .problem = "product with Q, order 2000",
        .reset = [&] { c = a; },
        .work = [&] { apply_q('T', c); },
        .residual = [&] { return relative_error(c, r()); }});
  // ungqr replaces the reflectors by Q, so it works on a copy, and r() can still read R from
  // factors.
  show({.routine = "dorgqr",
        .problem = "Q from its reflectors, order 2000",
        .reset = [&] { c = factors; },
        .work =
            [&] { layer::ungqr(n, n, n, c.data(), c.ld(), tau.data(), work.data(), lwork, &info); },
        .residual =
            [&] { return relative_error(product('N', c, 'N', product('N', r(), 'N', x)), ax); }});
});

}  // namespace
}  // namespace zeb::tour
