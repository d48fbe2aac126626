/// The peers of a sparse matrix times a vector or a dense matrix. Each keeps a copy of the
/// zero-based matrix in its own form.
#pragma once

#include "bench/bench.hpp"
#include "tests/support/problems.hpp"

namespace zeb::bench {

enum class matrix_use { plain, transposed, upper_symmetric };

/// y := op(A) x for a square matrix. With several columns both are row-major and have no gaps.
struct multiplication {
  const test::csr_matrix<>& a;
  const double* x;
  double* y;
  matrix_use use = matrix_use::plain;
  int columns = 1;
};

peer eigen_multiplier(const multiplication& task);
peer rsb_multiplier(const multiplication& task);
/// Only for a plain or transposed product with a vector, whose result it keeps to itself.
peer graphblas_multiplier(const multiplication& task);

}  // namespace zeb::bench
