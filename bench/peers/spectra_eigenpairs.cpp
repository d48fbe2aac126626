#include <Spectra/SymEigsSolver.h>

#include <memory>

#include "bench/peers/eigen.hpp"
#include "bench/peers/eigensolvers.hpp"

namespace zeb::bench {
namespace {

struct abandoned {};

/// A or A^T A, under the names that the solver calls.
struct product {
  using Scalar = double;

  Eigen::Index rows() const { return a.cols(); }
  Eigen::Index cols() const { return a.cols(); }

  void perform_op(const double* in, double* out) const {
    if (!may_go_on()) throw abandoned{};
    const Eigen::Map<const Eigen::VectorXd> x(in, cols());
    Eigen::Map<Eigen::VectorXd> y(out, cols());
    if (gram) {
      y.noalias() = transpose * (a * x);
    } else {
      y.noalias() = a * x;
    }
  }

  sparse_matrix a;
  bool gram;
  sparse_matrix transpose;  ///< For `gram`: the product with it runs on all threads.
  std::function<bool()> may_go_on;
};

}  // namespace

std::function<long()> spectra_eigenpairs(const test::csr_matrix<>& a, bool gram,
                                         eigen_request request) {
  return [op = std::make_shared<product>(product{
              view_of(a), gram, gram ? sparse_matrix(view_of(a).transpose()) : sparse_matrix(),
              request.may_go_on}),
          request] {
    Spectra::SymEigsSolver<product> solver(*op, request.k0, request.basis);
    try {
      solver.init();
      solver.compute(
          request.largest ? Spectra::SortRule::LargestAlge : Spectra::SortRule::SmallestAlge, 10000,
          request.tolerance);
      const Eigen::MatrixXd vectors = solver.eigenvectors();
    } catch (const abandoned&) {
      // The products so far are all that it has to show.
    }
    return static_cast<long>(solver.num_operations());
  };
}

}  // namespace zeb::bench
