/*
 * Times the making of a transposed copy inside a sparse handle and checks it through an identity
 * of inner products. Reset builds a new handle before a run, so that the copy is not already
 * there.
 */
#include "examples/tour/tour.hpp"
#include "tests/support/sparse_handle.hpp"

namespace zeb::tour {
namespace {

/// The arrays of the transposed copy, which the handle lends.
test::csr_matrix<double> transpose_of(sparse_matrix_handle* a) {
  int rows, cols, *starts, *indices, lent;
  double* values;
  layer::sparse_export_csr_data(a, ZEB_SPARSE_TRANSPOSED, &rows, &cols, &starts, &indices, &values,
                                &lent);
  // The transposed matrix has cols rows, so starts has cols + 1 entries and the last is the number
  // of nonzeros. The result copies the lent arrays and no longer depends on the handle.
  const int nnz = starts[cols];
  return {
      cols, rows, 0, {starts, starts + cols + 1}, {indices, indices + nnz}, {values, values + nnz}};
}

const stop sparse_handles("sparse/handles", [] {
  auto s = test::grid_matrix({.nx = 56, .ny = 56, .nz = 56, .with_corners = true, .convection = 1});
  test::handle a;
  show({.routine = "transposeMatrix",
        .problem = "transposed copy, order 175616",
        .reset = [&] { a = test::handle_of(s); },
        .work = [&] { zeb_sparse_transposeMatrix_i4(a, ZEB_SPARSE_TRANSPOSED); },
        .residual =
            [&] {
              // (A x)' y is x' (A' y).
              const auto x = random_matrix<double>(s.rows, 2, 1);
              // Two columns in x and in y make both sides 2 x 2 matrices.
              const auto y = random_matrix<double>(s.rows, 2, 2);
              return relative_error(product('T', x, 'N', times(transpose_of(a), y)),
                                    product('T', times(s, x), 'N', y));
            }});
});

}  // namespace
}  // namespace zeb::tour
