/*
 * Projects A and B onto the span of V Q, solves the small dense pencil that results, and turns its
 * eigenvectors into long ones. Until the last step `pairs.vectors` holds the trial vectors V Q,
 * which both projections read. When the small solver refuses, they stay there and `pairs.values`
 * is untouched.
 */
#include "sparse/eigen/pencil_pairs.hpp"

#include "sparse/eigen/projected.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::eigen {

template <class T>
bool form_pencil_pairs(linear_operator<T>& op, const found_pairs<T>* hidden,
                       const krylov_basis<T>& basis, const T* q, int count, double allowed_skew,
                       spectrum_end end, eigenpairs<T>& pairs) {
  const int m = basis.count();
  const array<T> a(elements(count, count)), b(a.size()), z(a.size()), h(m), image(op.length()),
      coefficients(elements(m, count));
  // Makes column j of Q^T V^T times the image: with m = 20 and count = 4, 20 products with the
  // basis shrink to 4 numbers.
  const auto project_image_to = [&](const array<T>& matrix, int j) {
    basis.project(image.data(), h.data());
    core::gemv('T', m, count, T{1}, q, m, h.data(), 1, T{0}, at(matrix.data(), count, 0, j), 1);
  };
  basis.combine(q, count, pairs.vectors.data());
  for (int j = 0; j < count; ++j) {
    op.apply_metric(pairs.vector(j), image.data());
    project_image_to(b, j);
    // With theta 0 this overwrites B x by A x, so b must have its column before.
    op.subtract_from_image(pairs.vector(j), 0, image.data());
    if (hidden != nullptr) hidden->hide_in_product(pairs.vector(j), image.data());
    project_image_to(a, j);
  }
  if (!solve_symmetric_pencil(count, a.data(), b.data(), allowed_skew, end, z.data())) return false;
  for (int i = 0; i < count; ++i) pairs.values[i] = *at(a.data(), count, i, i);
  // Q Z leads straight from the basis to the result, so the trial vectors can be overwritten.
  core::gemm('N', 'N', m, count, count, T{1}, q, m, z.data(), count, T{0}, coefficients.data(), m);
  basis.combine(coefficients.data(), count, pairs.vectors.data());
  return true;
}

#define ZEB_INSTANTIATE_PENCIL(p, T, R)                                                        \
  template bool form_pencil_pairs(linear_operator<T>&, const found_pairs<T>*,                  \
                                  const krylov_basis<T>&, const T*, int, double, spectrum_end, \
                                  eigenpairs<T>&);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_PENCIL)

}  // namespace zeb::sparse::eigen
