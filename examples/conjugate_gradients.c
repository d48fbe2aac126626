// cc conjugate_gradients.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/sparse.h>

enum { n = 99 };

static double dot(const double* x, const double* y) {
  double sum;
  zeb_sparse_d_dot_i4(n, x, y, &sum);
  return sum;
}

int main(void) {
  // The second difference on a line, with both triangles stored.
  static int starts[n + 1], columns[3 * n];
  static double values[3 * n], x[n], r[n], z[n], p[n], ap[n];
  for (int i = 0, entry = 0; i < n; starts[++i] = entry) {
    for (int j = i > 0 ? i - 1 : 0; j <= i + 1 && j < n; ++j) {
      columns[entry] = j;
      values[entry++] = j == i ? 2 : -1;
    }
    r[i] = 2;
  }

  const sparse_matrix_descr descr = {ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_FULL, ZEB_SPARSE_NON_UNIT};
  const int plain = ZEB_SPARSE_PLAIN;
  sparse_matrix_handle* a;
  if (zeb_sparse_d_create_csr_i4(&a, 0, n, n, starts, starts + 1, columns, values)) return 1;
  zeb_sparse_set_symgs_hint_i4(a, plain, descr, 1000);
  zeb_sparse_optimize_i4(a);

  for (double rz = 1; dot(r, r) > 1e-20;) {
    // One Gauss-Seidel step from 0 is the preconditioner.
    if (zeb_sparse_d_symgs_i4(plain, a, descr, 0, r, z)) return 1;
    const double previous = rz;
    rz = dot(r, z);
    for (int i = 0; i < n; ++i) p[i] = z[i] + rz / previous * p[i];

    double pap;
    if (zeb_sparse_d_dotmv_i4(plain, 1, a, descr, p, 0, ap, &pap)) return 1;
    for (int i = 0; i < n; ++i) {
      x[i] += rz / pap * p[i];
      r[i] -= rz / pap * ap[i];
    }
  }
  zeb_sparse_destroy_i4(a);

  // x(i) = (i + 1) (n - i)
  printf("%g %g\n", x[0], x[n / 2]);
}
