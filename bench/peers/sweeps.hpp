/// What a user would call in place of the triangular solves and of Gauss-Seidel. Matrices are
/// zero-based with sorted rows, and a peer keeps its own copy.
#pragma once

#include <functional>

#include "tests/support/problems.hpp"

namespace zeb::bench {

/// y := some operator times x.
using linear_map = std::function<void(const double* x, double* y)>;

/// Solves with a matrix that is a lower or an upper triangle.
linear_map loop_solve(const test::csr_matrix<>& triangle, bool lower);
linear_map eigen_solve(const test::csr_matrix<>& triangle, bool lower);
/// For `columns` vectors, one after the other or interleaved.
linear_map rsb_solve(const test::csr_matrix<>& triangle, bool lower, int columns = 1,
                     bool row_major = false);

linear_map loop_times(const test::csr_matrix<>& a);
linear_map eigen_times(const test::csr_matrix<>& a);
linear_map rsb_times(const test::csr_matrix<>& a);

/// The textbook's two sweeps over whole rows: from b, it improves x.
linear_map loop_symgs(const test::csr_matrix<>& a);

}  // namespace zeb::bench
