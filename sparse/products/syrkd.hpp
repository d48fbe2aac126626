/// The two parallel drivers of the dense C := alpha M M^H + beta C, on its upper triangle.
#pragma once

#include "zeb_core/sparse/products/operands.hpp"

namespace zeb::sparse::products {

template <class T>
struct syrkd_args {
  int rows, cols;
  sparse_rows<T> a;
  T alpha, beta;
  T* c;
  bool column_major;
  int ldc;
};

/// M = A, with `at` holding A^H in sorted rows. C is untouched after `no_memory`.
template <class T>
int syrkd_n_driver(const syrkd_args<T>& args, const sparse_rows<T>& at) noexcept;

/// M = A^H. On several threads it also adds the product, without beta, into the lower triangle.
template <class T>
int syrkd_t_driver(const syrkd_args<T>& args) noexcept;

}  // namespace zeb::sparse::products
