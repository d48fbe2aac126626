/// The steps of the threaded solve on one supernode, and who does their arithmetic: our own loops,
/// or from a certain width on the core's kernels.
#pragma once

#include "zeb_core/direct_solver/substitution.hpp"

namespace zeb::direct_solver {

/// The widths from which a kernel takes over.
namespace kernel_width {
constexpr int product_with_l = 5, backward_product_with_u = 10, real_lu_triangle = 20;
}

constexpr arithmetic blas_if(bool wanted) { return wanted ? arithmetic::blas : arithmetic::loops; }

template <class T>
block_arithmetic arithmetic_of_block(solve_kind kind, int width) {
  const bool is_real_lu = !is_complex<T> && kind.is_lu() && !kind.transposed;
  return {blas_if(width > 1), blas_if(is_real_lu && width >= kernel_width::real_lu_triangle)};
}

/// The Bunch-Kaufman kernels of a conjugate system find their block conjugated.
template <class T, class Step>
void on_diagonal_block(solve_kind kind, const supernode_view<T>& s, Step step) {
  const bool conjugates = kind.is_bunch_kaufman() && kind.conjugated;
  if (conjugates) conjugate_diagonal_block(s);
  step(diagonal_blocks::conjugated);
  if (conjugates) conjugate_diagonal_block(s);
}

template <class T>
void forward_step(solve_kind kind, const factor_layout& layout, const supernode_view<T>& s,
                  vectors<T> x, T* work1, const rows_beyond<T>& beyond) {
  on_diagonal_block(kind, s, [&](diagonal_blocks blocks) {
    solve_block_forward(kind, s, x, arithmetic_of_block<T>(kind, s.width), blocks);
  });
  const bool by_gemv =
      !kind.transposed && !kind.conjugated && s.width >= kernel_width::product_with_l;
  update_rows_below(layout, s, forward_block(kind, s), x, work1, blas_if(by_gemv), beyond);
}

template <class T>
void diagonal_step(solve_kind kind, const supernode_view<T>& s, vectors<T> x) {
  on_diagonal_block(kind, s,
                    [&](diagonal_blocks blocks) { solve_with_diagonal(kind, s, x, blocks); });
}

template <class T>
void backward_step(solve_kind kind, const factor_layout& layout, const supernode_view<T>& s,
                   vectors<T> x, T* work1) {
  const int least_width = kind.backward_triangle().upper ? kernel_width::backward_product_with_u
                                                         : kernel_width::product_with_l;
  const bool by_gemv = !kind.conjugates_backward() && s.width >= least_width;
  fold_rows_below(layout, s, backward_block(kind, s), x, work1, blas_if(by_gemv));
  on_diagonal_block(kind, s, [&](diagonal_blocks blocks) {
    solve_block_backward(kind, s, x, arithmetic_of_block<T>(kind, s.width), blocks);
  });
}

}  // namespace zeb::direct_solver
