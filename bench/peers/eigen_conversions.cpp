#include <Eigen/SparseCore>

#include "bench/peers/conversions.hpp"

namespace zeb::bench {

using by_rows = Eigen::SparseMatrix<double, Eigen::RowMajor>;

peer eigen_transpose(const test::csr_matrix<double>& a) {
  return {"Eigen", [&a] {
            const Eigen::Map<const by_rows> source(a.rows, a.columns, a.entries(), a.ia.data(),
                                                   a.ja.data(), a.a.data());
            by_rows result;
            result = source.transpose();
          }};
}

peer eigen_from_triplets(const coordinates& a) {
  std::vector<Eigen::Triplet<double>> triplets;
  for (std::size_t k = 0; k < a.value.size(); ++k)
    triplets.emplace_back(a.row[k], a.column[k], a.value[k]);
  return {"Eigen", [&a, triplets = std::move(triplets)] {
            by_rows result(a.rows, a.columns);
            result.setFromTriplets(triplets.begin(), triplets.end());
          }};
}

}  // namespace zeb::bench
