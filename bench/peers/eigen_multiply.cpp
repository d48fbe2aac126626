/*
 * Multiplies Eigen's own copy of the matrix by the caller's vectors, which are mapped and not
 * copied.
 */
#include <memory>

#include "bench/peers/eigen.hpp"
#include "bench/peers/multiply.hpp"

namespace zeb::bench {

peer eigen_multiplier(const multiplication& task) {
  const int n = task.a.rows;
  // Shared, so that copies of the peer do not copy the matrix.
  const auto a = std::make_shared<sparse_matrix>(view_of(task.a));
  return {"Eigen", [=] {
            const Eigen::Map<const Eigen::VectorXd> x(task.x, n);
            Eigen::Map<Eigen::VectorXd> y(task.y, n);
            // Comes first: with several columns `use` is not looked at. `noalias` spares a
            // temporary, so x and y must not overlap.
            if (task.columns > 1) {
              Eigen::Map<dense_matrix>(task.y, n, task.columns).noalias() =
                  *a * Eigen::Map<const dense_matrix>(task.x, n, task.columns);
            } else if (task.use == matrix_use::plain) {
              y.noalias() = *a * x;
            } else if (task.use == matrix_use::transposed) {
              y.noalias() = a->transpose() * x;
            } else {
              y.noalias() = a->selfadjointView<Eigen::Upper>() * x;
            }
          }};
}

}  // namespace zeb::bench
