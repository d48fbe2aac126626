// cc solve.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/direct_solver.h>

int main(void) {
  // | 0 2 0 |        |  4 |
  // | 3 0 1 |  x  =  |  6 |
  // | 0 1 4 |        | 14 |
  const int n = 3, row_starts[] = {0, 1, 3, 5}, columns[] = {1, 0, 2, 1, 2};
  const double values[] = {2, 3, 1, 1, 4};
  double b[] = {4, 6, 14}, x[3];

  void* handle[ZEB_KIV_HANDLE_LENGTH] = {0};
  int parameters[ZEB_KIV_PARAMETER_COUNT], error, released;
  const int type = ZEB_KIV_REAL_UNSYMMETRIC, one = 1, quiet = 0;
  const int solve = ZEB_KIV_ANALYSE_TO_SOLVE, release = ZEB_KIV_RELEASE;
  zeb_kiv_vortane_recommended(type, 0, parameters);
  parameters[ZEB_KIV_ZERO_BASED] = 1;

  zeb_kiv_vortane(handle, &one, &one, &type, &solve, &n, values, row_starts, columns, NULL, &one,
                  parameters, &quiet, b, x, &error);
  zeb_kiv_vortane(handle, NULL, NULL, NULL, &release, NULL, NULL, NULL, NULL, NULL, NULL, NULL,
                  NULL, NULL, NULL, &released);

  if (error != ZEB_KIV_SUCCESS) {
    fprintf(stderr, "the solver reports error %d\n", error);
    return 1;
  }
  printf("%g %g %g\n", x[0], x[1], x[2]);
}
