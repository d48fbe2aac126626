/// The peers of the sparse sums and products. Each copies its operands into its own form at once,
/// so that only the operation is timed.
#pragma once

#include <vector>

#include "bench/bench.hpp"
#include "tests/support/problems.hpp"

namespace zeb::bench {

enum class sparse_operation {
  sum,            ///< Of two operands.
  product,        ///< Of two or three, from the left.
  dense_product,  ///< Of two, into a dense row-major matrix.
  dense_between   ///< The first times a dense matrix times the second, into a dense matrix.
};

/// All are zero-based.
using sparse_operands = std::vector<const test::csr_matrix<>*>;

peer eigen_peer(sparse_operation operation, const sparse_operands& operands);

/// For the two operations with a sparse result, which it leaves unsorted.
peer graphblas_peer(sparse_operation operation, const sparse_operands& operands);

}  // namespace zeb::bench
