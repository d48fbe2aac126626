/*
 * Factors a random 100000 x 100 matrix and checks the factors without ever forming Q. The work
 * leaves R and part of Q in a and the rest of Q in t; the residual then applies Q to R x and
 * compares the result with A x from the untouched original.
 */
#include <vector>

#include "examples/tour/tour.hpp"
#include "zeb/lapack.hpp"

namespace zeb::tour {
namespace {

const stop tsqr("lapack/tsqr", [] {
  const int m = 100'000, n = 100;
  const auto original = random_matrix<double>(m, n, 1), x = random_matrix<double>(n, 1, 2);
  auto a = original;
  std::vector<double> t(5);
  double work;
  int info;

  // The length of T depends on the threads. The workspace is left to the routines.
  const auto factor = [&] {
    // The length -1 only asks for the size of T, which comes back in t[0].
    layer::getsqr(m, n, a.data(), a.ld(), t.data(), -1, &work, 1, &info);
    const int tsize = static_cast<int>(t[0]);
    t.resize(tsize);
    layer::getsqr(m, n, a.data(), a.ld(), t.data(), tsize, &work, 1, &info);
  };
  const auto residual = [&] {
    // Below the diagonal a holds data of Q, so those places become 0 in r.
    const auto r = matrix<double>(m, n).fill([&](int i, int j) { return i <= j ? a(i, j) : 0; });
    auto qrx = product('N', r, 'N', x);
    layer::gemtsqr('L', 'N', m, 1, n, a.data(), a.ld(), t.data(), static_cast<int>(t.size()),
                   qrx.data(), qrx.ld(), &work, 1, &info);
    return relative_error(qrx, product('N', original, 'N', x));
  };
  show({.routine = "dgetsqr",
        .problem = "tall-skinny QR, 100000 x 100",
        .reset = [&] { a = original; },
        .work = factor,
        .residual = residual});
});

}  // namespace
}  // namespace zeb::tour
