// cc least_squares.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/sparse.h>

int main(void) {
  // The line x[0] + x[1] t that comes closest to the values b at t = 0, 1, 2 and 3.
  int row_starts[] = {0, 1, 3, 5, 7}, columns[] = {0, 0, 1, 0, 1, 0, 1};
  double values[] = {1, 1, 1, 1, 2, 1, 3}, x[2];
  const double b[] = {2, 2, 4, 8};
  const sparse_matrix_descr general = {.type = ZEB_SPARSE_GENERAL};

  sparse_matrix_handle* a;
  int status = zeb_sparse_d_create_csr_i4(&a, ZEB_SPARSE_ZERO_BASED, 4, 2, row_starts,
                                          row_starts + 1, columns, values);
  if (status == ZEB_SPARSE_OK) {
    status = zeb_sparse_d_qr_i4(ZEB_SPARSE_PLAIN, a, general, ZEB_SPARSE_ROW_MAJOR, 1, x, 1, b, 1);
    zeb_sparse_destroy_i4(a);
  }

  if (status != ZEB_SPARSE_OK) {
    fprintf(stderr, "the sparse QR reports status %d\n", status);
    return 1;
  }
  // Dependent columns would give the same status, and a huge x.
  printf("%g %g\n", x[0], x[1]);
}
