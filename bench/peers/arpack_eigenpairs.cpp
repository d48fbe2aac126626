/*
 * Finds eigenpairs with ARPACK, which never sees a matrix: `dsaupd_c` returns with a wish, the
 * loop carries it out on the vectors it points to, and calls again. Any other wish ends the loop,
 * and `dseupd_c` then extracts values and vectors from the same, untouched arrays.
 */
#include <arpack/arpack.h>

#include <algorithm>
#include <vector>

#include "bench/peers/eigensolvers.hpp"

namespace zeb::bench {

long arpack_eigenpairs(const reverse_problem& problem, eigen_request request) {
  const int n = problem.n, k0 = request.k0, basis = request.basis,
            work_length = basis * (basis + 8);
  const char *kind = problem.b ? "G" : "I", *end = request.largest ? "LA" : "SA";
  const bool inverts = bool(problem.solve_a);
  std::vector<double> residual(n), v(std::size_t(n) * basis), vectors(3 * n), work(work_length),
      e(k0);
  std::vector<double> bx(inverts ? n : 0);
  // `wish` must be 0 at the first call; `info` = 0 lets ARPACK choose the starting vector.
  int wish = 0, info = 0, places[14] = {};
  // Exact shifts, restarts, mode.
  int settings[11] = {1, 0, 10000, 1, 0, 0, inverts ? 3 : problem.b ? 2 : 1};
  long products = 0;
  const auto multiply = [&](const vector_map& matrix, const double* x, double* y) {
    ++products;
    matrix(x, y);
  };
  while (true) {
    dsaupd_c(&wish, kind, n, end, k0, request.tolerance, residual.data(), basis, v.data(), n,
             settings, places, vectors.data(), work.data(), work_length, &info);
    if (wish != 1 && wish != -1 && wish != 2) break;
    // `places` counts from 1, as Fortran does.
    double *x = &vectors[places[0] - 1], *y = &vectors[places[1] - 1];
    if (wish == 2) {
      multiply(problem.b, x, y);
      continue;
    }
    // Giving up skips the extraction, so the count is all that comes back. Products with B alone
    // are not asked about.
    if (!request.may_go_on()) return products;
    if (inverts) {
      if (wish == -1) multiply(problem.b, x, bx.data());  // Later the solver has it already.
      problem.solve_a(wish == -1 ? bx.data() : &vectors[places[2] - 1], y);
      continue;
    }
    multiply(problem.a, x, y);
    if (problem.b) {
      std::copy_n(y, n, x);  // A pencil wants A x back in place of x.
      problem.solve_b(x, y);
    }
  }
  const std::vector<int> chosen(basis);
  // The first argument asks for vectors too; they replace the basis in `v`.
  dseupd_c(1, "A", chosen.data(), e.data(), v.data(), n, 0, kind, n, end, k0, request.tolerance,
           residual.data(), basis, v.data(), n, settings, places, vectors.data(), work.data(),
           work_length, &info);
  return products;
}

}  // namespace zeb::bench
