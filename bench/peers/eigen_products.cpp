/*
 * Runs sums and products of sparse matrices in Eigen. `eigen_peer` copies the operands into a
 * shared `eigen_problem`, and the peer calls `run` on it, which leaves its result there.
 */
#include <Eigen/Dense>
#include <memory>

#include "bench/peers/eigen.hpp"
#include "bench/peers/products.hpp"

namespace zeb::bench {
namespace {

struct eigen_problem {
  void run(sparse_operation operation) {
    switch (operation) {
      case sparse_operation::sum:
        sparse_result = x[0] + x[1];
        break;
      case sparse_operation::product:
        sparse_result = x[0] * x[1];
        // Only this operation takes a third operand, and it works from left to right: (x0 x1) x2.
        if (x.size() == 3) sparse_result = sparse_matrix(sparse_result * x[2]);
        break;
      case sparse_operation::dense_product:
        dense_result = x[0] * x[1];
        break;
      case sparse_operation::dense_between:
        // `half` lives on between runs, so later ones can reuse its memory.
        half.noalias() = x[0] * between;
        dense_result.noalias() = half * x[1];
    }
  }

  std::vector<sparse_matrix> x;
  sparse_matrix sparse_result;
  dense_matrix between, half, dense_result;
};

}  // namespace

peer eigen_peer(sparse_operation operation, const sparse_operands& operands) {
  const auto problem = std::make_shared<eigen_problem>();
  for (const test::csr_matrix<>* a : operands) problem->x.emplace_back(view_of(*a));
  if (operation == sparse_operation::dense_between) {
    // It stands between the operands, so its order is the number of columns of the first.
    problem->between = dense_matrix::Random(operands[0]->columns, operands[0]->columns);
  }
  return {"Eigen", [=] { problem->run(operation); }};
}

}  // namespace zeb::bench
