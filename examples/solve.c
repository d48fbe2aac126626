// cc solve.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/direct_solver.h>

enum { n = 3, type = ZEB_KIV_REAL_UNSYMMETRIC };
static const int row_starts[] = {0, 1, 3, 5}, columns[] = {1, 0, 2, 1, 2};
static void* handle[ZEB_KIV_HANDLE_LENGTH];
static int parameters[ZEB_KIV_PARAMETER_COUNT];

// One phase, for one matrix and one right-hand side. Returns the error.
static int run(int phase, const double* values, double* b, double* x) {
  const int order = n, matrix_type = type, one = 1, quiet = 0;
  int error;
  zeb_kiv_vortane(handle, &one, &one, &matrix_type, &phase, &order, values, row_starts, columns,
                  NULL, &one, parameters, &quiet, b, x, &error);
  return error;
}

int main(void) {
  zeb_kiv_vortane_recommended(type, 0, parameters);
  parameters[ZEB_KIV_ZERO_BASED] = 1;

  // | 0 2 0 |        |  4 |             | 0 1 0 |        |  4 |
  // | 3 0 1 |  x  =  |  6 |,  and then  | 1 0 2 |  y  =  |  6 |
  // | 0 1 4 |        | 14 |             | 0 3 1 |        | 14 |
  const double values[] = {2, 3, 1, 1, 4}, new_values[] = {1, 1, 2, 3, 1};
  double b[n] = {4, 6, 14}, x[n], y[n];
  int error = run(ZEB_KIV_ANALYSE_TO_SOLVE, values, b, x);

  // The pattern stays, so its analysis serves again.
  if (error == ZEB_KIV_SUCCESS) error = run(ZEB_KIV_FACTORIZE_AND_SOLVE, new_values, b, y);
  run(ZEB_KIV_RELEASE, NULL, NULL, NULL);

  if (error != ZEB_KIV_SUCCESS) {
    fprintf(stderr, "the solver reports error %d\n", error);
    return 1;
  }
  printf("%g %g %g\n%g %g %g\n", x[0], x[1], x[2], y[0], y[1], y[2]);
}
