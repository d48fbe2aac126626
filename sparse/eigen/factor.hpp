/// Symmetric matrices as the direct solver and the contour solver want them, and the factor of B.
#pragma once

#include "sparse/eigen/problem.hpp"

namespace zeb::sparse::eigen {

/// One-based CSR; the entries of a row keep the order of their source.
template <class T>
struct upper_triangle {
  int n;
  array<int> ia, ja;
  array<T> values;
};

/// Whether the stored entries of one triangle are all that a matrix of this descriptor is made of.
bool has_stored_triangle(sparse_matrix_descr descr);

/// Of a CSR or BSR matrix with such a descriptor.
template <class T>
upper_triangle<T> to_csr(described_matrix a);

/// Whether such a matrix is symmetric but for the rounding of its entries: whoever adds up the
/// parts of a structure seldom gets the same bits on both sides of the diagonal.
template <class T>
bool is_symmetric_matrix(described_matrix a);

/// The direct solver, set up for a triangle that outlives it.
template <class T>
struct triangle_solver : symmetric_solver<T> {
  explicit triangle_solver(const upper_triangle<T>& a) {
    this->set_matrix(a.n, a.ia.data(), a.ja.data(), a.values.data());
  }
};

/// B of a pencil, factorized once for all its solves.
template <class T>
class sparse_gv_factor_record {
 public:
  /// Fails with `unsupported` for any error of the solver.
  explicit sparse_gv_factor_record(described_matrix b);

  /// Replaces some columns by their solutions; `work` is as large as they are.
  void solve(int columns, T* x, T* work);

  const described_matrix matrix;
  const upper_triangle<T> triangle;

 private:
  triangle_solver<T> solver_;
};

}  // namespace zeb::sparse::eigen
