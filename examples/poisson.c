// cc poisson.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/poisson.h>

enum { n = 64 };

int main(void) {
  // A square plate that is heated evenly, held at 0 on the left and at 2 on the right, and
  // insulated elsewhere.
  const zeb_pdepl_problem problem = {.geometry = ZEB_PDEPL_RECTANGLE,
                                     .x = {.intervals = n, .high = 1, .pair = ZEB_PDEPL_DD},
                                     .y = {.intervals = n, .high = 1, .pair = ZEB_PDEPL_NN}};
  static double grid[n + 1][n + 1];
  for (int j = 0; j <= n; ++j) {
    for (int i = 0; i <= n; ++i) grid[j][i] = 8;
  }

  // The faces are left, right, bottom and top. Null is a value or a derivative of 0.
  double right[n + 1];
  for (int j = 0; j <= n; ++j) right[j] = 2;
  const double* faces[] = {NULL, right, NULL, NULL};

  zeb_pdepl_plan plan;
  int status = zeb_pdepl_d_create(&plan, &problem);
  if (status == ZEB_PDEPL_SUCCESS) status = zeb_pdepl_d_solve(plan, &grid[0][0], faces, NULL);
  zeb_pdepl_destroy(plan);
  if (status != ZEB_PDEPL_SUCCESS) return status;

  // The temperature is 4 x (1 - x) + 2 x.
  printf("%g %g\n", grid[n / 2][n / 4], grid[n / 2][n / 2]);
}
