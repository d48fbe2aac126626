#include <Eigen/SparseCore>

#include "bench/peers/sweeps.hpp"

namespace zeb::bench {
namespace {

using by_rows = Eigen::SparseMatrix<double, Eigen::RowMajor>;

by_rows copy_of(const test::csr_matrix<>& a) {
  return Eigen::Map<const by_rows>(a.rows, a.columns, a.entries(), a.ia.data(), a.ja.data(),
                                   a.a.data());
}

}  // namespace

linear_map eigen_solve(const test::csr_matrix<>& triangle, bool lower) {
  return [a = copy_of(triangle), lower](const double* x, double* y) {
    auto result = Eigen::VectorXd::Map(y, a.rows());
    result = Eigen::VectorXd::Map(x, a.rows());
    lower ? a.triangularView<Eigen::Lower>().solveInPlace(result)
          : a.triangularView<Eigen::Upper>().solveInPlace(result);
  };
}

linear_map eigen_times(const test::csr_matrix<>& stored) {
  return [a = copy_of(stored)](const double* x, double* y) {
    Eigen::VectorXd::Map(y, a.rows()).noalias() = a * Eigen::VectorXd::Map(x, a.cols());
  };
}

}  // namespace zeb::bench
