// cc multiply.c $(pkg-config --cflags --libs zeb)
#include <stdio.h>
#include <zeb/zeb.h>

int main(void) {
  // Matrices are stored column by column: A is 2 x 3, B is 3 x 2.
  const int m = 2, n = 2, k = 3;
  const double a[] = {1, 4, 2, 5, 3, 6}, b[] = {7, 9, 11, 8, 10, 12};
  const double one = 1, zero = 0;
  double c[4];

  zeb_blas_dgemm("N", "N", &m, &n, &k, &one, a, &m, b, &k, &zero, c, &m);

  printf("%g %g\n%g %g\n", c[0], c[2], c[1], c[3]);
}
