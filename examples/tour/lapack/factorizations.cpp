/*
 * Runs three LAPACK routines on matrices of order 2000: LU, Cholesky and the triangular inverse.
 * The two factorizations serve to solve for a random b, and A x is compared with b; the inverse is
 * applied to b and the result multiplied by the triangle again. Each routine works in place, so
 * reset copies the input back.
 */
#include <vector>

#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"
#include "zeb/lapack.hpp"

namespace zeb::tour {
namespace {

constexpr int n = 2000;

/// x := inverse(op(T)) x for a triangle T of the factors.
void substitute(char uplo, char trans, char diag, const matrix<double>& factors,
                matrix<double>& x) {
  layer::trsv(uplo, trans, diag, n, factors.data(), factors.ld(), x.data(), 1);
}

const stop getrf("lapack/getrf", [] {
  const auto a = random_matrix<double>(n, n, 1), b = random_matrix<double>(n, 1, 2);
  auto factors = a;
  std::vector<int> ipiv(n);
  int info = 0;
  show({.routine = "dgetrf",
        .problem = "LU factorization, order 2000",
        .reset = [&] { factors = a; },
        .work = [&] { layer::getrf(n, n, factors.data(), factors.ld(), ipiv.data(), &info); },
        .residual =
            [&] {
              auto x = b;
              // getrf gives P A = L U, so b takes the row interchanges first, and then the solves
              // with L and U follow.
              layer::laswp(1, x.data(), x.ld(), 1, n, ipiv.data(), 1);
              // The ones on the diagonal of L are not stored, for U has that place, hence the unit
              // diagonal here.
              substitute('L', 'N', 'U', factors, x);
              substitute('U', 'N', 'N', factors, x);
              return relative_error(product('N', a, 'N', x), b);
            }});
});

const stop potrf("lapack/potrf", [] {
  const auto a = test::positive_definite_matrix<double>(n);
  const auto b = random_matrix<double>(n, 1, 2);
  auto factor = a;
  int info = 0;
  show({.routine = "dpotrf",
        .problem = "Cholesky factorization, order 2000",
        .reset = [&] { factor = a; },
        .work = [&] { layer::potrf('L', n, factor.data(), factor.ld(), &info); },
        .residual =
            [&] {
              auto x = b;
              // A = L L', so the solve with L comes first and the one with its transpose second,
              // both from the lower triangle.
              substitute('L', 'N', 'N', factor, x);
              substitute('L', 'T', 'N', factor, x);
              return relative_error(product('N', a, 'N', x), b);
            }});
});

const stop trtri("lapack/trtri", [] {
  auto a = test::positive_definite_matrix<double>(n);
  // The products in the residual read the full square, whereas trtri leaves the part below the
  // diagonal alone, so that part has to be 0 from the start.
  a.fill([&](int i, int j) { return i <= j ? a(i, j) : 0.0; });
  const auto b = random_matrix<double>(n, 1, 2);
  auto inverse = a;
  int info = 0;
  show(
      {.routine = "dtrtri",
       .problem = "triangular inverse, order 2000",
       .reset = [&] { inverse = a; },
       .work = [&] { layer::trtri('U', 'N', n, inverse.data(), inverse.ld(), &info); },
       .residual =
           [&] { return relative_error(product('N', a, 'N', product('N', inverse, 'N', b)), b); }});
});

}  // namespace
}  // namespace zeb::tour
