/*
 * Times Eigen's transposition and its assembly from triplets, with a new result in each run, so
 * that its allocation counts too.
 */
#include "bench/peers/conversions.hpp"
#include "bench/peers/eigen.hpp"

namespace zeb::bench {

peer eigen_transpose(const test::csr_matrix<double>& a) {
  return {"Eigen", [&a] {
            sparse_matrix result;
            result = view_of(a).transpose();
          }};
}

// The triplets are made beforehand and are not timed. `a` is kept by reference and must outlive
// the peer.
peer eigen_from_triplets(const coordinates& a) {
  std::vector<Eigen::Triplet<double>> triplets;
  for (std::size_t k = 0; k < a.value.size(); ++k)
    triplets.emplace_back(a.row[k], a.column[k], a.value[k]);
  return {"Eigen", [&a, triplets = std::move(triplets)] {
            sparse_matrix result(a.rows, a.columns);
            result.setFromTriplets(triplets.begin(), triplets.end());
          }};
}

}  // namespace zeb::bench
