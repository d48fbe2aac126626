#include "examples/tour/tour.hpp"
#include "tests/support/sparse_handle.hpp"
#include "zeb/sparse.hpp"

namespace zeb::tour {
namespace {

/// x^T A x, for the zero-based symmetric matrix whose upper triangle a CSR handle holds.
double energy(sparse_matrix_handle* upper, const matrix<double>& x) {
  int rows, cols, *starts, *columns, is_borrowed;
  double *values, sum = 0;
  layer::sparse_export_csr_data(upper, ZEB_SPARSE_PLAIN, &rows, &cols, &starts, &columns, &values,
                                &is_borrowed);
  for (int i = 0; i < rows; ++i) {
    for (int e = starts[i]; e < starts[i + 1]; ++e) {
      sum += (columns[e] == i ? 1 : 2) * x(i, 0) * values[e] * x(columns[e], 0);
    }
  }
  return sum;
}

/// The coarse operator of a multigrid method, P^T S P.
const stop sypr("sparse/sypr", [] {
  auto fine = test::upper_triangle(test::stencil(48));
  auto interpolation = test::trilinear_interpolation(48);
  const test::handle s = test::handle_of(fine), p = test::handle_of(interpolation);
  test::handle coarse;
  show({.routine = "sypr",
        .problem = "coarse operator, order 110592",
        .work =
            [&] {
              zeb_sparse_sypr_i4(ZEB_SPARSE_TRANSPOSED, p, s, test::upper_symmetric,
                                 ZEB_SPARSE_STAGE_FULL, coarse.anew());
            },
        .residual =
            [&] {
              // A coarse vector has the energy of its interpolant.
              const auto x = random_matrix<double>(interpolation.columns, 1);
              return std::abs(energy(coarse, x) / energy(s, test::times(interpolation, x)) - 1);
            }});
});

}  // namespace
}  // namespace zeb::tour
