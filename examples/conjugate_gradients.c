// cc conjugate_gradients.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/sparse.h>

enum { n = 99, most_steps = 1000 };

// The second difference on a line, with both triangles stored.
static int starts[n + 1], columns[3 * n];
static double values[3 * n];

static void fill_matrix(void) {
  int entries = 0;
  for (int i = 0; i < n; ++i) {
    for (int j = i > 0 ? i - 1 : 0; j <= i + 1 && j < n; ++j) {
      columns[entries] = j;
      values[entries++] = j == i ? 2 : -1;
    }
    starts[i + 1] = entries;
  }
}

static double dot(const double* x, const double* y) {
  double sum;
  zeb_sparse_d_dot_i4(n, x, y, &sum);
  return sum;
}

// Adds the solution of A x = r to x, and leaves the residual in r. Returns a status.
static int conjugate_gradients(sparse_matrix_handle* a, double* x, double* r) {
  // Announce the two calls of the loop, with the operation and descriptor that they will have.
  const sparse_matrix_descr descr = {ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_FULL, ZEB_SPARSE_NON_UNIT};
  zeb_sparse_set_symgs_hint_i4(a, ZEB_SPARSE_PLAIN, descr, most_steps);
  zeb_sparse_set_dotmv_hint_i4(a, ZEB_SPARSE_PLAIN, descr, most_steps);
  int status = zeb_sparse_optimize_i4(a);
  if (status != ZEB_SPARSE_OK) return status;

  double z[n], p[n] = {0}, ap[n], rz = 1, pap;
  for (int step = 0; step < most_steps; ++step) {
    if (dot(r, r) < 1e-20) return ZEB_SPARSE_OK;

    // One Gauss-Seidel step from 0 is the preconditioner.
    status = zeb_sparse_d_symgs_i4(ZEB_SPARSE_PLAIN, a, descr, 0, r, z);
    if (status != ZEB_SPARSE_OK) return status;
    const double previous = rz;
    rz = dot(r, z);
    for (int i = 0; i < n; ++i) p[i] = z[i] + rz / previous * p[i];

    status = zeb_sparse_d_dotmv_i4(ZEB_SPARSE_PLAIN, 1, a, descr, p, 0, ap, &pap);
    if (status != ZEB_SPARSE_OK) return status;
    for (int i = 0; i < n; ++i) {
      x[i] += rz / pap * p[i];
      r[i] -= rz / pap * ap[i];
    }
  }
  return ZEB_SPARSE_FAILED;
}

int main(void) {
  fill_matrix();
  sparse_matrix_handle* a;
  int status = zeb_sparse_d_create_csr_i4(&a, ZEB_SPARSE_ZERO_BASED, n, n, starts, starts + 1,
                                          columns, values);
  if (status != ZEB_SPARSE_OK) return status;

  double x[n] = {0}, b[n];
  for (int i = 0; i < n; ++i) b[i] = 2;
  status = conjugate_gradients(a, x, b);
  zeb_sparse_destroy_i4(a);

  // x(i) = (i + 1) (n - i)
  if (status == ZEB_SPARSE_OK) printf("%g %g\n", x[0], x[n / 2]);
  return status;
}
