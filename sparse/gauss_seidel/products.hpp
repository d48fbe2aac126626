/// The road by which mv and dotmv use a Gauss-Seidel analysis of the matrix as stored.
#pragma once

#include "zeb_core/sparse/gauss_seidel.hpp"

namespace zeb::sparse {

/// Whether the handle has such an analysis, and the product is one that its slices give: A x for
/// the descriptor of the hint, y + (L + D) x, or (D + U) x.
template <class T>
bool is_symgs_product(const sparse_matrix_handle& a, int operation, sparse_matrix_descr descr,
                      T alpha, T beta) {
  if (alpha != T{1} || descr.diag != diag_type::non_unit) return false;
  if (full_symgs_hint(a, operation) == nullptr) return false;
  if (descr.type == matrix_type::symmetric) return descr.fill == fill_mode::full && beta == T{0};
  if (descr.type != matrix_type::triangular || !is_one_triangle(descr.fill)) return false;
  return beta == (descr.fill == fill_mode::lower ? T{1} : T{0});
}

template <class T>
int mv_symgs_call(const sparse_matrix_handle& a, sparse_matrix_descr descr, const T* x, T* y) {
  const sparse_trsv_analysis* const analysis = analysis_of(a.own_record.get());
  if (analysis == nullptr) return status::failed;
  core::mv_symgs_ker(a.own_record->exec_record.get(), analysis, descr.type, descr.fill, descr.diag,
                     x, y, 0);
  return status::ok;
}

template <class T>
int dotmv_symgs_call(const sparse_matrix_handle& a, sparse_matrix_descr descr, const T* x, T* y,
                     T* d) {
  const sparse_trsv_analysis* const analysis = analysis_of(a.own_record.get());
  if (analysis == nullptr) return status::failed;
  const auto accumulator = array<T>::if_granted(1, 512);
  if (!accumulator) return status::no_memory;
  accumulator[0] = T{0};
  core::dotmv_symgs_ker(a.own_record->exec_record.get(), analysis, descr.type, descr.fill,
                        descr.diag, x, y, 0, accumulator.data());
  *d = accumulator[0];
  return status::ok;
}

}  // namespace zeb::sparse
