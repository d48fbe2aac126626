/// What the peers do in place of the conversions of a sparse handle.
#pragma once

#include <vector>

#include "bench/bench.hpp"
#include "tests/support/problems.hpp"

namespace zeb::bench {

/// Zero-based entries in any order.
struct coordinates {
  int rows, columns;
  std::vector<int> row = {}, column = {};
  std::vector<double> value = {};
};

peer eigen_transpose(const test::csr_matrix<double>& a);
peer eigen_from_triplets(const coordinates& a);

}  // namespace zeb::bench
