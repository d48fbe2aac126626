/// The peers of the sparse eigensolvers, in regular mode and with vectors.
#pragma once

#include <functional>

#include "tests/support/problems.hpp"

namespace zeb::bench {

struct eigen_request {
  bool largest;
  int k0, basis;
  double tolerance;
  /// Asked before each product; the solver is abandoned once this says no.
  std::function<bool()> may_go_on = [] { return true; };
};

/// y := a matrix times x.
using vector_map = std::function<void(const double* x, double* y)>;

/// A symmetric problem of order n, by the caller's products; for a pencil also by B and its
/// inverse. If the inverse of A is given, the solver inverts, with a shift of 0, and its largest
/// values belong to the smallest of the pencil.
struct reverse_problem {
  int n;
  vector_map a, b = {}, solve_b = {}, solve_a = {};
};

/// All return the number of products with a vector, for a pencil those with either matrix.
long arpack_eigenpairs(const reverse_problem& problem, eigen_request request);

/// Of a zero-based matrix, or with `gram` of A^T A. The result runs the solver on a copy made now.
std::function<long()> spectra_eigenpairs(const test::csr_matrix<>& a, bool gram,
                                         eigen_request request);

}  // namespace zeb::bench
