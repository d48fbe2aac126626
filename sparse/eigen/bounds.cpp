#include "sparse/eigen/bounds.hpp"

#include "sparse/eigen/expansion.hpp"
#include "zeb_core/lapack/small_eigen.hpp"

namespace zeb::sparse::eigen {

template <class T>
interval spectrum_bounds(linear_operator<T>& op) {
  constexpr int most_steps = 100, tolerance = 3;
  require(op.matrix().rows() > 0 && op.length() > 0);
  // A^T A of a wide A has an eigenvalue for each row, and 0: a step fewer would miss the largest.
  const int size = std::min({op.matrix().rows() + 1, op.length(), most_steps});
  krylov_basis<T> basis(op, size, basis_use::bounds, tolerance, random_stream::normal());
  // What a small coupling cuts off may hold an end; what only rounding couples is a copy.
  while (basis.expand() && basis.count() < size) {
    basis.repair();
    if (basis.coupling() == 0) break;
  }

  const int m = basis.count();
  T values[most_steps], others[most_steps], work[4 * most_steps];
  int info = 0;
  if (op.factor() != nullptr) {
    // Only the real parts count.
    core::hseqr('E', 'N', m, 1, m, &basis.projected(0, 0), size, values, others, work, size, work,
                4 * size, &info);
  } else {
    for (int i = 0; i < m; ++i) values[i] = basis.projected(i, i);
    for (int i = 1; i < m; ++i) others[i - 1] = basis.projected(i - 1, i);
    core::steqr('N', m, values, others, work, m, work, &info);
  }
  require(info == 0);
  const auto [low, high] = std::minmax_element(values, values + m);
  return {*low, *high};
}

template interval spectrum_bounds(linear_operator<float>&);
template interval spectrum_bounds(linear_operator<double>&);

}  // namespace zeb::sparse::eigen
