/// The C++ overloads, under the oldest standard that the installed headers serve.

#include <iostream>
#include <zeb/blas.hpp>

int main() {
  const double a[] = {2}, b[] = {21};
  double c[1];
  zeb::layer::gemm('N', 'N', 1, 1, 1, 1.0, a, 1, b, 1, 0.0, c, 1);
  std::cout << c[0] << '\n';
}
