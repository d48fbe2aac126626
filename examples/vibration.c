// cc vibration.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/sparse.h>

enum { n = 1000, wanted = 3 };

int main(void) {
  // Stiffness K and mass M of a string that is held at both ends, each as its upper triangle.
  int starts[n + 1] = {0}, columns[2 * n], entries = 0;
  double stiffness[2 * n], mass[2 * n];
  const double h = 1.0 / (n + 1);
  for (int i = 0; i < n; ++i) {
    for (int j = i; j <= i + 1 && j < n; ++j) {
      columns[entries] = j;
      stiffness[entries] = (j == i ? 2 : -1) / h;
      mass[entries++] = (j == i ? 4 : 1) * h / 6;
    }
    starts[i + 1] = entries;
  }
  sparse_matrix_handle *k, *m;
  if (zeb_sparse_d_create_csr_i4(&k, ZEB_SPARSE_ZERO_BASED, n, n, starts, starts + 1, columns,
                                 stiffness) ||
      zeb_sparse_d_create_csr_i4(&m, ZEB_SPARSE_ZERO_BASED, n, n, starts, starts + 1, columns,
                                 mass))
    return 1;

  // The lowest modes of K x = lambda M x are the highest of M x = e K x, with lambda = 1 / e. These
  // take one factorization of K and few steps. A free body has a singular K: see the header.
  const sparse_matrix_descr upper = {ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_UPPER, ZEB_SPARSE_NON_UNIT};
  int parameters[ZEB_SPARSE_EV_WORDS], found;
  double e[wanted], modes[wanted * n], residuals[wanted];
  zeb_sparse_ev_recommended(0, parameters);
  const int status =
      zeb_sparse_d_gv_i4("L", parameters, m, upper, k, upper, wanted, &found, e, modes, residuals);
  zeb_sparse_destroy_i4(k);
  zeb_sparse_destroy_i4(m);
  if (status != ZEB_SPARSE_OK) return status;

  // About (pi i)^2. The status is OK at the iteration limit too: the residuals tell what has
  // converged. For a fine beam, rounding alone can bring them to 1e-6.
  for (int i = found - 1; i >= 0; --i) {
    if (residuals[i] < 1e-5) printf("%.4f\n", 1 / e[i]);
  }
  return 0;
}
