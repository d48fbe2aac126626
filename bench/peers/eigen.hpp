/// Our matrices as Eigen's.
#pragma once

#include <Eigen/SparseCore>

#include "tests/support/problems.hpp"

namespace zeb::bench {

using sparse_matrix = Eigen::SparseMatrix<double, Eigen::RowMajor>;
using dense_matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// Over the arrays of a zero-based matrix.
inline Eigen::Map<const sparse_matrix> view_of(const test::csr_matrix<>& a) {
  return {a.rows, a.columns, a.entries(), a.ia.data(), a.ja.data(), a.a.data()};
}

}  // namespace zeb::bench
