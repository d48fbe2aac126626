/// The counting pass of the sum of two sparse matrices.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse::products {

struct counted_sum {
  array<int> rows_ptr;
  /// Whether no row of either operand has a column greater than the next.
  bool sorted = true;
};

/// A row of C has room for every entry of A, and for every entry of B in a column that A lacks.
/// Throws like a refusal if a pointer does not fit an int.
counted_sum count_sum(row_pattern a, row_pattern b, const matrix_shape& shape);

}  // namespace zeb::sparse::products
