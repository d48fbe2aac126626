/*
 * Triangular solves and products by Eigen, as functions that own a copy of the matrix.
 */
#include "bench/peers/eigen.hpp"
#include "bench/peers/sweeps.hpp"

namespace zeb::bench {

linear_map eigen_solve(const test::csr_matrix<>& triangle, bool lower) {
  return [a = sparse_matrix(view_of(triangle)), lower](const double* x, double* y) {
    // A map, not a vector: the next line writes x into y itself, and the solve then works there in
    // place.
    auto result = Eigen::VectorXd::Map(y, a.rows());
    result = Eigen::VectorXd::Map(x, a.rows());
    lower ? a.triangularView<Eigen::Lower>().solveInPlace(result)
          : a.triangularView<Eigen::Upper>().solveInPlace(result);
  };
}

linear_map eigen_times(const test::csr_matrix<>& stored) {
  return [a = sparse_matrix(view_of(stored))](const double* x, double* y) {
    Eigen::VectorXd::Map(y, a.rows()).noalias() = a * Eigen::VectorXd::Map(x, a.cols());
  };
}

}  // namespace zeb::bench
