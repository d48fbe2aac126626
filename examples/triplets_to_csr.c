// cc triplets_to_csr.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/sparse.h>

int main(void) {
  // A 2 x 3 matrix, entry by entry in any order. The two entries at (0, 2) add up.
  const int row[] = {0, 1, 0, 0}, column[] = {2, 1, 0, 2};
  const double value[] = {2, 4, 1, 3};
  sparse_matrix_handle *triplets, *csr;
  if (zeb_sparse_d_create_coo_i4(&triplets, ZEB_SPARSE_ZERO_BASED, 2, 3, 4, row, column, value))
    return 1;

  // The new handle owns its arrays, so the first one may go. ZEB_SPARSE_TRANSPOSED would transpose.
  const int converted = zeb_sparse_convert_csr_i4(triplets, ZEB_SPARSE_PLAIN, &csr);
  zeb_sparse_destroy_i4(triplets);
  if (converted != ZEB_SPARSE_OK) return 1;

  // A CSR handle lends its arrays: there is nothing to free.
  int rows, cols, *starts, *columns, lent;
  double* values;
  const int exported = zeb_sparse_d_export_csr_data_i4(csr, ZEB_SPARSE_PLAIN, &rows, &cols, &starts,
                                                       &columns, &values, &lent);
  for (int i = 0; exported == ZEB_SPARSE_OK && i < rows; ++i) {
    for (int k = starts[i]; k < starts[i + 1]; ++k)
      printf("(%d, %d) %g\n", i, columns[k], values[k]);
  }
  zeb_sparse_destroy_i4(csr);
  return exported;
}
