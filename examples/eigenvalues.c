// cc eigenvalues.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/sparse.h>

enum { n = 100, wanted = 3 };

int main(void) {
  // The upper triangle of the second difference on a line.
  int starts[n + 1] = {0}, columns[2 * n], entries = 0;
  double values[2 * n];
  for (int i = 0; i < n; ++i) {
    for (int j = i; j <= i + 1 && j < n; ++j) {
      columns[entries] = j;
      values[entries++] = j == i ? 2 : -1;
    }
    starts[i + 1] = entries;
  }
  sparse_matrix_handle* a;
  if (zeb_sparse_d_create_csr_i4(&a, ZEB_SPARSE_ZERO_BASED, n, n, starts, starts + 1, columns,
                                 values))
    return 1;

  const sparse_matrix_descr upper = {ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_UPPER, ZEB_SPARSE_NON_UNIT};
  int parameters[ZEB_SPARSE_EV_WORDS], found;
  double lambda[wanted], vectors[wanted * n], residuals[wanted];
  zeb_sparse_ev_recommended(0, parameters);
  const int status =
      zeb_sparse_d_ev_i4("S", parameters, a, upper, wanted, &found, lambda, vectors, residuals);
  zeb_sparse_destroy_i4(a);

  // The status is OK at the iteration limit too: the residuals tell what has converged. For a fine
  // beam, rounding alone can bring them to 1e-6.
  for (int i = 0; status == ZEB_SPARSE_OK && i < found; ++i) {
    if (residuals[i] < 1e-5) printf("%.6f\n", lambda[i]);
  }
  return status;
}
